import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { type DetectionCacheEntry, DetectionResultCache } from './detection-result-cache.ts';

const MIB = 1024 * 1024;

function entry(estimatedBytes = 1024, fileName = 'a.pdf'): DetectionCacheEntry {
  return { bufferHash: '', fileName, pages: [], cachedAt: 0, estimatedBytes };
}

test('the least recently used document leaves first, by number and by size', () => {
  const cache = new DetectionResultCache();
  for (let index = 0; index < 10; index += 1) cache.set(cache.generateKey(`h${index}`), entry());
  expect(cache.lookupPagesForBuffer('h0', 'another name')).not.toBeNull();
  cache.set(cache.generateKey('h10'), entry());
  expect(cache.get('h0:paddle:default')).toBeDefined();
  expect(cache.get('h1:paddle:default')).toBeUndefined();
  cache.set('h0:paddle:default', entry(2048));
  expect(cache.stats()).toMatchObject({ files: 10, estimatedBytes: 9 * 1024 + 2048 });

  cache.clear();
  for (const key of ['a', 'b', 'c']) cache.set(key, entry(60 * MIB));
  expect([cache.get('a'), cache.stats().files]).toEqual([undefined, 2]);
  cache.set('huge', entry(200 * MIB));
  expect(cache.stats().files).toBe(2);
});

test('a document is cleared by its full hash under every engine, or by its name', () => {
  const cache = new DetectionResultCache();
  const bytes = Buffer.from('document');
  const hash = cache.calculateBufferHash(bytes);
  cache.set(cache.generateKey(hash), entry());
  cache.set(cache.generateKey(hash, 'other:2'), entry());
  cache.set(cache.generateKey('0'.repeat(16)), entry(1024, 'b.pdf'));
  expect(cache.lookupPagesForBuffer(hash, '', 'third:1')).toBeNull();
  const fullHash = createHash('sha256').update(bytes).digest('hex');
  expect(cache.clear({ bufferHashes: [fullHash] })).toBe(2);
  expect(cache.clear({ fileNames: ['b.pdf'] })).toBe(1);
  expect(cache.stats().estimatedBytes).toBe(0);
});
