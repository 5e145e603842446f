// What the place of a cell says about it: the header above it, or the label in front of it. A word that could be a value as
// well, as 会计 or 工程款, is a label only where its table shows it to stand in the place of one.

import { oncePer } from '#main/base/lazily.ts';
import { isWrongInField } from '#main/entities/fields/field-values.ts';
import type { Field } from '#main/entities/fields/field-vocabulary.ts';
import { plainHeading, withoutHeadingMarks } from '#main/entities/fields/heading-marks.ts';
import { fieldOfLabel } from '#main/entities/fields/labelled-fields.ts';
import { headsWords } from '#main/entities/fields/listed-words.ts';
import { isNobodysName } from '#main/entities/people/non-person-name-words.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { type GridCell, type TableGrid, tableGrids } from '../table-grid.ts';
import { type LabelReader, labelReader } from '../table-labels.ts';
import type { TableCell } from '../word/docx-tables.ts';

/** A title and the name of a group may stand above the first header. */
const LAST_FIRST_HEADER = 3;
const FEWEST_LATER_HEADERS = 3;
/** The share of its words that a header has to have from the vocabulary. */
const LEAST_KNOWN = 0.7;
const ROWS_ASKED = 30;
const LONGEST_LABEL = 18;
const LONGEST_ORG_LABEL = 6;
/** Columns of which anything can be expected, labels included. */
const FREE_LABELS: ReadonlySet<string> = new Set(
  words(
    '备注 摘要 说明 平台 职业 留言 语文 数学 英语 课时 学时 教室 事由 内容 项目 名称 附言 意见 其他 用途 原因 情况 描述 附件 操作 费用类型 款项 款项性质 科目 科目名称 编号 信息 数据 结果',
  ),
);
type Announced = Field | 'free' | undefined;
const NAMES: ReadonlySet<Announced> = new Set<Announced>(['姓名', '当事人', '机构名称']);
const WORDS: ReadonlySet<Announced> = new Set<Announced>(['无', 'free', undefined]);
/** 40102233, 0533-8123456, 3,500, qinghe_a1 */
const CODE = /^[\w,.@-]{2,}$/;
/** 杭州市, 余杭区: a value, though 市 heads columns. */
const REGION = /^..+[省市区县]$/;
/** 本年度, 第一季度 and 三月 say when, and not what stands below them. */
const PERIOD =
  /^(?:[本上下去今前当次全]|第.|[一二三四五六七八九十]{1,2})(?:半?年度?|季度?|月份?|期)(?:末|初)?$/;
/** 2021 below or beside 年度（万元）, which names the unit of all other numbers */
const YEAR_BY_CORNER = /(?:年[度份]|学年|日期|时间|期间)\([^()]*\) (?!2000$)(?:19|20)\d\d$/;
const MONTH_BY_CORNER = /月份\([^()]*\) (?:[1-9]|1[0-2])$/;

export interface CellField {
  cell: GridCell;
  field: Field;
  label: GridCell;
  isUnderHeader: boolean;
  /** Behind the first value of a label that has its row to itself. */
  isFurther?: boolean;
}

/** 张三, 3,200元 and 青禾商贸有限公司 stand under headers and behind labels. */
function fieldIfLabel({ text }: GridCell): Field | 'free' | undefined {
  const compact = plainHeading(text);
  const plain = compact.replace(/\([^()]*\)|[：:]$/g, '');
  if (plain.length > LONGEST_LABEL || /\d.|[，。；！？,;!?%@：:]/.test(plain) || !/\p{L}/u.test(plain))
    return undefined;
  if (FREE_LABELS.has(plain)) return 'free';
  if (REGION.test(plain) || PERIOD.test(plain) || (plain.length > LONGEST_ORG_LABEL && hasOrgSuffix(plain)))
    return undefined;
  return fieldOfLabel(compact);
}

/** As it reads over a column */
function asHeading(cell: GridCell): GridCell {
  const text = withoutHeadingMarks(cell.text);
  return text === cell.text ? cell : { ...cell, text, compact: withoutSpace(text) };
}

const mayBePerson = ({ compact }: GridCell): boolean =>
  matchSurname(compact) !== undefined && isPlausibleShortName(compact) && !isNobodysName(compact);

