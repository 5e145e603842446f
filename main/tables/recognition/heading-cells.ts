// What stands in the top row of a list is a word for its column, though the engine makes somebody of 合同号 beside 客户名称.
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { groupBy } from '#shared/group-by.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { fieldOfColumn, NAME_FIELDS, TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { isColumnWord, isPersonsName } from './sheet-structure.ts';

const FEWEST_HEADINGS = 3;
/**
 * In the row of a form every second cell is a value, and some values end like headings: 公司 | 青禾城市 | 地址 | … No value
 * has a number below it.
 */
const SHARE_OF_HEADINGS = 2 / 3;
/** Of a long row fewer do where they stand side by side, as the labels of a form never do. */
const FEWEST_SIDE_BY_SIDE = 4;
/** 13:00 and 3月 say nothing about the others. */
const HOUR_OR_DAY = /^\d{1,2}(?::\d\d|[年月日时点号周])/;
/** 官方链接 */
const OF_LINKS = /^\s*\p{Script=Han}{0,4}(?:链接|网页)\s*$/u;
/** 备注二 */
const OF_REMARKS = /^\s*备注[一二三四五\d]\s*$/;
/** 订户备注, 1-6月销售收入: among headings nobody is called so, and nobody lives there. */
const OF_MATTERS =
  /(?:备注|留言|说明|情况|概况|进度|单号|编[号码]|收入|支出|状态|等级|级别|原因|结果|方式|日期|时间|类型|性质|来源|特征|特点|要求|标准|内容|详情|明细)$/;
/** 考勤组, 评审组; 王静组 is somebody's. */
const OF_GROUPS = /^\p{Script=Han}{2}组$/u;
/** SAP Code, Part_No.: a word of the trade with what is counted or told by it */
const IN_ENGLISH = /[A-Z\d][\s_-](?:code|no\.?|number|id|type|status|date|time|qty|version|remarks?)$/i;
/** 青禾公司 may head what was paid to it, but 来源方 names nobody. */
const FIRM_END = /(?:公司|集团|[行店院校厂所局馆社])$/;
/** 幸福小区 may head its flats. */
const PLACES: ReadonlySet<string> = new Set(['联系地址', '房号']);

interface HeadingTests {
  isHeading(cell: SheetCell): boolean;
  /** Asked of what the engine has found there. The text that it reads stays as it is. */
  headsMatter(cell: SheetCell): boolean;
}

export function headingTests(cells: readonly SheetCell[], regions: readonly SheetRegion[]): HeadingTests {
  const headerRows = new Set(regions.flatMap((region) => region.headerRows));
  const inHeaders = cells.filter(
    ({ row, text }) => headerRows.has(row) && text.trim() && !HOUR_OR_DAY.test(text.trim()),
  );
  const rows = new Set<number>();
  const longRows = new Set<number>();
  for (const [row, inRow] of groupBy(inHeaders, (cell) => cell.row)) {
    const headings = inRow.filter(isColumnWord).length;
    if (headings >= FEWEST_HEADINGS && headings >= SHARE_OF_HEADINGS * inRow.length) rows.add(row);
    else if (2 * headings >= inRow.length && sideBySide(inRow) >= FEWEST_SIDE_BY_SIDE) longRows.add(row);
  }
  const aboveNumbers = new Set<string>();
  for (const { row, col, text } of cells)
    if (headerRows.has(row - 1) && TABLE_NUMERIC_TEXT_PATTERN.test(text))
      aboveNumbers.add(`${row - 1}:${col}`);
  return {
    isHeading: ({ row, col, text }) =>
      isListedLabel(text.trim()) ||
      OF_LINKS.test(text) ||
      OF_REMARKS.test(text) ||
      ((rows.has(row) || aboveNumbers.has(`${row}:${col}`)) && namesColumn(text)),
    headsMatter: ({ row, text }) =>
      (rows.has(row) || longRows.has(row)) &&
      OF_MATTERS.test(text.replace(UNIT_BEHIND, '')) &&
      !isPersonsName(text),
  };
}

/** How many headings of a row follow another one. */
const sideBySide = (inRow: readonly SheetCell[]): number =>
  inRow.filter((cell, index) => index > 0 && isColumnWord(cell) && isColumnWord(inRow[index - 1])).length;

function namesColumn(text: string): boolean {
  const heading = text.trim();
  if (IN_ENGLISH.test(heading)) return true;
  const field = fieldOfColumn(heading);
  if (!field) return OF_GROUPS.test(heading) && !isPersonsName(heading.slice(0, -1));
  if (isDictionaryWord(heading)) return true;
  if (PLACES.has(field)) return false;
  if (NAME_FIELDS.includes(field)) return !isPersonsName(heading) && !FIRM_END.test(heading);
  // 张元 ends like a price, and heads what he has paid.
  return !isPersonsName(heading) || !matchSurname(heading);
}

/** m³ in 总方量（m³） */
const UNIT_BEHIND = /(?:\s|[（(][^（）()]*[）)]|[：:])+$/;

/** 方量 takes in the word that says what the column holds; the 小陆 of 小陆收入 leaves it. */
export function takesInHeading(heading: string, end: number): boolean {
  return end >= heading.replace(UNIT_BEHIND, '').length;
}
