import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isCounted, withoutHeadingMarks } from '#main/entities/fields/heading-marks.ts';
import { isLoneSurname, isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { removeEntityTextSpaces } from '#shared/entities/identity-text.ts';
import { isRegisteredName } from '#shared/entities/org-suffix.ts';
import { groupBy, pushToMultimap } from '#shared/group-by.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { SheetCell, SheetRegion, TableSheet } from '#shared/tables/workbook.ts';
import { headsByForm, isRowOfForm } from './columns/headings-by-form.ts';
import { judgeRegions } from './columns/judge-regions.ts';
import { isShownAsDay } from './columns/value-forms.ts';
import {
  classifyHeaderField,
  commonWordKind,
  fieldOfColumn,
  isCountHeader,
  isSilent,
  NAME_FIELDS,
  namesUnder,
} from './header-fields.ts';
import { plainCell } from './plain-cells.ts';
import { closedUp, mayBeLabel } from './spaced-rows.ts';

export const TALLEST_HEADER = 17;
const DEEPEST_DIVISION = 4;
/** So many rows of titles and remarks may stand above a list. */
const MAX_PREFACE = 20;
/** So many rows under a header show what its columns hold. */
const SAMPLE_ROWS = 5;
/** So many rows may stand alone between two parts of a table. */
const TALLEST_REMARK = 3;
const MAX_ABOVE = 10;
/** So much of a table without headings shows that it is a form. */
const LEAST_OF_FORM = 1 / 3;
/** So many words that head columns make a row a header. */
const HEADER_WORDS = 2;
/** So many values beside its labels make a row one of a form, and a single name does. */
const FEWEST_VALUES = 2;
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
const isColumnWord = ({ text }: SheetCell): boolean =>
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
  if (cells.some((cell) => cell.formula !== undefined || (NUMBER.test(cell.text) && !isShownAsDay(cell))))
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

const isFamiliarName = (text: string): boolean => FAMILIAR_NAME.test(text);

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

/** 品种 | 借支 | 来源方: each may be a value elsewhere. Below a row of values stand more of them. */
function headsByWords(cells: readonly SheetCell[], below: readonly SheetCell[] = []): boolean {
  const count = (row: readonly SheetCell[]) => row.filter((cell) => isColumnWord(cell)).length;
  return (
    cells.length > 1 &&
    cells.every((cell) => cell.formula === undefined && isBrief(cell) && !/\d/.test(cell.text)) &&
    3 * count(cells) >= 2 * cells.length &&
    below.length > 0 &&
    2 * count(below) < cells.length
  );
}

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

/** 单位名称 | 海州建设有限公司 in a form, whose labels below are no firms. */
function isLabelledFirm(cells: readonly SheetCell[]): boolean {
  const [label, value] = cells;
  return cells.length === 2 && isRegisteredName(value.text) && namesUnder(label.text).firms;
}

/** 微信 | lanfeng88 | 电话 | 86712345 in a form: above or below its labels stand others, where a list has its values. */
function isOfForm(cells: readonly SheetCell[], around: readonly (readonly SheetCell[])[]): boolean {
  // 海州建设有限公司 ends as a heading may, and 官网价3999 has its value.
  const isWord = (cell: SheetCell) =>
    isColumnWord(cell) && !isRegisteredName(cell.text) && !/\d/.test(cell.text);
  // Nearly every row ends here.
  if (cells.length <= 2 || !isWord(cells[0])) return false;
  const labels = cells.filter(isWord);
  const isBehindLabel = (cell: SheetCell, index: number) =>
    labels.includes(cell) || labels.includes(cells[index - 1]);
  if (labels.length < 2 || labels.length === cells.length || !cells.every(isBehindLabel)) return false;
  const columns = new Set(labels.map(({ col }) => col));
  return around.some((other) => {
    const inColumns = other.filter(({ col }) => columns.has(col));
    return 2 * inColumns.filter(isWord).length > inColumns.length && !other.every(isWord);
  });
}

/** 部门 | 一季度 above 预算 | 实际: the words of the next row only stand below merged headings, and values below them. */
function isDividedBelow(
  cells: readonly SheetCell[],
  mergesAt: MergesAt,
  rowsBelow: () => readonly SheetCell[][],
): boolean {
  const groups = cells.flatMap(mergesAt).filter(({ r1, r2, c1, c2 }) => r1 === r2 && c1 < c2);
  // Nearly every row ends here.
  if (groups.length === 0 || cells.length < HEADER_WORDS || cells.some(({ text }) => NUMBER.test(text)))
    return false;
  const [parts, ...values] = rowsBelow();
  // 老客户 | 新客户 over all columns may stand above the first firms of a list.
  const sample = groups.length < cells.length ? values.flat() : values[0];
  const numbers = new Set(sample.filter(({ text }) => NUMBER.test(text)).map(({ col }) => col));
  return (
    parts.length >= HEADER_WORDS &&
    parts.every(
      (cell) =>
        cell.formula === undefined &&
        isBrief(cell) &&
        !/\d/.test(cell.text) &&
        groups.some(({ c1, c2 }) => c1 <= cell.col && cell.col <= c2),
    ) &&
    (2 * parts.filter(({ col }) => numbers.has(col)).length >= parts.length || headsByWords(parts, values[0]))
  );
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
      ? /\d/.test(cell.text) && !hasLabel(cell) && !(field.endsWith('金额') && isShownAsDay(cell))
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
  /** `hasLabel`, of whoever knows its answer for texts that come again. */
  isLabel?: typeof hasLabel;
  /** The columns are left as their headings name them. */
  byHeadings?: boolean;
}

function withoutMarks(cell: SheetCell, index: number, cells: readonly SheetCell[]): SheetCell {
  const text = withoutHeadingMarks(cell.text);
  if (text === cell.text) return cell;
  const [before, next] = [cells[index - 1], cells[index + 1]];
  // 1.客户 | 320 | 410 above 2.订单 counts the rows, and 1.姓名 | 2.电话 the columns.
  const countsRows =
    isCounted(cell.text) && before?.row !== cell.row && !(next?.row === cell.row && isCounted(next.text));
  return countsRows ? cell : { ...cell, text, display: text };
}

export function analyzeExcelSheetStructure(
  sheet: AnalysedSheet,
  { knownHeaders, began, isLabel, byHeadings }: RowsAround = { knownHeaders: [] },
): SheetRegion[] {
  const mergesAt = mergeIndex(sheet.merges);
  const filled = sheet.cells
    .map(plainCell)
    .filter(({ text }) => text.trim())
    .map(withoutMarks);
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
  const found = runsOf(rows.keys()).flatMap(([r1, r2], index) => {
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
    const regions = runs.flatMap(([c1, c2], run) =>
      regionsIn(sheet.id, { r1, r2, c1, c2 }, rowsOfRun[run], mergesAt, {
        knownHeaders,
        isLabel,
        began: index === 0 ? began : undefined,
        tablesAbove,
        continued:
          continued.findLast(({ range }) => range.c1 === c1 && c2 === range.c2) ??
          widened(continued, c1, c2, ownRows),
      }),
    );
    const ending = regions.filter(({ range, headerRows }) => range.r2 === r2 && headerRows.length > 0);
    // 本月已结清 or 3月合计 | 4800 between two parts of a list ends nothing.
    const isRemark =
      block.length <= TALLEST_REMARK &&
      ending.every(({ range, headerRows }) => headerRows.includes(range.r2));
    tablesAbove = isRemark ? [...tablesAbove.slice(-MAX_ABOVE), ...ending] : ending;
    return regions;
  });
  if (!byHeadings) judgeRegions(found, rows, sheet.name);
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
  { knownHeaders, began = area.r1, continued, tablesAbove = [], isLabel }: RowsAround,
): SheetRegion[] {
  const regions: SheetRegion[] = [];
  let r1 = area.r1;
  let headerRows = new Set<number>();
  let hasData = false;
  let rowsOfForm = 0;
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
  const isTop = (row: number) => row === began || (row === began + 1 && isOfGroups(rows.get(began)));
  const close = (r2: number) => {
    const region: SheetRegion = {
      id: `${sheetId}:${r1}:${area.c1}`,
      range: { ...area, r1, r2 },
      headerRows: above?.headerRows ?? [...headerRows].sort((a, b) => a - b),
      ...(!above && headerRows.size === 0 && rowsOfForm > LEAST_OF_FORM * (r2 - r1) && { isForm: true }),
      headers: { ...above?.headers },
      fields: { ...above?.fields },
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
  };

  for (const [row, cells] of rows) {
    const isDividedHeader =
      !hasData &&
      !headerRows.has(row) &&
      row <= began + MAX_PREFACE &&
      isDividedBelow(cells, mergesAt, () => rowsUnder(row, SAMPLE_ROWS));
    const isHeader =
      isDividedHeader ||
      knownHeaders.includes(row) ||
      isHeaderRow(cells, mergesAt, isLabel) ||
      (isTop(row) && headsNumbers(cells, rows.get(row + 1))) ||
      (!above &&
        !hasData &&
        row <= began + MAX_PREFACE &&
        [...headerRows].every(isBanner) &&
        (headsNames(cells, () => sampleUnder(row)) ||
          headsByWords(cells, rows.get(row + 1)) ||
          headsByForm(cells, rowsUnder(row, SAMPLE_ROWS)))) ||
      tablesAbove.some((table) => headsAgain(cells, table));
    const isFilledIn =
      (isHeader || headerRows.size === 0) &&
      (isOfForm(cells, [rows.get(row - 1) ?? [], rows.get(row + 1) ?? []]) ||
        isRowOfForm(cells, rows.get(row + 1)));
    if (isFilledIn) rowsOfForm++;
    const isValue = () =>
      repeatsName(cells) || isLabelledFirm(cells) || holdsValues(cells, () => sampleUnder(row));
    if (!isHeader || isFilledIn || isValue()) {
      hasData ||= headerRows.size > 0 && !headerRows.has(row);
      continue;
    }
    if (hasData || rowsOfForm > 0 || (above && row > r1)) {
      close(row - 1);
      r1 = row;
      headerRows = new Set();
      hasData = false;
      rowsOfForm = 0;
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
