// Tables that are set without lines. Where a cell wraps, a page that is read line by line has the text of its neighbours
// between the halves. So the texts of such a table learn their cells, as those of a ruled one do.
import { isIdNumberLayout } from '#main/entities/must-redact/characters.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { boundingBoxOfBoxes, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfTextBlock, VectorTableCell } from '#shared/pdf/source-page.ts';
import { LEVEL_TEXT } from '#shared/pdf/span-location.ts';
import { areOneMailAddress, isFull } from './text-rows.ts';

// Lengths are in heights of the text.
/** Wider than a blank between two words; the cells of an office program stand no further apart. */
const MIN_GUTTER = 0.34;
/** Without padding, a text that fills its cell touches the next one. */
const NO_GUTTER = -0.05;
const SAME_LEVEL = 0.35;
const MAX_DISTANCE = 4;
/** Texts of two fonts on one line differ in height. */
const LEADING_SLACK = 0.35;
/** Between Chinese and digits, where an office program spreads a line. */
const WIDEST_BLANK = 0.75;
/** Texts in a narrower column are all about as long, so that each seems to fill it. */
const MIN_WRAPPED_WIDTH = 5;
const MIN_COLUMNS = 3;
/** 1597721836 and 4 */
const CUT_NUMBER = /[\d,.]{6}$/;
const NUMBER_END = /^\d{1,4}$/;
const PART_OF_NUMBER = /^\d(?:[\dA-Z]*-?\d*|[\d,.]*)$/i;
/** Letters differ in width, and a line also ends behind a hyphen. */
const IS_EVEN = /^\d+X?$/i;
/** A mobile or a bank card number. */
const WHOLE_NUMBER = /^(?:1[3-9]\d{9}|62\d{14,17})$/;
const MAX_DIGITS = 19;
/** Columns that break their numbers into shorter pieces leave no room for other cells that go on as far down. */
const MIN_PIECE = 4;
/** 2023-06-06, 871.24 */
const IN_PARTS = /\d[-.,:/]\d/;
/** 12,345,678.90, of which no line is an amount. */
const SUM = /^\d{1,3}(?:,\d{3})+\.\d\d$/;
/** 91330106MA27X8LQ4M, 0571-87654321 */
const CODE = /^(?:9[1-3][1-6]\d{5}[\dA-HJ-NPQRTUWXY]{10}|0\d{2,3}-\d{7,8})$/;
/** 1203室, 3幢502室 and 限公司: no row begins with these. */
const END_OF_PLACE_OR_FIRM = /^(?:[\d幢栋座号楼单元-]{2,16}室|(?:有?限|责?任)?公司|司)$/;
const WORD = /^\p{Script=Han}{2,}$/u;
/** Other single characters are the whole text of a cell: numbers of rows, sexes, answers and units. */
const END_OF_WORD = /^(?![一二三四五六七八九十甲乙丙丁男女是否有无元人次项台件个套只块吨])\p{Script=Han}$/u;

/** 青州市 or 柳石路 in an address */
export const PLACE = /\p{Script=Han}{2}[省市区县旗镇乡村路街道巷弄]/u;

const SEX = /^[男女]$/;

const textOf = ({ blocks }: Line): string => blocks.map(({ text }) => text.trim()).join('');

/** 62 | 王伟 | 30.50 and 63 | 李娜 | 41.20 are two rows, though 62636465… begins like a card. */
function areTwoRows(row: readonly Level[], { lines }: Level): boolean {
  const endsShort = ({ endsNumber, above }: Line) => endsNumber && textOf(above!).length < MIN_PIECE;
  const shapeOf = (line: Line) => textOf(line).replace(/\d/g, '0');
  const isSameValue = (line: Line) => IN_PARTS.test(textOf(line)) && shapeOf(line) === shapeOf(line.above!);
  return (
    lines.length >= row[0].lines.length &&
    lines.some(({ endsNumber }) => endsNumber) &&
    lines.some((line) => !line.endsNumber && line.above && (lines.some(endsShort) || isSameValue(line)))
  );
}

/** 154 5364 7228, 91330106MA27X8LQ4M, wangwei@qinghe.example */
function isWholeValue(line: Line): boolean {
  const text = textOf(line).replace(/\s/g, '');
  const isNumber = WHOLE_NUMBER.test(text) || CODE.test(text) || isIdNumberLayout(text.toUpperCase());
  return isNumber || (text.includes('@') && areOneMailAddress(text, ''));
}

