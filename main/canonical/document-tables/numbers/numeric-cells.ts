// Which numbers of a table are money worth masking, and which must never be taken for money.

import { oncePer } from '#main/base/lazily.ts';
import { isWrongInField, typeInField } from '#main/entities/fields/field-values.ts';
import { isPeriod } from '#main/entities/fields/periods.ts';
import { cellFields } from '../cells/cell-fields.ts';
import { isInColumnOfSums, WRITTEN_AS_SUM } from '../judged-columns.ts';
import { compactCellText, type GridCell, nearestLeft, tableGrids } from '../table-grid.ts';
import type { TableCell } from '../word/docx-tables.ts';
import {
  currencyUnitOf,
  financialCategoriesOf,
  financialScoreOf,
  findAreaNumbers,
  hasCurrencyToken,
  isAmountLikeValue,
  isAmountNumber,
  isAnswer,
  isAreaLabel,
  isAreaUnit,
  isMoneyUnit,
  isNonAmountColumnLabel,
  isNonAmountLabel,
  isPerShareLabel,
  isYearOrDate,
  limitIn,
  normalizeAmountValue,
} from './amount-values.ts';
import {
  columnLabelOf,
  isFinancialTable,
  isRankColumnCell,
  isRestOfMoney,
  isSequenceNumberCell,
  labelCellOf,
  type NumericTable,
  numericTable,
  parentRowLabelOf,
  rowLabelOf,
  tableUnitOf,
} from './table-numbers.ts';

const STRONG_SCORE = 2;
const WEAKEST_EVIDENCE = 3;
/** 青禾公司（捐款总人数120人，明细：…） beside a sum says who paid, and counts nothing. */
const LONGEST_LABEL = 60;
/** 电器类 | 1250: what its sales or costs are, whereas 种类 announces a word. */
const GROUP = /(?<![种分品大小])类$/;
const TOTAL = /^[合总小共]计$/;
const SHORT_CODE = /^\d{4,6}$/;

export interface FinancialAmount {
  labelCell: TableCell;
  valueCell: TableCell;
  /** The value without white space. */
  original: string;
  rowLabel?: string;
  parentRowLabel?: string;
  columnLabel?: string;
  tableContext?: string;
  unit?: string;
  normalizedValue?: string;
  evidenceScore: number;
  semanticCategories: string[];
  amountKind: 'per_share' | 'financial_statement';
  hasUnitBeside?: boolean;
}

export interface NonAmountNumber {
  valueCell: TableCell;
  /** The number. */
  original: string;
  columnLabel?: string;
  rowLabel?: string;
  reason: 'area_measurement' | 'non_amount_column';
}

/** The first rows of a form may speak of 团队人数; a budget further down has headers of its own. */
const LAST_OF_FIRST_HEADERS = 2;

/**
 * What stands under 单价 is one, though 抹灰 | m2 says how the work was measured; and so is what stands under 余额 beside
 * 补数量, which says what was paid for. On the next page, which has no heading, m2 speaks of the number beside it.
 */
function ownRowLabel(table: NumericTable, cell: TableCell): string {
  const label = rowLabelOf(table, cell);
  const isOther = isAreaUnit(label) || isAreaLabel(label) || isNonAmountLabel(label);
  const own = isOther ? cellFields(table.grid).get(cell) : undefined;
  const isSum = own?.isUnderHeader && own.field === '金额';
  return isSum || (isAreaUnit(label) && isBehindMeasured(table, cell)) ? '' : label;
}

/** 38 and 1596 of 地面找平 | 平米 | 42 | 38 | 1596 */
function isBehindMeasured(table: NumericTable, cell: TableCell): boolean {
  const beside = nearestLeft(table.grid, cell, () => true);
  if (!beside || !table.isAmount(beside)) return false;
  return columnLabelOf(table, cell) === '' || isInColumnOfSums(table, cell);
}

function ownColumnLabel(table: NumericTable, cell: TableCell): string {
  const own = cellFields(table.grid).get(cell);
  if (!own?.isUnderHeader || own.field !== '金额') return columnLabelOf(table, cell);
  const isBelowForm = own.label.cell.rowIndex > LAST_OF_FIRST_HEADERS;
  return isBelowForm ? own.label.compact : columnLabelOf(table, cell);
}

/** Such columns hold no sums, also where a currency follows: 发票号码 | 美元 */
const NUMBERS_THINGS = /序号|代码|编[号码]|附注|行次|号码?(?:\/|$)/;

/** For each number whose unit has a cell of its own, that unit. */
const unitsBeside = oncePer((table: NumericTable): ReadonlyMap<TableCell, string> => {
  const units = new Map<TableCell, string>();
  for (const row of table.grid.rows.values()) {
    for (const [at, { cell }] of row.entries()) {
      const unit = unitBeside(table, row, at);
      if (unit) units.set(cell, unit);
    }
  }
  return units;
});

