// A payroll is often pasted as a picture, and only the heading of a column says that its bare numbers are sums.

import { detectVisualTableEntities } from '#main/canonical/document-tables/visual/visual-table-entities.ts';
import type { NameSearch } from '#main/engine/name-search.ts';
import { placesOf } from '#main/engine/text/span-index.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { withHeadedCells } from '../pictures/reading/headed-cells.ts';
import { estimatedBoxOf, preciseBoxesOf } from '../pictures/reading/line-boxes.ts';
import type { PictureLayout } from './pictures.ts';

/** One digit alone says too little to be masked in a picture. */
const SHORTEST = 2;
/** The text has found them. What else a table takes for one is mostly a word alone in its cell. */
const NAMES: readonly string[] = ['name_cn', 'org_name', 'address'];
const DIGIT = /[\d０-９]/g;

/** @param offset Where the text of the pictures begins in that of the document. */
export async function findInPictureTables(
  layouts: readonly PictureLayout[],
  offset: number,
  search: NameSearch,
): Promise<PIIMatch[]> {
  const found: PIIMatch[] = [];
  for (const layout of layouts) {
    const { text, tokens, path, width, height } = layout;
    const { matches, cells } = await detectVisualTableEntities(tokens, text, 'image', search);
    for (const { type, position, confidence, meta } of withHeadedCells(matches, cells, tokens)) {
      const [start, end] = [position.start, position.end].map((at) => offset + layout.start + at);
      const original = text.slice(position.start, position.end);
      const box = boxOf(position, layout);
      if (!box || original.length < SHORTEST || original.search(DIGIT) < 0 || NAMES.includes(type)) continue;
      // Sought by its text, the 39 of a payroll would be masked in every other number of the picture.
      const place = { imagePath: path, imageBbox: box, imageWidth: width, imageHeight: height };
      const { source } = meta;
      found.push({
        ...{ type, original, position: { start, end }, confidence },
        meta: { source, region: 'image_ocr', ...place },
      });
    }
  }
  return found;
}

function boxOf({ start, end }: TextSpan, { lines }: PictureLayout): Rect | undefined {
  const line = lines.find((other) => other.start <= start && end <= other.end);
  if (!line) return undefined;
  const span = { start: start - line.start, end: end - line.start };
  const { x, y, width, height } = preciseBoxesOf(line, span)?.[0] ?? estimatedBoxOf(line, span);
  return { x, y, width, height };
}

/** Of three sums beside each other the text makes an account: 4828 2887 3981 */
export function withTableFindings(inText: readonly PIIMatch[], inTables: readonly PIIMatch[]): PIIMatch[] {
  const cells = placesOf(inTables);
  const isOfCells = (match: PIIMatch) => {
    const { original, position } = match;
    const digits = [...original.matchAll(DIGIT)].map(({ index }) => {
      const start = position.start + index;
      return cells.firstContaining({ start, end: start + 1 });
    });
    return new Set(digits).size > 1 && !digits.includes(undefined) && !isForcedFinding(match);
  };
  const kept = inText.filter((match) => !isOfCells(match));
  const known = placesOf(kept);
  return [...kept, ...inTables.filter(({ position }) => !known.overlaps(position))];
}
