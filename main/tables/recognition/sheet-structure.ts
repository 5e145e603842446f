// Finds the tables within a sheet: their header rows, and the field that each column holds.
import { unitBetween } from '#main/canonical/document-tables/numbers/amount-values.ts';
import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isLoneSurname, isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { groupBy, pushToMultimap } from '#shared/group-by.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { SheetCell, SheetRegion, TableSheet } from '#shared/tables/workbook.ts';
import { addAddedUpSums } from './added-up-sums.ts';
import { AgreedSums } from './agreed-sums.ts';
import { dropCodesOfGoods } from './goods-codes.ts';
import {
  asksWhether,
  classifyHeaderField,
  commonWordKind,
  fieldOfColumn,
  isCountHeader,
  isSilent,
  NAME_FIELDS,
  NOTHING,
  namesUnder,
} from './header-fields.ts';
import { addInstalments, addPricesOfShops } from './instalments.ts';
import { addFieldsFromBeside } from './lists-side-by-side.ts';
import { areLogIns } from './log-ins.ts';
import { dropMeasuredNumbers } from './measured-numbers.ts';
import { addNumbersByTitle } from './numbers-by-title.ts';
import { addPartsOfCosts } from './parts-of-costs.ts';
import { addPlacesOfHomes } from './places-of-homes.ts';
import { addPricedCounts } from './priced-counts.ts';
import { addPricedRows, addPricesOfOrders } from './priced-rows.ts';
import { addPricesBesidePrices } from './prices-beside-prices.ts';
import { addRelatedSums, amountsIn, isDate, ROWS_TO_TRY } from './related-sums.ts';
import { settlePricedColumns } from './row-prices.ts';
import { headsDebts, headsPay, headsSharesBeside } from './shares-beside-sums.ts';
import { closedUp, mayBeLabel } from './spaced-rows.ts';
import { addSumsBesideTexts } from './sums-beside-texts.ts';
import { addSumsByDifferences } from './sums-by-differences.ts';
import { headsSumsOfPeriod, isUnitOfSums } from './sums-by-heading.ts';
import { addSumsOfPeriods } from './sums-by-period.ts';
import {
  addSumsAboveTotal,
  addSumsOfNotebook,
  addSumsOfRows,
  addSumsUnderCosts,
  areRowsOfSums,
} from './sums-by-rows.ts';
import { addSumsByUnit } from './sums-by-unit.ts';
import { addSumsUnderGroups } from './sums-under-groups.ts';
import { dropAnswers, dropTotalsOfCounts, dropWinners } from './totals-of-counts.ts';
import { addWrittenSums } from './written-sums.ts';

export const TALLEST_HEADER = 17;
const DEEPEST_DIVISION = 4;
/** So many rows of titles and remarks may stand above a list. */
const MAX_PREFACE = 20;
/** So many rows under a header show what its columns hold. */
const SAMPLE_ROWS = 5;
/** So many rows may stand alone between two parts of a table. */
const TALLEST_REMARK = 3;
const MAX_ABOVE = 10;
/** So many words that head columns make a row a header. */
const HEADER_WORDS = 2;
/** So many values beside its labels make a row one of a form, and a single name does. */
const FEWEST_VALUES = 2;
/** Where nothing but the place speaks for a header, it takes more of them, at the top, and short ones. */
const KNOWN_HEADERS = 3;
const TITLE_ROWS = 3;
const LONGEST_HEADER = 12;
const LONGEST_IN_TWO_LANGUAGES = 40;
const FOREIGN = /[^\p{Script=Han}]+/gu;
/** Of PURCHASING PRICE⏎进价 only one language counts. */
const isBrief = ({ text }: SheetCell): boolean => {
  if (text.length <= LONGEST_HEADER) return true;
  if (text.length > LONGEST_IN_TWO_LANGUAGES) return false;
  const chinese = text.replace(FOREIGN, '').length;
  return 1 < chinese && chinese <= LONGEST_HEADER && chinese < text.length / 2;
};
/** "1,200.50%" */
const NUMBER = /^\s*[+-]?\d[\d,.]*[%％]?\s*$/;
const GENERIC_HEADER =
  /^(?:编号|序号|项目|指标|科目|日期|交易日期|摘要|用途|备注[一二三四五\d]?|单位|币种|名称|案由|诉讼地位|性别|民族|年龄|出生日期|职务|职位|职称|部门|岗位|工龄|学历|籍贯|关系|签名|签字|时间|内容|状态|类[型别]|数量|(?:受理|审理|管辖|执行)法院|(?:立案|开庭|签订|入职|到期)日期|(?:基本|联系|账户|财务)信息|\d{4}年?|(?:第?[一二三四1-4])?季度)$/;

export type AnalysedSheet = Pick<TableSheet, 'id' | 'cells' | 'merges'> & Partial<Pick<TableSheet, 'name'>>;

/** The merged areas that start at a cell. */
type MergesAt = (cell: SheetCell) => readonly CellRange[];

function mergeIndex(merges: readonly CellRange[]): MergesAt {
  const byCorner = groupBy(merges, ({ r1, c1 }) => `${r1}:${c1}`);
  return ({ row, col }) => (merges.length > 0 && byCorner.get(`${row}:${col}`)) || [];
}

export const hasLabel = ({ text }: SheetCell): boolean => classifyHeaderField(text) !== undefined;

/** Once its place has shown that it may head a column. */
export const isColumnWord = ({ text }: SheetCell): boolean =>
  GENERIC_HEADER.test(text.trim()) || fieldOfColumn(text) !== undefined;

