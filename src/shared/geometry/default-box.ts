import type { PageBox } from './boxes.ts';

const FALLBACK_CHARACTER_WIDTH = 10;
const FALLBACK_HEIGHT = 20;

/** Somewhere visible on the page, for a match whose real place is unknown. */
export function generateDefaultBboxForPage(text: string, boxes: readonly Partial<PageBox>[]): PageBox {
  const width = FALLBACK_CHARACTER_WIDTH * text.length;
  const isNumber = (value: unknown) => typeof value === 'number' && !Number.isNaN(value);
  const known = boxes.find((box) => [box.x, box.y, box.width, box.height].every(isNumber));
  if (!known) return { x: 120, y: 100, width, height: FALLBACK_HEIGHT };
  return { x: known.x! + 20, y: known.y!, width, height: known.height || FALLBACK_HEIGHT };
}
