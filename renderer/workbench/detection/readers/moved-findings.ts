// A run over some pages of a PDF writes all of them anew, with other line breaks, and the text of its own pages may be
// another. What the review found on the other pages has to follow.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { placesInCanonical } from '#renderer/workbench/kinds/readers/canonical-anchors.ts';
import { countBefore } from '#shared/count-before.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { compactText } from '#shared/pdf/compact-text.ts';

/** Where the characters stand that are no blanks. */
function inkOf(text: string): Uint32Array {
  const places = new Uint32Array(text.length);
  let count = 0;
  for (let at = 0; at < text.length; at++) if (text[at].trim()) places[count++] = at;
  return places.subarray(0, count);
}

/** Nothing for a place in the part in which the texts differ by more than blanks. */
function moverBetween(before: string, after: string): (span: TextSpan) => TextSpan | undefined {
  const [old, now] = [inkOf(before), inkOf(after)];
  const most = Math.min(old.length, now.length);
  let same = 0;
  while (same < most && before[old[same]] === after[now[same]]) same++;
  let sameAtEnd = 0;
  while (
    sameAtEnd < most - same &&
    before[old[old.length - 1 - sameAtEnd]] === after[now[now.length - 1 - sameAtEnd]]
  )
    sameAtEnd++;
  return ({ start, end }) => {
    const first = countBefore(old, start, (at) => at);
    const last = countBefore(old, end, (at) => at) - 1;
    if (start < 0 || last < first) return undefined;
    const shift = last < same ? 0 : first >= old.length - sameAtEnd ? now.length - old.length : undefined;
    return shift === undefined ? undefined : { start: now[first + shift], end: now[last + shift] + 1 };
  };
}

export function moveFindings<Entity extends ReviewEntity>(
  entities: readonly Entity[],
  before: string,
  document: CanonicalDocumentSidecar | null,
): Entity[] {
  if (!document?.text || document.text === before) return [...entities];
  const move = moverBetween(before, document.text);
  const placeOf = placesInCanonical(document);
  return entities.map((entity) => {
    const { text, original = text, startOffset, endOffset } = entity;
    if (startOffset < 0) return entity;
    const moved = move({ start: startOffset, end: endOffset });
    // What the run itself has streamed counts in the text of the run.
    const isOfText = compactText(before.slice(startOffset, endOffset)) === compactText(original);
    if (moved && isOfText) return { ...entity, startOffset: moved.start, endOffset: moved.end };
    const position = placeOf({ ...entity, original });
    const place = position.end > 0 ? position : (moved ?? position);
    return { ...entity, startOffset: place.start, endOffset: place.end };
  });
}
