// 云杉新城东苑 stands under 小区, and beside it the offer "云杉新城首付30万": an estate that one cell masks would stay readable in what
// the others of its row say of it, also by the beginning of its name.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { wordsOf } from '#main/entities/dictionary.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { groupBy } from '#shared/group-by.ts';
import { ENDS_LIKE_REGION, isCoined } from './impossible-findings.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const ESTATE = /^\p{Script=Han}{3,14}$/u;
const LONG = 4;
const LONGEST_TEXT = 400;
const REGION_BEHIND = /^(?:[省市区县镇乡旗盟州]|[大地]区)/;
/** 砺岚花园 beside 砺岚皇家花园 */
const REST_OF_NAME = /^(?:花[园苑]|家园|小区|公寓|[苑园])?/;

/** 云杉新城 and 砺岚 of 云杉新城东苑 and 砺岚花园, the longest first; but neither 现代 of 现代名城 nor 青州市 */
function formsOf(name: string): string[] {
  const words = wordsOf(name);
  const cuts = words.map(({ index }) => name.slice(0, index)).reverse();
  const forms = cuts.filter(
    (short) =>
      (short.length >= LONG || isCoined(wordsOf(short).map(({ word }) => word))) &&
      !REGIONS.has(short.replace(/[省市区县]$/, '')) &&
      !ENDS_LIKE_REGION.test(short),
  );
  return [name, ...forms];
}

/** What `findings` leave readable. */
export function estatesInRows({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const estates = new Map<string, string[][]>();
  for (const { type, original, position } of findings) {
    const span = type === 'address' ? spanAround(spans, position) : undefined;
    const name = original.trim();
    if (!span?.isUnderHeader || name !== span.value.trim()) continue;
    if (!ESTATE.test(name) || ENDS_LIKE_REGION.test(name)) continue;
    const row = rowOf(span.cellRef);
    estates.set(row, [...(estates.get(row) ?? []), formsOf(name)]);
  }
  if (estates.size === 0) return [];
  const bySpan = groupBy(findings, ({ position }) => spanAround(spans, position));
  return spans.flatMap(({ value, target, start, cellRef }, index) => {
    const ofRow =
      target === 'value' && value.length <= LONGEST_TEXT ? estates.get(rowOf(cellRef)) : undefined;
    return (ofRow ?? []).flatMap((forms): PIIMatch[] => {
      const behind = (form: string) => value.slice(value.indexOf(form) + form.length);
      const known = forms.find((form) => value.includes(form) && !REGION_BEHIND.test(behind(form)));
      if (!known) return [];
      const original = known + REST_OF_NAME.exec(behind(known))?.[0];
      const from = start + value.indexOf(original);
      const position = { start: from, end: from + original.length };
      const isFree = !bySpan.get(spans[index])?.some((match) => spansOverlap(match.position, position));
      return isFree ? [tableMatch('address', original, position)] : [];
    });
  });
}
