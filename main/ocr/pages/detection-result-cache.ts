// The recognised pages of the documents that were read last. Recognising them again costs seconds to minutes.

import { sha256 } from '#main/base/sha256.ts';
import type { OcrPage } from '#shared/ocr-page.ts';

const MAX_SIZE = 10;
const MAX_BYTES = 128 * 1024 * 1024;
const HASH_DIGITS = 16;
const DEFAULT_SCOPE = 'paddle:default';

export interface DetectionCacheEntry {
  bufferHash: string;
  fileName: string;
  pages: OcrPage[];
  cachedAt: number;
  estimatedBytes?: number;
}

export interface CacheFilter {
  /** Short or full SHA-256 of the documents. */
  bufferHashes?: readonly string[];
  fileNames?: readonly string[];
}

let shared: DetectionResultCache | undefined;

export class DetectionResultCache {
  /** Least recently used first. */
  private readonly entries = new Map<string, DetectionCacheEntry>();
  private estimatedBytes = 0;

  static shared(): DetectionResultCache {
    shared ??= new DetectionResultCache();
    return shared;
  }

  calculateBufferHash(bytes: Uint8Array): string {
    return sha256(bytes).slice(0, HASH_DIGITS);
  }

  /** Pages that another engine recognised are other pages. */
  generateKey(bufferHash: string, scopeSuffix = DEFAULT_SCOPE): string {
    return `${bufferHash}:${scopeSuffix}`;
  }

  get(key: string): DetectionCacheEntry | undefined {
    return this.entries.get(key);
  }

  /** The name plays no part: the same bytes under two names are one document. */
  lookupPagesForBuffer(
    bufferHash: string,
    _fileName: string,
    scopeSuffix = DEFAULT_SCOPE,
  ): DetectionCacheEntry | null {
    const key = this.generateKey(bufferHash, scopeSuffix);
    const entry = this.entries.get(key);
    if (!entry) return null;
    this.entries.delete(key);
    this.entries.set(key, entry);
    return entry;
  }

  /** An entry larger than the whole budget is kept all the same. */
  set(key: string, entry: DetectionCacheEntry): void {
    this.delete(key);
    while (this.entries.size >= MAX_SIZE) this.dropOldest();
    this.estimatedBytes += entry.estimatedBytes ?? 0;
    while (this.estimatedBytes > MAX_BYTES && this.entries.size > 1) this.dropOldest();
    this.entries.set(key, entry);
  }

  delete(key: string): void {
    const entry = this.entries.get(key);
    if (!entry) return;
    this.entries.delete(key);
    this.estimatedBytes = Math.max(0, this.estimatedBytes - (entry.estimatedBytes ?? 0));
  }

  /** Without a filter everything goes. Answers how many documents went. */
  clear(filter?: CacheFilter): number {
    const hashes = new Set(filter?.bufferHashes?.map((hash) => hash.slice(0, HASH_DIGITS)));
    const names = (filter?.fileNames ?? []).filter((name) => name !== '');
    const isNamed = (fileName: string) => names.some((name) => fileName.includes(name));
    const keys = [...this.entries]
      .filter(([key, { fileName }]) => !filter || hashes.has(key.split(':')[0]) || isNamed(fileName))
      .map(([key]) => key);
    for (const key of keys) this.delete(key);
    return keys.length;
  }

  stats(): { files: number; estimatedBytes: number; maxBytes: number } {
    return { files: this.entries.size, estimatedBytes: this.estimatedBytes, maxBytes: MAX_BYTES };
  }

  private dropOldest(): void {
    this.delete(this.entries.keys().next().value!);
  }
}

/** The pages that an OCR engine recognised in this document before; without a scope, the built-in one. */
export function lookupOcrPagesForBuffer(bytes: Uint8Array, ocrScope?: string): OcrPage[] | null {
  const cache = DetectionResultCache.shared();
  return cache.lookupPagesForBuffer(cache.calculateBufferHash(bytes), '', ocrScope)?.pages ?? null;
}
