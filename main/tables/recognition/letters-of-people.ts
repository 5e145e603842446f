// E.J under 人员 and EJ工资 in a remark are the same: so the accounts of a household call whoever has got or paid something.
import { placesOf } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { NAME_FIELDS } from './header-fields.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const WITH_DOTS = /^\s*[A-Z](?:\.\s?[A-Z]){1,2}\.?\s*$/;
const LETTERS = /(?<![A-Za-z\d.])[A-Z](?:\.?[A-Z]){1,2}(?:\.(?![A-Za-z\d]))?(?![A-Za-z\d])/g;
/** What somebody gets, and where he keeps it; PC and AB are no people elsewhere. */
const OF_SOMEBODY =
  /^\s?(?:工资|薪|绩效|奖金?|提成|分红|报销|社保|公积金|生活费|招商|招行|工商|工行|建行|农行|中行|交行|微信|支付宝|余额|存款)/;
/** 9.4 EJ: on that day */
const DAY_OR_NOTHING = /^[\d./月日号\s-]*$/;

const lettersOf = (text: string): string => text.replace(/[^A-Z]/g, '');

function isMeant({ field, value }: RecognitionSpan, found: string, behind: string): boolean {
  if (found.includes('.') || OF_SOMEBODY.test(behind)) return true;
  const rest = value.replace(found, '');
  return DAY_OR_NOTHING.test(rest) && (rest.trim() !== '' || !field || NAME_FIELDS.includes(field));
}

export class LettersOfPeople {
  readonly #known = new Set<string>();

  missedIn({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    for (const { type, original, position } of findings) {
      if (type !== 'name_cn' || !WITH_DOTS.test(original)) continue;
      const span = spanAround(spans, position);
      if (span?.field === '姓名' && span.isUnderHeader && WITH_DOTS.test(span.value))
        this.#known.add(lettersOf(original));
    }
    if (this.#known.size === 0) return [];
    const taken = placesOf(findings);
    return [...text.matchAll(LETTERS)].flatMap(({ 0: original, index }) => {
      const position = { start: index, end: index + original.length };
      const span = this.#known.has(lettersOf(original)) ? spanAround(spans, position) : undefined;
      if (span?.target !== 'value' || taken.overlaps(position)) return [];
      const isPerson = isMeant(span, original, text.slice(position.end, span.end));
      return isPerson ? [tableMatch('name_cn', original, position, { excelFieldEvidence: true })] : [];
    });
  }
}
