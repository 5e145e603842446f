// Faces and QR codes in the pictures of a Word file.
import { unzipSync } from 'fflate';
import { isAbortError } from '#main/base/abort-error.ts';
import { throwIfTaskCancelled } from '#main/engine/cancellation.ts';
import type { DesensitizationEngine } from '../desensitization-engine.ts';
import { type FaceBox, pipelineService, type QrCodeBox } from '../pipeline-services.ts';

/** "word/media/image1.png" */
const PICTURE_PART = /^word\/media\/.*\.(?:png|jpg|jpeg|bmp|tiff|gif)$/;
/** No camera makes larger ones, but a few kilobytes can claim to unpack to them. */
const MAX_PICTURE_BYTES = 256 * 1024 * 1024;

const FACES = { label: '人脸', minBytes: 5000 };
const QR_CODES = { label: '二维码', minBytes: 500 };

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

export async function detectDocxFaces(
  engine: Pick<DesensitizationEngine, 'faceDetectionEnabled' | 'faceDetector'>,
  bytes: Uint8Array,
  options: PictureScanOptions = {},
): Promise<PictureWithFaces[]> {
  if (!engine.faceDetectionEnabled) return [];
  const { faceDetector } = engine;
  const found = await scanPictures(bytes, FACES, (picture) => faceDetector.detect(picture), options);
  return found.map(({ boxes: faces, ...picture }) => ({ ...picture, faces }));
}

export async function detectDocxQrCodes(
  engine: Pick<DesensitizationEngine, 'qrCodeDetectionEnabled' | 'qrCodeDetector'>,
  bytes: Uint8Array,
  options: PictureScanOptions = {},
): Promise<PictureWithQrCodes[]> {
  if (!engine.qrCodeDetectionEnabled) return [];
  const { qrCodeDetector } = engine;
  if (!qrCodeDetector.isAvailable()) {
    throw new Error('二维码检测不可用，已停止识别：zxing-wasm 运行时缺失');
  }
  const found = await scanPictures(bytes, QR_CODES, (picture) => qrCodeDetector.detect(picture), options);
  return found.map(({ boxes: qrCodes, ...picture }) => ({ ...picture, qrCodes }));
}

/** A picture that can't be examined ends the scan: it would leave the office with what is on it. */
async function scanPictures<Box>(
  bytes: Uint8Array,
  { label, minBytes }: typeof FACES,
  detect: (picture: Uint8Array) => Promise<Box[]>,
  { cancelSignal }: PictureScanOptions,
): Promise<MarkedPicture<Box>[]> {
  const found: MarkedPicture<Box>[] = [];
  for (const path of listPictures(bytes, minBytes)) {
    throwIfTaskCancelled(cancelSignal);
    try {
      const picture = unpack(bytes, path);
      const size = pipelineService('ocr').readImageHeaderSize(picture);
      if (!size?.width || !size.height) continue;
      const boxes = await detect(picture);
      if (boxes.length > 0) found.push({ path, width: size.width, height: size.height, boxes });
    } catch (error) {
      if (isAbortError(error)) throw error;
      const cause = error instanceof Error ? error.message : String(error);
      throw new Error(`Word/WPS 文档中的图片${label}检测失败（${path}）：${cause}`, { cause: error });
    }
  }
  return found;
}

function listPictures(bytes: Uint8Array, minBytes: number): string[] {
  const paths: string[] = [];
  unzipSync(bytes, {
    filter: ({ name, originalSize }) => {
      if (originalSize >= minBytes && PICTURE_PART.test(name.toLowerCase())) paths.push(name);
      return false;
    },
  });
  return paths;
}

function unpack(bytes: Uint8Array, path: string): Uint8Array {
  const parts = unzipSync(bytes, {
    filter: ({ name, originalSize }) => name === path && originalSize <= MAX_PICTURE_BYTES,
  });
  const picture = parts[path];
  if (!picture) throw new Error('图片过大，无法检查');
  return picture;
}
