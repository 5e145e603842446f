// 早餐 6 | 午餐 18 | 交通 4 | 合计 28: a small number may count something, but not where it makes up a sum together with others.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { pushToMultimap } from '#shared/group-by.ts';
import { centsOf } from './calculated-sums.ts';
import { TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const SUM_TYPE = 'contract_amount';
const MAX_PARTS = 40;
const FEWEST_PARTS = 2;

const mayBeSum = ({ target, field, isUnderHeader, value }: RecognitionSpan): boolean =>
  isUnderHeader && target === 'value' && field === '金额' && TABLE_NUMERIC_TEXT_PATTERN.test(value);

const amountOf = ({ value }: RecognitionSpan): number => centsOf(value);

/** The cells from `at` on that make up its sum, perhaps once by the hour and behind that by the way of paying. */
function partsOf(cells: readonly RecognitionSpan[], at: number, step: 1 | -1): readonly RecognitionSpan[] {
  const total = amountOf(cells[at]);
  const found: RecognitionSpan[] = [];
  let parts: RecognitionSpan[] = [];
  let sum = 0;
  for (let next = at + step; cells[next] && Math.abs(next - at) <= MAX_PARTS; next += step) {
    const amount = amountOf(cells[next]);
    sum += amount;
    if (amount !== 0) parts.push(cells[next]);
    if (parts.length < FEWEST_PARTS || Math.abs(sum - total) > 1) continue;
    found.push(...parts);
    [parts, sum] = [[], 0];
  }
  return found;
}

/** What `findings` leave readable. */
export function smallSums({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const found = new Set(findings.map(({ position }) => spanAround(spans, position)));
  const rows = new Map<string, RecognitionSpan[]>();
  for (const span of spans) if (mayBeSum(span)) pushToMultimap(rows, rowOf(span.cellRef), span);
  const missed = new Set<RecognitionSpan>();
  for (const cells of rows.values()) {
    // Nearly every row ends here.
    if (cells.length <= FEWEST_PARTS || !cells.some((cell) => !found.has(cell) && amountOf(cell) !== 0))
      continue;
    for (const [at, total] of cells.entries())
      if (found.has(total))
        for (const part of [...partsOf(cells, at, 1), ...partsOf(cells, at, -1)])
          if (!found.has(part)) missed.add(part);
  }
  return [...missed].map(({ value, start, end }) => tableMatch(SUM_TYPE, value, { start, end }));
}
