// Reads the recognised text under a rectangle.

import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { PageBox, Point } from '#shared/geometry/boxes.ts';
import type { OcrPageLine } from '#shared/ocr-page.ts';
import { withoutSpace } from '#shared/without-space.ts';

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

/** Without places of its own, every character has the same share of its line. */
function shareInside(line: OcrPageLine, box: PageBox, region: PageBox): TextPiece {
  const characters = withoutSpace(line.text);
  const cell = box.width / Math.max(1, characters.length);
  if (cell <= 0) return { text: '', corners: [] };
  const first = Math.max(0, Math.floor((region.x - box.x) / cell));
  const end = Math.min(characters.length, Math.ceil((region.x + region.width - box.x) / cell));
  if (end <= first) return { text: '', corners: [] };
  return {
    text: characters.slice(first, end),
    corners: [
      [box.x + first * cell, box.y],
      [box.x + end * cell, box.y + box.height],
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
