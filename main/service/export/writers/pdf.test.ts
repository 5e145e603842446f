/*
 * Sends made-up scans through preparePdfAsDocx and compares the words of the Word file that comes
 * out. The scans are built from plain lines whose boxes follow from the index of each character,
 * so that offsets and boxes can be worked out together. Each test puts findings, kept places or
 * deleted pages into a request, which writtenText runs and reads back as bare text. The outputs
 * share one temporary folder, which goes once the tests are over.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it, test } from 'vitest';
import { fromPdfOcrPages } from '#main/canonical/sidecar/from-pdf-ocr.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import { readDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { preparePdfAsDocx } from './pdf.ts';
import type { ApplyTask } from './task.ts';

const folder = mkdtempSync(join(tmpdir(), 'pdf-copies-'));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * The tests count on these characters: in the first line the names stand at 0 and 8, the amounts
 * at 4 and 12.
 */
const LINES = [
  '覃玉海付80元，覃玉海收80元。',
  '清和80元商行由覃玉海到场。',
  '清和80元商行盖章，覃玉海离场。',
];
const SIZE = 20;
const PAGE = { pageNumber: 1, pageWidth: 1500, pageHeight: 2000 };
/**
 * Every character is a square of 20, and lines are 60 apart. Characters 4 to 6 of the second line
 * get x 80, y 60, width 60 and height 20.
 */
const boxOf = (line: number, from: number, length: number) => ({
  ...{ x: SIZE * from, y: 3 * SIZE * line, width: SIZE * length, height: SIZE, pageNumber: 1 },
});

const scan = fromPdfOcrPages({
  fileName: 'a.pdf',
  fileType: 'scanned_pdf',
  pages: [
    {
      ...PAGE,
      ocrText: LINES.join('\n'),
      lines: LINES.map((text, line) => ({
        text,
        bbox: boxOf(line, 0, text.length),
        charBoxes: [...text].map((char, at) => ({ char, bbox: cornersOf(boxOf(line, at, 1)) })),
      })),
    },
  ],
});

/**
 * Without an index the first occurrence in the line is taken. The offsets count over the whole
 * document, the box within the page.
 */
function found(original: string, line: number, at = LINES[line].indexOf(original)): PIIMatch {
  const start = scan.units[line].globalStart + at;
  const bbox = boxOf(line, at, original.length);
  // 1500 by 2000 pixels stand for 600 by 800 points, which is 2.5 pixels to a point in both
  // directions.
  const space = { ocrImageWidth: 1500, ocrImageHeight: 2000, ocrCropWidthPts: 600, ocrCropHeightPts: 800 };
  return {
    ...{ type: 'name_cn', original, masked: '某', position: { start, end: start + original.length } },
    ...{ confidence: 1, pageNumber: 1, meta: { ...space, bbox } },
  };
}

/** The user has framed it, and more of it was read than before. */
function framed(line: number, at?: number): PIIMatch {
  const { meta, ...match } = found('80元', line, at);
  const text = '1,580元';
  // The batch id is made of line and index, so that two amounts framed in one line don't share
  // one.
  const amount: PIIMatchMeta = {
    regionAmountBatchId: `${line} ${at}`,
    regionAmountEvidence: { ...PAGE, text, bbox: meta.bbox! },
  };
  // An empty span leads to no text, so the place of the amount has to come from its box.
  const position = { start: 0, end: 0 };
  return { ...match, type: 'contract_amount', original: text, position, meta: { ...meta, ...amount } };
}

async function writtenText(request: object, canonicalDocument = scan): Promise<string> {
  const task = {
    ...{ request: { reviewDocumentText: canonicalDocument.text, ...request }, canonicalDocument },
    ...{ fileName: 'a.pdf', source: {}, replacedFiles: new Set() },
    ...{ signal: new AbortController().signal, report: () => undefined, addCleanupPath: () => undefined },
  } as unknown as ApplyTask;
  // The requests bring a review text, so asking the reader for one makes the test fail.
  const prepared = await preparePdfAsDocx(task, () => Promise.reject(new Error('It was reviewed.')));
  if ('failure' in prepared) throw new Error(prepared.failure);
  const { outputPath } = await prepared.write(join(folder, 'a.docx'));
  // Dropping the tags joins the paragraphs without a break, which is why the expected texts have
  // none.
  return readDocx(readFileSync(outputPath))
    .text('word/document.xml')
    .replace(/<[^>]*>/g, '');
}

