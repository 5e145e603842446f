// Faces and QR codes in the pictures of a Word file.

import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { inStoredPixels } from '#main/ocr/runner/stored-pixels.ts';
import { DocxPackage } from '#main/office/reading/docx-package.ts';
import { findDocxPictures } from '#main/office/reading/pictures.ts';
import type { FaceBox, FaceDetector } from '#main/visual/models/face-detector.ts';
import type { QrCodeBox, QrCodeDetector } from '#main/visual/qr-code-detector.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { messageOf } from '#shared/errors.ts';
import { boundsOfPoints, cornersOf } from '#shared/geometry/box-math.ts';

/** No photo is a PNG file of so few bytes, but the formulas and buttons are of which a manual has hundreds. */
const FACES = { label: '人脸', minBytes: 5000, smaller: /\.jpe?g$/i };
const QR_CODES = { label: '二维码', minBytes: 500, smaller: /./ };
/** In pixels. The small photo of a résumé and a code in two colours take as few bytes as an icon, but are larger. */
const ICON_SIDE = 64;

interface PictureSizeReader {
  readImageHeaderSize(picture: Uint8Array): { width: number; height: number } | null;
}

export interface PictureSearch extends PictureSizeReader {
  faceDetector: Pick<FaceDetector, 'detect'>;
  qrCodeDetector: Pick<QrCodeDetector, 'isAvailable' | 'detect'>;
}

interface PictureScanOptions {
  cancelSignal?: AbortSignal;
}

interface MarkedPicture<Box> {
  /** The name of the picture's part in the package. */
  path: string;
  width: number;
  height: number;
  boxes: Box[];
}

export interface PictureWithFaces {
  path: string;
  width: number;
  height: number;
  faces: FaceBox[];
}

export interface PictureWithQrCodes {
  path: string;
  width: number;
  height: number;
  qrCodes: QrCodeBox[];
}

function metadataOf(picture: Uint8Array) {
  return imageLibrary(picture)
    .metadata()
    .catch(() => undefined);
}

/** The model knows upright faces only, and a phone stores its photos lying, with a note on how to turn them. */
async function findFaces(detector: PictureSearch['faceDetector'], picture: Uint8Array): Promise<FaceBox[]> {
  const metadata = await metadataOf(picture);
  if ((metadata?.orientation ?? 1) === 1) return detector.detect(picture);
  const upright = await imageLibrary(picture, { failOn: 'none' })
    .rotate()
    .png({ compressionLevel: 1 })
    .toBuffer();
  const faces = (await detector.detect(upright)).map((face) => ({ ...face, bbox: cornersOf(face) }));
  const stored = await inStoredPixels(faces, picture);
  return stored.map(({ bbox, confidence }) => ({ ...boundsOfPoints(bbox), confidence }));
}

export async function detectDocxFaces(
  search: PictureSearch,
  bytes: Uint8Array,
  options: PictureScanOptions = {},
): Promise<PictureWithFaces[]> {
  const { faceDetector } = search;
  const found = await scanPictures(
    search,
    bytes,
    FACES,
    (picture) => findFaces(faceDetector, picture),
    options,
  );
  return found.map(({ boxes: faces, ...picture }) => ({ ...picture, faces }));
}

export async function detectDocxQrCodes(
  search: PictureSearch,
  bytes: Uint8Array,
  options: PictureScanOptions = {},
): Promise<PictureWithQrCodes[]> {
  const { qrCodeDetector } = search;
  if (!qrCodeDetector.isAvailable()) {
    throw new Error('二维码检测不可用，已停止识别：zxing-wasm 运行时缺失');
  }
  const found = await scanPictures(
    search,
    bytes,
    QR_CODES,
    (picture) => qrCodeDetector.detect(picture),
    options,
  );
  return found.map(({ boxes: qrCodes, ...picture }) => ({ ...picture, qrCodes }));
}

/** A picture that can't be examined ends the scan: it would leave the office with what is on it. */
async function scanPictures<Box>(
  sizes: PictureSizeReader,
  bytes: Uint8Array,
  { label, minBytes, smaller }: typeof FACES,
  detect: (picture: Uint8Array) => Promise<Box[]>,
  { cancelSignal }: PictureScanOptions,
): Promise<MarkedPicture<Box>[]> {
  const found: MarkedPicture<Box>[] = [];
  const docx = new DocxPackage(bytes);
  for (const { name: path, size: byteCount } of findDocxPictures(docx).readable) {
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    if (byteCount < minBytes && !smaller.test(path)) continue;
    try {
      const picture = docx.read(path);
      if (!picture) throw new Error('图片过大，无法检查');
      // The quick reader knows neither GIF nor TIFF.
      const size = sizes.readImageHeaderSize(picture) ?? (await metadataOf(picture));
      if (!size?.width || !size.height) continue;
      if (byteCount < minBytes && Math.min(size.width, size.height) < ICON_SIDE) continue;
      const boxes = await detect(picture);
      if (boxes.length > 0) found.push({ path, width: size.width, height: size.height, boxes });
    } catch (error) {
      if (isAbortError(error)) throw error;
      // Hardly ever a photo, and no reason to refuse the document.
      if (byteCount < minBytes) continue;
      const cause = messageOf(error);
      throw new Error(`Word/WPS 文档中的图片${label}检测失败（${path}）：${cause}`, { cause: error });
    }
  }
  return found;
}
