// A cell alone rarely says what it holds, so the engine reads each value behind its field: "联系电话：138…".
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isPrize } from '#main/entities/fields/prizes.ts';
import type { SheetCell, SheetRegion, TableSheet } from '#shared/tables/workbook.ts';
import { textsInLiterals } from '../formulas/formula-text.ts';
import { CodesInRow } from './codes-in-row.ts';
import { daysInRows, isShownAsDay } from './days-in-row.ts';
import { isFactor } from './factors-in-rows.ts';
import { goodsColumns } from './goods-columns.ts';
import {
  classifyHeaderField,
  commonWordKind,
  fieldOfColumn,
  GOODS,
  isAnswer,
  isCountHeader,
  isPhoneOrAccount,
  isSilent,
  NAME_FIELDS,
  NOTHING,
  TABLE_NUMERIC_TEXT_PATTERN,
} from './header-fields.ts';
import { headingTests } from './heading-cells.ts';
import { longSumTest } from './long-sums.ts';
import { isMeasured } from './measured-columns.ts';
import { namesOfPeriods } from './names-of-periods.ts';
import { isPortion } from './priced-rows.ts';
import { ReadableTotals } from './readable-totals.ts';
import { isDate } from './related-sums.ts';
import { MOST_PIECES, pricesInRows } from './row-prices.ts';
import {
  type AnalysedSheet,
  analyzeExcelSheetStructure,
  isPersonsName,
  namesSomebody,
} from './sheet-structure.ts';
import { namesCurrency } from './sums-by-heading.ts';
import { countsOrMeasures, mayBeCount, rowKind } from './sums-by-rows.ts';
import { figuresWithUnits, percentagesIn, sumsWithUnits } from './sums-with-units.ts';
import { topWordsReader } from './top-words.ts';

export const SPAN_SEPARATOR = '\n；\n';

/** 13812345678, 6222021234567890123: no sum has so many digits. */
export const LONG_NUMBER = /^\s*\d{11,}\s*$/;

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

/** [$-804] says in which language a date is written. */
const FORMAT_LOCALE = /\[\$-[^\]]*\]/g;
/** "¥"#,##0.00, [$$]#,##0, 0"元", but not 0"单元" */
const CURRENCY_FORMAT = /[$￥¥€£]|(?<!单)元|RMB/;

/** Shown as $640, though its text is 640. */
const isShownAsSum = ({ text, numberFormat = '' }: SheetCell): boolean =>
  CURRENCY_FORMAT.test(numberFormat) &&
  CURRENCY_FORMAT.test(numberFormat.replace(FORMAT_LOCALE, '')) &&
  TABLE_NUMERIC_TEXT_PATTERN.test(text);

/** 单价, 进价(元/件): under it a 9 counts nothing. */
const PRICE = /价格?(?:[（(][^（）()]*[）)])?\s*$/;
/** Nor a 5 under 金额, 运费 or 欠款, whereas 合计 and 基数 may stand over anything. */
const SURE_SUM =
  /(?:金额|余额|[费款薪钱]|费用|工资|奖金|租金|(?:^|[\s_])(?:tips?|fees?|cost|price|amount))(?:[（(][^（）()]*[）)])?\s*$/i;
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
  field?: string;
  /** What it is, if anything tells, its column does, and no label beside it. */
  isUnderHeader: boolean;
  /** What stands over its column, where the field leaves open what that holds. */
  heading?: string;
  /** It says itself what its column holds. */
  isHeading: boolean;
  /** It names something that was counted and priced. */
  isGoods: boolean;
  /** Or stands under 单价. */
  financialFormat: boolean;
  /** Of a number that the workbook calculates. */
  formula?: string;
  /** The value is the number of a day, which the cell shows as a date. */
  isDate?: true;
}

