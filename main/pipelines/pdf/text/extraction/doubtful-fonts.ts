// A font tells by a table of its own which characters its glyphs stand for. Where a page draws something else, the page is
// read as a picture.
import type { GlyphSheet } from '#main/pdf/glyphs/glyph-check.ts';
import type { PdfRenderer } from '#main/pdf/render/pdf-render-client.ts';
import type { AnalyzedPdfPage } from '#main/pdf/render/render-protocol.ts';
import { unplannedPage } from '../road-reading.ts';
import { passOnCancellation, type TextPdfRun } from '../text-pdf-run.ts';
import { differentReadings } from './glyph-readings.ts';
import type { PagePictures } from './page-pictures.ts';

/** The places that no script has taken, and the free ones: what a font says of glyphs that it has no character for. */
const NO_CHARACTER = /[\p{Co}\p{Cc}\p{Cn}\p{Cs}\ufffd]/u;

/** Of one document. */
export class DoubtfulFonts {
  readonly #run: Pick<TextPdfRun, 'options'>;
  readonly #client: Pick<PdfRenderer, 'request'>;
  readonly #pictures: Pick<PagePictures, 'readSample'>;
  /** Glyphs that show something else than the file says. */
  readonly #wrong = new Set<string>();
  readonly #unread = new Set<string>();

  constructor(
    run: Pick<TextPdfRun, 'options'>,
    client: Pick<PdfRenderer, 'request'>,
    pictures: Pick<PagePictures, 'readSample'>,
  ) {
    this.#run = run;
    this.#client = client;
    this.#pictures = pictures;
  }

  /**
   * The page as it is to be read, by its text or as a picture too. Browsers write many Chinese fonts as drawings, whose text
   * counts only where it is right. That of other fonts stays beside what is read, since a handwriting font is easily misread.
   */
  async read(analyze: (trustsDrawnFonts: boolean) => Promise<AnalyzedPdfPage>): Promise<AnalyzedPdfPage> {
    const cautious = await analyze(false);
    const { drawnFontIds, warnings } = cautious;
    const hasDrawnText = drawnFontIds.length > 0 && warnings.includes('unmapped_text_provenance');
    if (!hasDrawnText) {
      const isWrong = cautious.imagePlan?.mode !== 'full-page' && (await this.#isRight(cautious)) === false;
      return !isWrong ? cautious : { ...cautious, imagePlan: unplannedPage(cautious.pageNumber) };
    }
    const trusting = await analyze(true);
    const isRight = isWorthComparing(trusting, cautious) && (await this.#isRight(trusting));
    // The process that draws the page leaves out the watermarks that it found last.
    return isRight ? trusting : analyze(false);
  }

  /** Nothing where that can't be told on this machine. */
  async #isRight({ pageNumber }: AnalyzedPdfPage): Promise<boolean | undefined> {
    const report = await this.#client
      .request({ method: 'checkGlyphs', pageNumber })
      .catch((error: unknown) => passOnCancellation(this.#run, error));
    if (!report) return undefined;
    const { inDoubt, sheet, hasTooMany } = report;
    if (hasTooMany) return false;
    if (sheet) await this.#read(sheet);
    if (inDoubt.some((id) => this.#wrong.has(id))) return false;
    return inDoubt.some((id) => this.#unread.has(id)) ? undefined : true;
  }

  async #read(sheet: GlyphSheet): Promise<void> {
    const lines = await this.#pictures
      .readSample(sheet)
      .catch((error: unknown) => passOnCancellation(this.#run, error));
    if (!lines) for (const { id } of sheet.rows.flat()) this.#unread.add(id);
    const readings = differentReadings(sheet, lines ?? []);
    if (readings.length === 0) return;
    for (const id of await this.#client.request({ method: 'compareReadings', readings })) this.#wrong.add(id);
  }
}

function isWorthComparing(trusting: AnalyzedPdfPage, cautious: AnalyzedPdfPage): boolean {
  if (trusting.imagePlan?.mode === 'full-page') return false;
  // The review and the export look for watermarks without comparing, and would not find these.
  if (trusting.watermarkEvidence.length > cautious.watermarkEvidence.length) return false;
  return !trusting.items.some(
    ({ str, fontName }) => trusting.drawnFontIds.includes(fontName) && NO_CHARACTER.test(str),
  );
}