/** `cells` are those of one row that are not blank. */
function isHeaderRow(cells: readonly SheetCell[], mergesAt: MergesAt, isLabel = hasLabel): boolean {
  if (cells.length === 1) return mergesAt(cells[0]).some(({ c1, c2 }) => c2 > c1) && isLabel(cells[0]);
  if (cells.some(({ formula, text }) => formula !== undefined || NUMBER.test(text))) return false;
  const generic = cells.filter(({ text }) => GENERIC_HEADER.test(text.trim()));
  const labels: SheetCell[] = [];
  for (const [index, cell] of cells.entries()) {
    // Nearly every row is one of data, and to read each of its cells as a label would take most of an opening.
    if (generic.length + labels.length + cells.length - index < HEADER_WORDS) return false;
    if (isLabel(cell)) labels.push(cell);
  }
  // Of the words that are values as well, several of a kind prove no more than one.
  const common = labels.flatMap(({ text }) => commonWordKind(text) ?? []);
  return labels.length - common.length + new Set(common).size + generic.length >= HEADER_WORDS;
}

/** A list of one kind of number, perhaps beside days or things that no rule knows: its only label has such a number under it. */
function headsNumbers(cells: readonly SheetCell[], below: readonly SheetCell[] = []): boolean {
  if (cells.some((cell) => cell.formula !== undefined || (NUMBER.test(cell.text) && !isDate(cell))))
    return false;
  const numbers = new Set(
    below.filter((cell) => /\d/.test(cell.text) && !hasLabel(cell)).map(({ col }) => col),
  );
  return cells.some((cell) => numbers.has(cell.col) && hasLabel(cell) && !commonWordKind(cell.text));
}

/** 老仇, 小巢, 阿六, 王姐, 李师傅 */
const FAMILIAR_NAME =
  /^(?:[老小阿]\p{Script=Han}{1,2}|\p{Script=Han}(?:[总工姐哥叔姨]|师傅|经理|主任|老师|律师|会计))$/u;
/** 仇兆庆（老仇） */
const NOTE_BEHIND = /[（(][^（）()]*[）)]$/;

export const isFamiliarName = (text: string): boolean => FAMILIAR_NAME.test(text);

/** Under a header that may name anybody, this tells people from firms. */
export function isPersonsName(text: string): boolean {
  const name = removeEntityTextSpaces(text).replace(NOTE_BEHIND, '');
  // 盘点 and 查询 begin like names.
  return (isPlausibleShortName(name) && !isListedAsNoName('name_cn', name)) || isFamiliarName(name);
}

/** Of several the first tells: 张三、李四 */
export function namesSomebody(text: string): boolean {
  const [first] = text.trim().split(/[、，,;；/\s]+/, 1);
  return isLoneSurname(first) || isPersonsName(text) || isPersonsName(first) || isForeignName(text.trim());
}

const isName = ({ text }: SheetCell) => isPersonsName(text) || isLoneSurname(text.trim());

const areMostlyNames = (cells: readonly SheetCell[]) =>
  cells.length > 0 && 2 * cells.filter(isName).length >= cells.length;

/** 人, 万人, 元/人 */
const PER_PERSON = /^\s*(?:[百千万亿]?元?\s?[/／]?\s?)[人名]\s*$/;

/** 新增粉丝 | 人 | 120 | 200 counts people, whereas 组别 | 人 | 1 | 2 heads them with the days of a month. */
function countsPeople(cells: readonly SheetCell[], index: number): boolean {
  const [first, second] = cells.slice(index + 1).map(({ text }) => text);
  return (
    index > 0 &&
    PER_PERSON.test(cells[index].text) &&
    NUMBER.test(first ?? '') &&
    Number(second) !== Number(first) + 1
  );
}

const NEXT_VALUES = 3;

/** A list of people or firms beside things that no rule knows, such as the days of a month: 姓名 | 1 | 2 | 3 */
function headsNames(cells: readonly SheetCell[], sampleBelow: () => readonly SheetCell[]): boolean {
  return cells.some(({ col, text }, index) => {
    const { people, firms } = namesUnder(text);
    // Nearly every cell of a list without a header ends here.
    if (!people && !firms) return false;
    const values = sampleBelow().filter((cell) => cell.col === col);
    // 元 may be a surname, and 小时 looks like a name.
    const names = values.slice(0, NEXT_VALUES).filter((cell) => cell.text.trim().length > 1 && isName(cell));
    if (names.length < 2 && countsPeople(cells, index)) return false;
    if (people && areMostlyNames(values)) return true;
    const isOther = (cell: SheetCell) => hasLabel(cell) || GENERIC_HEADER.test(cell.text.trim());
    return firms && values.length > 0 && !values.some(isOther);
  });
}

const COLON_BEHIND = /[：:]\s*$/;

/** 贷款行 | 海州银行 | 海州银行 tells who it has been each month; but 姓名 | 姓名 heads two columns. */
function repeatsName(cells: readonly SheetCell[]): boolean {
  const again = cells.filter(({ text }, index) => text === cells[index - 1]?.text);
  if (again.length === 0 || 2 * again.length < cells.length) return false;
  const [{ text }] = again;
  return !mayBeLabel(text) && NAME_FIELDS.includes(fieldOfColumn(text));
}

/** 姓名： | 林晓舟 | 岗位 | 前端 in a form: the values of such labels stand beside them, and not below. */
function holdsValues(cells: readonly SheetCell[], sampleBelow: () => readonly SheetCell[]): boolean {
  const isLabelOfForm = ({ text }: SheetCell) => COLON_BEHIND.test(text);
  const labels = cells.filter(isLabelOfForm).length;
  const values = cells.filter(
    (cell, index) =>
      index > 0 &&
      isLabelOfForm(cells[index - 1]) &&
      !isLabelOfForm(cell) &&
      (/\d/.test(cell.text) || !isColumnWord(cell)),
  );
  if (2 * values.length <= labels || !(values.length >= FEWEST_VALUES || values.some(isName))) return false;
  // 姓名： | 平时 | 期末 over the marks of a class
  const below = sampleBelow();
  return !cells.some(
    ({ col, text }) => namesUnder(text).people && areMostlyNames(below.filter((cell) => cell.col === col)),
  );
}