/**
 * 万元 of 违约金 | 5 | 万元 and 违约金 | 万元 | 5, which says more than 数量 above them. Between two numbers it may be the unit
 * of either.
 */
function unitBeside(table: NumericTable, row: readonly GridCell[], at: number): string | undefined {
  const value = row[at];
  if (!isAmountNumber(value.compact) || !/[1-9]/.test(value.compact)) return undefined; // 0 tells nothing
  const [label, before, after, next] = [row[at - 2], row[at - 1], row[at + 1], row[at + 2]];
  const isNumber = (other?: GridCell) => other !== undefined && isAmountNumber(other.compact);
  const isUnit = (other?: GridCell) => other !== undefined && isMoneyUnit(other.compact);
  const isFollowed = isUnit(after) && !isNumber(before) && !isNumber(next);
  const isLed =
    isUnit(before) && label && !isNumber(label) && !isNumber(after) && !isYearOrDate(value.compact);
  if (!isFollowed && !isLed) return undefined;
  const unit = isFollowed ? after : before;
  if (isOfOtherThings(table, value, unit)) return undefined;
  const isRowNumber = value.cell.colIndex === 0 && isSequenceNumberCell(table, value);
  if (isRowNumber || NUMBERS_THINGS.test(ownColumnLabel(table, value.cell))) return undefined;
  return unit.compact;
}

/** 币种, 补助标准 */
const OWN_CURRENCY_OR_PRICE = /币[种制别]|原币|货币(?!单位)|标准|待遇/;

/** 证券账户 | 0123456789 beside 港元, which is the currency of the account; 数量 | 12 beside 元, where a price is to be filled in. */
function isOfOtherThings(table: NumericTable, value: GridCell, unit: GridCell): boolean {
  const fields = cellFields(table.grid);
  const field = fields.get(value.cell)?.field;
  const type = field && typeInField(field, value.compact);
  const ofUnit = fields.get(unit.cell);
  const unitHeader = columnLabelOf(table, unit.cell);
  return (
    (type !== undefined && type !== 'contract_amount') ||
    (ofUnit?.isUnderHeader === true && ofUnit.field === '金额') ||
    (OWN_CURRENCY_OR_PRICE.test(unitHeader) && unitHeader !== columnLabelOf(table, value.cell))
  );
}

export function findFinancialAmounts(table: NumericTable): FinancialAmount[] {
  const isOfMoney = isFinancialTable(table);
  return table.grid.cells.flatMap((cell) => {
    const isAmongSums = isOfMoney || isInColumnOfSums(table, cell.cell);
    const amount = isAmongSums ? readFinancialAmount(table, cell) : undefined;
    return amount ?? readAmountByUnit(table, cell) ?? [];
  });
}

function readAmountByUnit(table: NumericTable, cell: GridCell): FinancialAmount | undefined {
  const unit = unitsBeside(table).get(cell.cell);
  const amount = unit && readFinancialAmount(table, cell, unit);
  return amount ? { ...amount, hasUnitBeside: true } : undefined;
}

function readFinancialAmount(
  table: NumericTable,
  valueCell: GridCell,
  ownUnit?: string,
): FinancialAmount | undefined {
  const { cell, compact } = valueCell;
  const mayBeYear = !isAmountLikeValue(compact);
  if (cell.isMergedContinuation || (mayBeYear && !isAmountNumber(compact))) return undefined;
  const columnLabel = ownColumnLabel(table, cell);
  const rowLabel = ownRowLabel(table, cell);
  // 单位：万元 says what stands under 一季度, also where it is 2012.
  const hasUnit = tableUnitOf(table) !== undefined;
  const isUnderPeriod =
    hasUnit && columnLabel.split('/').some((label) => isPeriod(label) || TOTAL.test(label));
  const isOfSums = isInColumnOfSums(table, cell);
  if (mayBeYear && !isUnderPeriod && !isOfSums && !ownUnit) return undefined;
  const isMoney = hasCurrencyToken(compact) || ownUnit !== undefined;
  const isOtherColumn =
    isNonAmountColumnLabel(columnLabel) ||
    isAreaLabel(columnLabel) ||
    isRankColumnCell(table, cell) ||
    isNoSum(table, cell);
  if (isOtherColumn && !isMoney) return undefined;
  if (!ownUnit && (isNonAmountLabel(rowLabel) || isAreaLabel(rowLabel))) return undefined;
  if (!ownUnit && isSequenceNumberCell(table, valueCell)) return undefined;

  const parentRowLabel = parentRowLabelOf(table, cell);
  const unit = ownUnit ?? currencyUnitOf(columnLabel) ?? currencyUnitOf(rowLabel) ?? tableUnitOf(table);
  const labelScore = Math.max(financialScoreOf(columnLabel), financialScoreOf(rowLabel));
  const parentScore = financialScoreOf(parentRowLabel);
  const isStrong =
    Math.max(labelScore, parentScore) >= STRONG_SCORE ||
    isRestOfMoney(table, cell.rowIndex, rowLabel) ||
    isOfSums;
  const evidenceScore =
    (isMoney ? 5 : 0) + labelScore + (parentScore >= STRONG_SCORE ? 2 : 0) + (unit ? 3 : 0);
  const isWeak = evidenceScore < WEAKEST_EVIDENCE || SHORT_CODE.test(compact);
  const isOfPeriod = isUnderPeriod || (hasUnit && isPeriod(rowLabel));
  if (!isMoney && !isStrong && !isOfPeriod && isWeak) return undefined;

  const labels = [columnLabel, rowLabel, parentRowLabel];
  return {
    labelCell: labelCellOf(table, valueCell, rowLabel).cell,
    valueCell: cell,
    original: compact,
    ...(rowLabel && { rowLabel }),
    ...(parentRowLabel && { parentRowLabel }),
    ...(columnLabel && { columnLabel }),
    ...(table.context && { tableContext: table.context }),
    unit: currencyUnitOf(compact) ?? unit,
    normalizedValue: normalizeAmountValue(compact, unit),
    evidenceScore,
    semanticCategories: financialCategoriesOf(labels),
    amountKind: isPerShareLabel(labels.join('/')) ? 'per_share' : 'financial_statement',
  };
}

