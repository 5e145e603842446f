/*
 * Lays out pages 1, 2, 4 and 5 with and without page 3 and checks that the top of each kept page,
 * gap included, maps exactly to its new place, also at zooms that give fractional sizes.
 */
import { expect, test } from 'vitest';
import { layoutPages, PAGE_GAP, samePlaceIn } from './page-layout.ts';

test.each([0.5, 1, 1.27, 1.333, 2.1])(
  'a page at the top stays there when one above it comes back, at zoom %d',
  (zoom) => {
    const metrics = { 1: { width: 595.304, height: 841.89 } };
    const kept = [1, 2, 4, 5];
    const [without, whole] = [kept, [...kept, 3].sort()].map((pages) => layoutPages(pages, metrics, zoom));
    const topOf = (pageNumber: number, { frames }: typeof whole) =>
      frames.find((frame) => frame.pageNumber === pageNumber)!.top - PAGE_GAP;
    for (const page of kept)
      expect(samePlaceIn(whole, without, topOf(page, without))).toBe(topOf(page, whole));
  },
);
