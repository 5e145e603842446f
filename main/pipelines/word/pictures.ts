// The pictures inside a Word file and the text that is read in them.
import { readFile, rm, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { inWorkFolder } from '#main/base/work-folders.ts';
import type { LayoutToken } from '#main/canonical/document-tables/layout/layout-tokens.ts';
import type { OcrTextPage } from '#main/canonical/ocr-canonical-text.ts';
import type { OcrImageResult } from '#main/ocr/ocr-result.ts';
import { ocrLinesToLayoutTokens } from '#main/ocr/pages/layout-tokens.ts';
import type { OcrTextRange } from '#main/ocr/pages/page-text.ts';
import { isPoorlyRead } from '#main/ocr/pages/poor-reading.ts';
import { readImageHeaderSize } from '#main/ocr/runner/image-header-size.ts';
import {
  type PreparedOcrImage,
  prepareImageForOcr,
  rescaleOcrBoxes,
} from '#main/ocr/runner/image-preparation.ts';
import type { OcrRunner } from '#main/ocr/runner/ocr-runner.ts';
import { computeOcrTimeoutMs, MOST_OCR_MS_IN_WORD } from '#main/ocr/runner/ocr-timeout.ts';
import { inStoredPixels } from '#main/ocr/runner/stored-pixels.ts';
import { DocxPackage } from '#main/office/reading/docx-package.ts';
import { findDocxPictures } from '#main/office/reading/pictures.ts';
import { normalizeDocxText } from '#main/office/reading/text-form.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import {
  type DocxImageScan,
  type DocxOcrImageInfo,
  type DocxOcrLine,
  isPictureText,
} from '#shared/docx/pictures.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import { findChatSenders, type PlacedLine } from '../pictures/chat-senders.ts';
import type { MeasuredLine } from '../pictures/reading/line-boxes.ts';
import { asItLies, readPictureText } from '../pictures/reading/picture-text.ts';
import type { PipelineProgressCallback } from '../pipeline-events.ts';

export type PictureOcr = Pick<OcrRunner, 'recognizeImage'>;

export interface PictureReading {
  /** One line per picture with text: [图片OCR] 甲方 张三 */
  text: string;
  /** The same with a line feed in place of the blank wherever a line of the picture ends. */
  textInLines: string;
  /** Where in the text the names of those stand who speak in a chat. */
  senders: TextSpan[];
  layouts: PictureLayout[];
  ocrImageInfos: DocxOcrImageInfo[];
  /** Pictures large enough to hold text. */
  pictureCount: number;
  unreadCount: number;
  /** Read, but too blurred or too small for it. */
  unclearCount: number;
  /** The archive entries that were read well, with or without text in them. */
  readPaths?: string[];
}

/** How the text of one picture lies in it. */
export interface PictureLayout extends Size {
  /** The archive entry */
  path: string;
  text: string;
  /** Where it begins in that of all pictures. */
  start: number;
  /** In the picture held upright. Their places are in `text`, as those of the lines are. */
  tokens: LayoutToken[];
  /** In the picture as it is stored. */
  lines: (MeasuredLine & TextSpan)[];
}

export interface PictureReadingOptions {
  ocr: PictureOcr | undefined;
  onProgress?: PipelineProgressCallback;
  cancelSignal?: AbortSignal;
}

/** In reading order. */
interface ReadPicture {
  textInLines: string;
  senders: TextSpan[];
  layout: Pick<PictureLayout, 'tokens' | 'lines'>;
  lines: DocxOcrLine[];
  isPoorlyRead: boolean;
}

interface Attempt {
  name: string;
  maxLongEdge: number;
  maxPixels: number;
  charBoxes: boolean;
}