/** The top of a list, though each of its headers may be a value elsewhere: 品种 | 借支 | 来源方. Rows of data are alike. */
function headsKnownColumns(cells: readonly SheetCell[], below: readonly SheetCell[] = []): boolean {
  const known = cells.filter(mayHead).length;
  // Beside the sums of all may stand those of each: 项目 | 美元 | 备注 | 钱守义 | 孙立新
  const others = known >= KNOWN_HEADERS ? cells.filter((cell) => !headsShares(cell, below)) : cells;
  const areKnown =
    known >= KNOWN_HEADERS
      ? 2 * known >= others.length
      : known > 1 && known === cells.length && cells.some(hasLabel);
  return areKnown && below.length > 0 && 2 * below.filter(mayHead).length < known;
}

const FEWEST_SIDE_BY_SIDE = 4;

/** 时间 | 货款 | 付款 | 尾款 | 签名 |  | 16500: somebody has noted a number behind the headings. */
function headsDespiteNumbers(cells: readonly SheetCell[]): boolean {
  const end = cells.findIndex(({ text }) => NUMBER.test(text));
  return (
    end >= FEWEST_SIDE_BY_SIDE &&
    cells.slice(end).every(({ text }) => NUMBER.test(text)) &&
    cells.slice(0, FEWEST_SIDE_BY_SIDE).every(isColumnWord) &&
    cells.slice(0, end).every((cell) => cell.formula === undefined && isBrief(cell))
  );
}

const FEWEST_WORDS = 5;

/** 机号 | 航班号 | 机型 | 登机 | 起飞: the top row of a list of numbers, of whose words the lists know a few only. */
function headsFigures(cells: readonly SheetCell[], sampleBelow: () => readonly SheetCell[]): boolean {
  const areWords = cells.every(
    (cell) => cell.formula === undefined && isBrief(cell) && !/\d/.test(cell.text),
  );
  if (cells.length < FEWEST_WORDS || !areWords || cells.filter(mayHead).length < KNOWN_HEADERS) return false;
  const below = sampleBelow();
  return (
    below.length >= cells.length && 2 * below.filter(({ text }) => NUMBER.test(text)).length >= below.length
  );
}

/** 您的大名 | 你所在的单位？ | 您用过哪些产品？ */
const ASKS = /[您你]/;

/** What a form has asked those whose answers stand below. */
const headsAnswers = (cells: readonly SheetCell[], below: readonly SheetCell[] = []): boolean => {
  const questions = cells.filter(({ text }) => ASKS.test(text)).length;
  return questions >= KNOWN_HEADERS && 2 * below.filter(({ text }) => ASKS.test(text)).length < questions;
};

const FEWEST_SUMS = 3;
/** Nobody writes them above a number that is none. */
const SURELY_SUMS =
  /^\s*\p{Script=Han}{0,4}(?:[单售总]价|价格|金额|费用?|花销|开[支销]|[租押佣]金|工资|[货尾余欠]款)(?:[/／]\p{Script=Han})?\s*$/u;
/** 选项 | 小计: how many have answered so */
const TOTAL_OF_ANYTHING = /^\s*(?:[小合总共]计|总[和数]|(?:sub|grand)?\s?total)\s*$/i;

/** 成本2021, or 单位：万/年 as the only heading: no value is written so, and numbers stand below. Of 预算 they all have to be. */
function headsSums(cells: readonly SheetCell[], rowsBelow: () => readonly SheetCell[][]): boolean {
  if (cells.some(({ formula, text }) => formula !== undefined || NUMBER.test(text))) return false;
  const sums = cells.filter(({ text }) => fieldOfColumn(text) === '金额' && !TOTAL_OF_ANYTHING.test(text));
  if (sums.length === 0) return false;
  const below = rowsBelow();
  return sums.some(({ col, text }) => {
    const values = below.map((row) => row.find((cell) => cell.col === col)?.text ?? '');
    if (isUnitOfSums(text) || headsSumsOfPeriod(text.trim())) return NUMBER.test(values[0]);
    const numbers = values.filter((value) => NUMBER.test(value)).length;
    const areEnough = numbers >= FEWEST_SUMS || (SURELY_SUMS.test(text) && numbers > 0);
    return areEnough && !values.some((value) => value && !NUMBER.test(value));
  });
}

const YES_OR_NO = /^\s*(?:(?:[是否有无01√×xyn]|yes|no|true|false)\s*)?$/i;

/** 是否付款 over 1 and 0, though no list knows the words beside it */
const headsYesAndNo = (cells: readonly SheetCell[], rowsBelow: () => readonly SheetCell[][]): boolean =>
  cells.some(
    ({ col, text }) =>
      asksWhether(text) &&
      rowsBelow().every((row) => YES_OR_NO.test(row.find((cell) => cell.col === col)?.text ?? '')),
  );

