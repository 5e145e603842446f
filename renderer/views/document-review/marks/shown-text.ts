// What the masked preview reads like, and the way between its offsets and those of the document text.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import type { ReviewedEditGroup } from '#shared/reviewed-edits.ts';

type Side = 'document' | 'preview';

interface Piece extends Record<Side, TextSpan> {
  isReplaced: boolean;
}

export interface ShownText {
  text: string;
  /** Both ways, what touches a replacement takes all of it. */
  inDocument(span: TextSpan): TextSpan;
  inPreview(span: TextSpan): TextSpan;
}

export function shownTextOf(
  documentText: string,
  groups: readonly Pick<ReviewedEditGroup, 'start' | 'end' | 'replacement'>[],
): ShownText {
  const pieces: Piece[] = [];
  let text = '';
  let cursor = 0;
  const add = (end: number, replacement?: string) => {
    const start = text.length;
    text += replacement ?? documentText.slice(cursor, end);
    pieces.push({
      document: { start: cursor, end },
      preview: { start, end: text.length },
      isReplaced: replacement !== undefined,
    });
    cursor = end;
  };
  for (const { start, end, replacement } of groups) {
    add(start);
    add(end, replacement);
  }
  add(documentText.length);

  const carry = (from: Side, to: Side) => {
    const pieceAt = (offset: number) =>
      pieces[firstPassing(pieces.length - 1, (index) => pieces[index][from].end > offset)];
    return ({ start, end }: TextSpan): TextSpan => {
      const [first, last] = [pieceAt(start), pieceAt(end - 1)];
      return {
        start: first[to].start + (first.isReplaced ? 0 : start - first[from].start),
        end: last.isReplaced ? last[to].end : last[to].start + end - last[from].start,
      };
    };
  };
  return { text, inDocument: carry('preview', 'document'), inPreview: carry('document', 'preview') };
}
