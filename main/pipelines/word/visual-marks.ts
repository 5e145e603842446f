// Faces and QR codes in the pictures of a Word file, as findings and as picture records.

import type { DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PictureWithFaces, PictureWithQrCodes } from './picture-marks.ts';

interface ScannedPicture {
  path: string;
  width: number;
  height: number;
}

export interface VisualMarks {
  matches: PIIMatch[];
  imageInfos: DocxOcrImageInfo[];
}

export function marksOfFaces(pictures: readonly PictureWithFaces[]): VisualMarks {
  return collectMarks(
    'face',
    '人脸',
    pictures,
    ({ faces }) => faces,
    ({ confidence }) => ({
      confidence,
      meta: { source: 'face_detection', method: 'yunet' },
    }),
  );
}

export function marksOfQrCodes(pictures: readonly PictureWithQrCodes[]): VisualMarks {
  return collectMarks(
    'qr_code',
    '二维码',
    pictures,
    ({ qrCodes }) => qrCodes,
    ({ confidenceTier }) => ({
      confidence: 0.99,
      meta: {
        source: 'qr_detection',
        method: 'zxing-wasm',
        format: 'QRCode',
        confidenceTier: confidenceTier ?? 'high',
      },
    }),
  );
}

function collectMarks<Picture extends ScannedPicture, Box extends Rect>(
  type: string,
  label: string,
  pictures: readonly Picture[],
  boxesOf: (picture: Picture) => readonly Box[],
  describe: (box: Box) => Pick<PIIMatch, 'confidence' | 'meta'>,
): VisualMarks {
  const marks: VisualMarks = { matches: [], imageInfos: [] };
  for (const picture of pictures) {
    const boxes = boxesOf(picture);
    if (boxes.length === 0) continue;
    const { path, width, height } = picture;
    for (const box of boxes) {
      const bbox = { x: box.x, y: box.y, width: box.width, height: box.height };
      const { confidence, meta } = describe(box);
      marks.matches.push({
        type,
        original: label,
        position: { start: 0, end: 0 },
        confidence,
        pageNumber: 1,
        meta: {
          region: 'image_ocr',
          ...meta,
          imagePath: path,
          imageBbox: bbox,
          imageWidth: width,
          imageHeight: height,
          bbox,
          coordinateSpace: 'image',
          no_text_replace: true,
        },
      });
    }
    marks.imageInfos.push({
      path,
      width,
      height,
      lines: boxes.map((box) => ({ text: label, type, bbox: cornersOf(box) })),
    });
  }
  return marks;
}
