import { expect, test } from 'vitest';
import { type BandBlock, detectRunningHeadersFooters } from './running-headers-footers.ts';

const block = (text: string, y: number, fields: Partial<BandBlock> = {}): BandBlock => ({
  unitId: text,
  text,
  x: 50,
  y,
  width: 100,
  height: 10,
  fontSize: 10,
  ...fields,
});

function regions(pageCount: number, blocksOf: (pageNumber: number) => BandBlock[]) {
  const pages = Array.from({ length: pageCount }, (_, index) => ({
    pageNumber: index + 1,
    pageWidth: 595,
    pageHeight: 842,
    blocks: blocksOf(index + 1),
  }));
  return detectRunningHeadersFooters(pages, 'f').pages[0]?.regions ?? [];
}

test.each([
  [3, '第 # 页', 10, [{ confidence: 0.9, lineage: 'repeat-pattern' }]],
  [2, '第 # 页', 10, [{ confidence: 0.7, lineage: 'position-band' }]],
  [2, '第 # 页', 0, []],
  [5, '#', 10, [{ lineage: 'position-band' }]],
])('%i pages with the footer "%s" in size %i', (pageCount, text, fontSize, expected) => {
  expect(
    regions(pageCount, (page) => [block(text.replace('#', `${page}`), 810, { fontSize })]),
  ).toMatchObject(expected);
});

test('only the two small blocks nearest to each edge count', () => {
  const blocks = [50, 30, 10, 400, 780, 800, 820].map((y) => block(`${y}`, y));
  const found = regions(1, () => [block('title', 0, { height: 40 }), ...blocks]);
  expect(found.map(({ kind, unitIds }) => `${kind} ${unitIds}`)).toEqual([
    'header 10',
    'header 30',
    'footer 820',
    'footer 800',
  ]);
});