const isNameWith = (upper: string, end: string): boolean =>
  end.length === 1 && isPlausibleShortName(upper + end);

/** What stands at one height. */
interface Level {
  blocks: PdfTextBlock[];
  centre: number;
  height: number;
  /** From left to right. */
  lines: Line[];
}

/** The part of a level that stands in one column. */
interface Line {
  level: Level;
  blocks: PdfTextBlock[];
  /** Known when the table is. */
  colIndex?: number;
  above?: Line;
  /** Of which another part stands above. */
  endsNumber?: boolean;
  /** The same of a code that no two cells make up by chance. */
  endsCode?: boolean;
}

interface Column {
  left: number;
  right: number;
  lines: Line[];
  /** Narrower than its numbers; known when the table is. */
  breaksNumbers?: boolean;
}

/** Levels through which the same gutters run. */
interface Region {
  levels: Level[];
  columns: Column[];
  /** Outside a table, they would be joined. */
  hasRowsLikeOne?: boolean;
}

/** Gives the texts of tables in which a cell wraps their cells. Other tables are read well line by line. */
export function placeInUnruledCells(blocks: readonly PdfTextBlock[]): PdfTextBlock[] {
  const cellOf = new Map<PdfTextBlock, VectorTableCell>();
  let tableId = blocks.reduce((last, { vectorTableCell: cell }) => Math.max(last, cell?.tableId ?? -1), -1);
  const texts = blocks.filter(mayStandInTable);
  const begins = new Set([...lineStartsOf(texts), ...texts.filter(({ startsCell }) => startsCell)]);
  for (const region of regionsOf(levelsOf(texts, begins))) {
    const rows = rowsOf(region);
    const isPlain = rows.length === region.levels.length && !region.hasRowsLikeOne && !isCutAtFoot(region);
    if (isPlain || isRunningText(region)) continue;
    const hasCells = (row: readonly Level[]) => row.flatMap(({ lines }) => lines).length > 1;
    // A short line above or below a table has the place of a column, too.
    const inTable = rows.slice(rows.findIndex(hasCells), rows.findLastIndex(hasCells) + 1);
    describeCells(region, inTable, ++tableId, cellOf);
  }
  return blocks.map((block) => {
    const vectorTableCell = cellOf.get(block);
    return vectorTableCell ? { ...block, vectorTableCell } : block;
  });
}

/**
 * u12.yang@exam, or an address as long as its column is wide: the last row, below which may stand the number of the page, wraps
 * as well, on the next page.
 */
function isCutAtFoot({ levels, columns }: Region): boolean {
  const foot = levels.slice(-2);
  return columns.some(({ lines, right }) => {
    const last = lines.at(-1);
    // What goes on right below is cut by no page end.
    if (!last || !foot.includes(last.level)) return false;
    const { level, blocks } = last;
    const fills = right - rightOf(blocks.at(-1)!) < level.height;
    const isAddress =
      fills && level.lines.length >= MIN_COLUMNS && blocks.some(({ text }) => PLACE.test(text));
    const isMail = ({ text }: PdfTextBlock) => text.includes('@') && areOneMailAddress(text.trim(), '');
    return isAddress || blocks.some(isMail);
  });
}

function mayStandInTable({ vectorTableCell, qualitySource, sourceDirection, text }: PdfTextBlock): boolean {
  const [across, down] = sourceDirection ?? [1, 0];
  const isLevel = across > 0 && Math.abs(down) <= LEVEL_TEXT;
  return !vectorTableCell && qualitySource === 'native_text' && isLevel && text.trim() !== '';
}

/** Running text is drawn from left to right; what is drawn behind another line begins its own one, however close it stands. */
function lineStartsOf(blocks: readonly PdfTextBlock[]): PdfTextBlock[] {
  const isOnLine = (block: PdfTextBlock, before: PdfTextBlock) =>
    Math.abs(centreYOf(before) - centreYOf(block)) <= SAME_LEVEL * Math.max(block.height, before.height);
  return blocks.filter((block, index) => index > 0 && !isOnLine(block, blocks[index - 1]));
}

