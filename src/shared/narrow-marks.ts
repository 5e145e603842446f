import type { TextSpan } from './entities/pii-match.ts';

/** Marks that a Chinese text may have in two widths. What the user sees masked and what is masked must agree on them. */
export const NARROW_MARK_OF: Readonly<Record<string, string>> = {
  '（': '(',
  '）': ')',
  '，': ',',
  '。': '.',
  '：': ':',
  '；': ';',
};

/** 附件3。5万元 */
const STOP_BETWEEN_FIGURES = /\d\s*。\s*\d/;

/**
 * What is masked of a place at which one of the sought texts was found with either width of its marks. A name that ends
 * in a point leaves the sentence its full stop, and no sentence ends within a number: there nothing was found.
 */
export function withoutFullStop(
  text: string,
  { start, end }: TextSpan,
  sought: readonly string[],
): TextSpan | undefined {
  const found = text.slice(start, end);
  if (!found.includes('。') || sought.some((one) => one.includes('。'))) return { start, end };
  const { length } = found.replace(/\s*。$/, '');
  return length === 0 || STOP_BETWEEN_FIGURES.test(found) ? undefined : { start, end: start + length };
}
