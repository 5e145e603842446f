// What the masking script is told about the text in one embedded picture: every place, and of each what it reads.

import { cornersOf } from '#shared/geometry/box-math.ts';
import { numberOf } from '#shared/unknown-values.ts';

interface DocxImageLine {
  text: string;
  confidence: number;
  pseudonym?: string;
  masked?: string;
  type?: string;
  entityId?: string;
  source: 'manual_input' | 'auto_ocr';
  /** Points in pixels of the picture. */
  bbox: [number, number][];
  shape: 'circle' | 'rect';
}

export interface DocxImageOcrInfo {
  /** The part name: word/media/image1.png */
  path: string;
  lines: unknown[];
  [field: string]: unknown;
}

const TEXT_LENGTH = 500;
const OPTIONAL_FIELDS = { pseudonym: 200, masked: 200, type: 80, entityId: 160 };

export function trimImageOcrInfo(info: DocxImageOcrInfo): DocxImageOcrInfo {
  const plain = Object.entries(info).filter(
    ([, value]) => value === null || ['string', 'number', 'boolean'].includes(typeof value),
  );
  const lines = Array.isArray(info.lines) ? info.lines : [];
  return {
    ...Object.fromEntries(plain),
    path: info.path,
    lines: lines.map((line) => trimLine((line ?? {}) as Record<string, unknown>)),
  };
}

function trimLine(line: Record<string, unknown>): DocxImageLine {
  const optional = Object.entries(OPTIONAL_FIELDS).flatMap(([field, length]) => {
    const value = line[field];
    return typeof value === 'string' ? [[field, value.slice(0, length)]] : [];
  });
  const isManual = line.source === 'manual_input' || line.imageAnnotationSource === 'manual_input';
  return {
    text: typeof line.text === 'string' ? line.text.slice(0, TEXT_LENGTH) : '',
    confidence: numberOf(line.confidence),
    ...Object.fromEntries(optional),
    source: isManual ? 'manual_input' : 'auto_ocr',
    bbox: pointsOf(line.bbox),
    shape: line.shape === 'circle' ? 'circle' : 'rect',
  };
}

/** Clockwise from the top left; a box may also come as its points. */
function pointsOf(box: unknown): [number, number][] {
  if (Array.isArray(box)) return box.map((point) => [numberOf(point?.[0]), numberOf(point?.[1])]);
  const record = (box ?? {}) as Record<string, unknown>;
  const [x, y, width, height] = [record.x, record.y, record.width, record.height].map(numberOf);
  return cornersOf({ x, y, width, height });
}