/** 克重 | 吨价 | 尺寸 within a form, right above their numbers */
function headsNextRow(cells: readonly SheetCell[], below: readonly SheetCell[] = []): boolean {
  // Asked of every row, and nearly all are rows of data: the first cells tell.
  let others = 0;
  const isWord = (cell: SheetCell) => isBrief(cell) && !/\d/.test(cell.text);
  for (const cell of cells) if (!isWord(cell) && 3 * ++others > cells.length) return false;
  const words = cells.filter(isWord);
  const areMostly = (some: readonly SheetCell[]) =>
    some.length >= KNOWN_HEADERS && 3 * some.length >= 2 * cells.length;
  const numbers = new Set(below.filter(({ text }) => NUMBER.test(text)).map(({ col }) => col));
  // Nearly every row is one of data, and ends here.
  if (numbers.size < HEADER_WORDS || !areMostly(words)) return false;
  const known = words.filter(mayHead);
  const filled = known.filter(({ col }) => below.some((cell) => cell.col === col));
  const aboveNumbers = known.filter(({ col }) => numbers.has(col)).length;
  return areMostly(known) && aboveNumbers >= HEADER_WORDS && 3 * aboveNumbers >= 2 * filled.length;
}

/** PK_ORG, legalRep: so databases call their columns. */
const COLUMN_NAME = /^_?[A-Za-z][A-Za-z\d]*(?:_[A-Za-z\d]+)*$/;
const FEWEST_COLUMN_NAMES = 4;

/** The top row of what a database has given out, though no list knows its words. */
function headsColumnsOfDatabase(cells: readonly SheetCell[], below: readonly SheetCell[] = []): boolean {
  const names = new Set(cells.map(({ text }) => text.trim()));
  return (
    cells.length >= FEWEST_COLUMN_NAMES &&
    names.size === cells.length &&
    [...names].every((name) => COLUMN_NAME.test(name)) &&
    [...names].some((name) => /_|[a-z][A-Z]/.test(name)) &&
    2 * below.filter(({ text }) => !COLUMN_NAME.test(text.trim())).length > below.length
  );
}

/** Somebody's name with a number under it. */
const headsShares = (cell: SheetCell, below: readonly SheetCell[]): boolean =>
  isName(cell) && below.some(({ col, text }) => col === cell.col && NUMBER.test(text));

const FEWEST_SHARES = 2;

/** 项目 | 王建国 | 李娜 above what each has paid for the rent and the food. Above marks nothing is to be found. */
function headsSharedCosts(cells: readonly SheetCell[], rowsBelow: () => readonly SheetCell[][]): boolean {
  if (cells.filter(isName).length < FEWEST_SHARES) return false;
  const below = rowsBelow();
  const shares = cells.filter((cell) => headsShares(cell, below.flat())).length;
  // 高峰 may be a word.
  return (
    shares >= FEWEST_SHARES &&
    3 * shares >= 2 * (cells.length - 1) &&
    (fieldOfColumn(cells[0].text) === '金额' || areRowsOfSums(below, true))
  );
}

/** 部门 | 一季度 above 预算 | 实际: the words of the next row only stand below merged headings, and numbers below them. */
function isDividedBelow(
  cells: readonly SheetCell[],
  mergesAt: MergesAt,
  rowsBelow: () => readonly SheetCell[][],
): boolean {
  const groups = cells.flatMap(mergesAt).filter(({ r1, r2, c1, c2 }) => r1 === r2 && c1 < c2);
  // Nearly every row ends here.
  if (groups.length === 0 || cells.length < HEADER_WORDS || cells.some(({ text }) => NUMBER.test(text)))
    return false;
  const [parts, values] = rowsBelow();
  const numbers = new Set(values.filter(({ text }) => NUMBER.test(text)).map(({ col }) => col));
  return (
    parts.length >= HEADER_WORDS &&
    parts.every(
      (cell) =>
        cell.formula === undefined &&
        isBrief(cell) &&
        !/\d/.test(cell.text) &&
        groups.some(({ c1, c2 }) => c1 <= cell.col && cell.col <= c2),
    ) &&
    2 * parts.filter(({ col }) => numbers.has(col)).length >= parts.length
  );
}

function mayHead(cell: SheetCell): boolean {
  const { text, formula } = cell;
  if (formula !== undefined || !isBrief(cell) || /\d/.test(text)) return false;
  const field = fieldOfColumn(text);
  // 李会计, but not 英文名
  return field !== undefined && !(field === '姓名' && isName(cell) && !isListedLabel(text.trim()));
}

/** Neighbours mostly stand in one row, and every cell of a long list comes by. */
function cellsByRow(cells: readonly SheetCell[]): Map<number, SheetCell[]> {
  const rows = new Map<number, SheetCell[]>();
  let last: SheetCell[] = [];
  for (const cell of cells) {
    if (cell.row !== last[0]?.row) {
      last = rows.get(cell.row) ?? [];
      rows.set(cell.row, last);
    }
    last.push(cell);
  }
  return rows;
}

/** First and last of each stretch without a gap. */
function runsOf(numbers: Iterable<number>): [number, number][] {
  const runs: [number, number][] = [];
  for (const number of [...numbers].sort((a, b) => a - b)) {
    const last = runs.at(-1);
    if (last && number <= last[1] + 1) last[1] = number;
    else runs.push([number, number]);
  }
  return runs;
}

/** What such a field holds has digits, or is a name. */
const NUMBER_FIELDS = /金额|电话|账[号户]|证号|证件号码|信用代码/;

/** Whether rows below an empty one go on with a table. That they leave some of its columns blank says nothing against it. */
function isContinued({ range, headers, fields }: SheetRegion, sample: readonly SheetCell[]): boolean {
  let [fitting, telling] = [0, 0];
  for (const cell of sample) {
    const field = range.c1 <= cell.col && cell.col <= range.c2 ? (fields[cell.col] ?? '') : '';
    // 数量总计 says as much of its column as 金额.
    const isNumber = NUMBER_FIELDS.test(field) || (field !== '' && isCountHeader(headers[cell.col]?.at(-1)));
    // 数量 or somebody's name in the column of sums heads another table.
    if (field.endsWith('金额') && (isCountHeader(cell.text) || (isName(cell) && !isColumnWord(cell))))
      return false;
    // Firms under 客户 look like anything, people don't.
    if (!isNumber && field !== '姓名' && !(field === '当事人' && isName(cell))) continue;
    telling += 1;
    const fits = isNumber
      ? /\d/.test(cell.text) && !hasLabel(cell) && !(field.endsWith('金额') && isDate(cell))
      : isName(cell);
    if (fits) fitting += 1;
  }
  return fitting > 0 && 2 * fitting >= telling;
}

