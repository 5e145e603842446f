import { oncePer } from '#main/base/lazily.ts';
import { isDate } from '#main/entities/fields/field-values.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { withoutLabelMarks } from '#main/entities/fields/heading-marks.ts';
import { headingsOfNameParts } from '#main/entities/fields/split-names.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { isRegisteredName } from '#shared/entities/org-suffix.ts';
import { excelPosition } from '#shared/tables/cell-address.ts';
import { showsOther } from '#shared/tables/table-text.ts';
import type { SheetCell, SheetRegion, TableSheet } from '#shared/tables/workbook.ts';
import { writtenDateOf } from '#shared/tables/written-date.ts';
import { textsInLiterals } from '../formulas/formula-text.ts';
import { CURRENCY_FORMAT, FORMAT_LOCALE, isCost, matterOf } from './columns/evidence.ts';
import type { Weights } from './columns/judge.ts';
import { leavesOpen, outweighsLabels } from './columns/label-columns.ts';
import { formOf, formOfValue } from './columns/value-forms.ts';
import {
  classifyHeaderField,
  fieldOfColumn,
  GOODS,
  isCountHeader,
  isPhoneOrAccount,
  isSilent,
  NAME_FIELDS,
  NOTHING,
  TABLE_NUMERIC_TEXT_PATTERN,
} from './header-fields.ts';
import { type PlainCell, plainCell } from './plain-cells.ts';
import { type AnalysedSheet, analyzeExcelSheetStructure, namesSomebody } from './sheet-structure.ts';
import { isUnitOfSums } from './sums-by-heading.ts';
import { uprightSheet } from './turned-lists.ts';

export const SPAN_SEPARATOR = '\n；\n';

/** 13812345678, 6222021234567890123: no sum has so many digits. */
export const LONG_NUMBER = /^\s*\d{11,}\s*$/;

const LEAVE_OPEN: readonly (string | undefined)[] = [undefined, NOTHING, GOODS, '证照编号'];