function isHeader(row: readonly GridCell[]): boolean {
  const known = row.filter((cell) => fieldIfLabel(cell));
  return (
    known.length >= 2 &&
    known.length >= LEAST_KNOWN * row.length &&
    row.every(
      (cell) =>
        known.includes(cell) || (!/\d/.test(cell.compact) && cell.compact.length > 1 && !mayBePerson(cell)),
    )
  );
}

/** 姓名 | 部门 above 电话 | 邮箱: with further labels below it, a row is the beginning of a form. */
function headsForm(
  header: readonly GridCell[],
  below: readonly (readonly GridCell[])[],
  labels: LabelReader,
): boolean {
  // 姓名 | 江河 | 职务 | 经理: with a word that is no label the doubt is greater.
  const isAllKnown = header.every(fieldIfLabel);
  const isLabel = (cell: GridCell) =>
    labels.isLabel(cell.cell.text) || (!isAllKnown && fieldIfLabel(cell) !== undefined);
  // 证件类型 over 护照
  const holdsWords = (head: GridCell) => {
    const field = fieldIfLabel(head);
    return field === 'free' || (header.length > 2 && (field === '无' || field === '产品名称'));
  };
  const columnBelow = ({ cell: { colIndex } }: GridCell) =>
    below.flatMap((row) => row.find(({ cell }) => cell.colIndex === colIndex) ?? []);
  const isLabelColumn = (head: GridCell) => {
    const column = columnBelow(head);
    return 2 * column.filter(isLabel).length > column.length;
  };
  const ofLabels = header.filter(isLabelColumn);
  // 父亲 below 称谓 and 工资 below 事项 are labels elsewhere, but a form has them in every other column, or is one about 原告 | 被告 | 第三人.
  const isList =
    header.length > 3 &&
    below.length > 2 &&
    ofLabels.length === 1 &&
    new Set(header.filter((head) => head !== ofLabels[0]).map(fieldIfLabel)).size > 1;
  return !isList && !ofLabels.every(holdsWords);
}

/**
 * 队长 | 队员 above 姓名 | 林晓舟 | 高云: each column is about somebody, and what it says of him stands before the row. But 姓名 | 电话
 * heads another list.
 */
const namesEach = ([first, ...others]: readonly GridCell[]): boolean =>
  others.length > 1 && first.compact === '姓名' && !others.some((cell) => fieldIfLabel(cell));

/** 账号 | 40102233 | 50102234 below 事项 | 甲方 | 乙方: under the people and firms of a list stand no numbers. */
function isAboutEach(headers: readonly GridCell[], [first, ...others]: readonly GridCell[]): boolean {
  const codes = others.filter(({ compact }) => CODE.test(compact));
  if (codes.length < 2 || WORDS.has(fieldIfLabel(first))) return false;
  const fields = new Map(headers.map((head) => [head.cell.colIndex, fieldIfLabel(head)]));
  return (
    codes.filter(({ cell }) => NAMES.has(fields.get(cell.colIndex))).length > 1 &&
    [...fields.values()].every((field) => NAMES.has(field) || WORDS.has(field))
  );
}

/** 学号, and 院系 too, which no list knows */
function saysWhat([first]: readonly GridCell[]): boolean {
  const field = first && fieldIfLabel(first);
  return !!first?.compact && field !== '姓名' && field !== '当事人';
}

/** Each cell with what announces it, if anything does. */
export const cellFields = oncePer(({ rowIndexes, rows }: TableGrid): ReadonlyMap<TableCell, CellField> => {
  const labels = labelReader();
  const found = new Map<TableCell, CellField>();
  const own = rowIndexes.map((index) => rows.get(index)!.filter(({ cell }) => !cell.isMergedContinuation));
  let headers: GridCell[] = [];
  let areOfPeople = false;
  let isBelowHeader = false;
  for (const [index, row] of own.entries()) {
    const isFirst = headers.length === 0 && index <= LAST_FIRST_HEADER;
    const mayHead =
      (isFirst || isBelowHeader || row.length >= FEWEST_LATER_HEADERS) && index < own.length - 1;
    const heads = mayHead ? row.map(asHeading) : [];
    if (isHeader(heads) && !headsForm(heads, own.slice(index + 1, index + 1 + ROWS_ASKED), labels)) {
      headers = isBelowHeader ? [...heads, ...headers] : heads;
      areOfPeople = own.slice(index + 1, index + 1 + ROWS_ASKED).some(namesEach);
      isBelowHeader = true;
      continue;
    }
    isBelowHeader = false;
    // What heads a form on an earlier page heads nothing here.
    if (rowIndexes[index] < 0) continue;
    const above = (areOfPeople && saysWhat(row)) || isAboutEach(headers, row) ? [] : headers;
    readRow(row, above, labels, found);
  }
  return found;
});