export function levelsOf(blocks: readonly PdfTextBlock[], begins: ReadonlySet<PdfTextBlock>): Level[] {
  const levels: Level[] = [];
  for (const block of blocks.toSorted((a, b) => centreYOf(a) - centreYOf(b))) {
    const last = levels.at(-1);
    const centre = centreYOf(block);
    if (last && centre - last.centre <= SAME_LEVEL * Math.min(block.height, last.height)) {
      last.blocks.push(block);
    } else levels.push({ blocks: [block], centre, height: block.height, lines: [] });
  }
  for (const level of levels) level.lines = linesOf(level, begins);
  return levels;
}

function regionsOf(levels: readonly Level[]): Region[] {
  const regions: Region[] = [];
  for (const level of levels) {
    const region = regions.at(-1);
    const { lines } = level;
    const above = region?.levels.at(-1);
    const isNear = above && level.centre - above.centre <= MAX_DISTANCE * level.height;
    const isAdded = [MIN_GUTTER, NO_GUTTER].some(
      (gutter) => isNear && addLines(region!.columns, lines, gutter),
    );
    if (region && isAdded) region.levels.push(level);
    else regions.push({ levels: [level], columns: lines.map(columnOf) });
  }
  const tables = regions.filter(({ columns }) => columns.length >= MIN_COLUMNS);
  for (const { columns } of tables) {
    for (const [colIndex, { lines }] of columns.sort((a, b) => a.left - b.left).entries()) {
      for (const [index, line] of lines.entries()) Object.assign(line, { colIndex, above: lines[index - 1] });
    }
  }
  return tables;
}

/** 住海宁路 28 弄 6 号, 自 三月 起 ，在: what an office program spreads, or a form is filled in with, stands apart as cells do. */
function isRunningText({ levels, columns }: Region): boolean {
  const [row, ...others] = levels.filter(({ lines }) => lines.length > 1);
  // On a card, each line may begin behind the one above.
  if (!row) return true;
  // A column that breaks its numbers may have a comma anywhere.
  const mayBeginWithComma = columns.some(({ breaksNumbers }) => breaksNumbers);
  // So may the next line of a cell.
  const goesOn = (line: Line) =>
    /^[，。；]/.test(line.blocks[0].text) && !(line.above && isWrapped(line, columns));
  if (!mayBeginWithComma && [row, ...others].some(({ lines }) => lines.slice(1).some(goesOn))) return true;
  const boxes = row.lines.map(({ blocks }) => boundingBoxOfBoxes(blocks));
  // The first gap may be that behind the number of a clause.
  const isNear = ({ x }: Rect, index: number) => x - rightOf(boxes[index + 1]) < WIDEST_BLANK * row.height;
  return others.length === 0 && boxes.slice(2).every(isNear);
}

function linesOf(level: Level, begins: ReadonlySet<PdfTextBlock>): Line[] {
  const lines: Line[] = [];
  let edge = Number.NEGATIVE_INFINITY;
  for (const block of level.blocks.toSorted((a, b) => a.x - b.x)) {
    const gutter = begins.has(block) ? NO_GUTTER : MIN_GUTTER;
    if (block.x - edge >= gutter * level.height) lines.push({ level, blocks: [block] });
    else lines[lines.length - 1].blocks.push(block);
    edge = Math.max(edge, rightOf(block));
  }
  return lines;
}

function columnOf(line: Line): Column {
  const { x, width } = boundingBoxOfBoxes(line.blocks);
  return { left: x, right: x + width, lines: [line] };
}

/** Changes nothing where a text reaches over a gutter between two columns. */
function addLines(columns: Column[], lines: readonly Line[], minGutter: number): boolean {
  const gutter = minGutter * lines[0].level.height;
  const added = lines.map((line) => {
    const own = columnOf(line);
    const touched = columns.filter(
      ({ left, right }) => left < own.right + gutter && right > own.left - gutter,
    );
    return { own, touched };
  });
  const taken = added.flatMap(({ touched }) => touched);
  const areApart = ({ touched }: { touched: Column[] }) => {
    const levels = touched.flatMap((column) => column.lines.map(({ level }) => level));
    return touched.length < 2 || new Set(levels).size === levels.length;
  };
  if (new Set(taken).size < taken.length || !added.every(areApart)) return false;
  for (const { own, touched } of added) {
    const [column = own, ...others] = touched;
    if (column === own) columns.push(own);
    else column.lines.push(...others.flatMap((other) => other.lines), ...own.lines);
    if (others.length > 0) column.lines.sort((a, b) => a.level.centre - b.level.centre);
    for (const other of others) columns.splice(columns.indexOf(other), 1);
    column.left = Math.min(own.left, ...touched.map(({ left }) => left));
    column.right = Math.max(own.right, ...touched.map(({ right }) => right));
  }
  return true;
}

