// The pictures inside a Word file and the text that is read in them.
import { mkdir, rm, rmdir, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { getSafeTempDir } from '#main/base/paths.ts';
import { DocxPackage } from '#main/office/reading/docx-package.ts';
import type { DocxOcrImageInfo, DocxOcrLine } from '#main/office/reading/structured-input.ts';
import { normalizeDocxText } from '#main/office/reading/text-form.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PipelineProgressCallback } from '../pipeline-events.ts';

export interface DocxImageCandidate {
  path: string;
  /** In bytes. */
  size: number;
  width?: number;
  height?: number;
}

export interface DocxImageScan {
  count: number;
  candidates: DocxImageCandidate[];
}

export interface PreparedPicture {
  path: string;
  width: number;
  height: number;
  scaleX: number;
  scaleY: number;
}

export interface PictureOcrResult {
  success: boolean;
  texts?: DocxOcrLine[];
  error?: string;
}

export interface PictureSizeReader {
  readImageHeaderSize(picture: Uint8Array): { width: number; height: number } | null;
}

/** The recognition of text in pictures. */
export interface PictureOcr extends PictureSizeReader {
  prepareImageForOcr(
    source: string,
    target: string,
    width: number,
    height: number,
    maxLongEdge: number,
    maxPixels: number,
  ): Promise<PreparedPicture>;
  recognizeImage(
    path: string,
    options: { timeoutMs: number; charBoxes: boolean; cancelSignal?: AbortSignal },
  ): Promise<PictureOcrResult>;
  rescaleOcrBoxes(result: PictureOcrResult, scaleX: number, scaleY: number): PictureOcrResult;
  computeOcrTimeoutMs(width: number, height: number, capMs: number): number;
}

export interface PictureReading {
  /** One line per picture with text: [图片OCR] 甲方 张三 */
  text: string;
  ocrImageInfos: DocxOcrImageInfo[];
  /** Pictures large enough to hold text. */
  pictureCount: number;
  unreadCount: number;
}

export interface PictureReadingOptions {
  ocr: PictureOcr | undefined;
  onProgress?: PipelineProgressCallback;
  cancelSignal?: AbortSignal;
}

interface Attempt {
  name: string;
  maxLongEdge: number;
  maxPixels: number;
  charBoxes: boolean;
}

const READABLE_PICTURE = /^word\/media\/.*\.(?:png|jpe?g|bmp|tiff?|gif)$/;
/** Drawings of other programs can hold text as well, but no reader here opens them. */
const UNREADABLE_PICTURE = /^word\/media\/.*\.(?:emf|wmf|webp|jfif|wdp)$/;

const MAX_PACKAGE_BYTES = 200 * 1024 * 1024;
/** Smaller ones are lines, bullets and logos. */
const MIN_PICTURE_BYTES = 5000;
const MAX_FAILURES_IN_A_ROW = 2;
const MAX_OCR_MS = 300_000;
const MIN_TEXT_LENGTH = 6;
const UNKNOWN_SIZE = { width: 1000, height: 1000 };
/** The second one asks less, for pictures that were too much for the engine. */
const ATTEMPTS: readonly Attempt[] = [
  { name: 'primary', maxLongEdge: 2200, maxPixels: 4_000_000, charBoxes: true },
  { name: 'fallback', maxLongEdge: 1600, maxPixels: 2_560_000, charBoxes: false },
];

export function scanDocxMediaImages(bytes: Uint8Array, sizes: PictureSizeReader | undefined): DocxImageScan {
  try {
    const docx = new DocxPackage(bytes);
    const candidates = picturesOf(docx).map(({ name, size }) => ({
      path: name,
      size,
      ...readSize(docx.read(name), sizes),
    }));
    return { count: candidates.length, candidates };
  } catch {
    return { count: 0, candidates: [] };
  }
}

export function countUnreadablePictures(bytes: Uint8Array): number {
  const { entries } = new DocxPackage(bytes);
  return entries.filter(({ name }) => UNREADABLE_PICTURE.test(name.toLowerCase())).length;
}

function picturesOf(docx: DocxPackage): { name: string; size: number }[] {
  return docx.entries.filter(({ name }) => READABLE_PICTURE.test(name.toLowerCase()));
}

function readSize(
  picture: Uint8Array | undefined,
  sizes: PictureSizeReader | undefined,
): { width: number; height: number } | undefined {
  if (!picture || !sizes) return undefined;
  return sizes.readImageHeaderSize(picture) ?? undefined;
}

/** Reads the pictures one by one. Fails only when the task is cancelled. */
export async function recognizeDocxMediaImages(
  bytes: Uint8Array,
  { ocr, onProgress, cancelSignal }: PictureReadingOptions,
): Promise<PictureReading> {
  const docx = new DocxPackage(bytes);
  const pictures = picturesOf(docx).filter(({ size }) => size >= MIN_PICTURE_BYTES);
  const pictureCount = pictures.length;
  const reading: PictureReading = { text: '', ocrImageInfos: [], pictureCount, unreadCount: pictureCount };
  if (pictureCount === 0 || !ocr || bytes.length > MAX_PACKAGE_BYTES) return reading;

  onProgress?.({ type: 'page', percent: 82, message: '正在补充识别图片信息' });
  const folder = join(getSafeTempDir(), `morvek-docx-img-${Date.now()}`);
  const lines: string[] = [];
  let failuresInARow = 0;
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    for (const [index, { name }] of pictures.entries()) {
      throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
      if (failuresInARow === MAX_FAILURES_IN_A_ROW) break;
      const picture = docx.read(name);
      const size = readSize(picture, ocr);
      const file = join(folder, `img_${index + 1}${extname(name) || '.png'}`);
      const result =
        picture && (await recognizePicture(file, picture, size ?? UNKNOWN_SIZE, ocr, cancelSignal));
      if (!result) {
        failuresInARow++;
        continue;
      }
      failuresInARow = 0;
      reading.unreadCount--;
      const text = (result.texts ?? [])
        .map((line) => normalizeDocxText(line.text).replace(/\s+/g, ' ').trim())
        .filter(Boolean)
        .join(' ');
      if (text.length < MIN_TEXT_LENGTH) continue;
      lines.push(`[图片OCR] ${text}`);
      reading.ocrImageInfos.push({
        path: name,
        ...(size ?? { width: 0, height: 0 }),
        lines: (result.texts ?? []).map(({ text, bbox, charBoxes }) => ({
          text,
          bbox,
          ...(charBoxes !== undefined && { charBoxes }),
        })),
      });
    }
  } catch (error) {
    // What was read before stays, and the rest counts as unread.
    if (isAbortError(error)) throw error;
  } finally {
    await rmdir(folder).catch(() => {});
  }
  reading.text = lines.join('\n');
  return reading;
}

/** Nothing when no attempt could read the picture. */
async function recognizePicture(
  file: string,
  picture: Uint8Array,
  size: { width: number; height: number },
  ocr: PictureOcr,
  cancelSignal: AbortSignal | undefined,
): Promise<PictureOcrResult | undefined> {
  try {
    await writeFile(file, picture, { mode: 0o600 });
    for (const { name, maxLongEdge, maxPixels, charBoxes } of ATTEMPTS) {
      const target = `${file.slice(0, -extname(file).length)}_${name}.png`;
      try {
        const { width, height } = size;
        const prepared = await ocr.prepareImageForOcr(file, target, width, height, maxLongEdge, maxPixels);
        const timeoutMs = ocr.computeOcrTimeoutMs(prepared.width, prepared.height, MAX_OCR_MS);
        const result = await ocr.recognizeImage(prepared.path, { timeoutMs, charBoxes, cancelSignal });
        if (result.success) return ocr.rescaleOcrBoxes(result, prepared.scaleX, prepared.scaleY);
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
