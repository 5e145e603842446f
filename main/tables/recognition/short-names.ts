// "钱：钱守义；孙：孙立新" in one cell says who is meant by the 钱 of another, and "A=张三" by the A.
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const NAME_TYPES = ['name_cn', 'org_name'];
/** Before the name that it stands for */
const EXPLAINED = /(?<![\p{L}\p{N}])(?:(\p{Script=Han}{1,3})\s*[：:=＝]|([A-Z]\d?)\s*[=＝])\s*$/iu;
/**
 * Counted in characters back from the start of the name, spaces and the colon or equals sign
 * included.
 */
const LONGEST_EXPLANATION = 12;
/** 金额(钱) */
const IN_BRACKETS = /[（(]\s*(\p{Script=Han}{1,3})\s*[）)]\s*$/u;

/** 钱 of 钱守义 and 华宏 of 华宏贸易有限公司, but not 公司, which only says what it is. */
const isPartOf = (short: string, { type, original }: PIIMatch): boolean =>
  type === 'name_cn'
    ? original.startsWith(short) || original.endsWith(short)
    : short.length > 1 && original.includes(short) && !isDictionaryWord(short);

/**
 * Short names outlive the chunk that explains them: `learn` stores them, `placesIn` then marks
 * them in that chunk or another. `learn` has to see a chunk's findings first, since `placesIn`
 * looks up each explanation again and destructures the result, which throws for an unknown key.
 */
export class ShortNames {
  /**
   * Keyed by the short name exactly as written, so "a" and "A" differ. A later explanation of the
   * same short name replaces the earlier one.
   */
  readonly #names = new Map<string, PIIMatch>();

  learn({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): void {
    for (const match of findings) {
      const span = spanAround(spans, match.position);
      const explained = span?.target === 'value' && explanationBefore(text, span, match);
      if (explained) this.#names.set(explained.short, match);
    }
  }

  /** Where they stand by themselves, or are explained. */
  placesIn({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    if (this.#names.size === 0) return [];
    const explanations = findings.flatMap((match) => {
      const span = spanAround(spans, match.position);
      return (span && explanationBefore(text, span, match)?.position) ?? [];
    });
    const alone = spans.flatMap(({ target, value, start }) => {
      if (target !== 'value') return [];
      const short = this.#names.has(value.trim()) ? value.trim() : IN_BRACKETS.exec(value)?.[1];
      if (!short || !this.#names.has(short)) return [];
      // The brackets close the cell, so the last occurrence is the one inside them: for "金额(钱)"
      // starting at 10 this gives 13 to 14. For a whole cell it skips leading spaces.
      const from = start + value.lastIndexOf(short);
      return [{ start: from, end: from + short.length }];
    });
    return [...explanations, ...alone].map((position) => {
      const original = text.slice(position.start, position.end);
      const { type } = this.#names.get(original) as PIIMatch;
      return tableMatch(type, original, position);
    });
  }
}

function explanationBefore(
  text: string,
  span: RecognitionSpan,
  match: PIIMatch,
): { short: string; position: TextSpan } | undefined {
  const { type, original, position } = match;
  if (!NAME_TYPES.includes(type)) return undefined;
  // Never reaches before the cell, or the end of its neighbour could pass for an explanation.
  const from = Math.max(span.start, position.start - LONGEST_EXPLANATION);
  const found = EXPLAINED.exec(text.slice(from, position.start));
  const short = found?.[1] ?? found?.[2];
  // 经理：钱守义 says what he is.
  if (!found || !short || short === original || (found[1] && !isPartOf(short, match))) return undefined;
  // The lookbehind takes up no characters, so the match begins at the short name itself: in
  // "钱：钱守义" at 0, with the name at 2.
  const start = from + found.index;
  return { short, position: { start, end: start + short.length } };
}