test('amounts from framed regions move what is masked and what stays readable', async () => {
  // 1,580元 is three characters longer than 80元, so the kept name at 8 has to be found three
  // further on and stay readable. The firm's name on the second line holds a framed amount, and
  // both come out as one mask.
  const request = {
    matches: [
      ...[framed(0), framed(0, 12), framed(1)],
      ...[found('覃玉海', 0), found('清和80元商行', 1), found('清和80元商行', 2), found('覃玉海', 2)],
    ],
    keptMatches: [found('覃玉海', 0, 8)],
  };
  // The name on the second line carries no mark, and is masked as the others are.
  expect(await writtenText(request)).toBe('某付某，覃玉海收某。某由某到场。某盖章，某离场。');
});

test('a finding whose original is hidden is masked by its text', async () => {
  const hidden = { ...found('覃玉海', 0), original: '***', text: '覃玉海' };
  // Only one place is marked, yet the name stands in four, two of them in the first line, and all
  // four are masked.
  expect(await writtenText({ matches: [hidden] })).toBe(LINES.join('').replaceAll('覃玉海', '某'));
});

describe('without some of its pages', () => {
  const scanOf = (...texts: string[]) =>
    fromPdfOcrPages({
      fileName: 'a.pdf',
      fileType: 'scanned_pdf',
      pages: texts.map((text, at) => {
        const lines = text
          .split('\n')
          .map((each, line) => ({ text: each, bbox: boxOf(line, 0, each.length) }));
        return { ...PAGE, pageNumber: at + 1, ocrText: text, lines };
      }),
    });
  const document = scanOf('甲：覃玉海。', '乙：覃玉海。', '丙：覃玉海。', '丁：覃玉海。');
  // Each page is a single line and so a single unit, and the name begins behind two characters, as
  // in 甲：.
  const onPage = (pageNumber: number): PIIMatch => {
    const match = found('覃玉海', 0);
    const start = document.units[pageNumber - 1].globalStart + 2;
    const bbox = { ...match.meta.bbox!, pageNumber };
    return { ...match, pageNumber, position: { start, end: start + 3 }, meta: { ...match.meta, bbox } };
  };

  // The name carries a mark on the second page alone.
  it.each([
    ['before', [1], [3], '乙：某。丙：覃玉海。丁：某。'],
    ['after', [4], [3], '甲：某。乙：某。丙：覃玉海。'],
    ['between', [3], [4], '甲：某。乙：某。丁：覃玉海。'],
    ['where it was left readable', [3], [3], '甲：某。乙：某。丁：某。'],
  ])('a name is readable where the user left it: %s', async (_case, deletedPageNumbers, kept, text) => {
    // A kept place leaves the name readable there alone. In the last case the kept place goes with
    // page 3, and the names on pages 1 and 4 are masked.
    const request = { matches: [onPage(2)], keptMatches: kept.map(onPage), deletedPageNumbers };
    expect(await writtenText(request, document)).toBe(text);
  });

  it.each([
    ['what is left of a name', [1], '合同某到场，某离场。'],
    ['both halves of a name, beside the margins of their pages', [], '甲：某第1页合同到场，某离场。'],
  ])('hides %s, and the whole name elsewhere', async (_case, deletedPageNumbers, text) => {
    const twoPages = scanOf('甲：覃玉\n第1页', '合同\n海到场，覃玉海离场。');
    const bboxes = [boxOf(0, 2, 2), { ...boxOf(1, 0, 1), pageNumber: 2 }];
    const match = found('覃玉海', 0);
    // The span runs from 覃 on the first page to 海 on the second and takes in 第1页 and 合同, which
    // don't belong to the name and have to stay readable.
    const position = { start: 2, end: twoPages.text.indexOf('海') + 1 };
    const wrapped = { ...match, position, meta: { ...match.meta, bboxes } };
    expect(await writtenText({ matches: [wrapped], deletedPageNumbers }, twoPages)).toBe(text);
  });

  it('shows the first lines of two pages that are alike only by their masks', async () => {
    const parties = scanOf('被告：覃玉海。\n甲方付款。', '被告：韦承志。\n乙方交货。');
    const names = ['覃玉海', '韦承志'].map((original, at): PIIMatch => {
      const start = parties.text.indexOf(original);
      const match = found('覃玉海', 0);
      const bbox = { ...boxOf(0, 3, 3), pageNumber: at + 1 };
      const position = { start, end: start + 3 };
      return { ...match, original, position, pageNumber: at + 1, meta: { ...match.meta, bbox } };
    });
    // Both first lines read 被告：某。 once they are masked, but they differed before, so neither may
    // be dropped as a repeat of the other.
    expect(await writtenText({ matches: names }, parties)).toBe('被告：某。甲方付款。被告：某。乙方交货。');
  });
});
