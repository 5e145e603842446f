// Reads the recognised text under a rectangle.

import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { PageBox, Point } from '#shared/geometry/boxes.ts';
import { isWideChar } from '#shared/geometry/char-ranges.ts';
import type { OcrPageLine } from '#shared/ocr-page.ts';

interface TextPiece {
  text: string;
  corners: Point[];
}

function charactersInside(line: OcrPageLine, region: PageBox): TextPiece {
  const inside = (line.charBoxes ?? []).filter(({ bbox }) => {
    if (!bbox?.length) return false;
    const x = bbox.reduce((sum, [value]) => sum + value!, 0) / bbox.length;
    const y = bbox.reduce((sum, [, value]) => sum + value!, 0) / bbox.length;
    return x >= region.x && x <= region.x + region.width && y >= region.y && y <= region.y + region.height;
  });
  return {
    text: inside.map(({ char }) => char).join(''),
    corners: inside.flatMap(({ bbox }) => bbox as Point[]),
  };
}

/**
 * Without places of their own, characters share their line by their usual widths. That is too rough to mask less than
 * the region holds of the line.
 */
function shareInside(line: OcrPageLine, box: PageBox, region: PageBox): TextPiece {
  const characters = [...line.text.trim()];
  const units = characters.map((character) => (isWideChar(character) ? 2 : 1));
  const unit =
    box.width /
    Math.max(
      1,
      units.reduce<number>((sum, value) => sum + value, 0),
    );
  const [start, end] = [Math.max(box.x, region.x), Math.min(box.x + box.width, region.x + region.width)];
  const inside: string[] = [];
  let [left, right, x] = [start, end, box.x];
  for (const [index, character] of characters.entries()) {
    const next = x + units[index] * unit;
    if (character.trim() && (x + next) / 2 >= start && (x + next) / 2 <= end) {
      inside.push(character);
      left = Math.min(left, x);
      right = Math.max(right, next);
    }
    x = next;
  }
  if (inside.length === 0) return { text: '', corners: [] };
  return {
    text: inside.join(''),
    corners: [
      [left, box.y],
      [right, box.y + box.height],
    ],
  };
}

function touches(box: PageBox, region: PageBox): boolean {
  return (
    box.x <= region.x + region.width &&
    region.x <= box.x + box.width &&
    box.y <= region.y + region.height &&
    region.y <= box.y + box.height
  );
}

/** Region and answer are in pixels of the picture that was recognised. */
export function readOcrRegion(
  { lines = [], words = [] }: StoredOcrPage,
  region: PageBox,
): { text: string; bounds?: PageBox } {
  const pieces = (lines.length > 0 ? lines : words)
    .map((line) => {
      const { x = 0, y = 0, width = 0, height = 0 } = line.bbox ?? {};
      return { line, box: { x, y, width, height } };
    })
    .sort((a, b) => a.box.y - b.box.y)
    .filter(({ box }) => touches(box, region))
    .map(({ line, box }) =>
      line.charBoxes?.length ? charactersInside(line, region) : shareInside(line, box, region),
    );
  const corners = pieces.flatMap((piece) => piece.corners);
  const text = pieces
    .map((piece) => piece.text)
    .join('')
    .trim();
  return { text, ...(corners.length > 0 && { bounds: boundsOfPoints(corners) }) };
}
