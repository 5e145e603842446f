// A document that was recognised before isn't recognised again: the pages stored for its source are handed to the
// engine's own cache when the source is read for a task.

import { sha256 } from '#main/base/sha256.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import type { ResolvedSource } from './source-registry.ts';

/** A page is kept as it was reported, which may be without lines. */
export interface StoredOcrPage extends Partial<OcrPage> {
  pageNumber: number;
}

export interface CacheStats {
  files: number;
  estimatedBytes: number;
  maxBytes: number;
}

/** Recognised pages by source, or by file name for what was recognised without one. */
export interface OcrPageStore {
  get(key: string): StoredOcrPage[] | undefined;
  set(key: string, pages: StoredOcrPage[]): void;
  /** Adds one page, or replaces the one with its number. */
  put(key: string, page: StoredOcrPage): void;
  delete(key: string): void;
  estimateBytes(pages: StoredOcrPage[]): number;
  stats(): CacheStats;
}

/** The engine's results by content and recognising engine. */
export interface OcrResultCache {
  generateKey(bufferHash: string, scopeSuffix?: string): string;
  get(key: string): unknown;
  set(key: string, entry: OcrResultEntry): void;
}

export interface OcrResultEntry {
  bufferHash: string;
  fileName: string;
  pages: ReturnType<typeof toResultPage>[];
  cachedAt: number;
  estimatedBytes: number;
}

export interface SourceOcrServices {
  pages: OcrPageStore;
  results: OcrResultCache;
  /** The recognising engine in use; none before it exists. */
  cacheScope(): { engine: string; keySuffix: string } | undefined;
  /** Drops the engine's results of these contents and answers how many there were. */
  clearResults(bufferHashes: string[]): number;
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
export function shortHash(sha256: string): string {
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

export function seedOcrResults(source: ResolvedSource, ocr: SourceOcrServices): void {
  if (!source.sourceRefId || !source.fileName || source.buffer.length === 0) return;
  const scope = ocr.cacheScope();
  // Pages of the built-in engine must not pass for the work of another one.
  if (scope && scope.engine !== BUILT_IN_ENGINE) return;
  const stored = ocr.pages.get(ocrPagesKey(source.sourceRefId));
  if (!stored?.length) return;
  const bufferHash = shortHash(sha256(source.buffer));
  const key = ocr.results.generateKey(bufferHash, scope?.keySuffix);
  if (ocr.results.get(key)) return;
  ocr.results.set(key, {
    bufferHash,
    fileName: source.fileName,
    pages: stored.map(toResultPage),
    cachedAt: Date.now(),
    estimatedBytes: ocr.pages.estimateBytes(stored),
  });
}
