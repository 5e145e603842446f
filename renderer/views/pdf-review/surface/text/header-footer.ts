// Running headers, footers and page numbers, which a selection across a page break passes over.
import { centreXOf, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { type PageText, rectOfPiece, type TextPiece } from './page-text.ts';

/** - 3 -, ·3·, (3), [3], 3/10, 第3页 共10页; without blanks */
const PAGE_NUMBER_PATTERN = /^(?:-\d+-|·\d+·|\(\d+\)|\[\d+\]|\d+[/／]\d+|第\d+页.*)$/;
const BARE_NUMBER = /^\d{1,5}$/;
/** What may stand beside a page number: 第, 页, 共10页, page, of */
const PAGE_WORD = /^(?:第|页|共\d*页?|page|of)$/i;

const bare = (text: string) => text.replace(/\s/g, '');

function classifyHeaderFooterBox(
  text: string,
  box: Rect,
  page: Size,
): 'header-footer' | 'page-number' | null {
  const fromTop = centreYOf(box) / page.height;
  const fromEdge = Math.min(fromTop, 1 - fromTop);
  if (fromEdge < 0.065) return 'header-footer';
  if (fromEdge >= 0.15) return null;
  const isCentred = Math.abs(centreXOf(box) - page.width / 2) < 0.3 * page.width;
  return PAGE_NUMBER_PATTERN.test(bare(text)) || (isCentred && BARE_NUMBER.test(text.trim()))
    ? 'page-number'
    : null;
}

export function isHeaderFooterPiece(piece: TextPiece, page: PageText): boolean {
  const box = rectOfPiece(piece);
  const kind = classifyHeaderFooterBox(piece.text, box, page.size);
  if (kind !== 'page-number' || !BARE_NUMBER.test(piece.text.trim())) return kind !== null;
  return !page.pieces.some((other) => {
    if (!/\p{L}/u.test(other.text) || PAGE_WORD.test(bare(other.text))) return false;
    const word = rectOfPiece(other);
    const height = Math.min(box.height, word.height);
    const gap = Math.max(word.x - rightOf(box), box.x - rightOf(word));
    return gap <= 2 * height && Math.abs(centreYOf(word) - centreYOf(box)) <= height / 2;
  });
}

/** A scan often carries no more text of its own than a page number, or the name of the program that made it. */
export const hasBodyText = (page: PageText): boolean =>
  page.pieces.some((piece) => piece.text.trim() !== '' && !isHeaderFooterPiece(piece, page));
