// The form in which texts of visual tables are compared, and the way back from it to the raw text.

import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';

export interface CollapsedText {
  text: string;
  /** For each character of `text`, where it stands in the raw text. */
  indexes: readonly number[];
}

const forms = new Map<string, string>();

/** Characters are normalised one by one, so that each keeps its place; white space has no form. */
function formOf(character: string): string {
  let form = forms.get(character);
  if (form === undefined) forms.set(character, (form = normalizeForMatch(character).trim()));
  return form;
}

export function collapseLayoutText(raw: string): CollapsedText {
  let text = '';
  const indexes: number[] = [];
  for (let index = 0; index < raw.length; index++) {
    const form = formOf(raw[index]);
    if (!form) continue;
    text += form;
    indexes.push(index);
  }
  return { text, indexes };
}

export function compactLayoutText(raw: string): string {
  let text = '';
  for (let index = 0; index < raw.length; index++) text += formOf(raw[index]);
  return text;
}

/** The raw stretch from which a stretch of the collapsed text came. */
export function rawSpan({ indexes }: CollapsedText, start: number, length: number): TextSpan {
  return { start: indexes[start], end: indexes[start + length - 1] + 1 };
}
