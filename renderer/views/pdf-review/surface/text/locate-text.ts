// Where a text that the user typed stands on a page.
import { isWithinNumber } from '#renderer/review/pages/geometry/amount-text.ts';
import { searchFormOf } from '#renderer/review/pages/search/find-hits.ts';
import type { TextPlace } from '#renderer/review/pages/surface-contract.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { boundingBoxOfBoxes } from '#shared/geometry/box-math.ts';
import { boxesOfSpan, findOnPage, type PageText, piecesOfSpan, rectOfPiece } from './page-text.ts';

const LIKE_FROM = 0.7;
const MOST_PIECES = 20;

/** Whole pieces are a number of their own: the cells of a table follow one another without a gap in the text. */
function cutsNumber(page: PageText, span: TextSpan): boolean {
  if (!isWithinNumber(page.text, span.start, span.end)) return false;
  return piecesOfSpan(page, span).some(
    ({ start, text }) => start < span.start || start + text.length > span.end,
  );
}

export function placesOnPage(page: PageText, text: string): TextPlace[] {
  return findOnPage(page, text)
    .map((span) => ({
      pageNumber: page.pageNumber,
      boxes: boxesOfSpan(page, span),
      within: { ...span, text: page.text },
      ...(cutsNumber(page, span) && { withinNumber: true }),
    }))
    .filter(({ boxes }) => boxes.length > 0);
}

function commonLength(a: string, b: string): number {
  const row = new Uint32Array(b.length + 1);
  for (let i = 0; i < a.length; i++) {
    let diagonal = 0;
    for (let j = 1; j <= b.length; j++) {
      const above = row[j];
      row[j] = a[i] === b[j - 1] ? diagonal + 1 : Math.max(above, row[j - 1]);
      diagonal = above;
    }
  }
  return row[b.length];
}

/** Runs of whole pieces that have most of the text's characters; the best first, and of equals the shortest. */
export function similarPlaces(page: PageText, text: string): TextPlace[] {
  const wanted = searchFormOf(text);
  const pieces = page.pieces
    .map((piece) => ({ piece, form: searchFormOf(piece.text) }))
    .filter(({ form }) => form);
  const runs: { first: number; last: number; common: number; length: number }[] = [];
  for (let first = 0; first < pieces.length; first++) {
    let joined = '';
    for (
      let last = first;
      last < Math.min(pieces.length, first + MOST_PIECES) && joined.length <= 3 * wanted.length;
      last++
    ) {
      joined += pieces[last].form;
      const common = joined.length >= wanted.length / 2 ? commonLength(wanted, joined) : 0;
      if (common >= LIKE_FROM * wanted.length) runs.push({ first, last, common, length: joined.length });
    }
  }
  runs.sort((a, b) => b.common - a.common || a.length - b.length);
  const apart: typeof runs = [];
  for (const run of runs) {
    const isNew = apart.every(({ first, last }) => run.last < first || run.first > last);
    if (isNew && run.common >= runs[0].common - 2) apart.push(run);
  }
  const { pageNumber } = page;
  return apart.map(({ first, last }) => {
    const rects = pieces.slice(first, last + 1).map(({ piece }) => rectOfPiece(piece));
    return { pageNumber, boxes: [{ ...boundingBoxOfBoxes(rects), pageNumber }] };
  });
}