export interface RecognitionText {
  sheetId: string;
  text: string;
  /** In the order of the text. */
  spans: RecognitionSpan[];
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

/** 25% is no sum, though the column of 利润 begins with sums. */
const PERCENTAGE = /[%％]\s*$/;

/** 上课看微信, 开会玩手机: what those below it pay for is no number of theirs. */
const PASTIME = /[看玩刷聊](?:微信|QQ|手机|微博|抖音|电话)\s*$/i;

function columnField(
  region: SheetRegion | undefined,
  cell: SheetCell,
  isLongSum: ReturnType<typeof longSumTest>,
): string | undefined {
  const { col, text, display } = cell;
  const field = region?.fields[col];
  if (field === '当事人') return namesSomebody(text) ? '姓名' : '机构名称';
  const header = region?.headers[col]?.at(-1) ?? '';
  if ((!field || isSilent(field)) && isShownAsSum(cell) && !isCountHeader(header)) return '金额';
  if (field !== '金额') return field && PASTIME.test(header) ? undefined : field;
  // 打印时间 | 46386.04 at the foot of the list; but a sum may be shown as a day where the heading speaks of money.
  if (isShownAsDay(cell) && fieldOfColumn(header) !== '金额') return undefined;
  // Under 公积金 may stand amounts or the numbers of accounts.
  const mayBeAccount = commonWordKind(header) === 'claim' || classifyHeaderField(header) === undefined;
  const isAccount = () => mayBeAccount && LONG_NUMBER.test(text) && !(region && isLongSum(cell, region));
  return PERCENTAGE.test(display) || isAccount() ? undefined : field;
}

/** A label among the values. */
interface Speaker {
  label: string;
  /** The first word of its row: 工资 | 5000 | 5200 */
  namesRow: boolean;
  isTotal: boolean;
}

/** 利润= | 600 and 余款： | 300: whatever stands over the number, this tells. */
const ANNOUNCES = /[=＝：:]\s*$/;

/** 利润= | 600 | 数量= | 173 */
const QUANTITY = /(?:[数重]量|[件箱台套个人]数|面积)\s*[=＝：:]?\s*$/;

/** 合 计 | 300 kg | 5200 */
const TOTAL = /^\s*[合总小共]\s*计/;

/** 出租率 | % | 87 | 91 | 4.6 below 本季 | 上季 | 同比（%）: how much the figures of a row have changed tells no money either. But 同比增收（元） does. */
const CHANGE = /^\s*[同环]比(?!.*[额元收款费])/;

/** 2024年, 3月, 本期: what stands under it is told by its row. The 3 of 方量(m3) is no period. */
const PERIOD =
  /(?<!(?:^|[^a-z])[cdk]?m(?=[23](?!\d)))\d|季度|半年|全年|年[初末]|[本上][年月期季]|^[一二三四五六七八九十]+月/;

/** How somebody has paid: the 微信 and 支付宝 under it announce no account. */
const WAY_OF_PAYING =
  /^(?:[收支]?[付还]?款|支付|结算|交易|转账|充值|消费|[入出到]账|[收支]出?入?|[付缴]费)(?:方式|渠道|途径|平台|工具)$/;

/** Below the header of a column that is no period. */
function speaksForItself(region: SheetRegion | undefined, { row, col }: SheetCell): boolean {
  const header = region?.headers[col]?.at(-1);
  const lastHeaderRow = region?.headerRows.at(-1) ?? row;
  return header !== undefined && row > lastHeaderRow && !PERIOD.test(header);
}

/** What an account or a telephone may have, but not 10206.13, -31500 or 4800 */
const WHOLE_NUMBER = /^\s*\d{5,}\s*$/;

const LEAVE_OPEN: readonly (string | undefined)[] = [undefined, NOTHING, GOODS, '证照编号'];

/** 职工人数 | 35 in a statement whose columns say nothing themselves */
const countsSomething = (word: string): boolean =>
  !PERIOD.test(word) &&
  (isCountHeader(word) ||
    // Under 地区 and 姓名 stand 浙江省 and 张鹤龄, which only end like such a word.
    (isListedLabel(word.trim()) && rowKind(word) !== 'sums' && fieldOfColumn(word) === NOTHING));

/** 回款 | 51000 | 50000 among counts of visits */
const namesSum = (word: string): boolean => isListedLabel(word.trim()) && fieldOfColumn(word) === '金额';

function* cellsWithFields(sheet: RecognisedSheet) {
  const regions = sheet.structure ?? analyzeExcelSheetStructure(sheet);
  const regionOf = regionFinder(regions);
  const headings = headingTests(sheet.cells, regions);
  const goods = new Map(regions.map((region) => [region, goodsColumns(region)]));
  let previous: { cell: SheetCell; region?: SheetRegion; speaker?: Speaker } | undefined;
  const filledInRow = new Map<number, number>();
  for (const { row, text } of sheet.cells)
    if (text.trim()) filledInRow.set(row, (filledInRow.get(row) ?? 0) + 1);
  // A label speaks for all numbers to its right: "金额 | 100 | 200".
  let ofNumbers: Speaker | undefined;
  const codes = new CodesInRow();
  /** The last text before the cell that is no number. */
  let word: SheetCell | undefined;
  let firstOfRow = '';
  const cells = sheet.cells.toSorted((a, b) => a.row - b.row || a.col - b.col);
  const days = daysInRows(cells);
  const withUnits = sumsWithUnits(cells);
  for (const price of pricesInRows(cells)) withUnits.set(price, true);
  const percentages = percentagesIn(cells);
  const ofPeriods = namesOfPeriods(cells);
  const ofOtherUnits = figuresWithUnits(cells);
  let unitRow: { figures?: readonly SheetCell[]; isWhole: boolean } = { isWhole: false };
  /** 单位 | 数量 | 单价 has units too, but these headings say more. */
  const isOfOtherUnit = (cell: SheetCell, region: SheetRegion | undefined): boolean => {
    const figures = ofOtherUnits.get(cell);
    if (figures && unitRow.figures !== figures) {
      const told = figures.filter((figure) => speaksForItself(region, figure));
      const isNoPrice = ({ col }: SheetCell) => {
        const header = region?.headers[col]?.at(-1) ?? '';
        return TOTAL.test(header) || CHANGE.test(header);
      };
      unitRow = { figures, isWhole: told.length < figures.length && told.every(isNoPrice) };
    }
    return figures !== undefined && unitRow.isWhole;
  };
  const totals = new ReadableTotals();
  const isLongSum = longSumTest(cells, () => regionFinder(regions));
  const topWordsOf = topWordsReader(cells);
  for (const cell of cells) {
    const region = regionOf(cell);
    const inRow = previous?.cell.row === cell.row ? previous : undefined;
    if (!inRow || inRow.region !== region) {
      ofNumbers = undefined;
      codes.reset();
      word = undefined;
    }
    const isLong = LONG_NUMBER.test(cell.text);
    const isHeader = region?.headerRows.includes(cell.row) ?? false;
    // Rows that somebody has put above the header still have its fields.
    const isTitle = region && cell.row < region.headerRows[0] && filledInRow.get(cell.row) === 1;
    const isData = region !== undefined && !isHeader && !isTitle;
    const header = isData ? region.headers[cell.col]?.at(-1) : undefined;
    const announced = classifyHeaderField(cell.text);
    const label = announced && WAY_OF_PAYING.test(header ?? '') ? undefined : announced;
    const isLabel = label !== undefined && cell.formula === undefined;
    const headsPeople = region?.people.includes(cell.col) === true && !isPersonsName(cell.text);
    const isNamed = isHeader && (headsPeople || headings.isHeading(cell));
    const isHeading = isNamed || (isHeader && headings.headsMatter(cell));
    const isGoodsColumn = isData && goods.get(region)?.has(cell.col) === true;
    if (!inRow) firstOfRow = cell.text;
    const ofItsColumn = isData ? columnField(region, cell, isLongSum) : undefined;
    const isCount = ofItsColumn === '金额' && !speaksForItself(region, cell) && countsSomething(firstOfRow);
    // 专业 | 会计 | 法学 below the members of a team
    const isOfPerson =
      ofItsColumn === '姓名' &&
      isListedLabel(firstOfRow) &&
      countsSomething(firstOfRow) &&
      !namesSomebody(cell.text);
    const ofColumn = isCount || isOfPerson ? undefined : ofItsColumn;
    // The name of a book that a web shop sells is nobody's; but under 中文名 and 英文名 stands whoever gets the parcel.
    const isOfGoods = isGoodsColumn && ofColumn === '姓名' && !/\p{Script=Han}/u.test(header ?? '');
    const mayBeName = !ofColumn || ofColumn === '金额';
    const nameOfPeriod = () => (namesSomebody(cell.text) ? '姓名' : '机构名称');
    const ofPeriod = ofPeriods.has(cell) && mayBeName ? nameOfPeriod() : undefined;
    const column = ofPeriod ?? (isOfGoods ? GOODS : ofColumn);
    const isCounted = () => {
      const heading = header ?? (isData ? topWordsOf(region).get(cell.col) : undefined);
      return isMeasured(heading) || (column === NOTHING && isPrize(heading ?? ''));
    };
    const beside = (speaker?: Speaker) => {
      if (speaker?.label !== '金额') return speaker?.label;
      // The 工资 or 货款 beside an account says what was paid for, and the 盈利 of a trade says nothing of its time.
      const isOther =
        isLong ||
        isDate(cell) ||
        (speaker.isTotal && isCounted()) ||
        (!speaker.namesRow && speaksForItself(region, cell));
      return isOther ? undefined : speaker.label;
    };
    const neighbour = inRow?.cell.col === cell.col - 1 ? inRow : undefined;
    const isBesideHeader = isNamed || (isHeader && region?.people.includes(cell.col - 1));
    const commonWord = neighbour?.speaker && commonWordKind(neighbour.cell.text);
    // The 员工 under 职务 says nothing about the 管理部 under 部门.
    const isOfOtherColumn = commonWord === 'party' && column === NOTHING;
    const isAnnounced =
      neighbour?.speaker?.label === '金额' &&
      !neighbour.speaker.isTotal &&
      ANNOUNCES.test(neighbour.cell.text) &&
      TABLE_NUMERIC_TEXT_PATTERN.test(cell.text) &&
      !isLong &&
      !isDate(cell);
    const ofNeighbour = isAnnounced ? '金额' : beside(neighbour?.speaker);
    const left = isBesideHeader || isOfOtherColumn ? undefined : ofNeighbour;
    // The 产品 under 性质 is the kind of a contract, and what stands beside it the sum.
    const isKind = left === '产品名称' && column !== undefined && !isSilent(column);
    // The 手机 under 物品 has a price, and so has what was paid to a 公司 or with a 信用卡.
    const isPrice =
      column === '金额' &&
      TABLE_NUMERIC_TEXT_PATTERN.test(cell.text) &&
      (isPhoneOrAccount(left) || left === '微信号'
        ? !WHOLE_NUMBER.test(cell.text)
        : NAME_FIELDS.includes(left) && neighbour !== undefined && speaksForItself(region, neighbour.cell));
    const isColumnSurer = isPhoneOrAccount(column) || isKind || isPrice || (left && commonWord !== undefined);
    // 3月货款 says nothing of how many pieces stand in its row, once the values have shown that a column counts them.
    const countsPieces = () =>
      QUANTITY.test(neighbour?.cell.text ?? '') ||
      (column === NOTHING &&
        Number(cell.text.replaceAll(',', '')) < MOST_PIECES &&
        !region?.headers[cell.col]?.some((heading) => fieldOfColumn(heading) === NOTHING));
    const ofNumber =
      TABLE_NUMERIC_TEXT_PATTERN.test(cell.text) && ofNumbers && !countsPieces()
        ? beside(ofNumbers)
        : undefined;
    const said = isSilent(column) ? undefined : column;
    const isOfRow =
      column === undefined &&
      inRow &&
      TABLE_NUMERIC_TEXT_PATTERN.test(cell.text) &&
      !isLong &&
      !isDate(cell) &&
      !speaksForItself(region, cell) &&
      !mayBeCount(cell) &&
      namesSum(firstOfRow) &&
      !(TOTAL.test(firstOfRow) && isCounted());
    const ofCode = left ? undefined : codes.labelOf(cell, column);
    // 电话： | | 62345678 in the letterhead above a list of goods
    const isInForm = said === '产品名称' && isPhoneOrAccount(ofNumber) && ANNOUNCES.test(firstOfRow);
    const told =
      (isColumnSurer ? said : undefined) ??
      left ??
      ofCode ??
      (isInForm ? ofNumber : said) ??
      ofNumber ??
      (isOfRow ? '金额' : column);
    const hasUnit =
      withUnits.has(cell) && !isLong && (isSilent(told ?? NOTHING) || told === '金额') && !isMeasured(header);
    const isNumber = isData && TABLE_NUMERIC_TEXT_PATTERN.test(cell.text);
    const isOfTotal = isNumber && ofNumbers?.isTotal === true;
    const isNoSum =
      days.has(cell) ||
      isOfOtherUnit(cell, region) ||
      percentages.has(cell) ||
      (isOfTotal && !said && countsOrMeasures(header)) ||
      (isOfTotal && fieldOfColumn(header ?? '') !== '金额' && totals.has(cell, region)) ||
      (told === '金额' && isAnswer(header, cell.text)) ||
      (told === '金额' && !speaksForItself(region, cell) && isFactor(cell, word));
    const field = isNoSum ? undefined : hasUnit ? '金额' : told;
    if (isNumber && isSilent(field ?? NOTHING)) totals.add(cell, region, isOfTotal);
    if (left && field === left) codes.learn(cell, left);
    // In a list without headers the other cells of a column tell. Its first row may be a header that no list knows.
    const isInList =
      isData &&
      (region.headerRows.length > 0 || column !== undefined || (!field && cell.row > region.range.r1));
    const isUnderHeader = hasUnit || (isInList && field === column);
    const isGoods = isGoodsColumn || (!isData && isHeader && isPortion(cell.text));
    const heading = isUnderHeader && LEAVE_OPEN.includes(column) ? header : undefined;
    const isSurelySum = () =>
      (header !== undefined && (PRICE.test(header) || namesCurrency(header))) ||
      (header !== undefined && mayBeCount(cell) && SURE_SUM.test(header)) ||
      withUnits.get(cell) === true ||
      (isLong && region !== undefined && isLongSum(cell, region));
    const isPriced = isUnderHeader && field === '金额' && isSurelySum();
    const isAlone = isLabel || (field === '金额' && region?.isNotebook) || KNOWN_ALONE.includes(field ?? '');
    yield { cell, isAlone, isPriced, field, isUnderHeader, heading, isHeading, isGoods };
    const speaker =
      label === undefined ? undefined : { label, namesRow: !word, isTotal: TOTAL.test(cell.text) };
    if (isLabel) ofNumbers = label === '金额' || isPhoneOrAccount(label) ? speaker : undefined;
    if (cell.text.trim() !== '' && !TABLE_NUMERIC_TEXT_PATTERN.test(cell.text)) word = cell;
    previous = { cell, region, speaker };
  }
}

/** A sheet that carries its `structure` is not analysed again. */
export function buildSheetRecognitionText(sheet: RecognisedSheet): RecognitionText {
  let text = '';
  const spans: RecognitionSpan[] = [];
  for (const { cell, isAlone, isPriced, ...ofCell } of cellsWithFields(sheet)) {
    const { field } = ofCell;
    if (PICTURE_FORMULA.test(cell.formula ?? '')) continue;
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
        ...ofCell,
        financialFormat: target === 'value' && (isPriced || hasFinancialFormat(cell)),
        ...(target === 'value' && cell.formula !== undefined && { formula: cell.formula }),
        ...(target === 'value' && isDate(cell) && { isDate: true }),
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
  return { sheetId: sheet.id, text, spans };
}
