// What the place of a number in its table says about it: the labels that it stands under and beside, and whether its
// column counts rows or ranks.
import { lazily, oncePer } from '#main/base/lazily.ts';
import { withoutHeadingMarks } from '#main/entities/fields/heading-marks.ts';
import { areWinners, isPrize } from '#main/entities/fields/prizes.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { countBefore } from '#shared/count-before.ts';
import { groupBy } from '#shared/group-by.ts';
import { compactCellText, type GridCell, nearestAbove, nearestLeft, type TableGrid } from '../table-grid.ts';
import type { TableCell } from '../word/docx-tables.ts';
import {
  captionUnitOf,
  currencyUnitOf,
  financialScoreOf,
  hasCurrencyToken,
  hasFinancialWord,
  isCountOrArea,
  isNonAmountColumnLabel,
  isNumericAmountCell,
  isShareValue,
  isYearOrDate,
  looksLikeValueCell,
  withoutNonAmountWords,
} from './amount-values.ts';

/** In a table of words no row ends the header; what stands this far down says nothing about a column. */
const MOST_HEADER_ROWS = 20;
const PARENT_ROW_REACH = 12;
const PARENT_ROW_SCORE = 2;
const FEWEST_RANKS = 3;
const FEWEST_OUTLINE_NUMBERS = 3;
const FEWEST_PRIZES = 2;

const PERIOD_WORD =
  /期末|期初|年末|本期|上期|本年|上年|年度|金额|余额|比例|增减|同比|环比|代码|附注|行次|[%％]/;
const CAPTION_ENDING = /(?:项目|科目|指标|类别|名称)$/;
const SEQUENCE_NUMBER = /^(?:\(?\d{1,3}(?:[.．]\d{1,3})+\)?|\(\d{1,3}\)|\d{1,3})$/; // 1.2, (3), 4
const OUTLINE_NUMBER = /^\d{1,3}(?:[.．]\d{1,3})+$/; // 1.2
const RANK = /^\d{1,3}$/;
/** 2021年差额, 扣除部分 */
const REMAINDER = /差[额价]$|^扣除(?:部分|额)?$/;
const FINANCIAL_CONTEXT =
  /资产负债表|利润表|损益表|现金流量表|所有者权益变动表|财务数据|财务指标|财务状况|经营成果|财务报表|会计报表|财务附注|应收账款|应付账款|固定资产|无形资产|存货|借款|投资|减值准备/;

/** 资本额 | 3千万元/2千万元 heads neither rows nor columns: it has its own values. 100元以下 and 10元/人 may. */
const HOLDS_SUM = /^\d[\d,.]*[百千万亿萬億]*[元圓](?![以之起]|[/／]\D)|^[A-Z]{0,3}[$¥￥]\d/;

export interface NumericTable {
  grid: TableGrid;
  isAmount(cell: GridCell): boolean;
  /** The texts of the header above each column, with their rows. */
  columnHeader(colIndex: number): readonly HeaderText[];
  /** Cells whose text names a kind of money, by column and in row order. */
  financialLabels(): ReadonlyMap<number, readonly GridCell[]>;
  hasRankColumn(): boolean;
  isOutlineColumn(colIndex: number): boolean;
  /** Rows whose first cell is a sequence number. */
  sequenceRows(): ReadonlySet<number>;
  /** Where 一等奖 heads how many have won. */
  winnerColumns(): ReadonlySet<number>;
  context: string;
  unit(): string | undefined;
}

interface HeaderText {
  rowIndex: number;
  text: string;
}

