// The page cache as the roads use it: always under the engine that is in use.
import type { OcrPage } from '#shared/ocr-page.ts';
import { type OcrEngineService, resolveOcrCacheScopeSuffix } from '../engines/engine-service.ts';
import { type DetectionCacheEntry, DetectionResultCache } from './detection-result-cache.ts';
import { estimateOcrPagesBytes } from './ocr-data-cache.ts';

type ScopeSource = Pick<OcrEngineService, 'resolveOcrCacheScope'>;

async function generateOcrCacheKey(engine: ScopeSource, bufferHash: string): Promise<string> {
  return DetectionResultCache.shared().generateKey(bufferHash, await resolveOcrCacheScopeSuffix(engine));
}

export async function getOcrCache(
  engine: ScopeSource,
  bufferHash: string,
  fileName: string,
): Promise<DetectionCacheEntry | null> {
  const scope = await resolveOcrCacheScopeSuffix(engine);
  return DetectionResultCache.shared().lookupPagesForBuffer(bufferHash, fileName, scope);
}

/** Not for pages that a fallback engine read: they would pass for the work of the chosen one. */
export async function setOcrCache(
  engine: ScopeSource,
  bufferHash: string,
  fileName: string,
  pages: OcrPage[],
): Promise<void> {
  DetectionResultCache.shared().set(await generateOcrCacheKey(engine, bufferHash), {
    bufferHash,
    fileName,
    pages,
    cachedAt: Date.now(),
    estimatedBytes: estimateOcrPagesBytes(pages),
  });
}