function rowsOf(region: Region): Level[][] {
  const { levels, columns } = region;
  const pitches = levels.flatMap(({ lines }) => lines.flatMap((line) => pitchOf(line) ?? []));
  const leading = pitches.reduce((least, pitch) => Math.min(least, pitch), Number.POSITIVE_INFINITY);
  const isNext = (line: Line) =>
    line.above !== undefined && pitchOf(line)! <= leading + LEADING_SLACK * line.level.height;
  for (const column of columns) findBrokenNumbers(column, isNext);
  const rows: Level[][] = [];
  for (const level of levels) {
    const next = level.lines.filter(isNext);
    // What stands between two lines of a cell is in the middle of the same row.
    const first = next.length
      ? rows.findLastIndex((row) => next.some(({ above }) => row.includes(above!.level)))
      : -1;
    const row = rows.slice(first).flat();
    const isOfRow = first >= 0 && goesOn(row, level, next, columns);
    const isOther = isOfRow && areTwoRows(row, level);
    if (isOther) region.hasRowsLikeOne = true;
    if (isOfRow && !isOther) rows.splice(first, rows.length - first, [...row, level]);
    else rows.push([level]);
  }
  return rows;
}

/** Where lines right below each other are one number: each as long as the first, but for the last one. */
function findBrokenNumbers(column: Column, isNext: (line: Line) => boolean): void {
  const { lines } = column;
  const texts = lines.map(textOf);
  for (let start = 0; start < lines.length; start++) {
    let number = texts[start];
    let end = start;
    for (let at = start + 1; at < lines.length && isNext(lines[at]); at++) {
      if (!PART_OF_NUMBER.test(number)) break;
      number += texts[at];
      const isEven = IS_EVEN.test(number);
      if (number.length > MAX_DIGITS || (isEven && texts[at].length > texts[start].length)) break;
      const isSum = SUM.test(number) && texts[at].length <= texts[start].length;
      const isCode = isSum || isIdNumberLayout(number.toUpperCase()) || CODE.test(number);
      if (isCode || WHOLE_NUMBER.test(number)) end = at;
      if (isCode) for (const line of lines.slice(start + 1, at + 1)) line.endsCode = true;
      if (isEven && texts[at].length < texts[start].length) break;
    }
    for (; start < end; start++) lines[start + 1].endsNumber = true;
  }
  column.breaksNumbers = lines.some(({ endsNumber }) => endsNumber);
}

/** Not of their levels: the lines of Latin and of Chinese cells may begin at different heights. */
const pitchOf = ({ blocks, above }: Line): number | undefined =>
  above && centreYOf(blocks[0]) - centreYOf(above.blocks[0]);

/** Whether a column has several sexes, and no other one has any. */
function holdsSexes(columns: readonly Column[], colIndex: number): boolean {
  const counts = columns.map(({ lines }) => lines.filter(({ blocks }) => SEX.test(blocks[0].text)).length);
  return counts[colIndex] > 1 && counts.every((count, index) => index === colIndex || count === 0);
}

