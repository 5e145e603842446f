// 支出 often stands over what was bought, and the sums in the next column have no heading of their own. Nor does a list know 发票2,
// but it holds what 发票1 does.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { isNumber } from './related-sums.ts';

const FEWEST = 3;
const SHARE = 0.8;
/** 发票1, 报销二 */
const NUMBERED = /^(.*\p{Script=Han})\s*[（(]?[\d一二三四五六七八九十]{1,2}[）)]?$/u;

const isPercentage = ({ text, display }: SheetCell) => /[%％]\s*$/.test(display) || /[%％]/.test(text);

/** 1, 2, 3 count the rows. */
const areSerial = (cells: readonly SheetCell[]): boolean =>
  cells.every(({ text }, index) => index === 0 || Number(text) - Number(cells[index - 1].text) === 1);

/** Gives them that field. `rows` lie below the header. */
export function addSumsBesideTexts(
  { headers, fields, range }: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
): void {
  const sums = Object.keys(fields)
    .map(Number)
    .filter((col) => fields[col] === '金额');
  if (sums.length === 0) return;
  const below = (col: number) => rows.flatMap((cells) => cells.find((cell) => cell.col === col) ?? []);
  for (const col of sums) {
    const next = col + 1;
    if (next > range.c2 || headers[next] || fields[next]) continue;
    const texts = below(col);
    if (texts.length < FEWEST || texts.filter(isNumber).length > (1 - SHARE) * texts.length) continue;
    const numbers = below(next);
    const areSums =
      numbers.length >= FEWEST && numbers.every((cell) => isNumber(cell) && !isPercentage(cell));
    if (areSums && !areSerial(numbers)) fields[next] = '金额';
  }
  const numbered = new Set(sums.flatMap((col) => NUMBERED.exec(headers[col]?.at(-1) ?? '')?.[1] ?? []));
  for (const [key, texts] of numbered.size > 0 ? Object.entries(headers) : []) {
    const matter = NUMBERED.exec(texts.at(-1) ?? '')?.[1];
    const col = Number(key);
    if (matter === undefined || !numbered.has(matter) || fields[col]) continue;
    if (below(col).every(isNumber)) fields[col] = '金额';
  }
}