/** Whatever is asked about every cell is found out once for its table. */
export const numericTable = oncePer((grid: TableGrid): NumericTable => {
  const amounts = new Set(grid.cells.filter(({ compact }) => isNumericAmountCell(compact)));
  const isAmount = (cell: GridCell) => amounts.has(cell);
  const headerRows = lazily(() => findHeaderRows(grid, isAmount));
  const context = normalizeForMatch(grid.cells[0]?.cell.tableContextBefore ?? '').trim();
  return {
    grid,
    isAmount,
    context,
    columnHeader: memoized((colIndex) => readColumnHeader(headerRows(), colIndex, isAmount)),
    financialLabels: lazily(
      () =>
        new Map(
          [...grid.columns].map(([index, cells]) => [
            index,
            cells.filter(({ compact }) => hasFinancialWord(compact)),
          ]),
        ),
    ),
    hasRankColumn: lazily(() => findRankColumn(grid, isAmount)),
    isOutlineColumn: memoized((colIndex) => countsOutline(grid.columns.get(colIndex) ?? [])),
    sequenceRows: lazily(() => {
      const numbers = (grid.columns.get(0) ?? []).filter(({ compact }) => SEQUENCE_NUMBER.test(compact));
      return new Set(numbers.map(({ cell }) => cell.rowIndex));
    }),
    winnerColumns: lazily(() => findWinners(grid, context, isAmount)),
    unit: lazily(() => findTableUnit(grid)),
  };
});

function memoized<T>(answer: (index: number) => T): (index: number) => T {
  const known = new Map<number, T>();
  return (index) => {
    if (!known.has(index)) known.set(index, answer(index));
    return known.get(index)!;
  };
}

// ---- labels ----

/** 制表日期：2024年6月30日, but neither 金额(单位：元) nor 金额： */
const FILLED_FIELD = /[：:][^：:]*[\p{L}\d]/u;
const isFilledField = ({ compact }: GridCell) => FILLED_FIELD.test(compact.replace(/\([^()]*\)/g, ''));
/** It stands over the labels of the rows, too. */
const isTitle = ({ cell }: GridCell) => cell.colIndex === 0 && cell.colSpan > 1;

/** 货款明细表 制表日期：2024年6月30日 says that money stands below, and not that dates do; nor does 编号：, which nobody has filled in. */
const asLabel = (cell: GridCell): string =>
  isTitle(cell) || isFilledField(cell) || /[：:]$/.test(cell.compact)
    ? withoutNonAmountWords(cell.compact)
    : withoutHeadingMarks(cell.compact);

/** The rows above the first one that holds data. */
function findHeaderRows(grid: TableGrid, isAmount: (cell: GridCell) => boolean): GridCell[][] {
  if (grid.headings.length > 0) return [...groupBy(grid.headings, ({ cell }) => cell.rowIndex).values()];
  const headers: GridCell[][] = [];
  for (const rowIndex of grid.rowIndexes.slice(0, MOST_HEADER_ROWS)) {
    const cells = grid.rows.get(rowIndex)!.filter(({ cell }) => !cell.isMergedContinuation);
    const [first, ...others] = cells;
    const isTitleRow = first && isTitle(first) && others.every(isFilledField);
    if (!isTitleRow && !readsLikeHeader(cells, isAmount) && cells.some(isDataCell)) break;
    headers.push(cells);
  }
  return headers;
}

function isDataCell({ cell, compact }: GridCell): boolean {
  return cell.colIndex > 0 && (looksLikeValueCell(compact) || HOLDS_SUM.test(compact));
}

function readsLikeHeader(cells: readonly GridCell[], isAmount: (cell: GridCell) => boolean): boolean {
  const first = cells[0];
  if (!first || cells.some(isAmount)) return false;
  const namesPeriod = cells.some(
    ({ compact }) => isYearOrDate(compact) || (PERIOD_WORD.test(compact) && !isShareValue(compact)),
  );
  const isWideEnough = cells.length > 1 || (namesPeriod && first.cell.colIndex > 0);
  return isWideEnough && (namesPeriod || CAPTION_ENDING.test(first.compact));
}

function readColumnHeader(
  headerRows: readonly GridCell[][],
  colIndex: number,
  isAmount: (cell: GridCell) => boolean,
): HeaderText[] {
  const covers = ({ cell }: GridCell) =>
    cell.colIndex <= colIndex && colIndex < cell.colIndex + Math.max(1, cell.colSpan);
  return headerRows.flatMap((cells) =>
    cells
      .filter((cell) => covers(cell) && !isAmount(cell))
      .map((head) => ({ rowIndex: head.cell.rowIndex, text: asLabel(head) })),
  );
}

