// Reads a PDF page by page: its own text, and the text in its pictures, as one record for each page.
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PdfOcrOutcome } from '#bridge/contract/pdf-detection.ts';
import { getResourcesPath } from '#main/base/paths.ts';
import { runNormalizationDualRunShadow } from '#main/canonical/normalization-dual-run.ts';
import { assemblePdfPageLayoutAware } from '#main/canonical/pdf/page-assembly.ts';
import { mergeOcrLinesIntoPdfPage, type PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import type { CellFinder } from '#main/canonical/pdf/table-cells.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import { resourceGateReason } from '#main/ocr/runner/result-checks.ts';
import { chooseTargetPages } from '#main/pdf/library/pdf-document.ts';
import { oneAhead } from '#main/pdf/render/page-images.ts';
import type { PdfRenderer } from '#main/pdf/render/pdf-render-client.ts';
import type { AnalyzedPdfPage } from '#main/pdf/render/render-protocol.ts';
import { isTable, ruledCellFinder } from '#main/pdf/ruled-tables/table-hints.ts';
import type { PdfSourceStats } from '#main/pipelines/document-results.ts';
import { environment } from '#platform/environment.ts';
import { codedError, messageOf } from '#shared/errors.ts';
import { bottomOf, boundingBoxOfBoxes, intersectionArea } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { ReadPicture } from '#shared/ocr-page.ts';
import type { TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';
import { PDF_SOURCE_PIPELINE_VERSION } from '#shared/pdf/page-geometry.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import { passOnCancellation, type TextPdfRun, throwIfCancelled } from '../text-pdf-run.ts';
import { asUprightPicture, manualRotationOf, readingTurnOf, turnUpright } from '../upright-pages.ts';
import { DoubtfulFonts } from './doubtful-fonts.ts';
import { PagePictures, type RecognitionSource, type RegionRecognizer, timed } from './page-pictures.ts';
import { TileReader } from './tile-reader.ts';

const MIN_WATERMARK_SIGHTINGS = 2;
/**
 * Both the interval of the timer and the step by which the stated age grows.
 */
const REPEATED_AFTER_S = 10;
/** Of the page: as far down as a letterhead reaches. */
const HEAD = 0.15;
/** What a failure says in Chinese is meant for the user. */
const FOR_USERS = /[\u4e00-\u9fff]/;

/**
 * The part of a run that reading needs, so a caller can do without the rest.
 */
type ExtractionRun = Pick<TextPdfRun, 'bytes' | 'options' | 'createRenderClient' | 'report'>;

/**
 * An error from onPageExtracted ends the extraction, as the loop in extractPages awaits it.
 */
export interface ExtractionTools {
  recognizer: RegionRecognizer;
  /** Meanwhile the next page is read, and no further one. */
  onPageExtracted?(page: PdfSourcePage, reading: PageReading): Promise<void>;
}

/**
 * What is known of a page beyond its text. It goes out together with the page, before later pages
 * have been handed out.
 */
export interface PageReading {
  pageCount: number;
  /** Of the page in the joined text. */
  offset: number;
  /** How far the page was turned clockwise to be read. */
  rotation: number;
  /**
   * Undefined for a page without a recorded source, such as one that has no pictures.
   */
  source?: RecognitionSource;
  /** Read in its pictures. */
  lines: readonly PdfOcrLine[];
  /** Of these, what a later run need not read again. */
  pictures?: ReadPicture[];
}

export interface StructuredExtraction {
  /** All stand upright here. */
  pageTexts: PdfSourcePage[];
  stats: PdfSourceStats;
  /**
   * Its targets are the pages with pictures, also those that weren't asked for. A page of plain
   * text is in none of its lists.
   */
  outcome: PdfOcrOutcome;
  pageRecognitionSource: ReadonlyMap<number, RecognitionSource>;
  /** Where the pages have pictures. */
  imagePlans: TextPdfImageOcrPlan[];
  /** Pages on which no seal, signature, face or code can be. */
  textOnlyPages: ReadonlySet<number>;
  /** Pages with nothing but text below the letterhead of an earlier page, each with that page. */
  repeatingPages: ReadonlyMap<number, number>;
}

/**
 * When off, pages keep the order in which they were fused, and recordNormalisation gets no final
 * pages to compare.
 */
export const isCanonicalAssemblyOff = (): boolean => environment.MORVEK_PDF_CANONICAL === 'off';

/**
 * Opens the file in a render client of its own and leaves the pages to extractPages. Client and
 * timer are released whether the reading succeeds, fails or is cancelled. The client is created
 * first, so a failure there leaves no timer running.
 */
export async function extractStructuredPdf(
  run: ExtractionRun,
  tools: ExtractionTools,
): Promise<StructuredExtraction> {
  const client = run.createRenderClient(run.options.cancelSignal);
  const { report, stop } = repeatingReport(run.report);
  try {
    const pageCount = await client.request({ method: 'open', buffer: run.bytes });
    // The reply is checked here because the loops and sample pages further down rely on a whole
    // number of at least 1.
    if (!Number.isInteger(pageCount) || pageCount < 1) throw new Error('无法读取 PDF 页面');
    return await extractPages({ ...run, report }, tools, client, pageCount);
  } finally {
    stop();
    client.dispose();
  }
}

/** Says the last message again with its age: a page that takes minutes must not look like a standstill. */
function repeatingReport(report: ExtractionRun['report']) {
  let last: Parameters<ExtractionRun['report']>[0] | undefined;
  let seconds = 0;
  const timer = setInterval(() => {
    seconds += REPEATED_AFTER_S;
    // Goes straight to the caller's report. Through the wrapper below it would become the last
    // message itself, gather suffixes and set the age back to zero.
    if (last) report({ ...last, message: `${last.message}，内容较多，已用 ${seconds} 秒` });
  }, 1000 * REPEATED_AFTER_S);
  return {
    report(progress: NonNullable<typeof last>) {
      last = progress;
      seconds = 0;
      // Starts the wait anew, so the age counts from the last real message: one sent at second 7
      // is repeated at second 17 as 10 seconds old and at 27 as 20.
      timer.refresh();
      report(progress);
    },
    stop: () => clearInterval(timer),
  };
}

/**
 * Reads the pages in document order and hands each one out while the next is being read. Fonts,
 * tiles, pictures and the previous fused page are carried from page to page, so the reading itself
 * must stay sequential. Pages that weren't asked for are read as well, but a failure to recognise
 * their pictures doesn't end the run.
 */
async function extractPages(
  run: ExtractionRun,
  { recognizer, onPageExtracted }: ExtractionTools,
  client: PdfRenderer,
  pageCount: number,
): Promise<StructuredExtraction> {
  // Numbers outside the document are dropped. If none remains, the run ends before a plan is
  // announced.
  const wanted = chooseTargetPages(pageCount, run.options.pageNumbers);
  if (wanted.length === 0) throw new Error('未找到可处理的 PDF 页面');
  await announcePlan(run, pageCount, wanted);
  const stats = newStats(pageCount);
  // Shares stats with this function and keeps the sources, failures and finished readings that are
  // collected from it below.
  const pictures = new PagePictures(client, recognizer, stats, run.options);
  const watermarkHints = await timed(stats, 'analysisMs', () => sampleWatermarks(run, client, stats));
  const fonts = new DoubtfulFonts(run, client, pictures);
  const tiles = new TileReader(
    (structure, onlyOperator) => pictures.render(structure, onlyOperator),
    (picture) => pictures.readSample(picture),
  );
  const fusedPages: PdfSourcePage[] = [];
  const pageTexts: PdfSourcePage[] = [];
  const imagePlans: TextPdfImageOcrPlan[] = [];
  const textOnlyPages = new Set<number>();
  const repeatingPages = new Map<number, number>();
  // The first page on which each look was seen.
  const firstPages = new Map<string, number>();
  async function* readPages() {
    let offset = 0;
    // What a page names may be introduced on any other.
    for (const pageNumber of chooseTargetPages(pageCount)) {
      throwIfCancelled(run);
      // Reading takes the first 65 percent: page 3 of 4 reports 48, and the last page 65.
      run.report({
        currentPage: pageNumber,
        totalPages: pageCount,
        stage: 'ocr-plan',
        percent: Math.floor((pageNumber / pageCount) * 65),
        message: `正在分析并识别第 ${pageNumber} / ${pageCount} 页`,
      });
      // tiles.empty is looked up at each call, so an analysis repeated after readTiles works with
      // what is known by then.
      const analyze = (trustsDrawnFonts: boolean) =>
        timed(stats, 'analysisMs', () =>
          client.request({
            method: 'analyze',
            pageNumber,
            watermarkHints,
            trustsDrawnFonts,
            emptyTiles: tiles.empty,
          }),
        );
      const manualRotation = manualRotationOf(run.options, pageNumber);
      // A page turned by hand is read as a picture, so neither its fonts nor its tiles are worth
      // checking.
      let analysis = manualRotation === 0 ? await fonts.read(analyze) : await analyze(false);
      // Only when the tiles brought something new is the page analysed again.
      if (manualRotation === 0 && (await readTiles(run, tiles, analysis)))
        analysis = await fonts.read(analyze);
      // Comes after the last analysis, so that a page analysed twice is counted once.
      countAnalysis(analysis, pageNumber, stats);
      if (analysis.showsOnlyText) textOnlyPages.add(pageNumber);
      // The untouched analysis is kept beside it, since it still tells which text the page had
      // before it became a picture.
      const structure = manualRotation === 0 ? analysis : asUprightPicture(analysis, manualRotation);
      const lines = await recognizePictures(run, pictures, {
        analysis,
        structure,
        rotation: manualRotation,
        isWanted: wanted.includes(pageNumber),
      });
      if (structure.imagePlan) imagePlans.push(structure.imagePlan);
      const look = hasLetterhead(analysis) ? lookOf(analysis, pictures) : undefined;
      if (look) {
        const first = firstPages.get(look);
        // Later repeats point to the first page, not to one another: with the same look on pages
        // 1, 4 and 7, both 4 and 7 lead to 1.
        if (first) repeatingPages.set(pageNumber, first);
        else firstPages.set(look, pageNumber);
      }
      const source = pictures.sources.get(pageNumber);
      // Lines from a text layer or an earlier run aren't taken as a sign of how the picture
      // stands; only those the engine has just read are.
      const ownTurn = manualRotation === 0 ? readingTurnOf(analysis, source === 'engine' ? lines : []) : 0;
      // At most one of the two differs from zero, because a page turned by hand gets no turn of
      // its own.
      const rotation = manualRotation || ownTurn;
      const page = await timed(stats, 'fusionMs', async () => {
        const upright = ownTurn === 0 ? { structure, lines } : turnUpright(structure, lines, ownTurn);
        const fused = mergeOcrLinesIntoPdfPage(
          upright.structure,
          upright.lines,
          cellsOfPage(upright.structure, upright.lines, await pictures.findCells(upright, rotation)),
          fusedPages.at(-1),
        );
        // Added only after the merge, which takes the last entry for the page before this one.
        fusedPages.push(fused);
        return assemble(fused, stats);
      });
      pageTexts.push(page);
      const finished = pictures.finished.get(pageNumber);
      yield { page, reading: { pageCount, offset, rotation, source, lines, pictures: finished } };
      // Counts the final text and one separator: pages of 4 and 2 characters start at 0 and 5, and
      // the next one at 8.
      offset += page.text.length + 1;
    }
  }
  for await (const { page, reading } of oneAhead(readPages())) {
    throwIfCancelled(run);
    await onPageExtracted?.(page, reading);
    // Gives waiting events and timers a turn between pages, also when the caller has nothing to
    // await.
    await nextTurn();
  }
  // Pages with pictures, even where a text layer or reused lines answered and the engine was never
  // called.
  stats.ocrPages = imagePlans.length;
  recordNormalisation(fusedPages, pageTexts, stats);
  // A page that could not be recognised has ended the extraction.
  const recognized = imagePlans.map(({ pageNumber }) => pageNumber);
  // A page can be fully handed out and still be listed as a failure, for instance when its
  // pictures were read poorly.
  const outcome: PdfOcrOutcome = {
    targetPageNumbers: recognized,
    completedPageNumbers: recognized.filter((pageNumber) => !pictures.incompletePages.has(pageNumber)),
    failures: [...pictures.incompletePages].map(([pageNumber, reason]) => ({ pageNumber, reason })),
  };
  return {
    pageTexts,
    stats,
    outcome,
    pageRecognitionSource: pictures.sources,
    imagePlans,
    textOnlyPages,
    repeatingPages,
  };
}

/** The picture of a page shows the lines that the file draws, too, but less exactly. */
function cellsOfPage(
  { ruledTables }: AnalyzedPdfPage,
  lines: readonly PdfOcrLine[],
  inPictures?: CellFinder,
): CellFinder | undefined {
  if (ruledTables.length === 0) return inPictures;
  const inDrawn = ruledCellFinder(ruledTables);
  if (!inPictures) return inDrawn;
  // Rulings that don't count as a table claim no place of their own here.
  const drawn = ruledTables.filter(isTable).map(boundingBoxOfBoxes);
  const read = lines.map(({ bbox }) => bbox);
  const isIn = (places: readonly Rect[], block: Rect) =>
    places.some((place) => intersectionArea(place, block) > 0);
  // A block in a drawn table goes by the drawn lines, and so does one that touches no recognised
  // line. A block over recognised text outside those tables can only belong to a table within a
  // picture.
  return (block) => (isIn(drawn, block) || !isIn(read, block) ? inDrawn(block) : inPictures(block));
}

/** Where that fails, the whole page is read, which tells why. */
async function readTiles(
  run: ExtractionRun,
  tiles: TileReader,
  analysis: PdfPageStructure,
): Promise<boolean> {
  try {
    return await tiles.read(analysis);
  } catch (error) {
    // A cancellation is thrown on from here; other errors end in false, which means no second
    // analysis.
    passOnCancellation(run, error);
    return false;
  }
}

/** And else nothing but text. Further down, the same picture may be a signature, which isn't seen equally well on each page. */
function hasLetterhead({ showsOnlyTextBesidePictures, imagePlan, height }: PdfPageStructure): boolean {
  // A page without pictures has no regions and passes, so it can count as a repeat as well.
  const regions = imagePlan?.regions ?? [];
  return showsOnlyTextBesidePictures && regions.every((region) => bottomOf(region) <= HEAD * height);
}

/** The same for pages with the same pictures. */
function lookOf(
  { pageNumber, imagePlan, backdrops }: PdfPageStructure,
  { looks }: PagePictures,
): string | undefined {
  // Empty means that there are no pictures to compare. Undefined means that the look of existing
  // ones isn't known, and then the page gets no look at all, so as not to match by accident.
  const own = imagePlan ? looks.get(pageNumber) : '';
  // Position and size are part of the look: the same backdrop in another place makes another page.
  const places = backdrops.map(({ key, x, y, width, height }) => [key, x, y, width, height]);
  return own === undefined ? undefined : JSON.stringify(places) + own;
}

/**
 * Tells the caller which pages are to come before any has been read, hence the empty text, matches
 * and watermarks. The targets are all wanted pages, since it isn't known yet which of them have
 * pictures.
 */
async function announcePlan({ options }: ExtractionRun, pageCount: number, targets: number[]): Promise<void> {
  await options.onPageProcessed?.({
    pageNumber: 1,
    totalPages: pageCount,
    matches: [],
    ocrText: '',
    processingTime: 0,
    watermarks: { version: 1, format: 'pdf', pages: [] },
    phase: 'ocr_plan',
    ocrMode: 'required',
    ocrTargetPageNumbers: targets,
    ocrDocumentTotalPages: pageCount,
    streamKind: 'page',
    streamProcessedPages: 0,
    streamTotalPages: targets.length,
    streamStatusText: '正在分析页面内容，已完成页面将逐页显示',
  });
}

function newStats(pages: number): PdfSourceStats {
  return {
    version: PDF_SOURCE_PIPELINE_VERSION,
    pages,
    analyzedPages: 0,
    sampledPages: 0,
    ocrPages: 0,
    ocrCalls: 0,
    reusedRegions: 0,
    hiddenItems: 0,
    watermarkItems: 0,
    annotations: 0,
    signatures: 0,
    analysisMs: 0,
    rasterMs: 0,
    ocrMs: 0,
    fusionMs: 0,
    canonicalFallbacks: 0,
  };
}

/** What looks like a watermark and repeats, on one of the sample pages or across them. */
async function sampleWatermarks(
  run: ExtractionRun,
  client: PdfRenderer,
  stats: PdfSourceStats,
): Promise<string[]> {
  const sightings = new Map<string, number>();
  // First, middle and last page, with the set removing duplicates: 9 pages give 1, 5 and 9, two
  // give 1 and 2, and a single one is sampled once.
  for (const pageNumber of new Set([1, Math.floor(stats.pages / 2) + 1, stats.pages])) {
    // A sample page that can't be analysed costs only its hints. It is analysed again in its turn,
    // where a failure counts.
    try {
      const { watermarkEvidence } = await client.request({ method: 'analyze', pageNumber });
      for (const { fingerprint } of watermarkEvidence)
        sightings.set(fingerprint, (sightings.get(fingerprint) ?? 0) + 1);
      stats.sampledPages += 1;
    } catch (error) {
      passOnCancellation(run, error);
    }
  }
  return [...sightings].flatMap(([fingerprint, count]) =>
    count >= MIN_WATERMARK_SIGHTINGS ? [fingerprint] : [],
  );
}

/**
 * Checks the analysis before adding it up, so that a missing reply, another pipeline version or
 * the wrong page stops the run before a record is made from it.
 */
function countAnalysis(analysis: PdfPageStructure, pageNumber: number, stats: PdfSourceStats): void {
  const isValid =
    analysis?.version === PDF_SOURCE_PIPELINE_VERSION &&
    analysis.pageNumber === pageNumber &&
    Array.isArray(analysis.items);
  if (!isValid) throw new Error('PDF 页面结构分析结果无效');
  stats.analyzedPages += 1;
  stats.hiddenItems += analysis.hiddenItemCount;
  stats.watermarkItems += analysis.items.filter(({ role }) => role === 'watermark').length;
  stats.annotations += analysis.annotationCount;
  stats.signatures += analysis.signatureCount;
}

/**
 * Returns the lines in the pictures of a page. On failure it either lets the page go on without
 * them and notes it as incomplete, or ends the extraction with an error that names the page.
 * Cancellation takes neither way and is passed on.
 */
async function recognizePictures(
  run: ExtractionRun,
  pictures: PagePictures,
  {
    analysis,
    structure,
    rotation,
    isWanted,
  }: { analysis: PdfPageStructure; structure: PdfPageStructure; rotation: number; isWanted: boolean },
): Promise<PdfOcrLine[]> {
  const { pageNumber, imagePlan, hiddenItemCount, items } = structure;
  if (!imagePlan) return [];
  try {
    const lines = await pictures.read(structure, imagePlan, rotation);
    throwIfCancelled(run);
    // Turning the page by hand gave up its own text for a picture. If the picture then yields
    // nothing, text that was there would vanish.
    const lostItsText =
      rotation !== 0 && analysis.items.some(({ role, str }) => role === 'body' && str.trim() !== '');
    // A page with nothing but hidden text says that something should be visible, so an empty
    // reading is doubtful here, too.
    const hasOnlyHiddenText = hiddenItemCount > 0 && !items.some(({ role }) => role === 'body');
    // Thrown within the try, so it is weighed in the same way as a failure of the engine.
    if (lines.length === 0 && (lostItsText || hasOnlyHiddenText)) throw new Error('扫描文字未得到视觉确认');
    return lines;
  } catch (cause) {
    // Has to come first, or a cancelled engine call would be reported as a failure of this page.
    passOnCancellation(run, cause);
    const failure = messageOf(cause);
    // Set when the machine declined to run recognition, unlike a reading that was tried and
    // failed.
    const refusal = resourceGateReason(cause);
    const hasText = items.some(({ role, str }) => role === 'body' && str.trim() !== '');
    // Without a logo, a page still says most of what it does. One that only helps to read the others costs them nothing.
    if (!isWanted || (refusal && hasText && imagePlan.mode === 'regions')) {
      // The empty list below lets the page continue with its own text, so this entry is what tells
      // a failure from a picture without words.
      pictures.incompletePages.set(pageNumber, 'unavailable');
      return [];
    }
    const reason = refusal ?? failure;
    // A reason in Chinese is quoted, without its own full stop so that there aren't two. Another
    // one, such as "killed", is left out of the message and survives only as the cause.
    const cited = FOR_USERS.test(reason) ? `：${reason.replace(/。$/, '')}。` : '，';
    throw codedError(
      'PDF_SOURCE_OCR_INCOMPLETE',
      `第 ${pageNumber} 页图片识别未完成${cited}已保留此前处理结果，请重试该页`,
      { pageNumber, cause },
    );
  }
}

/** The page in the reading order of its layout, unless that would change what it says. */
function assemble(fused: PdfSourcePage, stats: PdfSourceStats): PdfSourcePage {
  // Leaves the fallback counter alone, since nothing was tried.
  if (isCanonicalAssemblyOff()) return fused;
  try {
    const { page, conformancePassed } = assemblePdfPageLayoutAware(fused);
    if (conformancePassed) return page;
  } catch {
    // Counted below.
  }
  // Reached both when the assembly throws and when its result doesn't conform. The fused page is
  // then used unchanged.
  stats.canonicalFallbacks += 1;
  return fused;
}

/** Reads all pages a second time, for counters that only a developer looks at. */
function recordNormalisation(fused: PdfSourcePage[], final: PdfSourcePage[], stats: PdfSourceStats): void {
  // Does nothing when there is a resources path, which saves the second pass over all pages.
  if (getResourcesPath()) return;
  try {
    // Without layout assembly the final pages are the fused ones, so there is nothing to compare
    // them with.
    const { totals, conformancePassed } = runNormalizationDualRunShadow(
      fused,
      isCanonicalAssemblyOff() ? undefined : final,
    );
    const canonicalFallbackPages = stats.canonicalFallbacks;
    taskMetrics.recordNormalizationDualRun({ ...totals, conformancePassed, canonicalFallbackPages });
  } catch {
    // Only the counters miss it.
  }
}
