import { entityTypeRecord } from './entity-type.ts';
import type { KnownName } from './known-names.ts';
import { type NamePartTest, showsHidden } from './name-parts.ts';
import { starsFor } from './type-masks.ts';

/** The mask of a text, whoever has found or added it, and wherever it stands. */
export function generateMaskedText(type: string, text: string): string {
  return entityTypeRecord(type).mask(text);
}

/** The same among all findings of its documents. */
export function maskBesideOthers(finding: KnownName, isNamePart: NamePartTest): string {
  return showsHidden(finding, isNamePart)
    ? starsFor(finding.text)
    : generateMaskedText(finding.type, finding.text);
}