export function columnLabelOf(table: NumericTable, cell: TableCell): string {
  const header = table.columnHeader(cell.colIndex);
  const above = header.slice(
    0,
    countBefore(header, cell.rowIndex, ({ rowIndex }) => rowIndex),
  );
  return above.map(({ text }) => text).join('/');
}

export function rowLabelOf(table: NumericTable, cell: TableCell): string {
  return nearestLeft(table.grid, cell, (other) => !table.isAmount(other))?.compact ?? '';
}

/** The heading of a group of rows: 流动资产 above 货币资金. */
export function parentRowLabelOf(table: NumericTable, { rowIndex, colIndex, text }: TableCell): string {
  const { rowIndexes, rows } = table.grid;
  const above = countBefore(rowIndexes, rowIndex, (index) => index);
  // Below 资本额 | 3千万元, 2 may be a rank, but 35000 is another sum.
  const isSmall = RANK.test(compactCellText(text));
  for (let at = above - 1; at >= Math.max(0, above - PARENT_ROW_REACH); at--) {
    const cells = rows.get(rowIndexes[at])!;
    if (
      cells.some(
        (other) =>
          !other.cell.isMergedContinuation &&
          (table.isAmount(other) || (isSmall && HOLDS_SUM.test(other.compact))),
      )
    )
      continue;
    const label = cells
      .filter(({ cell }) => cell.colIndex <= colIndex)
      .map(({ compact }) => compact)
      .join('/');
    if (financialScoreOf(label) >= PARENT_ROW_SCORE) return label;
  }
  return '';
}

/** 差额 is money below 应缴 and 实缴, and counts people below 编制 and 在岗. */
export function isRestOfMoney({ grid, isAmount }: NumericTable, rowIndex: number, rowLabel: string): boolean {
  if (!REMAINDER.test(rowLabel)) return false;
  const above = grid.rows.get(grid.rowIndexes[countBefore(grid.rowIndexes, rowIndex, (index) => index) - 1]);
  const label = above?.filter((cell) => !isAmount(cell)).map(({ compact }) => compact);
  return above?.some(isAmount) === true && financialScoreOf(label!.join('/')) >= PARENT_ROW_SCORE;
}

/** The cell that says what an amount is; without one, the amount itself. */
export function labelCellOf(table: NumericTable, cell: GridCell, rowLabel: string): GridCell {
  const beside = rowLabel && nearestLeft(table.grid, cell.cell, ({ compact }) => compact === rowLabel);
  const above = nearestAbove(table.financialLabels().get(cell.cell.colIndex), cell.cell.rowIndex);
  return beside || above || cell;
}

// ---- columns that count ----

/** How many neighbours of a list don't follow on. */
function countBreaks<T>(items: readonly T[], followsOn: (previous: T, next: T) => boolean): number {
  return items.slice(1).filter((item, index) => !followsOn(items[index], item)).length;
}

/** Whether the last column ranks the rows: 1, 2, 3 beside as many amounts. */
function findRankColumn({ columns }: TableGrid, isAmount: (cell: GridCell) => boolean): boolean {
  const last = Math.max(...columns.keys());
  if (last < 2) return false;
  const texts = columns.get(last)!.map(({ compact }) => compact);
  const ranks = texts
    .filter((text) => RANK.test(text))
    .map(Number)
    .sort((a, b) => a - b);
  if (ranks.length < FEWEST_RANKS) return false;
  if (countBreaks(ranks, (previous, next) => next - previous === 1 || next - previous === 2) > 1)
    return false;
  const between = [...columns].filter(([index]) => index > 0 && index < last).flatMap(([, cells]) => cells);
  return between.filter(isAmount).length >= ranks.length;
}

/** Where each column is about a firm, 30500 may stand below its ranks. */
export function isRankColumnCell(table: NumericTable, { colIndex, text }: TableCell): boolean {
  return (
    colIndex === Math.max(...table.grid.columns.keys()) &&
    table.hasRankColumn() &&
    RANK.test(compactCellText(text))
  );
}