const TEXT_LEAD = '[图片OCR] ';
const MAX_PACKAGE_BYTES = 200 * 1024 * 1024;
/** Smaller ones are mostly lines, bullets and logos, but a blurred photo or a clipped line of text takes as few. */
const MIN_PICTURE_BYTES = 5000;
/** In pixels, whichever way the picture lies. */
const MIN_TEXT = { length: 100, height: 12 };
const MAX_FAILURES_IN_A_ROW = 2;
/** In pixels. The head of a letter is a flat picture with a line or two, whose large letters are read worse enlarged. */
const LETTERHEAD_HEIGHT = 120;
const UNKNOWN_SIZE = { width: 0, height: 0 };
/** The second one asks less, for pictures that were too much for the engine. */
const ATTEMPTS: readonly Attempt[] = [
  { name: 'primary', maxLongEdge: 2200, maxPixels: 4_000_000, charBoxes: true },
  { name: 'fallback', maxLongEdge: 1600, maxPixels: 2_560_000, charBoxes: false },
];

export function scanDocxMediaImages(bytes: Uint8Array): DocxImageScan {
  try {
    const docx = new DocxPackage(bytes);
    const candidates = findDocxPictures(docx).readable.map(({ name, size }) => ({
      path: name,
      size,
      ...readSize(docx.read(name)),
    }));
    return { count: candidates.length, candidates };
  } catch {
    return { count: 0, candidates: [] };
  }
}

export function countUnreadablePictures(bytes: Uint8Array): number {
  return findDocxPictures(new DocxPackage(bytes)).unreadable.length;
}

function readSize(picture: Uint8Array | undefined): { width: number; height: number } | undefined {
  return (picture && readImageHeaderSize(picture)) ?? undefined;
}

function hasRoomForText({ width, height } = UNKNOWN_SIZE): boolean {
  return Math.max(width, height) >= MIN_TEXT.length && Math.min(width, height) >= MIN_TEXT.height;
}

/** Reads the pictures one by one. Fails only when the task is cancelled. */
export async function recognizeDocxMediaImages(
  bytes: Uint8Array,
  { ocr, onProgress, cancelSignal }: PictureReadingOptions,
): Promise<PictureReading> {
  const docx = new DocxPackage(bytes);
  const pictures = findDocxPictures(docx).readable.filter(
    ({ name, size }) => size >= MIN_PICTURE_BYTES || hasRoomForText(readSize(docx.read(name))),
  );
  const pictureCount = pictures.length;
  const reading: PictureReading = {
    text: '',
    textInLines: '',
    senders: [],
    layouts: [],
    ocrImageInfos: [],
    pictureCount,
    unreadCount: pictureCount,
    unclearCount: 0,
  };
  if (pictureCount === 0 || !ocr || bytes.length > MAX_PACKAGE_BYTES) return reading;

  onProgress?.({ type: 'page', stage: 'image', percent: 82, message: '正在补充识别图片信息' });
  const texts: string[] = [];
  let length = 0;
  const readIn = async (folder: string) => {
    let failuresInARow = 0;
    for (const [index, { name }] of pictures.entries()) {
      throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
      if (failuresInARow === MAX_FAILURES_IN_A_ROW) break;
      const picture = docx.read(name);
      const size = readSize(picture) ?? UNKNOWN_SIZE;
      const file = join(folder, `img_${index + 1}${extname(name) || '.png'}`);
      const result = picture && (await recognizePicture(file, picture, size, ocr, cancelSignal));
      if (!result) {
        failuresInARow++;
        continue;
      }
      failuresInARow = 0;
      reading.unreadCount--;
      reading.readPaths ??= [];
      if (result.isPoorlyRead) reading.unclearCount++;
      else reading.readPaths.push(name);
      if (!isPictureText(result.textInLines)) continue;
      const text = TEXT_LEAD + result.textInLines;
      const at = length + TEXT_LEAD.length;
      reading.senders.push(...result.senders.map(({ start, end }) => ({ start: at + start, end: at + end })));
      const layout = { path: name, ...size, text: result.textInLines, start: at, ...result.layout };
      // Without its size nobody can mark a place in it.
      if (size.width > 0) reading.layouts.push(layout);
      texts.push(text);
      length += text.length + 1;
      reading.ocrImageInfos.push({ path: name, ...size, lines: result.lines });
    }
  };
  try {
    await inWorkFolder(readIn);
  } catch (error) {
    // What was read before stays, and the rest counts as unread.
    if (isAbortError(error)) throw error;
  }
  reading.text = texts.map((text) => text.replaceAll('\n', ' ')).join('\n');
  reading.textInLines = texts.join('\n');
  return reading;
}

