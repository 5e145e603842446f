// A pseudonym may hold a reviewed text: 【被告张某】 stands for 张伟强 where a 张某 was reviewed too. That is no remainder
// of it, and the pseudonym has to stay whole to lead back to its original. One that the user made from a real name is
// searched like any other text.

import { ORG_CATEGORY_SUFFIXES } from '#shared/entities/org-categories.ts';
import { PSEUDONYM_TYPE_LABELS } from '#shared/entities/pseudonym-token.ts';
import { COMPOUND_SURNAMES } from '#shared/entities/surnames.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { isComparable, residueForm } from '../checks/residue-forms.ts';
import type { ReviewedOperation } from './reviewed-operations.ts';

const IN_BRACKETS = /【[^【】]+】/g;
/** 张某, 欧阳某某 and 某公司 were masked by whoever wrote the document, and 12 is a part of 【机构012】. */
const SAYS_NOTHING = /^.{0,2}某|^\d{1,4}$/;
/** 欧阳 in 【原告欧阳某】, 公司 in 【被告某公司】, 机构 in 【机构001】 */
const PARTS_OF_PSEUDONYMS = new Set<string>([
  ...COMPOUND_SURNAMES,
  ...Object.values(ORG_CATEGORY_SUFFIXES).flat(),
  ...Object.values(PSEUDONYM_TYPE_LABELS),
]);

/** Blanks the pseudonyms in a text, which keeps its length. `formOf` is the form that the text has. */
export function pseudonymBlanker(
  operations: readonly ReviewedOperation[],
  formOf = (mask: string) => mask,
): (text: string) => string {
  const masks = [...new Set(operations.flatMap(({ masked }) => masked.match(IN_BRACKETS) ?? []))];
  const telling = tellingMasks(masks, operations);
  const pseudonyms = new Set(masks.filter((mask) => !telling.has(residueForm(mask))).map(formOf));
  return (text) =>
    text.replace(IN_BRACKETS, (found) => (pseudonyms.has(found) ? '\0'.repeat(found.length) : found));
}

/** In the form in which they were searched. */
function tellingMasks(masks: readonly string[], operations: readonly ReviewedOperation[]): Set<string> {
  const texts = operations
    .map(({ original }) => residueForm(original))
    .filter((text) => isComparable(text) && !SAYS_NOTHING.test(text) && !PARTS_OF_PSEUDONYMS.has(text));
  const joined = `\0${masks.map(residueForm).join('\0')}\0`;
  return new Set(
    [...findPatternMatches(joined, texts).values()]
      .flat()
      .map(({ start, end }) => joined.slice(joined.lastIndexOf('\0', start) + 1, joined.indexOf('\0', end))),
  );
}
