/*
 * Checks whether DoubtfulFonts takes a page by its text, by text and picture, or by the picture
 * alone. A stub client reports the glyphs in doubt with a sheet of them, a stub recognizer reads
 * that sheet as one line, and the client then confirms or rejects the readings that differ. The
 * analyses are recorded too, since the last one has to fit the result.
 */
import { expect, test } from 'vitest';
import type { GlyphReading, GlyphSheet } from '#main/pdf/glyphs/glyph-check.ts';
import type { PdfRenderer } from '#main/pdf/render/pdf-render-client.ts';
import type { AnalyzedPdfPage, PdfRenderRequest } from '#main/pdf/render/render-protocol.ts';
import { DoubtfulFonts } from './doubtful-fonts.ts';

/**
 * One row in which each character is its own glyph id, in columns of equal width: two characters
 * get 50 each. It is called only for a text that isn't empty, so the width is never divided by
 * zero.
 */
const sheetOf = (text: string): GlyphSheet => ({
  png: new Uint8Array(1),
  width: 100,
  height: 20,
  columnWidth: 100 / text.length,
  rowHeight: 20,
  rows: [[...text].map((character) => ({ id: character, text: character }))],
});
const plain = { pageNumber: 1, imagePlan: null, drawnFontIds: [], warnings: [] };
/**
 * Both the font id and the warning are needed for the text to count as drawn; with one missing,
 * the page would go the way of `plain`.
 */
const drawn = {
  ...plain,
  drawnFontIds: ['drawn'],
  warnings: ['unmapped_text_provenance'],
  watermarkEvidence: [],
  items: [{ str: '原告张三', fontName: 'drawn' }],
};

interface Case {
  page?: object;
  /** Of the page, when the text of its drawn fonts counts. */
  trusting?: object;
  /**
   * Left out, the check reports no doubt and sends no sheet, so nothing is read.
   */
  inDoubt?: string;
  /** What is read of those in doubt; nothing on a machine that can't read. */
  read?: string;
  /** Whether the outlines agree with what was read. */
  isConfirmed?: boolean;
}

test.each<[string, Case, string]>([
  ['its glyphs are those that the file says', {}, 'text'],
  ['what is in doubt reads as the file says', { inDoubt: '张传', read: '张传' }, 'text'],
  ['a name is drawn with another character', { inDoubt: '张传', read: '张伟' }, 'text and picture'],
  ['a glyph isn’t read at all', { inDoubt: '张传信', read: '张信' }, 'text'],
  ['recognition errs, as the outlines show', { inDoubt: '张传', read: '张伟', isConfirmed: false }, 'text'],
  ['nothing can be read', { inDoubt: '张传' }, 'text'],
  ['drawn fonts are right', { page: drawn }, 'trusted'],
  ['drawn fonts are wrong', { page: drawn, inDoubt: '传', read: '伟' }, 'picture'],
  ['drawn fonts can’t be read', { page: drawn, inDoubt: '传' }, 'picture'],
  [
    'a drawn font has no character for a glyph',
    { page: drawn, trusting: { items: [{ str: '张\ue000', fontName: 'drawn' }] } },
    'picture',
  ],
  [
    'nobody else would find the watermark of a drawn font',
    { page: drawn, trusting: { watermarkEvidence: [{}] } },
    'picture',
  ],
])('how a page is read where %s', async (_case, given, expected) => {
  const { page = plain, trusting = {}, inDoubt = '', read, isConfirmed = true } = given;
  const request = async (message: PdfRenderRequest) => {
    if (message.method === 'checkGlyphs')
      return { inDoubt: [...inDoubt], ...(inDoubt && { sheet: sheetOf(inDoubt) }) };
    // The only other request is compareReadings, and the ids it answers are those held to be
    // wrong.
    const { readings } = message as { readings: GlyphReading[] };
    return isConfirmed ? readings.map(({ id }) => id) : [];
  };
  const bbox = { x: 0, y: 0, width: 100, height: 20 };
  const readSample = async () => (read === undefined ? undefined : [{ text: read, bbox }]);
  const client = { request } as Pick<PdfRenderer, 'request'>;
  const fonts = new DoubtfulFonts({ options: {} }, client, { readSample });
  // A drawn page that is refused leaves false, true, false here, a trusted one false, true, and a
  // plain one a single false.
  const analyses: boolean[] = [];
  const result = await fonts.read(async (trusts) => {
    analyses.push(trusts);
    // Only the trusting analysis carries `trusts`, which shows below which of the two came back.
    return { ...page, ...(trusts && { ...trusting, trusts }) } as unknown as AnalyzedPdfPage;
  });
  const isPicture = result.imagePlan?.mode === 'full-page';
  const how = 'trusts' in result ? 'trusted' : isPicture ? 'text and picture' : 'text';
  // A refused drawn page comes back as the cautious fixture, whose plan is null, so it looks like
  // 'text' although the case means the picture.
  expect(page === drawn && how === 'text' ? 'picture' : how).toBe(expected);
  // What was found last is what the page is drawn without.
  expect(analyses.at(-1)).toBe(expected === 'trusted');
});
