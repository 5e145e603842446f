// A font tells by a table of its own which characters its glyphs stand for, and only the drawn page shows whether that is
// true. So a few words of each font are read again, once in a document.
import type { AnalyzedPdfPage } from '#main/pdf/render/render-protocol.ts';
import { unplannedPage } from '../road-reading.ts';
import { passOnCancellation, type TextPdfRun } from '../text-pdf-run.ts';
import type { PagePictures } from './page-pictures.ts';

const LETTERS = /[\p{L}\p{N}]/gu;
/** What has been read of a font is little on a cover, and enough from here on. */
const ENOUGH = 20;
const MUCH_MORE = 2;

/** Of one document. */
export class DoubtfulFonts {
  /** Of each font, how many letters the page had on which it was read. */
  readonly #lettersRead = new Map<string, number>();
  readonly #doubtful = new Set<string>();

  /**
   * The page as it is to be read: as a picture too, where one of its fonts shows something else than the file says. The text
   * of the file stays beside what is read, since a handwriting font is easily misread.
   */
  async check(
    run: Pick<TextPdfRun, 'options'>,
    page: AnalyzedPdfPage,
    pictures: Pick<PagePictures, 'compareTypefaces'>,
  ): Promise<AnalyzedPdfPage> {
    if (page.imagePlan?.mode === 'full-page') return page;
    const letters = countLetters(page);
    const due = [...letters].filter(([font, count]) => this.#isDue(font, count)).map(([font]) => font);
    if (due.length > 0) {
      const verdicts = await pictures
        .compareTypefaces(page, Object.fromEntries(due.map((font) => [font, font])))
        .catch((error: unknown) => passOnCancellation(run, error));
      for (const font of due) {
        this.#lettersRead.set(font, letters.get(font)!);
        if (verdicts?.get(font) === false) this.#doubtful.add(font);
      }
    }
    const isDoubtful = [...letters.keys()].some((font) => this.#doubtful.has(font));
    return isDoubtful ? { ...page, imagePlan: unplannedPage(page.pageNumber) } : page;
  }

  #isDue(font: string, letters: number): boolean {
    const read = this.#lettersRead.get(font) ?? 1;
    return read < ENOUGH && letters >= MUCH_MORE * read;
  }
}

function countLetters({ items, embeddedFontIds }: AnalyzedPdfPage): Map<string, number> {
  const letters = new Map<string, number>();
  for (const { str, fontName, role } of items) {
    const count = str.match(LETTERS)?.length ?? 0;
    if (role !== 'body' || count === 0 || !embeddedFontIds.includes(fontName)) continue;
    letters.set(fontName, (letters.get(fontName) ?? 0) + count);
  }
  return letters;
}