const SERIAL_NUMBER = /^\s*\d{1,5}\s*$/;
/** 18 above an empty row and 19 below it: nothing else could tell where all columns hold words. */
function countsOn({ range }: SheetRegion, above: readonly SheetCell[], below: readonly SheetCell[]): boolean {
  const [last, next] = [above, below].map((cells) => cells.find(({ col }) => col === range.c1)?.text ?? '');
  return SERIAL_NUMBER.test(last) && SERIAL_NUMBER.test(next) && Number(next) === Number(last) + 1;
}

/** A remark beside the rows makes them wider than their table. But where lamps stand below people, another one begins. */
const widened = (
  tables: readonly SheetRegion[],
  c1: number,
  c2: number,
  sample: readonly SheetCell[],
): SheetRegion | undefined =>
  tables.findLast(({ range, fields }) => {
    const people = sample.filter(({ col }) => fields[col] === '姓名');
    return (
      c1 <= range.c1 &&
      range.c2 <= c2 &&
      range.c2 - range.c1 > c2 - range.c2 + range.c1 - c1 &&
      (people.length === 0 || people.some(({ text }) => namesSomebody(text)))
    );
  });

const FEWEST_REPEATED = 2;

/** Whoever writes the headings of a table again over its next part leaves some out, and adds others: 日期 |  |  | 签收 | 2031 */
const headingsRepeatedIn = (cells: readonly SheetCell[], { headers }: SheetRegion): readonly SheetCell[] => {
  const repeated = cells.filter(({ col, text }) => headers[col]?.at(-1) === text.trim());
  return repeated.length >= FEWEST_REPEATED ? repeated : [];
};

/** 姓名 | 李强 | 工资 | 5000 repeats the labels of another form, each with its value behind it. */
function headsAgain(cells: readonly SheetCell[], table: SheetRegion): boolean {
  const repeated = headingsRepeatedIn(cells, table).map(({ col }) => col);
  return (
    repeated.length > 0 && cells.some(({ col }) => repeated.includes(col) === repeated.includes(col - 1))
  );
}

/** What the cells around these have shown. */
interface RowsAround {
  knownHeaders: readonly number[];
  /** The first of the rows with which these go on. */
  began?: number;
  /** The table above an empty row with which these go on. */
  continued?: SheetRegion;
  tablesAbove?: readonly SheetRegion[];
  /** What stands over all of the table. */
  titles?: readonly string[];
  /** What stands alone below the table, behind an empty row. */
  remark?: readonly SheetCell[];
  /** `hasLabel`, of whoever knows its answer for texts that come again. */
  isLabel?: typeof hasLabel;
  /** The columns are judged by their headings alone. */
  byHeadings?: boolean;
  /** All cells of a row, also those of the tables beside this one. */
  acrossSheet?(row: number): readonly SheetCell[];
}

export function analyzeExcelSheetStructure(
  sheet: AnalysedSheet,
  { knownHeaders, began, isLabel, byHeadings }: RowsAround = { knownHeaders: [] },
): SheetRegion[] {
  const mergesAt = mergeIndex(sheet.merges);
  const filled = sheet.cells.filter(({ text }) => text.trim());
  const close = closedUp(sheet, filled, isColumnWord);
  if (close)
    return analyzeExcelSheetStructure(close.sheet, {
      knownHeaders: knownHeaders.map(close.rowOf),
      isLabel,
      byHeadings,
    }).map(close.spaced);
  const rows = cellsByRow(filled);
  // The empty rows under a tall header keep it together with its table.
  for (const { r1, r2 } of sheet.merges.length > 0 ? filled.flatMap(mergesAt) : []) {
    if (r2 - r1 >= TALLEST_HEADER) continue;
    for (let row = r1 + 1; row <= r2; row++) if (!rows.has(row)) rows.set(row, []);
  }
  const broadMerges = groupBy(
    sheet.merges.filter(({ c1, c2 }) => c1 < c2),
    ({ r1 }) => r1,
  );
  let tablesAbove: SheetRegion[] = [];
  const titles = sheet.name ? [sheet.name] : [];
  const found = runsOf(rows.keys()).flatMap(([r1, r2], index, blocks) => {
    const block: SheetCell[][] = [];
    for (let row = r1; row <= r2; row++) block.push(rows.get(row) ?? []);
    const wide = block.filter((cells) => cells.length > 1);
    const columns = new Set<number>();
    for (const cells of wide.length > 0 ? wide : block) for (const { col } of cells) columns.add(col);
    // 单价 | 合价 in a form, where each number takes up two columns and leaves the second one empty.
    const lastColumn = broadMerges.size > 0 ? Math.max(...columns) : 0;
    for (const [{ row }] of broadMerges.size > 0 ? wide : [])
      for (const { c1, c2 } of broadMerges.get(row) ?? [])
        for (let col = c1 + 1; col <= Math.min(c2, lastColumn); col++) columns.add(col);
    const sample = tablesAbove.length > 0 ? block.slice(0, SAMPLE_ROWS) : [];
    const nextHeader = sample.findIndex((cells) => isHeaderRow(cells, mergesAt, isLabel));
    const ownRows = sample.slice(0, nextHeader < 0 ? undefined : nextHeader).flat();
    const continued = tablesAbove.filter(
      (table) =>
        isContinued(table, ownRows) ||
        (nextHeader !== 0 && countsOn(table, rows.get(table.range.r2) ?? [], block[0])),
    );
    for (const { range } of continued) for (let col = range.c1; col <= range.c2; col++) columns.add(col);
    const runs = runsOf(columns);
    const rowsOfRun = rowsByRun(block, runs);
    const [below, end] = blocks[index + 1] ?? [0, TALLEST_REMARK];
    const remark = end - below < TALLEST_REMARK ? (rows.get(below) ?? []) : [];
    const regions = runs.flatMap(([c1, c2], run) =>
      regionsIn(sheet.id, { r1, r2, c1, c2 }, rowsOfRun[run], mergesAt, {
        knownHeaders,
        isLabel,
        byHeadings,
        titles: [...titles.slice(0, 1), ...titles.slice(-SAMPLE_ROWS)],
        remark,
        acrossSheet: (row) => rows.get(row) ?? [],
        began: index === 0 ? began : undefined,
        tablesAbove,
        continued:
          continued.findLast(({ range }) => range.c1 === c1 && c2 === range.c2) ??
          (headsKnownColumns(block[0], block[1]) ? undefined : widened(continued, c1, c2, ownRows)),
      }),
    );
    if (runs.length > 1 && !byHeadings) addFieldsFromBeside(regions, rows);
    if (wide.length === 0) titles.push(...block.slice(0, SAMPLE_ROWS).flatMap(([cell]) => cell?.text ?? []));
    const ending = regions.filter(({ range, headerRows }) => range.r2 === r2 && headerRows.length > 0);
    // 本月已结清 or 3月合计 | 4800 between two parts of a list ends nothing.
    const isRemark =
      block.length <= TALLEST_REMARK &&
      ending.every(({ range, headerRows }) => headerRows.includes(range.r2));
    tablesAbove = isRemark ? [...tablesAbove.slice(-MAX_ABOVE), ...ending] : ending;
    return regions;
  });
  if (found.length > 1 && !byHeadings) {
    const sums = new AgreedSums(false);
    for (const region of found) sums.learn(region, rows);
    sums.settle(found);
    addSumsOfNotebook(found, rows);
  }
  return found;
}