export function findNonAmountNumericCells(cells: readonly TableCell[]): NonAmountNumber[] {
  return tableGrids(cells).flatMap((grid) => {
    const table = numericTable(grid);
    return grid.cells.flatMap((cell) => readNonAmountNumbers(table, cell));
  });
}

function readNonAmountNumbers(table: NumericTable, valueCell: GridCell): NonAmountNumber[] {
  const { cell, compact } = valueCell;
  if (cell.isMergedContinuation) return [];
  const isWholeNumber = table.isAmount(valueCell);
  const number = isWholeNumber ? compact : limitIn(compact);
  const values = number ? [number] : findAreaNumbers(compact);
  // ￥1,975.50 is money under 票据张数 too.
  if (values.length === 0 || (isWholeNumber && hasCurrencyToken(compact)) || unitsBeside(table).has(cell))
    return [];
  const columnLabel = ownColumnLabel(table, cell);
  const rowLabel = ownRowLabel(table, cell);
  const isArea = !isWholeNumber || isAreaLabel(`${columnLabel}|${rowLabel}`);
  const isNoAmount =
    isArea ||
    standsWhereNoAmountIs(table, cell, columnLabel, rowLabel) ||
    isSequenceNumberCell(table, valueCell);
  if (!isNoAmount) return [];
  return values.map((original) => ({
    valueCell: cell,
    original,
    ...(columnLabel && { columnLabel }),
    ...(rowLabel && { rowLabel }),
    reason: isArea ? 'area_measurement' : 'non_amount_column',
  }));
}

function standsWhereNoAmountIs(
  table: NumericTable,
  cell: TableCell,
  columnLabel: string,
  rowLabel: string,
): boolean {
  return (
    isNonAmountColumnLabel(`${columnLabel}|${rowLabel.length > LONGEST_LABEL ? '' : rowLabel}`) ||
    isRankColumnCell(table, cell) ||
    isNoSum(table, cell)
  );
}

/** 165 under 身高, 283.16 under 实测值, 12 under 一等奖, 1 under 是否付款 */
function isNoSum(table: NumericTable, cell: TableCell): boolean {
  const { grid, winnerColumns } = table;
  const own = cellFields(grid).get(cell);
  const isOfGroup = own?.isUnderHeader === false && GROUP.test(own.label.compact);
  return (
    (!isOfGroup &&
      isWrongInField(own?.field, { type: 'contract_amount', original: cell.text }) &&
      !(WRITTEN_AS_SUM.test(cell.text) && isInColumnOfSums(table, cell))) ||
    winnerColumns().has(cell.colIndex) ||
    isAnswer(ownColumnLabel(table, cell), compactCellText(cell.text))
  );
}

/** The same question for a value that a label has announced as an amount. */
export function isInNonAmountPlace(table: NumericTable, cell: TableCell): boolean {
  if (hasCurrencyToken(compactCellText(cell.text)) || unitsBeside(table).has(cell)) return false;
  const columnLabel = ownColumnLabel(table, cell);
  const rowLabel = ownRowLabel(table, cell);
  return (
    standsWhereNoAmountIs(table, cell, columnLabel, rowLabel) || isAreaLabel(`${columnLabel}|${rowLabel}`)
  );
}