/** What a cell with a picture of its own says of it: =DISPIMG("ID_1C4F…",1) */
const PICTURE_FORMULA = /^(?:_xlfn\.)?DISPIMG\(/i;

/** 86712345.0 in a text: data tools write a column of numbers so once one of its cells is empty. */
const ZERO_FRACTION = /(?<=^\s*\d{1,30})\.0\s*$/;

/** "元" and \- in a number format */
const FORMAT_TEXTS = /"[^"]*"|\\./g;
/** #,##0.00 */
const FINANCIAL_FORMAT = /[%￥¥$€£]|[0#?],[0#?]|\.[0#?]/;
/** 1,200 */
const FINANCIAL_DISPLAY = /[%￥¥$€£]|\d[,.]\d/;

/** Shown as $640, though its text is 640. */
const isShownAsSum = ({ text, numberFormat = '' }: SheetCell): boolean =>
  CURRENCY_FORMAT.test(numberFormat) &&
  CURRENCY_FORMAT.test(numberFormat.replace(FORMAT_LOCALE, '')) &&
  TABLE_NUMERIC_TEXT_PATTERN.test(text);

/** The engine has nothing to find there, and reads the cells around it better without their labels. */
const KNOWN_ALONE: readonly string[] = ['密码', '坐标'];

/** One value of a cell, or one string of its formula. */
export interface RecognitionSpan {
  cellRef: string;
  target: 'value' | 'formula';
  /** Where its label begins. */
  contextStart: number;
  start: number;
  end: number;
  value: string;
  /** What the cell shows in place of it: 88,888, or 2024-03-18 for 45369 */
  shown?: string;
  /** Marks name the date that is shown. */
  isDate?: boolean;
  /** The value as the cell keeps it, where it was read without some of its signs. */
  written?: string;
  field?: string;
  /** What it is, if anything tells, its column does, and no label beside it. */
  isUnderHeader: boolean;
  /** Under 姓 or 名, which have a column each. */
  isNamePart?: boolean;
  /** What stands over its column, where the field leaves open what that holds. */
  heading?: string;
  /** It says itself what its column holds. */
  isHeading: boolean;
  /** It names something that was counted and priced. */
  isGoods: boolean;
  /** Or stands under 单价. */
  financialFormat: boolean;
  /** One of those in `columns`. */
  column?: string;
}

export interface RecognitionText {
  sheetId: string;
  text: string;
  /** In the order of the text. */
  spans: RecognitionSpan[];
  /** What has spoken for each kind of values in a column. */
  columns: Record<string, Weights>;
}

export type RecognisedSheet = AnalysedSheet & Pick<TableSheet, 'structure'>;

function hasFinancialFormat({ numberFormat = '', text, display }: SheetCell): boolean {
  return (
    FINANCIAL_FORMAT.test(numberFormat.split(';', 1)[0].replace(FORMAT_TEXTS, '')) ||
    (display !== text && FINANCIAL_DISPLAY.test(display))
  );
}

/** For cells that come row by row. */
function regionFinder(regions: readonly SheetRegion[]): (cell: SheetCell) => SheetRegion | undefined {
  const waiting = regions.toSorted((a, b) => a.range.r1 - b.range.r1);
  let next = 0;
  let active: SheetRegion[] = [];
  let activeRow = -1;
  let at = 0;
  return ({ row, col }) => {
    if (row !== activeRow) {
      while (next < waiting.length && waiting[next].range.r1 <= row) active.push(waiting[next++]);
      active = active.filter(({ range }) => range.r2 >= row).sort((a, b) => a.range.c1 - b.range.c1);
      activeRow = row;
      at = 0;
    }
    while (at < active.length && active[at].range.c2 < col) at++;
    return at < active.length && active[at].range.c1 <= col ? active[at] : undefined;
  };
}

/** 利润= | 600 and 余款： | 300: whatever stands over the number, this tells. */
const ANNOUNCES = /[=＝：:]\s*$/;
/** What an account or a telephone may have, but not 10206.13, -31500 or 4800 */
const WHOLE_NUMBER = /^\s*\d{5,}\s*$/;

/** These headings say when, whose or which, but not what stands below them: there the words of the rows tell. */
const SAYS_NOT_WHAT: ReadonlySet<string> = new Set(['missing', 'period', 'name', 'number']);

const headedColumns = ({ headers, labels }: SheetRegion): ReadonlySet<number> =>
  new Set(
    Object.keys(headers)
      .map(Number)
      .filter((col) => {
        const heading = headers[col].at(-1);
        return labels ? outweighsLabels(heading ?? '') : !SAYS_NOT_WHAT.has(matterOf(heading));
      }),
  );

/** 出租率 | % | 82.5 and 客流 | 人次 | 3520; a 吨 may have its price beside it */
const UNIT_OF_COUNTS = /^\s*(?:[%％‰]|[万千]?(?:人次?|次|户|家)|个百分点|㎡|平方米|小时|天)\s*$/;

/** 营业收入 | 万元 | 3862 */
function fieldByUnit(text: string): string | undefined {
  if (UNIT_OF_COUNTS.test(text)) return NOTHING;
  return isUnitOfSums(text) ? '金额' : undefined;
}

/** 房租 | 1200 | 900 are sums, 人数 | 12 | 15 are none. */
function fieldOfRow(word: string): string | undefined {
  const text = word.trim();
  if (isCountHeader(text)) return NOTHING;
  if (isCost(text)) return '金额';
  const field = isListedLabel(text) ? fieldOfColumn(text) : undefined;
  return field === '金额' || field === NOTHING ? field : undefined;
}

/** 4672-6586 and (02)2345-6789, too */
const WITHOUT_LETTERS = /^[^\p{L}]*\d[^\p{L}]*$/u;
/** 2800000 */
const ROUND = /00\s*$/;
/**
 * 电话 | 86712345 at the foot of a list tells what the number is, though 数量 or 金额 stands over it. But the order of a client who
 * came by 电话 may be worth 2800000.
 */
const isProvenBy = (label: string | undefined, cell: SheetCell): boolean =>
  isPhoneOrAccount(label) &&
  !ROUND.test(cell.text) &&
  !hasFinancialFormat(cell) &&
  (label === '联系电话' ? /^(?:mobile|landline|long number)$/ : /^(?:long number|account)$/).test(
    formOf(cell),
  );

const NO_SUM: ReadonlySet<string> = new Set(['day', 'share', 'mobile', 'identity', 'account']);

/** 左右 and 方便 under 收货人 are hardly firms. */
function fieldOfParty(field: string | undefined, { text }: SheetCell): string | undefined {
  if (field !== '当事人') return field;
  return namesSomebody(text) || isPlausibleShortName(text.trim()) ? '姓名' : '机构名称';
}

/** The cells that are sums only by their column are none where they are shown as something else. */
function fieldInColumn(region: SheetRegion, cell: SheetCell): string | undefined {
  const field = fieldOfParty(region.fields[cell.col], cell);
  if (isShownAsSum(cell) && (!field || field === NOTHING)) return '金额';
  if (field !== '金额') return field;
  return NO_SUM.has(formOf(cell)) ? undefined : field;
}

const FEWEST_OWNERS = 2;

/** 项目 | 王建国 | 李娜 above what each has paid: the columns that are headed by somebody, and by nothing else. */
function columnsOfPeople({ headers, fields }: SheetRegion): ReadonlySet<number> {
  const headings = Object.entries(headers)
    .map(([col, texts]) => ({ col: Number(col), text: texts.at(-1) ?? '' }))
    .filter(({ col, text }) => fields[col] === '金额' && fieldOfColumn(text) === undefined);
  const areNames = headings.every(({ text }) => /^(?:name|surname)$/.test(formOfValue(text)));
  return new Set(areNames && headings.length >= FEWEST_OWNERS ? headings.map(({ col }) => col) : []);
}

const headingsOfParts = ({ headers }: SheetRegion): ReadonlySet<string> =>
  headingsOfNameParts(Object.values(headers).flatMap((texts) => texts.at(-1) ?? []));

const isSum = (label: string | undefined): boolean => label === '金额' || label === '合同金额';

/** What a label among the values says of what stands to its right. */
interface Speaker {
  label: string;
  /** 利润=, 余款： */
  announces: boolean;
}

interface FieldOfCell {
  cell: SheetCell;
  field?: string;
  isLabel: boolean;
  isUnderHeader: boolean;
  isNamePart?: boolean;
  isHeading: boolean;
  heading?: string;
  column?: { id: string; weights: Weights };
}

/**
 * A cell holds what its column does. It differs where it is a heading, shows a unit of its own, or stands behind a label: in a form,
 * where no heading speaks for it, or where the label announces it.
 */
function* cellsWithFields(sheet: RecognisedSheet): Generator<FieldOfCell> {
  const regions = sheet.structure ?? analyzeExcelSheetStructure(sheet);
  const regionOf = regionFinder(regions);
  let previous: { cell: SheetCell; region?: SheetRegion; speaker?: Speaker } | undefined;
  /** A label speaks for all numbers to its right: 金额 | 100 | 200 */
  let ofNumbers: Speaker | undefined;
  // These cells may be a block of a long sheet, with few of its tables.
  const ownedIn = oncePer(columnsOfPeople);
  const headedIn = oncePer(headedColumns);
  const namePartsIn = oncePer(headingsOfParts);
  let ofRow: string | undefined;
  const endOf = new Map(sheet.merges.map(({ r1, c1, c2 }) => [`${r1}:${c1}`, c2]));
  const filled = sheet.cells.filter(({ text, formula }) => text.trim() || formula !== undefined);
  for (const cell of filled.toSorted((a, b) => a.row - b.row || a.col - b.col)) {
    const region = regionOf(cell);
    const isNext =
      previous?.cell.row === cell.row && (previous.region === region || previous.speaker?.announces);
    const inRow = isNext ? previous : undefined;
    if (!inRow) {
      ofNumbers = undefined;
      ofRow = fieldOfRow(withoutLabelMarks(cell.text));
    }
    const isHeading = region?.headerRows.includes(cell.row) ?? false;
    if (region && isHeading && ownedIn(region).has(cell.col)) {
      yield { cell, field: '姓名', isLabel: false, isUnderHeader: true, isHeading: false };
      previous = { cell, region };
      continue;
    }
    const column = region && !isHeading ? fieldInColumn(region, cell) : undefined;
    const isInForm = region?.labels !== undefined;
    const isAmongLabels =
      !isHeading &&
      (region?.isForm || region?.labels?.includes(cell.col) === true) &&
      // 海州建设有限公司 ends as a label may.
      !isRegisteredName(cell.text);
    const labelOf = isAmongLabels ? fieldOfColumn : classifyHeaderField;
    const label = cell.formula === undefined ? labelOf(withoutLabelMarks(cell.text)) : undefined;
    const isNumber = TABLE_NUMERIC_TEXT_PATTERN.test(cell.text);
    // A letterhead and a title may stand above the headings.
    const isBelow = cell.row > (region?.headerRows[0] ?? -1);
    const above = region?.headers[cell.col]?.at(-1);
    const isHeaded = region !== undefined && !isHeading && isBelow && headedIn(region).has(cell.col);
    const isProven = isProvenBy((isInForm ? ofNumbers : inRow?.speaker)?.label, cell);
    const saidBy = (speaker: Speaker | undefined): string | undefined => {
      if (!speaker || (isHeaded && !speaker.announces && !isProven)) return undefined;
      const isOther = isSum(speaker.label)
        ? LONG_NUMBER.test(cell.text) || formOf(cell) === 'day'
        : isPhoneOrAccount(speaker.label) && isNumber && !WHOLE_NUMBER.test(cell.text);
      return isOther ? undefined : fieldOfParty(speaker.label, cell);
    };
    // 电话： | | 86712345, and a label that is merged over several columns
    const { row, col } = inRow?.cell ?? cell;
    const isBeside = inRow?.speaker?.announces || (endOf.get(`${row}:${col}`) ?? col) === cell.col - 1;
    const beside = isBeside && !isHeading ? saidBy(inRow?.speaker) : undefined;
    const field =
      (isPhoneOrAccount(column) && (!isInForm || fieldOfColumn(above ?? '') === column)
        ? column
        : undefined) ??
      beside ??
      (isHeaded && !isProven ? column : undefined) ??
      ((isNumber || (isInForm && WITHOUT_LETTERS.test(cell.text) && !isDate(cell.text))) && !isHeading
        ? (saidBy(ofNumbers) ?? (NO_SUM.has(formOf(cell)) ? undefined : ofRow))
        : undefined) ??
      column;
    const isUnderHeader = region !== undefined && !isHeading && field === column;
    const heading = isUnderHeader ? above : undefined;
    const isNamePart = heading !== undefined && namePartsIn(region!).has(heading);
    const weights = isUnderHeader && isBelow ? region?.weights?.[cell.col] : undefined;
    const judged = weights && { column: { id: `${region?.id}:${cell.col}`, weights } };
    const ofColumn = { heading, isNamePart, ...judged };
    const isLabel = label !== undefined;
    const isWord = isHeading || (isLabel && isAmongLabels);
    yield { cell, field, isLabel, isUnderHeader, isHeading: isWord, ...ofColumn };
    const isOpen = isInForm && isAmongLabels && leavesOpen(cell.text);
    const speaker = label && !isOpen ? { label, announces: ANNOUNCES.test(cell.text) } : undefined;
    ofRow = fieldByUnit(cell.text) ?? ofRow;
    const isOfRow = isInForm && isAmongLabels && !NAME_FIELDS.includes(label);
    if (label) ofNumbers = isSum(label) || isPhoneOrAccount(label) || isOfRow ? speaker : undefined;
    previous = { cell, region, speaker };
  }
}

/** Row by row, also where the list is read column by column. */
function fieldsOfCells(sheet: RecognisedSheet): Iterable<FieldOfCell> {
  const upright = sheet.structure ? undefined : uprightSheet(sheet);
  if (!upright) return cellsWithFields(sheet);
  const places = [...cellsWithFields(upright)].map((ofCell) => ({
    ofCell,
    ...excelPosition(ofCell.cell.ref),
  }));
  return places.sort((a, b) => a.row - b.row || a.col - b.col).map(({ ofCell }) => ofCell);
}

/** A sheet that carries its `structure` is not analysed again. */
export function buildSheetRecognitionText(sheet: RecognisedSheet): RecognitionText {
  let text = '';
  const spans: RecognitionSpan[] = [];
  const columns: Record<string, Weights> = {};
  for (const { cell, isLabel, heading, column, ...ofCell } of fieldsOfCells({
    ...sheet,
    cells: sheet.cells.map(plainCell),
  })) {
    const { field } = ofCell;
    const { written }: PlainCell = cell;
    const isAlone = isLabel || KNOWN_ALONE.includes(field ?? '');
    if (PICTURE_FORMULA.test(cell.formula ?? '')) continue;
    if (column) columns[column.id] = column.weights;
    const add = (target: RecognitionSpan['target'], value: string, prefix = '') => {
      if (!value.trim()) return;
      const start = text.length + prefix.length;
      spans.push({
        cellRef: cell.ref,
        target,
        contextStart: text.length,
        start,
        end: start + value.length,
        value,
        ...(target === 'value' &&
          showsOther(cell) && { shown: cell.display, isDate: writtenDateOf(cell) !== undefined }),
        ...(target === 'value' && written !== undefined && { written }),
        ...ofCell,
        ...(column && { column: column.id }),
        ...(heading && LEAVE_OPEN.includes(field) && { heading }),
        isGoods: field === GOODS || field === '产品名称',
        financialFormat: target === 'value' && hasFinancialFormat(cell),
      });
      text += prefix + value + SPAN_SEPARATOR;
    };
    const isCode = field !== undefined && !field.endsWith('金额');
    add(
      'value',
      isCode ? cell.text.replace(ZERO_FRACTION, '') : cell.text,
      field && !isSilent(field) && !isAlone ? `${field}：` : '',
    );
    if (cell.formula !== undefined)
      for (const literal of textsInLiterals(cell.formula, cell.literals)) add('formula', literal);
  }
  return { sheetId: sheet.id, text, spans, columns };
}
