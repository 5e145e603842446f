// 江晓舟 | 202134567 in a row that has slipped by one column: the number stands under 学院 or 姓名, but is written as all numbers of
// students are.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { NAME_FIELDS } from './header-fields.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const NUMBER = /^\s*[A-Z]{0,3}\d{5,12}\s*$/i;
/** So many numbers that begin alike show how they are written. */
const FEWEST = 5;
const BEGINNING = 2;

const formOf = (number: string): string =>
  number.trim().slice(0, BEGINNING).toUpperCase() + number.trim().length;

export class SlippedNumbers {
  readonly #numbers = new Map<string, Set<string>>();

  /** What `findings` leave readable, as far as the chunks until here show. */
  missedIn({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const found = new Set(findings.map(({ position }) => spanAround(spans, position)));
    for (const { type, original } of findings) {
      if (type !== 'cert_no' || !NUMBER.test(original)) continue;
      const alike = this.#numbers.get(formOf(original)) ?? new Set();
      this.#numbers.set(formOf(original), alike);
      if (alike.size < FEWEST) alike.add(original);
    }
    if (this.#numbers.size === 0) return [];
    return spans.flatMap((span) => {
      const { target, field, value, start, end } = span;
      const isMisplaced = target === 'value' && NAME_FIELDS.includes(field) && !found.has(span);
      return isMisplaced && NUMBER.test(value) && this.#numbers.get(formOf(value))?.size === FEWEST
        ? [tableMatch('cert_no', value, { start, end })]
        : [];
    });
  }
}