/** For each run of columns its cells by row. */
function rowsByRun(
  block: readonly SheetCell[][],
  runs: readonly [number, number][],
): Map<number, SheetCell[]>[] {
  const rowsOfRun = runs.map(() => new Map<number, SheetCell[]>());
  const isWithin = ({ col }: SheetCell) => runs[0][0] <= col && col <= runs[0][1];
  // Most lists are one table, whose rows are whole already. Only a cell alone in its row may stand beside all runs.
  if (runs.length === 1 && block.every((cells) => cells.length !== 1 || isWithin(cells[0]))) {
    for (const cells of block) if (cells.length > 0) rowsOfRun[0].set(cells[0].row, cells);
    return rowsOfRun;
  }
  const runOfColumn = new Map<number, Map<number, SheetCell[]>>();
  for (const [run, [c1, c2]] of runs.entries())
    for (let col = c1; col <= c2; col++) runOfColumn.set(col, rowsOfRun[run]);
  for (const cell of block.flat()) {
    const own = runOfColumn.get(cell.col);
    if (own) pushToMultimap(own, cell.row, cell);
  }
  return rowsOfRun;
}

/** A header that follows rows of data begins a new region. */
function regionsIn(
  sheetId: string,
  area: CellRange,
  rows: ReadonlyMap<number, SheetCell[]>,
  mergesAt: MergesAt,
  {
    knownHeaders,
    began = area.r1,
    continued,
    tablesAbove = [],
    titles = [],
    remark = [],
    isLabel,
    byHeadings,
    acrossSheet,
  }: RowsAround,
): SheetRegion[] {
  const regions: SheetRegion[] = [];
  let r1 = area.r1;
  let headerRows = new Set<number>();
  let hasData = false;
  let above = continued;
  const rowsUnder = (row: number, count: number) => {
    const under: SheetCell[][] = [];
    for (let index = 1; index <= count; index++) under.push(rows.get(row + index) ?? []);
    return under;
  };
  const sampleUnder = (row: number) => rowsUnder(row, SAMPLE_ROWS).flat();
  /** 人员信息 over all columns heads none of them. */
  const isBanner = (row: number) => rows.get(row)?.length === 1;
  /** 考勤 | 作业, each over several columns */
  const isOfGroups = (cells: readonly SheetCell[] = []) =>
    cells.some((cell) => mergesAt(cell).some(({ c1, c2 }) => c2 > c1)) &&
    !cells.some(({ text }) => NUMBER.test(text));
  /** Over people with what each of them has paid or owes. */
  const headersOfShares = new Set<number>();
  const headsPeoplesSums = (row: number, cells: readonly SheetCell[]): boolean => {
    const titlesAbove = () => [
      ...titles,
      ...rowsUnder(row - TITLE_ROWS - 1, TITLE_ROWS).flatMap((above) => above.map(({ text }) => text)),
    ];
    const areHeaded =
      headsSharesBeside(cells, acrossSheet?.(row) ?? cells, isName, () => sampleUnder(row)) ||
      headsDebts(cells, () => rowsUnder(row, SAMPLE_ROWS), titlesAbove) ||
      headsPay(cells, isName, () => sampleUnder(row), titlesAbove);
    if (areHeaded) headersOfShares.add(row);
    return areHeaded;
  };
  const isTop = (row: number) => row === began || (row === began + 1 && isOfGroups(rows.get(began)));
  const close = (r2: number) => {
    const region: SheetRegion = {
      id: `${sheetId}:${r1}:${area.c1}`,
      range: { ...area, r1, r2 },
      headerRows: above?.headerRows ?? [...headerRows].sort((a, b) => a - b),
      headers: { ...above?.headers },
      fields: { ...above?.fields },
      people: [],
    };
    for (const cell of region.headerRows.flatMap((row) => rows.get(row) ?? [])) {
      addHeader(region, cell, Math.min(area.c2, mergesAt(cell).at(0)?.c2 ?? cell.col));
    }
    // 单价 | 数量 within a form leave the column of their sums as it is.
    const before = region.headerRows.length > 0 ? regions.at(-1) : undefined;
    const heads = before || above ? [] : (rows.get(region.headerRows[0]) ?? []);
    const repeated = tablesAbove.findLast((table) => headingsRepeatedIn(heads, table).length > 0);
    for (const [col, field] of Object.entries((before ?? repeated)?.fields ?? {})) {
      const staysAsItIs = repeated ? !isSilent(field) : field.endsWith('金额');
      if (staysAsItIs && !region.headers[Number(col)]) region.fields[Number(col)] = field;
    }
    regions.push(region);
    if (byHeadings) return;
    const header = above ? r1 - 1 : (region.headerRows.at(-1) ?? r2);
    addPeople(region, sampleUnder(header), above !== undefined);
    const ownTitles = rowsUnder(header - SAMPLE_ROWS - 1, SAMPLE_ROWS).filter(({ length }) => length === 1);
    const allTitles = [...titles, ...ownTitles.map(([{ text }]) => text)];
    dropTotalsOfCounts(region, rowsUnder(header, Math.min(ROWS_TO_TRY, r2 - header)), allTitles);
    dropAnswers(region, rowsUnder(header, Math.min(ROWS_TO_TRY, r2 - header)));
    dropWinners(region, rowsUnder(header, Math.min(ROWS_TO_TRY, r2 - header)), [
      ...allTitles,
      ...remark.map(({ text }) => text),
    ]);
    addNumbersByTitle(region, allTitles, sampleUnder(header));
    addPlacesOfHomes(region);
    addShares(region, sampleUnder(header));
    if (region.headerRows.some((row) => headersOfShares.has(row)))
      for (const col of Object.keys(region.headers).map(Number))
        if (region.fields[col] !== NOTHING) region.fields[col] = '金额';
    addSumsUnderGroups(region, rowsUnder(header, Math.min(ROWS_TO_TRY, r2 - header)));
    if (Object.values(region.fields).some((field) => field.endsWith('金额'))) {
      const amounts = rowsUnder(header, Math.min(ROWS_TO_TRY, r2 - header)).map(amountsIn);
      addPricedCounts(region, amounts);
      addAddedUpSums(region, amounts, allTitles);
      addSumsByDifferences(region, amounts);
      addRelatedSums(region, amounts);
    }
    const own = region.headerRows.length > 0 || above ? header : r1 - 1;
    const ownRows = rowsUnder(own, Math.min(ROWS_TO_TRY, r2 - own));
    dropCodesOfGoods(region, ownRows);
    if (region.headerRows.length === 0) {
      addPricedRows(region, ownRows);
      addPricesOfOrders(region, ownRows);
    }
    addPartsOfCosts(region, ownRows);
    addSumsBesideTexts(region, ownRows);
    addWrittenSums(region, ownRows);
    addInstalments(region, ownRows);
    addPricesOfShops(region, ownRows);
    addPricesBesidePrices(region, ownRows);
    addSumsOfRows(region, ownRows, titles);
    addSumsAboveTotal(region, ownRows, rows.get(r2) ?? []);
    if (region.headerRows.length > 0 && !above)
      addSumsUnderCosts(region, ownRows, rows.get(region.headerRows[0] - 1) ?? []);
    const isInMoney = (captions: readonly SheetCell[]) => {
      const [top = 0] = region.headerRows;
      const textsOf = (cells: readonly SheetCell[]) => cells.map(({ text }) => text);
      const above = [...captions, ...rowsUnder(top - SAMPLE_ROWS - 1, SAMPLE_ROWS).flat()];
      const below = [...rowsUnder(r2 - TALLEST_REMARK, TALLEST_REMARK).flat(), ...remark];
      return (
        unitBetween([...allTitles, ...textsOf(above)].join('\n'), textsOf(below).join('\n')) !== undefined
      );
    };
    addSumsOfPeriods(region, ownRows, allTitles, isInMoney);
    addSumsByUnit(region, ownRows, isInMoney);
    settlePricedColumns(region, ownRows);
    if (region.headerRows.length === 0) dropMeasuredNumbers(region, ownRows);
  };

  for (const [row, cells] of rows) {
    const isDividedHeader =
      !hasData &&
      !headerRows.has(row) &&
      row <= began + MAX_PREFACE &&
      isDividedBelow(cells, mergesAt, () => rowsUnder(row, HEADER_WORDS));
    const isHeader =
      isDividedHeader ||
      knownHeaders.includes(row) ||
      isHeaderRow(cells, mergesAt, isLabel) ||
      (isTop(row) && headsNumbers(cells, rows.get(row + 1))) ||
      (row === began && headsColumnsOfDatabase(cells, rows.get(row + 1))) ||
      (row === began && headsAnswers(cells, rows.get(row + 1))) ||
      (!above &&
        !hasData &&
        [...headerRows].every(isBanner) &&
        ((row <= began + MAX_PREFACE && headsNames(cells, () => sampleUnder(row))) ||
          (row <= began + MAX_PREFACE && headsSums(cells, () => rowsUnder(row, SAMPLE_ROWS))) ||
          (row <= began + TITLE_ROWS && headsYesAndNo(cells, () => rowsUnder(row, SAMPLE_ROWS))) ||
          (row <= began + TITLE_ROWS && headsSharedCosts(cells, () => rowsUnder(row, SAMPLE_ROWS))) ||
          (row <= began + TITLE_ROWS && headsKnownColumns(cells, rows.get(row + 1))) ||
          (row <= began + TITLE_ROWS && headsDespiteNumbers(cells)) ||
          (row <= began + MAX_PREFACE && headsPeoplesSums(row, cells)) ||
          (row === began && headsFigures(cells, () => sampleUnder(row))))) ||
      headsNextRow(cells, rows.get(row + 1)) ||
      tablesAbove.some((table) => headsAgain(cells, table));
    if (!isHeader || repeatsName(cells) || holdsValues(cells, () => sampleUnder(row))) {
      hasData ||= headerRows.size > 0 && !headerRows.has(row);
      continue;
    }
    if (hasData || (above && row > r1)) {
      close(row - 1);
      r1 = row;
      headerRows = new Set();
      hasData = false;
    }
    above = undefined;
    headerRows.add(row);
    if (isDividedHeader) headerRows.add(row + 1);
    const ends = cells.map((cell) => Math.max(row, ...mergesAt(cell).map(({ r2 }) => r2)));
    const lowest = Math.min(area.r2, Math.max(...ends));
    for (let lower = row + 1; lower <= lowest; lower++) {
      // Where most headings reach down to it, the others are divided there.
      const isDivided =
        cells.length >= HEADER_WORDS &&
        lower - row < DEEPEST_DIVISION &&
        2 * ends.filter((end) => end >= lower).length > ends.length;
      if (isDivided || (rows.get(lower) ?? []).every(hasLabel)) headerRows.add(lower);
    }
  }
  close(area.r2);
  return regions;
}