function readInLines({ lines, fullText }: OcrTextPage) {
  const placed: PlacedLine[] = [];
  const ranges: OcrTextRange[] = [];
  let text = '';
  let end = 0;
  for (const [itemIndex, line] of lines.entries()) {
    const own = normalizeDocxText(line.text).replace(/\s+/g, ' ').trim();
    if (!own) continue;
    const between = text && fullText.slice(end, line.charOffsets[0]);
    text += (between.includes('\n') ? '\n' : between && ' ') + own;
    end = line.charOffsets[1];
    const span = { start: text.length - own.length, end: text.length };
    placed.push({ text: own, box: line.bbox, ...span });
    ranges.push({ itemIndex, ...span });
  }
  return { textInLines: text, senders: findChatSenders(placed), ranges };
}

/** Nothing when no attempt could read the picture. */
async function recognizePicture(
  file: string,
  picture: Uint8Array,
  size: { width: number; height: number },
  ocr: PictureOcr,
  cancelSignal: AbortSignal | undefined,
): Promise<ReadPicture | undefined> {
  try {
    await writeFile(file, picture, { mode: 0o600 });
    for (const { name, maxLongEdge, maxPixels, charBoxes } of ATTEMPTS) {
      const target = `${file.slice(0, -extname(file).length)}_${name}.png`;
      try {
        const { width, height } = size;
        const isLetterhead = height > 0 && height < LETTERHEAD_HEIGHT && width > height;
        const prepared = await prepareImageForOcr(
          file,
          target,
          width,
          height,
          maxLongEdge,
          maxPixels,
          !isLetterhead,
        );
        const timeoutMs = computeOcrTimeoutMs(prepared.width, prepared.height, MOST_OCR_MS_IN_WORD);
        const result = await ocr.recognizeImage(prepared.path, { timeoutMs, charBoxes, cancelSignal });
        if (result.success) return await readInOrder(result, prepared, picture);
      } catch (error) {
        if (isAbortError(error)) throw error;
      } finally {
        await rm(target, { force: true });
      }
      throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    }
    return undefined;
  } finally {
    await rm(file, { force: true });
  }
}

async function readInOrder(
  result: OcrImageResult,
  prepared: PreparedOcrImage,
  picture: Uint8Array,
): Promise<ReadPicture> {
  const bytes = await readFile(prepared.path);
  const read = await readPictureText(result.texts, { ...prepared, bytes }, '');
  const [page] = asItLies(read).pages;
  const texts = page.lines.map(({ text, confidence, bbox, charBoxes }) => ({
    text,
    confidence,
    bbox: bbox.polygon ?? [],
    ...(charBoxes && { charBoxes }),
  }));
  const inSource = rescaleOcrBoxes({ texts }, prepared.scaleX, prepared.scaleY).texts;
  const stored = await inStoredPixels(inSource, picture);
  const { ranges, ...inLines } = readInLines(page);
  return {
    ...inLines,
    layout: {
      tokens: ocrLinesToLayoutTokens(read.upright.pages[0].lines, 1, 'image', ranges),
      lines: ranges.map(({ itemIndex, start, end }) => {
        const { bbox, charBoxes } = stored[itemIndex];
        const box = { ...boundsOfPoints(bbox), polygon: [...bbox] };
        return { text: inLines.textInLines.slice(start, end), bbox: box, charBoxes, start, end };
      }),
    },
    lines: stored.map(({ confidence: _, ...line }) => line),
    isPoorlyRead: isPoorlyRead(result.texts),
  };
}
