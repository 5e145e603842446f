// Tightens boxes by reading their lines once more, character by character. For callers outside the application.
import type { OcrTextDocument } from '#main/canonical/ocr-canonical-text.ts';
import type { CharLevelOcrProcessor } from '#main/ocr/pages/char-level-ocr.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boundsOfPoints, cornersOf, holdsCentre } from '#shared/geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '#shared/geometry/boxes.ts';

const MARGIN = 0.1;

type CharLevelOcr = Pick<CharLevelOcrProcessor, 'recognizeRegion' | 'matchEntityBBox'>;

/** The line at the match's place, since the same name may stand in others; else the first with its text. */
export function findLineForMatch(
  { original, position }: PIIMatch,
  ocrText: OcrTextDocument,
): { text: string; polygon: Point[] } | undefined {
  const lines = (ocrText.pages[0]?.lines ?? []).filter(
    ({ text, bbox }) => bbox.polygon && text.includes(original),
  );
  const line =
    lines.find(({ charOffsets: [start, end] }) => start <= position.start && position.start < end) ??
    lines[0];
  return line && { text: line.text, polygon: line.bbox.polygon! };
}

/** A box that can't be tightened stays as it is. */
export async function refineMatchesWithCharLevelOCR(
  ocr: CharLevelOcr,
  imagePath: string,
  matches: readonly PIIMatch[],
  ocrText: OcrTextDocument,
): Promise<PIIMatch[]> {
  const refined: PIIMatch[] = [];
  const byLine = new Map<Point[], PIIMatch[]>();
  for (const match of matches) {
    const line = match.meta.bbox && findLineForMatch(match, ocrText);
    if (line) byLine.set(line.polygon, [...(byLine.get(line.polygon) ?? []), match]);
    else refined.push(match);
  }
  for (const [polygon, group] of byLine) {
    const { x, y, width, height } = boundsOfPoints(polygon);
    const region = cornersOf({
      x: Math.max(0, x - MARGIN * width),
      y: Math.max(0, y - MARGIN * height),
      width: (1 + 2 * MARGIN) * width,
      height: (1 + 2 * MARGIN) * height,
    });
    const read = await ocr.recognizeRegion(imagePath, region).catch(() => undefined);
    for (const match of group) {
      const tight = read && tightBoxOf(match, ocr.matchEntityBBox(match.original, read.chars), read.chars);
      refined.push(
        tight ? { ...match, meta: { ...match.meta, bbox: { ...match.meta.bbox, ...tight } } } : match,
      );
    }
  }
  return refined;
}

/** Nothing when it is elsewhere in the line, or around a part of the text: the rest would become readable. */
function tightBoxOf(
  { original, meta }: PIIMatch,
  corners: Point[] | null,
  chars: readonly SourceCharBox[],
): Rect | undefined {
  if (!corners || !meta.bbox) return undefined;
  const tight = boundsOfPoints(corners);
  const covered = chars.filter(({ bbox }) => holdsCentre(tight, boundsOfPoints(bbox)));
  return holdsCentre(meta.bbox, tight) && covered.length >= [...original].length ? tight : undefined;
}