/** 本人 under 账号 and 2023年度 under 收入 only say whose or which, but 数量 under 期初 says what. */
const OTHER_MATTER = /(?:数量|[天人件次户笔份]数|[时期]间|日期|方式|类[型别]|状态|单位|率|比例?|占比)$/;

function addHeader({ headers, fields }: SheetRegion, cell: SheetCell, lastColumn: number): void {
  const text = cell.text.trim();
  const label = fieldOfColumn(text);
  const isSure = classifyHeaderField(text) !== undefined;
  for (let col = cell.col; col <= lastColumn; col++) {
    headers[col] ??= [];
    const above = headers[col].at(-1);
    if (above !== text) headers[col].push(text);
    const fieldAbove = (above && fieldOfColumn(above)) ?? '';
    // 秘书 | 办公地点 | 电话 below 联系方式 are its parts.
    const isPart = fieldAbove === '联系电话' && isListedLabel(text);
    const isOther = OTHER_MATTER.test(text) || isCountHeader(text);
    const isDetail = !isSure && !isPart && !isOther && NUMBER_FIELDS.test(fieldAbove);
    if (label && !isDetail) fields[col] = label;
  }
}

/** Cindy, beside the people whose 英文名 it is */
const FIRST_NAME = /^[A-Z][a-z]{1,14}$/;

