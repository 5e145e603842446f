// From a picture to the matches on its text, each with its boxes in the picture's pixels.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { sha256 } from '#main/base/sha256.ts';
import { inWorkFolder } from '#main/base/work-folders.ts';
import { mergeVisualTableMatches } from '#main/canonical/document-tables/visual/visual-merge.ts';
import { detectVisualTableEntities } from '#main/canonical/document-tables/visual/visual-table-entities.ts';
import type { OcrTextDocument, OcrTextPage } from '#main/canonical/ocr-canonical-text.ts';
import { mapNormalizedMatchesToRawText } from '#main/engine/finishing/match-finalisation.ts';
import type { NameSearch } from '#main/engine/name-search.ts';
import type { OcrImageResult, OcrLine, OcrProgress } from '#main/ocr/ocr-result.ts';
import { ocrLinesToLayoutTokens } from '#main/ocr/pages/layout-tokens.ts';
import { isPoorlyRead } from '#main/ocr/pages/poor-reading.ts';
import { prepareImageForOcr, rescaleOcrBoxes } from '#main/ocr/runner/image-preparation.ts';
import { rethrowCancellation, throwIfOcrAborted } from '#main/ocr/runner/ocr-abort.ts';
import type { OcrRunner } from '#main/ocr/runner/ocr-runner.ts';
import { computeOcrTimeoutMs } from '#main/ocr/runner/ocr-timeout.ts';
import { partAtCells, textsInCells } from '#main/pipelines/pdf/text/detection/part-at-cells.ts';
import type { PipelineProgress, PipelineProgressCallback } from '#main/pipelines/pipeline-events.ts';
import { turnMatchBack, turnSize } from '#main/pipelines/turned-back.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import { findChatSenders } from '../chat-senders.ts';
import { withHeadedCells } from './headed-cells.ts';
import { withoutJoinedCells } from './joined-cells.ts';
import { withoutJumbledCells } from './jumbled-cells.ts';
import { countImageParts, LongImageProgress } from './long-image-progress.ts';
import { mapMatchesToBBox } from './match-boxes.ts';
import { withoutNextLabels } from './next-labels.ts';
import { asItLies, ocrTextOf, readPictureText } from './picture-text.ts';
import { withRepeatedMarks } from './repeated-marks.ts';
import { withSumsInColumns } from './sums-in-columns.ts';
import { withSettledTables } from './table-findings.ts';
import { findMarksByInk } from './watermark-ink.ts';
import { withRestOfAddresses } from './wrapped-addresses.ts';

/**
 * Settings for the first attempt at reading. Both sizes are upper bounds for the copy that the
 * engine gets, and `name` is that copy's file, so a second attempt in the same folder writes to a
 * file of its own.
 */
const FULL = { name: 'ocr.png', maxLongEdge: 2200, maxPixels: 4_000_000, charBoxes: true };
/** Asks less, for pictures that were too much for the engine. */
const LITE = { name: 'ocr-lite.png', maxLongEdge: 1600, maxPixels: 2_560_000, charBoxes: false };

/**
 * Width and height are those of `bytes` in pixels. Boxes read from a smaller copy are scaled back
 * to them, and the number of parts follows from the height.
 */
export interface UprightPicture extends Size {
  bytes: Uint8Array;
}

/**
 * Answers matches whose positions index the text, as those of the names above messages do. Without such names, the text is but
 * some cells that are read again.
 */
export type TextDetector = (text: string, senders?: readonly TextSpan[]) => Promise<PIIMatch[]>;

export interface ImageProcessingOptions {
  cancelSignal?: AbortSignal;
  onProgress?: PipelineProgressCallback;
}

export interface ImageProcessingResult {
  /**
   * Laid out as the picture lies, although the searching is done on the upright reading.
   */
  canonicalText: OcrTextDocument;
  /**
   * With boxes that are turned back as well, so that they agree with `canonicalText`.
   */
  matches: PIIMatch[];
  /** The chosen engine failed, and the built-in one read the picture. */
  ocrEngineFallback: boolean;
  isPoorlyRead: boolean;
}

export class ImageProcessor {
  readonly #ocr: Pick<OcrRunner, 'recognizeImage'>;
  /**
   * Shared with the caller, and not just read: a failed search of the tables sets `hasOnlyRules`
   * on it.
   */
  readonly #search: NameSearch;

