// Tightens boxes by reading their lines once more, character by character.
import type { OcrTextDocument, OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import type { CharLevelOcrProcessor } from '#main/ocr/pages/char-level-ocr.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boundsOfPoints, cornersOf } from '#shared/geometry/box-math.ts';

const MARGIN = 0.1;

type CharLevelOcr = Pick<CharLevelOcrProcessor, 'recognizeRegion' | 'matchEntityBBox'>;

/** The line at the match's place, since the same name may stand in others; else the first with its text. */
function findLineForMatch(
  { original, position }: PIIMatch,
  ocrText: OcrTextDocument,
): OcrTextLine | undefined {
  const lines = (ocrText.pages[0]?.lines ?? []).filter(
    ({ text, bbox }) => bbox.polygon && text.includes(original),
  );
  return (
    lines.find(({ charOffsets: [start, end] }) => start <= position.start && position.start < end) ?? lines[0]
  );
}

export async function refineMatchesWithCharLevelOCR(
  ocr: CharLevelOcr,
  imagePath: string,
  matches: readonly PIIMatch[],
  ocrText: OcrTextDocument,
): Promise<PIIMatch[]> {
  const refined: PIIMatch[] = [];
  const byLine = new Map<OcrTextLine, PIIMatch[]>();
  for (const match of matches) {
    const line = match.meta.bbox && findLineForMatch(match, ocrText);
    if (line) byLine.set(line, [...(byLine.get(line) ?? []), match]);
    else refined.push(match);
  }
  for (const [{ bbox }, group] of byLine) {
    const region = cornersOf({
      x: Math.max(0, bbox.x - MARGIN * bbox.width),
      y: Math.max(0, bbox.y - MARGIN * bbox.height),
      width: (1 + 2 * MARGIN) * bbox.width,
      height: (1 + 2 * MARGIN) * bbox.height,
    });
    // Without an answer the boxes stay as they are.
    const read = await ocr.recognizeRegion(imagePath, region).catch(() => undefined);
    for (const match of group) {
      const corners = read && ocr.matchEntityBBox(match.original, read.chars);
      refined.push(corners ? { ...match, meta: { ...match.meta, bbox: boundsOfPoints(corners) } } : match);
    }
  }
  return refined;
}
