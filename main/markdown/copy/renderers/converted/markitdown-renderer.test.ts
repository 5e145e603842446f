/*
 * Runs the renderer on a small Word file made in memory, through the real conversion program, and
 * compares the Markdown, page spans and warnings. Every test gets a temporary folder of its own,
 * which must be empty again at the end, so the failing conversions also show that nothing is left
 * behind. The time limits are checked by themselves, without a conversion.
 */
import { readdirSync } from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MarkdownExportRequest } from '#main/markdown/copy/records/export-request.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { makeDocx, PICTURE, paragraph, picture, table } from '#tests/helpers/documents/docx-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { MarkitdownRenderer, markitdownLimits } from './markitdown-renderer.ts';

const MIB = 1024 * 1024;
/**
 * Holds exactly one picture under word/media, which is the 1 in the warning that the first test
 * expects.
 */
const DOCX = makeDocx({
  body: ['合同', table(['甲', '乙'], ['丙', '丁']), paragraph(picture('media/image1.png'))],
  parts: { 'word/media/image1.png': PICTURE },
});

const requestOf = (more: Partial<MarkdownExportRequest> = {}) =>
  ({ sourceKind: 'docx', sourceBuffer: DOCX, ...more }) as MarkdownExportRequest;

const imageLine = (order: number, imageId: number, text: string) => ({
  order,
  text,
  sourceRegion: 'image',
  quality: { source: 'ocr' },
  structure: { docx: { imageId } },
});

let temporary: string;

// Node takes its temporary folder from TMPDIR on POSIX systems and from TEMP on Windows, so both
// are set.
beforeEach(async () => {
  temporary = await temporaryFolder();
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, temporary);
});

afterEach(() => {
  vi.unstubAllEnvs();
  expect(readdirSync(temporary)).toEqual([]);
});

test('gives the file as one page, and says that nobody has read its pictures', async () => {
  const renderer = new MarkitdownRenderer();
  expect(renderer.canRender(requestOf())).toBe(true);
  expect(renderer.canRender(requestOf({ sourceKind: 'image' }))).toBe(false);
  const markdown = '合同\n\n| 甲 | 乙 |\n| --- | --- |\n| 丙 | 丁 |\n';
  expect(await renderer.render(requestOf())).toMatchObject({
    markdown,
    nonBlankPageNumbers: [1],
    pageSpans: [{ pageNumber: 1, start: 0, end: markdown.length }],
    warnings: ['docx-images-not-reviewed:1'],
  });
});

// The units come out of order and one is blank. Sorted, picture 0 has two lines and picture 1 has
// one, hence "2:3" for two pictures and three lines. Headings count from 1, so `imageId` 0 is 图片
// 1.
test('appends what the review read in the pictures', async () => {
  const units = [
    imageLine(2, 0, '1. 甲*'),
    imageLine(5, 1, ' 丙 '),
    imageLine(3, 0, '乙'),
    imageLine(4, 0, ' '),
  ];
  const canonicalDocument = { units } as unknown as CanonicalDocumentSidecar;
  const { markdown, warnings } = await new MarkitdownRenderer().render(requestOf({ canonicalDocument }));
  expect(markdown.slice(markdown.indexOf('##'))).toBe(
    '## 图片识别文字\n\n\n\n### 图片 1\n\n1\\. 甲\\*\n\n乙\n\n### 图片 2\n\n丙\n',
  );
  expect(warnings).toEqual(['docx-image-ocr-appended:2:3']);
});

// One case each for too little memory, too little room for output, and bytes that are no archive.
// `afterEach` then looks for leftovers.
test.each([
  ['markitdown_memory_limit_exceeded', DOCX, { memoryLimitBytes: MIB }],
  ['markitdown_conversion_failed: ', DOCX, { outputLimitBytes: 10 }],
  ['markitdown_conversion_failed: ', Buffer.from('no archive'), {}],
])('a conversion that fails leaves no file (%s)', async (message, sourceBuffer, limits) => {
  const rendering = new MarkitdownRenderer(limits).render(requestOf({ sourceBuffer }));
  await expect(rendering).rejects.toThrow(message);
});

// Up to 5 MiB gives 60 seconds, and one byte more already counts as a whole MiB: 63. For 44 MiB it
// is 60 + 39 × 3 = 177, and for 100 MiB the sum of 345 is cut to 180.
test('larger files get more time, up to three minutes', () => {
  const secondsFor = (bytes: number) => markitdownLimits(bytes).timeoutMs / 1000;
  expect([5 * MIB, 5 * MIB + 1, 44 * MIB, 100 * MIB].map(secondsFor)).toEqual([60, 63, 177, 180]);
});
