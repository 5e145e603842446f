// A document that was recognised before isn't recognised again: the pages stored for its source are handed to the
// engine's own cache when the source is read for a task.

import { sha256 } from '#main/base/sha256.ts';
import { type OcrEngineService, resolveActiveOcrCacheScope } from '#main/ocr/engines/engine-service.ts';
import { DetectionResultCache } from '#main/ocr/pages/detection-result-cache.ts';
import { estimateOcrPagesBytes, OcrDataCache, type StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import type { ResolvedSource } from './source-registry.ts';

export interface SourceOcrServices {
  /** Recognised pages by source, or by file name for what was recognised without one. */
  pages: OcrDataCache;
  /** The engine's results by content and recognising engine. */
  results: DetectionResultCache;
  /** The recognising engine in use; null when that can't be told. */
  cacheScope(): Promise<{ engine: string; keySuffix: string } | null>;
}

export function createSourceOcrServices(engine: OcrEngineService): SourceOcrServices {
  return {
    pages: new OcrDataCache(),
    results: DetectionResultCache.shared(),
    cacheScope: () => resolveActiveOcrCacheScope(engine),
  };
}

const BUILT_IN_ENGINE = 'cpu_paddle';

const SOURCE_KEY = 'source:';

export function ocrPagesKey(sourceId: string): string {
  return SOURCE_KEY + sourceId;
}

/** The source that a key names; empty for pages that are kept under a file name. */
export function sourceIdOfKey(key: string): string {
  return key.startsWith(SOURCE_KEY) ? key.slice(SOURCE_KEY.length) : '';
}

/** The short form of a content hash that the engine's cache uses. */
function shortHash(sha256: string): string {
  return sha256.slice(0, 16);
}

function toResultPage(page: StoredOcrPage) {
  const lines = page.lines ?? [];
  return {
    pageNumber: page.pageNumber,
    ocrText: page.ocrText || lines.map((line) => line.text).join('\n'),
    pageWidth: page.pageWidth ?? 0,
    pageHeight: page.pageHeight ?? 0,
    lines: lines.map((line) => ({
      text: line.text,
      confidence: Number.isFinite(line.confidence) ? line.confidence! : 0,
      bbox: {
        x: line.bbox?.x ?? 0,
        y: line.bbox?.y ?? 0,
        width: line.bbox?.width ?? 0,
        height: line.bbox?.height ?? 0,
      },
      ...(line.charBoxes?.length
        ? { charBoxes: line.charBoxes.map(({ char, bbox }) => ({ char, bbox: bbox ?? [] })) }
        : {}),
    })),
    words: [],
  };
}

export async function seedOcrResults(source: ResolvedSource, ocr: SourceOcrServices): Promise<void> {
  if (!source.sourceRefId || !source.fileName || source.buffer.length === 0) return;
  const stored = ocr.pages.get(ocrPagesKey(source.sourceRefId));
  if (!stored?.length) return;
  const scope = await ocr.cacheScope();
  // Pages of the built-in engine must not pass for the work of another one.
  if (scope && scope.engine !== BUILT_IN_ENGINE) return;
  const bufferHash = shortHash(sha256(source.buffer));
  const key = ocr.results.generateKey(bufferHash, scope?.keySuffix);
  if (ocr.results.get(key)) return;
  const pages = stored.map(toResultPage);
  ocr.results.set(key, {
    bufferHash,
    fileName: source.fileName,
    pages,
    cachedAt: Date.now(),
    estimatedBytes: estimateOcrPagesBytes(pages),
  });
}
