// What looks like a table in a picture is searched beside its text, and what was found there hasn't been through the gate.

import { applyFinalEntityFpGate } from '#main/engine/names/dropped/gate.ts';
import { fieldOfLabel } from '#main/entities/fields/labelled-fields.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

const spelt = (text: string): string => withoutSpace(text.normalize('NFKC'));

/** An address that wraps beside its label was found in the text with 住所 in its middle, so that the table's has no place there. */
function isSpeltIn(match: PIIMatch, inText: readonly PIIMatch[]): boolean {
  const { type, original, position } = match;
  if (type !== 'address' || !match.meta.visualTable || position.end > position.start) return false;
  const value = spelt(original);
  return inText.some((other) => other.type === type && hasLabelWithin(spelt(other.original), value));
}

/** 柳林路2号 is another address than 柳林路12号, though each of its characters stands there. */
function hasLabelWithin(text: string, value: string): boolean {
  const length = text.length - value.length;
  if (length < 1) return false;
  for (let at = 1; at < value.length && text[at - 1] === value[at - 1]; at++) {
    if (text.endsWith(value.slice(at)) && fieldOfLabel(text.slice(at, at + length))) return true;
  }
  return false;
}

/** `found` are those of the text together with those of its tables. */
export function withSettledTables(found: readonly PIIMatch[]): PIIMatch[] {
  const placed = found.filter(({ position }) => position.end > position.start);
  return applyFinalEntityFpGate(found.filter((match) => !isSpeltIn(match, placed)));
}
