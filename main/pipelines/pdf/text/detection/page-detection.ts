// Searches each page as soon as it is read, so that review can begin before the last one is.
import type { VisualTableSearch } from '#main/canonical/document-tables/visual/visual-table-entities.ts';
import { withCovered } from '#main/engine/detection-order.ts';
import { withPrintedFields } from '#main/entities/fields/printed-fields.ts';
import { addScreenshotFields } from '#main/entities/fields/screenshot-fields.ts';
import { withWholeSum } from '#main/entities/fields/whole-sums.ts';
import { findChatSenders, type PlacedLine } from '#main/pipelines/pictures/chat-senders.ts';
import { withSignedNames } from '#main/pipelines/pictures/signed-names.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { SourceCharBox } from '#shared/geometry/boxes.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import { PDF_SOURCE_PIPELINE_VERSION } from '#shared/pdf/page-geometry.ts';
import type { PdfSourcePage, PdfSourceSegment, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { glyphBoxes, LEVEL_TEXT } from '#shared/pdf/span-location.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { PageReading } from '../extraction/structured-extraction.ts';
import { joinPdfPages, locateTextPdfMatches, shiftMatch } from '../pdf-text.ts';
import { elapsedOf, type TextPdfRun, throwIfCancelled } from '../text-pdf-run.ts';
import { partAtCells } from './part-at-cells.ts';
import { runStrategy } from './run-strategy.ts';
import { searchTables } from './table-stage.ts';

const MAX_CACHED_WATERMARKS = 64;

/** The findings of watermark texts, which stand on every page. Oldest first. */
export type WatermarkSegmentCache = Map<string, PIIMatch[]>;

/** The positions count from the beginning of the page. */
async function detectStructuredPdfPage(
  run: TextPdfRun,
  page: PdfSourcePage,
  totalPages: number,
  watermarks: WatermarkSegmentCache,
): Promise<PIIMatch[]> {
  const { text, sourceSegments, pageNumber } = page;
  const segments =
    sourceSegments.length > 0 ? sourceSegments : [{ role: 'body', start: 0, end: text.length, text }];
  const matches: PIIMatch[] = [];
  for (const segment of segments) {
    if (segment.text.trim() === '') continue;
    throwIfCancelled(run);
    const source = { pdfSourceVersion: PDF_SOURCE_PIPELINE_VERSION, pdfSourceRole: segment.role };
    for (const found of await detectSegment(run, segment, { pageNumber, totalPages }, watermarks)) {
      const match = shiftMatch(found, segment.start);
      // A watermark's findings may come from another page.
      const page = match.pageNumber === undefined ? {} : { pageNumber };
      const metaPage = match.meta?.pageNumber === undefined ? {} : { pageNumber };
      matches.push({ ...match, ...page, meta: { ...match.meta, ...metaPage, ...source } });
    }
  }
  const lines = recognizedLinesOf(page);
  return lines.length === 0 ? matches : inRecognized(page, lines, matches);
}

function inRecognized(page: PdfSourcePage, lines: readonly PlacedLine[], matches: PIIMatch[]): PIIMatch[] {
  const text = recognizedTextOf(page, lines);
  const fields = withPrintedFields(text, addScreenshotFields(text, matches, findChatSenders(lines)));
  return withSignedNames(text, fields).map((match) => withWholeSum(text, match));
}

function recognizedLinesOf({ textBlocks }: PdfSourcePage): PlacedLine[] {
  return textBlocks
    .filter(({ qualitySource }) => qualitySource === 'ocr' || qualitySource === 'mixed')
    .flatMap((box) => {
      const { text, textStart: start = -1, textEnd: end = -1 } = box;
      return start >= 0 && end > start ? [{ text, box, start, end }] : [];
    })
    .sort((a, b) => a.start - b.start);
}

/** The page's text with blanks for what the file itself says, so that positions hold. */
function recognizedTextOf({ text }: PdfSourcePage, lines: readonly TextSpan[]): string {
  const blank = (from: number, to: number) => text.slice(from, to).replace(/\S/g, ' ');
  let recognized = '';
  for (const { start, end } of lines) {
    recognized += blank(recognized.length, start) + text.slice(Math.max(start, recognized.length), end);
  }
  return recognized + blank(recognized.length, text.length);
}

async function detectSegment(
  run: TextPdfRun,
  { role, text }: PdfSourceSegment,
  place: { pageNumber: number; totalPages: number },
  watermarks: WatermarkSegmentCache,
): Promise<PIIMatch[]> {
  const { engine, fileName, options } = run;
  const { strategy, detection } = engine.router.selectStrategy(text, fileName, options.overrideDocType);
  const key = role === 'watermark' ? `${strategy.name}\0${text}` : undefined;
  const earlier = key && watermarks.get(key);
  if (earlier) return earlier;
  const found = await runStrategy(run, strategy, text, {
    ...place,
    canJoinStructuredValue: (start, end) => start >= 0 && end <= text.length,
  });
  const known = engine.applyLearnedWhitelist(text, found);
  const matches = withCovered(known, found, { engine, text, fileName, documentType: detection.type });
  if (key) {
    watermarks.set(key, matches);
    if (watermarks.size > MAX_CACHED_WATERMARKS) watermarks.delete(watermarks.keys().next().value!);
  }
  return matches;
}

export class PageDetection {
  /** Of the pages so far, with positions in the text of the document. */
  readonly matches: PIIMatch[] = [];
  readonly #run: TextPdfRun;
  readonly #tables: VisualTableSearch;
  readonly #watermarks: WatermarkSegmentCache = new Map();
  #pagesDone = 0;
  #lastPage: Promise<void> = Promise.resolve();

  constructor(run: TextPdfRun, tables: VisualTableSearch) {
    this.#run = run;
    this.#tables = tables;
  }

  /** Waits for the page before only: the rules search one while the name model reads the other. */
  async add(page: PdfSourcePage, reading: PageReading): Promise<void> {
    throwIfCancelled(this.#run);
    const before = this.#lastPage;
    const search = this.#search(page, reading);
    this.#lastPage = Promise.all([search, before]).then(([found]) => this.#handOver(page, reading, found));
    // Its failure counts when its turn comes, and not at all when the reading ends before.
    this.#lastPage.catch(() => undefined);
    await before;
  }

  async #search(page: PdfSourcePage, { pageCount, offset }: PageReading): Promise<PIIMatch[]> {
    const run = this.#run;
    const [found, cells] = await Promise.all([
      detectStructuredPdfPage(run, page, pageCount, this.#watermarks),
      searchTables(run, this.#tables, page, offset),
    ]);
    const { engine, fileName, options } = run;
    const { text, pageNumber } = page;
    const parted = await partAtCells(text, cells, found, (inCells, pageStarts) => {
      const { strategy } = engine.router.selectStrategy(text, fileName, options.overrideDocType);
      return runStrategy(run, strategy, inCells, { pageNumber, pageStarts });
    });
    return engine.applyWorkspaceForceSkip(parted);
  }

  finish(): Promise<void> {
    return this.#lastPage;
  }

  async #handOver(page: PdfSourcePage, reading: PageReading, found: PIIMatch[]): Promise<void> {
    const { pageCount, offset, source } = reading;
    const run = this.#run;
    const { pageNumber } = page;
    const wasRecognized = source === 'engine';
    throwIfCancelled(run);
    const matches = wasRecognized
      ? found.map((match) => ({ ...match, meta: { ...match.meta, ocrSource: 'engine' } }))
      : found;
    for (const match of matches) this.matches.push(shiftMatch(match, offset));
    this.#pagesDone += 1;
    const { pageNumbers } = run.options;
    if (pageNumbers?.length && !pageNumbers.includes(pageNumber)) return;
    await run.options.onPageProcessed?.({
      pageNumber,
      totalPages: pageCount,
      watermarks: { version: 1, format: 'pdf', pages: page.watermarks ? [page.watermarks] : [] },
      ocrText: page.text,
      matches: locateTextPdfMatches(matches, joinPdfPages([page])).map((match) => shiftMatch(match, offset)),
      processingTime: elapsedOf(run),
      phase: 'page',
      streamKind: 'page',
      streamProcessedPages: this.#pagesDone,
      streamTotalPages: pageCount,
      ocrMode: 'required',
      ocrCompleted: true,
      ocrDocumentTotalPages: pageCount,
      ocrCachePage: toOcrPage(page, reading),
      hasOnlyOwnText: hasOnlyOwnText(page, wasRecognized),
      streamStatusText: page.sourceWarnings.includes('native_visual_text_conflict')
        ? `第 ${pageNumber} 页存在文字识别差异，请对照原页核对；正在继续处理`
        : `已完成第 ${this.#pagesDone} 页，正在继续识别和整理`,
    });
  }
}

/** A logo without words leaves a page of text what it is; a scan in which nothing could be read stays a scan. */
function hasOnlyOwnText({ textBlocks }: PdfSourcePage, wasRecognized: boolean): boolean {
  if (textBlocks.length === 0) return !wasRecognized;
  return !textBlocks.some(({ qualitySource }) => qualitySource === 'ocr' || qualitySource === 'mixed');
}

/** None unless they make up the whole text: who reads a part of the line would miss the others. */
function ownCharBoxes(block: PdfTextBlock): SourceCharBox[] {
  const boxes = glyphBoxes(block);
  return withoutSpace(boxes.map(({ char }) => char).join('')) === withoutSpace(block.text) ? boxes : [];
}

function toOcrPage(page: PdfSourcePage, { rotation, lines: read, pictures }: PageReading): OcrPage {
  const { pageNumber, text, pageWidth, pageHeight, textBlocks } = page;
  // The review reads such a page by its recognised lines, those of the file's own text too. The others it reads from
  // the file: places of all their characters would only make the review file larger.
  const isMixed = !hasOnlyOwnText(page, false);
  // A run that goes on with this page has to know again that it was read poorly.
  const confidences = new Map(read.map(({ text, confidence = 1 }) => [text, confidence]));
  const lines = textBlocks.map((block) => {
    const { text, x, y, width, height, sourceDirection: [across, down] = [1, 0] } = block;
    // Only its characters tell which way a line runs that isn't level on the page as it stands in the file.
    const isUpright = across >= LEVEL_TEXT || Math.min(Math.abs(across), Math.abs(down)) >= LEVEL_TEXT;
    const isTurned = rotation !== 0 || !isUpright;
    const charBoxes =
      block.sourceCharBoxes ?? (isTurned ? glyphBoxes(block) : isMixed ? ownCharBoxes(block) : []);
    const confidence = (block.qualitySource === 'ocr' && confidences.get(text)) || 1;
    // Over text of the file's own it is a second reading, and the file knows better where that stands.
    const isPrint = block.qualitySource === 'ocr' && block.sourceRole === 'body';
    return {
      ...{ text, confidence, bbox: { x, y, width, height } },
      ...(charBoxes.length > 0 && { charBoxes }),
      ...(isPrint && { isPrint }),
    };
  });
  return {
    pageNumber,
    ocrText: text,
    pageWidth,
    pageHeight,
    lines,
    words: [],
    ...(pictures?.length && { pictures }),
  };
}
