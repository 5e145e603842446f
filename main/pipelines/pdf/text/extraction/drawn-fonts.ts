// Browsers write many Chinese fonts as drawings, which needn't show what the file says. It nearly always does, and to
// read a few words again takes a fraction of the time that reading the page would.
import type { AnalyzedPdfPage } from '#main/pdf/render/render-protocol.ts';
import { passOnCancellation, type TextPdfRun } from '../text-pdf-run.ts';
import type { PagePictures } from './page-pictures.ts';

/** A few drawn words amid other text are hardly in the sample. Some programs draw only the characters that a font lacks. */
const MIN_SHARE = 0.5;
/** The places that no script has taken, and the free ones: what a font says of glyphs that it has no character for. */
const NO_CHARACTER = /[\p{Co}\p{Cc}\p{Cn}\p{Cs}\ufffd]/u;

/**
 * The page with the text of its drawn fonts, where that is what it shows.
 * @param cautious The page without it.
 */
export async function readDrawnFonts(
  run: Pick<TextPdfRun, 'options'>,
  cautious: AnalyzedPdfPage,
  analyze: (trustsDrawnFonts: boolean) => Promise<AnalyzedPdfPage>,
  pictures: Pick<PagePictures, 'showsDrawnText'>,
): Promise<AnalyzedPdfPage> {
  const { drawnFonts, warnings } = cautious;
  if (Object.keys(drawnFonts).length === 0 || !warnings.includes('unmapped_text_provenance')) return cautious;
  const trusting = await analyze(true);
  const isRight =
    isWorthComparing(trusting, cautious) &&
    (await pictures.showsDrawnText(trusting).catch((error: unknown) => passOnCancellation(run, error)));
  // The process that draws the page leaves out the watermarks that it found last.
  return isRight ? trusting : analyze(false);
}

function isWorthComparing(trusting: AnalyzedPdfPage, cautious: AnalyzedPdfPage): boolean {
  if (trusting.imagePlan?.mode === 'full-page') return false;
  // The review and the export look for watermarks without comparing, and would not find these.
  if (trusting.watermarkEvidence.length > cautious.watermarkEvidence.length) return false;
  let [all, drawn] = [0, 0];
  for (const { str, fontName } of trusting.items) {
    all += str.length;
    if (!(fontName in trusting.drawnFonts)) continue;
    if (NO_CHARACTER.test(str)) return false;
    drawn += str.length;
  }
  return drawn >= MIN_SHARE * all;
}
