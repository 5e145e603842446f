// A blurred photo is read as nonsense or not at all, and its few findings don't show that: people still read names and
// numbers in it easily. Only the confidence of its lines tells.
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { OcrQuad } from '../ocr-result.ts';

const DOUBTFUL_LINE = 0.8;
/** From here on, a fifth of a page's text or more is wrong or missing. Signatures and stamps on a page that is read well stay below. */
const DOUBTFUL_SHARE = 0.3;
/** A code, a seal or a logo alone gives a few meaningless characters. */
const MIN_DOUBTFUL = 12;
/** The grain of a coloured background is read as hundreds of shorter lines. */
const SHORTEST_LINE = 3;

interface ReadLine {
  text: string;
  confidence?: number;
  bbox?: OcrQuad | Rect;
}

/** @param lines Of one picture. Some engines say 0 where they know no confidence. */
export function isPoorlyRead(lines: readonly ReadLine[]): boolean {
  let [all, doubtful] = [0, 0];
  for (const { text, confidence, bbox } of lines) {
    const isDoubtful = confidence && confidence < DOUBTFUL_LINE;
    const { length: read } = withoutSpace(text);
    const length = isDoubtful && bbox ? Math.max(read, roomOf(bbox)) : read;
    all += length;
    if (isDoubtful && length >= SHORTEST_LINE) doubtful += length;
  }
  return doubtful >= MIN_DOUBTFUL && doubtful >= DOUBTFUL_SHARE * all;
}

/** How many characters as wide as high the line has room for: of a very blurred one a single letter is read. */
function roomOf(bbox: OcrQuad | Rect): number {
  const { width, height } = Array.isArray(bbox) ? boundsOfPoints(bbox) : bbox;
  return height > 0 ? Math.floor(width / height) : 0;
}
