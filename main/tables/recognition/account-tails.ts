// Banks make log-in names and numbers of merchants out of accounts. Whoever reads one has most of the masked account.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';

const ACCOUNT_TYPES = ['bank_card', 'securities_account'];
/** So many digits of the end tell an account. What stands before them is mostly the number of a bank or a branch. */
const TAIL = 10;
/** 2024010100 and 0000000012 stand in many a number. */
const FEWEST_DIFFERENT = 5;
/** 1234567814000001.c.1302, 0227123456789012345 */
const CODE = /^\s*(?=[\w.@-]*\d{10})[\w.@-]{11,64}\s*$/;
const DIGITS = /\d{10,}/g;

export class AccountTails {
  readonly #tails = new Set<string>();

  learn(findings: readonly PIIMatch[]): void {
    for (const { type, original } of findings) {
      if (!ACCOUNT_TYPES.includes(type)) continue;
      const tail = original.replace(/\D/g, '').slice(-TAIL);
      if (tail.length === TAIL && new Set(tail).size >= FEWEST_DIFFERENT) this.#tails.add(tail);
    }
  }

  /** The cells of codes that hold an account, but for those that are found already. */
  codesIn({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    if (this.#tails.size === 0) return [];
    const found = new Set(findings.map(({ position }) => spanAround(spans, position)));
    return spans
      .filter((span) => span.target === 'value' && CODE.test(span.value) && !found.has(span))
      .filter(({ value }) => (value.match(DIGITS) ?? []).some((digits) => this.#holdsTail(digits)))
      .map(({ value, start, end }) => ({
        type: 'bank_card',
        original: value,
        masked: '',
        position: { start, end },
        confidence: 0.9,
        meta: {},
      }));
  }

  #holdsTail(digits: string): boolean {
    for (let start = 0; start + TAIL <= digits.length; start++)
      if (this.#tails.has(digits.slice(start, start + TAIL))) return true;
    return false;
  }
}