/** Whether the texts of a level are the next lines of cells above them. */
function goesOn(
  row: readonly Level[],
  { lines, height }: Level,
  next: readonly Line[],
  columns: readonly Column[],
): boolean {
  const below = lines.filter(({ above }) => above && row.includes(above.level));
  const isCutNumber = ({ blocks, above }: Line) =>
    CUT_NUMBER.test(above!.blocks.at(-1)!.text) && NUMBER_END.test(blocks[0].text);
  // Cells that break numbers break any text.
  const breaksNumbers = columns.some((column) => column.breaksNumbers);
  const isWide = ({ colIndex = 0 }: Line) =>
    columns[colIndex].right - columns[colIndex].left >= MIN_WRAPPED_WIDTH * height;
  const mayWrap = (line: Line) => breaksNumbers || isWide(line);
  const isInRow = below.some(({ endsNumber }) => endsNumber);
  const lacksCells = lines.length < row[0].lines.length;
  // 综合办 stands once for several people, each with a number of his own.
  const isNumberOfOther = (line: Line) => isWholeValue(line) && isWholeValue(line.above!);
  const isWhole = (line: Line) => textOf(line).length > 1 && !(isWide(line) && isWrapped(line, columns));
  const isNextPerson =
    below.length > 1 &&
    below.length >= row[0].lines.length - 1 &&
    below.some(isNumberOfOther) &&
    below.every((line) => isNumberOfOther(line) || isWhole(line));
  // The first column has its next text where the next row begins. But nobody is called 衡: it ends 覃湛衡.
  const endsName = ({ blocks: [{ text }], above, colIndex = 0 }: Line) => {
    if (isInRow) return /^\p{Script=Han}$/u.test(text);
    const upper = above!.blocks.at(-1)!.text;
    if (!lacksCells || !WORD.test(upper)) return false;
    // 男 below 王亚 is no sex, unless each name has its sex below.
    const isEnd = () => isNameWith(upper, text) && !(SEX.test(text) && holdsSexes(columns, colIndex));
    return END_OF_WORD.test(text) || isEnd();
  };
  const isSure = below.some(({ endsCode }) => endsCode);
  const endsPlaceOrFirm = (line: Line) => lacksCells && END_OF_PLACE_OR_FIRM.test(textOf(line));
  const mayGoOn = (line: Line) =>
    line.colIndex !== 0 ||
    isSure ||
    line.endsNumber ||
    isCutNumber(line) ||
    endsName(line) ||
    endsPlaceOrFirm(line);
  // 良好 and 优, with other cells beside them, are two rows.
  const isRest = isInRow || 2 * lines.length <= row[0].lines.length;
  // 浙江省杭, 州市西湖 and 区文三路: a cell that has wrapped goes on, however narrow it is.
  const hasWrapped = ({ above }: Line) => above!.above !== undefined && row.includes(above!.above.level);
  return (
    !isNextPerson &&
    below.length === next.length &&
    below.every((line) => mayGoOn(line) && (isInRow || isWrapped(line, columns))) &&
    below.some((line) => mayWrap(line) || isCutNumber(line) || (isRest && endsName(line)) || hasWrapped(line))
  );
}

function isWrapped({ blocks, above, colIndex = 0 }: Line, columns: readonly Column[]): boolean {
  const { left, right } = columns[colIndex];
  const bbox = { x: left, y: 0, width: right - left, height: 0 };
  const pieceOf = (block: PdfTextBlock) => {
    const own = { text: block.text, rect: block };
    return { ...own, item: { ...own, cell: { tableId: 0, rowIndex: 0, colIndex, bbox } } };
  };
  return isFull(above!.blocks.map(pieceOf), pieceOf(blocks[0]));
}

/** 税额 begins on the left of its column, and the sums below it end on the right: they may have no place in common. */
function withHeadings(columns: readonly Column[]): Column[] {
  const joined: Column[] = [];
  for (const column of columns) {
    const last = joined.at(-1);
    const heading = last?.lines.length === 1 ? last.lines[0].level : undefined;
    if (
      heading &&
      heading.lines.length > 1 &&
      column.lines.every(({ level }) => level.centre > heading.centre)
    )
      joined.splice(-1, 1, {
        left: last!.left,
        right: column.right,
        lines: [...last!.lines, ...column.lines],
      });
    else joined.push(column);
  }
  return joined;
}

function describeCells(
  { columns: found }: Region,
  rows: readonly Level[][],
  tableId: number,
  cellOf: Map<PdfTextBlock, VectorTableCell>,
): void {
  const columns = withHeadings(found);
  for (const [colIndex, { lines }] of columns.entries()) for (const line of lines) line.colIndex = colIndex;
  const tableBBox = boundingBoxOfBoxes(rows.flat().flatMap(({ blocks }) => blocks));
  const table = { tableId, rowCount: rows.length, colCount: columns.length, tableBBox };
  for (const [rowIndex, row] of rows.entries()) {
    const { y, height } = boundingBoxOfBoxes(row.flatMap(({ blocks }) => blocks));
    const cells = columns.map(({ left, right }, colIndex) => {
      return { ...table, rowIndex, colIndex, bbox: { x: left, y, width: right - left, height } };
    });
    for (const { blocks, colIndex = 0 } of row.flatMap(({ lines }) => lines)) {
      for (const block of blocks) cellOf.set(block, cells[colIndex]);
    }
  }
}
