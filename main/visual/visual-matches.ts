// Boxes become findings. Those of seals leave in points, all others in pixels of their image.
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';

const POINTS_PER_INCH = 72;

const IMAGE_MARKS = {
  face: { original: '人脸', source: 'face_detection' },
  signature: { original: '手写签名', source: 'signature_detection' },
  qr_code: { original: '二维码', source: 'qr_detection' },
} as const;

export function imageMarkMatch(
  type: keyof typeof IMAGE_MARKS,
  { x, y, width, height, confidence }: Rect & { confidence: number },
  meta: PIIMatchMeta & { pageNumber: number; imageWidth: number; imageHeight: number },
): PIIMatch {
  const { original, source } = IMAGE_MARKS[type];
  return {
    type,
    original,
    position: { start: 0, end: 0 },
    confidence,
    pageNumber: meta.pageNumber,
    meta: { source, ...meta, bbox: { x, y, width, height }, coordinateSpace: 'image', no_text_replace: true },
  };
}

export function sealMatch(bbox: Rect, pageNumber: number, confidence: number, meta: PIIMatchMeta): PIIMatch {
  return {
    type: 'seal',
    original: '印章',
    position: { start: 0, end: 0 },
    confidence,
    pageNumber,
    meta: { source: 'seal_detection', ...meta, bbox, pageNumber, no_text_replace: true },
  };
}

export function pixelsToPoints({ x, y, width, height }: Rect, dpi: number): Rect {
  const scale = dpi / POINTS_PER_INCH;
  return {
    x: Math.max(0, x / scale),
    y: Math.max(0, y / scale),
    width: Math.max(1, width / scale),
    height: Math.max(1, height / scale),
  };
}

/** "签名001" */
export function signatureLabel(number: number): string {
  return `签名${String(number).padStart(3, '0')}`;
}
