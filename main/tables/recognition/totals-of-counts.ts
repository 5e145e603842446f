// 期初 | 入库 | 出库 | 结存 of a store, and 出勤 | 请假 | 合计 of its staff: what may head sums elsewhere counts pieces and days here.
import { areWinners, isPrize, isTitleOfWinners } from '#main/entities/fields/prizes.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { asksWhether, headsOfColumns, NOTHING } from './header-fields.ts';
import { isNumber } from './related-sums.ts';

const TOTAL = /^(?:[合总小共]计|总[和数]|累计)$/;
const BALANCE = /^(?:[本上]?[年月期]?[初末]?(?:结存|结余|库存)|[年月期][初末])数?$/;
/** 入库, 本月出库, 领用, 出勤, 病假, 得票, 男 | 女, 业绩分 */
const COUNTED =
  /^(?:[本当累]?[年月日期计]?(?:[入出]库|领[用料]|[发收退]料)|(?:[应实]际?)?(?:出勤|到岗)|缺勤|迟到|早退|旷工|[事病年婚产调请]休?假|得票|[男女][生性]?|\p{Script=Han}{2,4}(?<!部)分)(?:数量?|人数|次数|天数)?$/u;
const FEWEST = 2;
/** 12.5 may be days or kilograms, 1280.36 is a sum. */
const WITH_CENTS = /\.\d*[1-9]\d*[1-9]|\.0[1-9]/;
const IN_MONEY = /金额|元/;
/** 迟到 50 | 事假 200 is what was taken off somebody's pay. */
const OF_DAYS = /勤|到岗|迟到|早退|旷工|假/;
const MOST_DAYS = 100;
/** 出勤 | 绩效分 | 合计 4860 */
const OF_SCORES = /分$/;
const MOST_SCORES = 1000;
/** 单重 | 总重 | 合计 */
const WEIGHTS = [/^单(?:件|根)?重量?/, /^总重量?/];

/** Takes the field of sums from them. `rows` lie below the header. */
export function dropTotalsOfCounts(
  region: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
  titles: readonly string[],
): void {
  const { fields } = region;
  const heads = headsOfColumns(region);
  const counted = heads.filter(({ header }) => COUNTED.test(header));
  const areWeights = WEIGHTS.every((weight) => heads.some(({ header }) => weight.test(header)));
  if (counted.length < FEWEST && !areWeights) return;
  const areDays = counted.every(({ header }) => OF_DAYS.test(header));
  const areScores = counted.every(({ header }) => OF_DAYS.test(header) || OF_SCORES.test(header));
  const most = areDays ? MOST_DAYS : areScores ? MOST_SCORES : Number.POSITIVE_INFINITY;
  const isSum = ({ text }: SheetCell) => WITH_CENTS.test(text) || Number(text) >= most;
  const vague = heads.filter(
    ({ col, header, isPart }) =>
      fields[col] === '金额' && !isPart && (TOTAL.test(header) || BALANCE.test(header)),
  );
  if (vague.length === 0 || titles.some((title) => IN_MONEY.test(title))) return;
  const weight = heads.find(({ header }) => WEIGHTS[1].test(header))?.col;
  /** 总重 15210.5 | 合计 16280.35, but not 总重 680 | 合计 4760. It may stand beside the first of several weights. */
  const areNearWeights = (col: number): boolean => {
    const pairs: { own: number; total: number; weights: number }[] = [];
    for (const cells of rows) {
      const [own, total] = [weight, col].map((at) => Number(cells.find((cell) => cell.col === at)?.text));
      if (total > 0) pairs.push({ own: 0, total, weights: 0 });
      const pair = pairs.at(-1);
      if (!pair || !(own > 0)) continue;
      pair.own += own;
      pair.weights += 1;
    }
    // What was paid for several of them may lie close to their weight as well.
    return (
      pairs.length > 0 && pairs.every(({ own, total, weights }) => total <= (weights > 1 ? 1.1 : 2) * own)
    );
  };
  const hasSums = Object.values(fields).filter((field) => field === '金额').length > vague.length;
  for (const { col, header } of vague) {
    if (hasSums && TOTAL.test(header)) continue;
    const isOfWeights = areWeights && !hasSums && TOTAL.test(header) && areNearWeights(col);
    const isCounted =
      counted.length >= FEWEST &&
      !rows.some((cells) => cells.some((cell) => cell.col === col && isSum(cell)));
    if (isOfWeights || isCounted) fields[col] = NOTHING;
  }
}

/** Takes it from prizes that were counted. */
export function dropWinners(
  region: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
  titles: readonly string[],
): void {
  const { headers, fields } = region;
  const prizes = headsOfColumns(region).filter(({ header }) => isPrize(header));
  if (prizes.length < FEWEST) return;
  const columns = prizes.map(({ col }) => col);
  const texts = [...titles, ...Object.values(headers).flat(), ...rows.flat().map(({ text }) => text)];
  const title = titles.find(isTitleOfWinners);
  const numbers = rows.map((cells) => ({
    label: title ?? cells[0]?.text,
    numbers: cells
      .filter((cell) => columns.includes(cell.col) && isNumber(cell))
      .map(({ text }) => Number(text)),
  }));
  const words = prizes.map(({ header }) => header);
  if (areWinners(texts, words, numbers)) for (const col of columns) fields[col] = NOTHING;
}

/** Takes it from 是否付款 where everybody says 1 or 0, and the last row how many did: else stocks beside it would be sums. */
export function dropAnswers(region: SheetRegion, rows: readonly (readonly SheetCell[])[]): void {
  for (const { col, header } of headsOfColumns(region)) {
    if (region.fields[col] !== '金额' || !asksWhether(header)) continue;
    let total = 0;
    const holdsSums = rows.some((cells) => {
      const number = Number(cells.find((cell) => cell.col === col)?.text.replaceAll(',', '')) || 0;
      const isSum = number >= 10 && number !== total;
      total += number;
      return isSum;
    });
    if (!holdsSums) region.fields[col] = NOTHING;
  }
}
