/*
 * Checks whether readDrawnFonts returns the page that trusts its drawn fonts or the cautious one.
 * Each case changes a field of the trusting page or the answer of the second reading, which may
 * also be missing or fail.
 */
import { expect, test, vi } from 'vitest';
import type { AnalyzedPdfPage } from '#main/pdf/render/render-protocol.ts';
import { readDrawnFonts } from './drawn-fonts.ts';

/**
 * The drawn font and the warning get it past the early return, without which no second analysis
 * would take place.
 */
const cautious = {
  drawnFonts: { drawn: 'Song' },
  warnings: ['unmapped_text_provenance'],
  imagePlan: { mode: 'full-page' },
  watermarkEvidence: [],
  items: [],
} as unknown as AnalyzedPdfPage;
const item = (str: string, fontName = 'drawn') => ({ str, fontName });

// Where the answer is true and the page still isn't trusted, a check before the second reading
// must have refused it. With 綦, one character of five is drawn, less than half.
test.each<[string, object, boolean | undefined | Error, boolean]>([
  ['reads the same', {}, true, true],
  ['reads something else', {}, false, false],
  ['reads nothing on this machine', {}, undefined, false],
  ['fails', {}, new Error('killed'), false],
  [
    'is not asked about a few drawn characters',
    { items: [item('綦'), item('原告到庭', 'font')] },
    true,
    false,
  ],
  ['is not asked about glyphs without a character', { items: [item('原告\ue000到庭')] }, true, false],
  ['is not asked where the page has to be read anyway', { imagePlan: { mode: 'full-page' } }, true, false],
  ['is not asked where nobody else would find the watermark', { watermarkEvidence: [{}] }, true, false],
])('the text of a drawn font counts when a second reading %s', async (_case, fields, answer, isTrusted) => {
  // Unchanged, it passes those checks, as all six characters are drawn; `fields` comes last to
  // spoil one of them.
  const trusting = {
    ...cautious,
    imagePlan: null,
    items: [item('原告张三到庭')],
    ...fields,
  } as AnalyzedPdfPage;
  const analyze = vi.fn(async (trusts: boolean) => (trusts ? trusting : cautious));
  const showsDrawnText = async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const page = await readDrawnFonts({ options: {} }, cautious, analyze, { showsDrawnText });
  expect(page).toBe(isTrusted ? trusting : cautious);
  // What was found last is what the page is drawn without.
  expect(analyze).toHaveBeenLastCalledWith(isTrusted);
});
