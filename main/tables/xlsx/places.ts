// What the user is told of a place beside the cells, and whether the words there say anything.

export const SHEET_NAME = '工作表名称';
export const COLUMN_NAMES = '表格列名';
export const OTHER = '其他对象';
/** Of a company or a place, behind a cell that shows only its name. */
export const DATA_CARD = '单元格中的数据卡片';

/** The first that fits a part's name. */
const PLACE_OF_PART: [RegExp, string][] = [
  [/\.rels$/, '链接'],
  [/^docProps\/|\.psmdcp$/, '文档属性'],
  [/comments?|persons|vmlDrawing/i, '批注'],
  [/\/tables\//, COLUMN_NAMES],
  [/\/(?:drawings|diagrams)\//, '图形或文本框'],
  [/\/charts\//, '图表'],
  [/\/styles\.xml$/, '单元格样式'],
  [/\/ctrlProps\//, '表单控件'],
  [/\/richData\//, DATA_CARD],
];

export const placeOfPart = (name: string): string =>
  PLACE_OF_PART.find(([pattern]) => pattern.test(name))?.[1] ?? OTHER;

/** Holds for everything inside the element. */
export const PLACE_OF_ELEMENT: ReadonlyMap<string, string> = new Map([
  ['sheet', SHEET_NAME],
  ['definedName', '定义名称'],
  ['hyperlink', '链接'],
  ['headerFooter', '页眉页脚'],
  ['dataValidation', '数据验证'],
  ['numFmt', '数字格式'],
  ['textbox', '图形或文本框'],
  ['conditionalFormatting', '条件格式'],
  ['autoFilter', '筛选条件'],
  ['table', '表格名称'],
  ['tableColumn', COLUMN_NAMES],
]);

/** Also 张　三, but not the 第 and 页 around a page number. */
const TELLING = /\p{L}{2}|\p{Script=Han}[ \u3000]+\p{Script=Han}|\d{4}/u;
/** Office programs put them around the numbers of pages by themselves. */
const PAGE_LABEL = /\b(?:Page|of)\b|页\s*共/g;

export const isTelling = (text: string): boolean => TELLING.test(text.replace(PAGE_LABEL, ''));