export interface DeniedName {
  valueCell: TableCell;
  /** The whole cell, and what it may be taken for. */
  original: string;
  type: string;
}

/** Values that look like names in fields that hold none. */
export function deniedNames(cells: readonly TableCell[]): DeniedName[] {
  return tableGrids(cells).flatMap((grid) =>
    [...cellFields(grid).values()].flatMap(({ cell: { cell, text: original }, field }) =>
      ['name_cn', 'org_name'].flatMap((type) =>
        /\p{L}{2}/u.test(original) && isWrongInField(field, { type, original })
          ? { valueCell: cell, original, type }
          : [],
      ),
    ),
  );
}

/** Where words are listed, and no names, each with its heading */
export const cellsOfWords = (cells: readonly TableCell[]): { cell: TableCell; heading: string }[] =>
  tableGrids(cells).flatMap((grid) =>
    [...cellFields(grid).values()].flatMap(({ cell: { cell }, field, label }) =>
      field === '无' && headsWords(label.compact) ? [{ cell, heading: label.compact }] : [],
    ),
  );

/** But 1980 below or beside 年度（元） may be a price, unless it heads the rows, or the years go on: 2021 | 2022. */
function saysWhen({ cell, compact }: GridCell, value: GridCell, row: readonly GridCell[]): boolean {
  const both = `${compact} ${value.compact}`;
  if (MONTH_BY_CORNER.test(both)) return true;
  if (!YEAR_BY_CORNER.test(both)) return false;
  const goesOn = () => row.some((other) => Math.abs(Number(other.compact) - Number(value.compact)) === 1);
  return /[万亿]/.test(compact) || (row.length > 0 ? goesOn() : cell.colIndex === 0);
}

/** `row`: that of a label in front of the value. */
const announcedBy = (label: GridCell, field: Field, cell: GridCell, row: readonly GridCell[] = []) =>
  ({ cell, field: saysWhen(label, cell, row) ? '无' : field, label }) as const;

function readRow(
  row: readonly GridCell[],
  headers: readonly GridCell[],
  labels: LabelReader,
  found: Map<TableCell, CellField>,
): void {
  // A cell that is wider than a header belongs to another part of the form.
  const headerOf = ({ cell }: GridCell) =>
    headers.find(
      ({ cell: { colIndex, colSpan } }) =>
        colIndex <= cell.colIndex && cell.colIndex + cell.colSpan <= colIndex + Math.max(1, colSpan),
    );
  let label: GridCell | undefined;
  let field: Field | 'free' | undefined;
  let values = 0;
  for (const cell of row) {
    const header = headerOf(cell);
    const announced = header && fieldIfLabel(header);
    const isLabel = labels.isLabel(cell.cell.text);
    if (header && announced && announced !== 'free') {
      // 1.期初余额 below 单位名称, where another table begins
      const isCounted = NAMES.has(announced) && labels.isLabel(withoutHeadingMarks(cell.cell.text));
      if (!isLabel && !isCounted)
        found.set(cell.cell, { ...announcedBy(header, announced, cell), isUnderHeader: true });
      continue;
    }
    // In front of each value stands its label, so that a word behind one is its value, whatever else it may be.
    const isValue = label !== undefined && !isLabel && (values === 0 || !fieldIfLabel(cell));
    if (isValue) {
      if (field && field !== 'free')
        found.set(cell.cell, {
          ...announcedBy(label!, field, cell, row),
          isUnderHeader: false,
          isFurther: values > 0,
        });
      values += 1;
      continue;
    }
    label = cell;
    // 名 in front of a value is what a scan has left of 名称.
    field = cell.compact.length > 1 ? fieldIfLabel(cell) : undefined;
    values = 0;
    if (!field && !isLabel) label = undefined;
  }
}