function findWinners(
  grid: TableGrid,
  context: string,
  isAmount: (cell: GridCell) => boolean,
): ReadonlySet<number> {
  const heads = grid.cells.filter(({ compact }) => isPrize(compact));
  const columns = new Set(heads.map(({ cell }) => cell.colIndex));
  if (columns.size < FEWEST_PRIZES) return new Set();
  const rows = [...grid.rows.values()].map((cells) => ({
    label: cells[0]?.compact,
    numbers: cells
      .filter((cell) => columns.has(cell.cell.colIndex) && isAmount(cell))
      .map(({ compact }) => Number(compact)),
  }));
  const texts = [...grid.cells.map(({ compact }) => compact), context, findTableUnit(grid) ?? ''];
  const prizes = heads.map(({ compact }) => compact);
  return areWinners(texts, prizes, rows) ? columns : new Set();
}

function countsOutline(column: readonly GridCell[]): boolean {
  const numbers = column
    .filter(({ compact }) => OUTLINE_NUMBER.test(compact))
    .map(({ compact }) => compact.split(/[.．]/).map(Number));
  const followsOn = (previous: number[], next: number[]) => {
    const last = next.at(-1)!;
    if (next[0] === previous[0]) return last === previous.at(-1)! + 1;
    return next[0] === previous[0] + 1 && (last === 1 || last === 2);
  };
  return numbers.length >= FEWEST_OUTLINE_NUMBERS && countBreaks(numbers, followsOn) <= 1;
}

/** Whether a number only counts the rows of its table. */
export function isSequenceNumberCell(table: NumericTable, { cell, compact }: GridCell): boolean {
  if (!SEQUENCE_NUMBER.test(compact) || currencyUnitOf(compact) || hasCurrencyToken(compact)) return false;
  if (cell.colIndex > 0) return table.isOutlineColumn(cell.colIndex);
  const label = columnLabelOf(table, cell);
  if (financialScoreOf(label) >= 2 && !isNonAmountColumnLabel(label)) return false;
  const rows = table.sequenceRows();
  const others = rows.size - (rows.has(cell.rowIndex) ? 1 : 0);
  return others >= 2 || (others === 1 && hasTextBeside(table, cell));
}

function hasTextBeside(table: NumericTable, { rowIndex, colIndex }: TableCell): boolean {
  return (table.grid.rows.get(rowIndex) ?? []).some(
    (other) =>
      other.cell.colIndex > colIndex &&
      !other.cell.isMergedContinuation &&
      !table.isAmount(other) &&
      !isCountOrArea(other.compact) &&
      !isYearOrDate(other.compact) &&
      /[\p{L}\p{N}]/u.test(other.compact),
  );
}

// ---- the whole table ----

/** 项目(万元) over the names of the rows, whose numbers stand beside them; 金额(万元) speaks of its own column. */
const UNIT_OF_ROWS =
  /^(?:[\u4e00-\u9fa5]{0,4}(?:项目|科目|指标|类别)|年度|年份)\((?:单位[：:]?)?(?:人民币)?[百千]?[万亿]?元\)$/;

function findTableUnit({ cells }: TableGrid): string | undefined {
  const corner = cells[0];
  if (corner && corner.cell.colIndex === 0 && UNIT_OF_ROWS.test(corner.compact))
    return currencyUnitOf(corner.compact);
  for (const { cell, text } of cells) {
    const unit = cell.isMergedContinuation ? undefined : captionUnitOf(text);
    if (unit) return unit;
  }
  const { tableContextBefore = '', unitOutside } = cells[0]?.cell ?? {};
  return captionUnitOf(tableContextBefore) ?? unitOutside;
}

export function tableUnitOf(table: NumericTable): string | undefined {
  return table.unit();
}

/** Whether a table speaks of money at all. */
export function isFinancialTable(table: NumericTable): boolean {
  const { cells, headings } = table.grid;
  const amounts = cells.filter(table.isAmount).length;
  if (amounts === 0) return false;
  const hasFinancialLabel = [...headings, ...cells].some((cell) => financialScoreOf(asLabel(cell)) >= 2);
  const hasCurrency = cells.some(({ compact }) => hasCurrencyToken(compact));
  if (hasFinancialLabel && hasCurrency) return true;
  if (amounts === 1) return false;
  return hasFinancialLabel || hasCurrency || !!tableUnitOf(table) || FINANCIAL_CONTEXT.test(table.context);
}