/** 小橘子, 海州云舟: by names of their own choice, or those of their firms */
const CALLED_OTHERWISE = /(?:[主副助]播|场控|达人|博主|买手|投手|掌柜|老板)(?:名称?|昵称)?$/;

/** Under 经手人 or 司机 mostly stand names, but also firms, shifts and signatures. */
function addPeople(
  { headers, fields, people }: SheetRegion,
  sample: readonly SheetCell[],
  isContinuation: boolean,
): void {
  for (const [key, texts] of Object.entries(headers)) {
    const col = Number(key);
    const header = texts.at(-1) ?? '';
    if (!namesUnder(header).people && !['姓名', '当事人'].includes(fields[col])) continue;
    const values = sample.filter((cell) => cell.col === col);
    if (areMostlyNames(values)) {
      fields[col] ??= '姓名';
      people.push(col);
    } else if (fields[col] === '姓名' && CALLED_OTHERWISE.test(header.trim())) {
      fields[col] = '当事人';
    } else if (
      fields[col] === '姓名' &&
      !isContinuation &&
      !classifyHeaderField(header) &&
      !values.some(isName) &&
      !areLogIns(header, values) &&
      !(people.length > 0 && values.some(({ text }) => FIRST_NAME.test(text.trim())))
    ) {
      delete fields[col];
    }
  }
}

/** 海州银行 beside 现金, above what lies there */
const BANK = /^\s*\p{Script=Han}{2,6}银行\s*$/u;
/** Less may be an interest rate. */
const SMALLEST_BALANCE = 100;

/**
 * What stands under people in a table of sums is what each has paid or owes. The 白鱼 and 牛肉 of an order look like
 * people too, but not all of its goods do.
 */
function addShares({ headers, fields }: SheetRegion, sample: readonly SheetCell[]): void {
  if (!Object.values(fields).includes('金额')) return;
  const unknown = Object.keys(headers)
    .map(Number)
    .filter((col) => !fields[col] && sample.some((cell) => cell.col === col && NUMBER.test(cell.text)));
  const isPerson = (text = '') => isPersonsName(text) || isLoneSurname(text);
  const areShares = unknown.length > 1 && unknown.every((col) => isPerson(headers[col].at(-1)));
  if (areShares) for (const col of unknown) fields[col] = '金额';
  for (const [key, texts] of Object.entries(headers)) {
    const values = BANK.test(texts.at(-1) ?? '') ? sample.filter(({ col }) => col === Number(key)) : [];
    const areNumbers = values.every(({ text }) => NUMBER.test(text));
    if (areNumbers && values.some(({ text }) => Number(text.replaceAll(',', '')) >= SMALLEST_BALANCE))
      fields[Number(key)] = '金额';
  }
}