  constructor(ocr: Pick<OcrRunner, 'recognizeImage'>, search: NameSearch) {
    this.#ocr = ocr;
    this.#search = search;
  }

  /**
   * Reads the picture, searches the text, adds what the tables give, and only then looks for
   * boxes. The steps before `mapMatchesToBBox` work on text positions, those after it need boxes.
   * Cancelling is checked before the reading, after it, and once more before the boxes are made.
   */
  async processImage(
    picture: UprightPicture,
    detect: TextDetector,
    { cancelSignal, onProgress }: ImageProcessingOptions = {},
  ): Promise<ImageProcessingResult> {
    const send = (progress: PipelineProgress) => {
      try {
        onProgress?.(progress);
      } catch {
        // The reading doesn't depend on who watches.
      }
    };
    throwIfOcrAborted(cancelSignal);
    send({ type: 'start', stage: 'warmup', percent: 0, message: '正在启动OCR引擎，首次识别可能稍慢…' });

    // Taken from the content, so the same bytes get the same id, and the previews share it with
    // the final text.
    const fileId = sha256(picture.bytes).slice(0, 32);
    // A quick search of one part of a long picture: no tables, address ends or repeated marks.
    // After a cancellation it answers nothing, so no more boxes are shown.
    const preview = async (lines: OcrLine[]) => {
      const text = ocrTextOf(lines, fileId, picture);
      const matches = await detectOnPage(text.pages[0], detect);
      return cancelSignal?.aborted ? [] : mapMatchesToBBox(matches, text);
    };
    const parts = countImageParts(picture.height);
    const long = parts > 1 ? new LongImageProgress(parts, send, preview) : undefined;
    // `finish` must run even when the reading throws, or its timer would go on ticking. It also
    // waits for the last preview, so that none is sent after the steps below.
    const read = await this.#recognize(picture, cancelSignal, long).finally(() => long?.finish());
    throwIfOcrAborted(cancelSignal);
    if (!read.success) throw codedError('OCR_FAILED', `OCR识别失败: ${read.error}`);
    // A long picture has already reported its parts, up to 76 percent, and a fixed 55 could move
    // the bar backwards.
    if (!long) send({ type: 'page', stage: 'ocr', percent: 55, message: 'OCR完成，正在识别敏感实体…' });

    // Holds the upright reading together with the turn that led to it. Everything down to the
    // repeated marks uses the upright one.
    const text = await readPictureText(read.texts, picture, fileId);
    const canonicalText = asItLies(text);
    const [page] = text.upright.pages;
    const about = {
      canonicalText,
      ocrEngineFallback: read.engineFallback !== undefined,
      isPoorlyRead: isPoorlyRead(read.texts),
    };
    // Without text there is nothing to search, but the caller still gets the document and how well
    // it was read.
    if (!page.fullText) return { ...about, matches: [] };
    // Labels are cut off first, so that an address is continued from its own end and not from that
    // of the next field's label.
    const found = withRestOfAddresses(
      withoutNextLabels(await detectOnPage(page, detect), page.lines),
      page.lines,
    );
    const inTables = withSettledTables(await withTableMatches(found, page, this.#search, detect));
    // Compares the spelling of names, so it can run before there are boxes. Its counterpart for
    // jumbled cells compares places and has to wait for them.
    const apart = withoutJoinedCells(inTables, page.lines);
    const matches = withSumsInColumns(apart, page.lines);
    throwIfOcrAborted(cancelSignal);
    send({ type: 'page', stage: 'mask', percent: 78, message: '实体识别完成，正在生成标注…' });
    const placed = withoutJumbledCells(mapMatchesToBBox(matches, text.upright), page.lines);
    const { rotation } = text.turn;
    // The matches and lines are upright here, so the size is turned too. The bytes still lie as
    // they came, which is why `findMarksByInk` is also given the rotation.
    const size = turnSize(picture, rotation);
    const marked = await withRepeatedMarks(placed, page.lines, size, (marks) =>
      findMarksByInk(marks, { ...size, bytes: picture.bytes }, rotation),
    );
    return { ...about, matches: marked.map((match) => turnMatchBack(match, text.turn)) };
  }

  /** The engines read files. */
  #recognize(
    { bytes, width, height }: UprightPicture,
    cancelSignal: AbortSignal | undefined,
    long: LongImageProgress | undefined,
  ): Promise<OcrImageResult> {
    // Both attempts stay inside this one callback, because the second prepares its copy from the
    // same `source` file.
    return inWorkFolder(async (folder) => {
      const source = join(folder, 'source');
      const attempt = async ({ name, maxLongEdge, maxPixels, charBoxes }: typeof FULL) => {
        const prepared = await prepareImageForOcr(
          source,
          join(folder, name),
          width,
          height,
          maxLongEdge,
          maxPixels,
        );
        // The engine measures in pixels of the prepared copy. Progress and result both pass
        // through here, so that the rest of the class sees just those of the source.
        const inSource = <Read extends { texts: OcrLine[] }>(read: Read) =>
          rescaleOcrBoxes(read, prepared.scaleX, prepared.scaleY);
        // A report may come without lines. It then gets an empty list to rescale, which
        // `onOcrProgress` takes as nothing to preview.
        const onProgress = (progress: OcrProgress) =>
          long?.onOcrProgress(inSource({ texts: [], ...progress }));
        // Worked out from the prepared size, so each attempt gets the time that fits its own copy.
        const timeoutMs = computeOcrTimeoutMs(prepared.width, prepared.height);
        const options = { lang: 'ch', charBoxes, timeoutMs, cancelSignal, ...(long && { onProgress }) };
        return inSource(await this.#ocr.recognizeImage(prepared.path, options));
      };
      await writeFile(source, bytes);
      // Only a thrown error leads to the second attempt. An answer with `success` false is passed
      // on, and `processImage` turns it into OCR_FAILED.
      return attempt(FULL).catch((error: unknown) => {
        // Has to come first: a cancelled reading also ends in an error, and would otherwise start
        // all over with the smaller copy.
        rethrowCancellation(error, cancelSignal);
        return attempt(LITE);
      });
    });
  }
}

/**
 * Searches the normalized text if there is one, and maps the findings back, so that callers get
 * positions in `fullText`.
 */
async function detectOnPage(page: OcrTextPage, detect: TextDetector): Promise<PIIMatch[]> {
  const { fullText, normalizedText, offsetMap, lines } = page;
  const text = normalizedText || fullText;
  if (!text.trim()) return [];
  const placed = lines.map(({ text: line, bbox, charOffsets, normalizedCharOffsets }) => {
    // The senders' positions must index the very text that the detector gets, so the offsets are
    // chosen by the same condition as `text`.
    const [start, end] = normalizedText ? normalizedCharOffsets : charOffsets;
    return { text: line, box: bbox, start, end };
  });
  const found = await detect(text, findChatSenders(placed));
  return mapNormalizedMatchesToRawText(found, fullText, normalizedText, offsetMap, 'image');
}

/**
 * Adds to `matches` what the tables show. Any failure gives back the matches of the text alone,
 * and `hasOnlyRules` stays set as the trace of it.
 */
async function withTableMatches(
  matches: PIIMatch[],
  { lines, fullText }: OcrTextPage,
  search: NameSearch,
  detect: TextDetector,
): Promise<PIIMatch[]> {
  try {
    // Ties each token to its line and to that line's place in `fullText`, in which the matches are
    // counted too.
    const ranges = lines.map(({ charOffsets: [start, end] }, itemIndex) => ({ itemIndex, start, end }));
    const tokens = ocrLinesToLayoutTokens(lines, 1, 'image', ranges);
    const inTables = await detectVisualTableEntities(tokens, fullText, 'image', search);
    const cells = textsInCells(tokens, 0, inTables.cells);
    // The detector is called without senders here, since it gets the text of some cells and not
    // the page.
    const parted = await partAtCells(fullText, cells, matches, (text) => detect(text));
    return withHeadedCells(mergeVisualTableMatches(parted, inTables).matches, inTables.cells, tokens);
  } catch (error) {
    // Tables only add to what the text gave.
    appendCrashLog(`tables not searched format=image code=${crashLogCode(error)}`);
    search.hasOnlyRules = true;
    return matches;
  }
}
