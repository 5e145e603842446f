import { expect, test } from 'vitest';
import { loadPdfLibrary } from './pdf-library.ts';

test('the library leaves the functions that the whole process uses as they are', async () => {
  const own = [JSON.parse, JSON.stringify, Array.prototype.push];
  await loadPdfLibrary();
  expect([JSON.parse, JSON.stringify, Array.prototype.push]).toEqual(own);
});
