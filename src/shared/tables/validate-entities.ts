/*
 * Checks the live marks of a workbook against its sheets, cells and pictures, and stops at the
 * first that doesn't fit. A mark first needs a known sheet and a usable replacement, then its
 * target decides between the text and the picture check. Which pictures go is gathered from all
 * live marks beforehand, because one picture's check depends on what the others remove. Overlap
 * between text marks is not looked at here; applyCellReplacements refuses it.
 */
import { containsExcelCell, excelPosition, rangeArea } from './cell-address.ts';
import { anyRangeIntersectsRange } from './cell-ranges.ts';
import {
  demandSpanIn,
  excelEntityError,
  inStoredText,
  selectedExcelEntities,
  type TableEntity,
  withCellIssue,
} from './table-entities.ts';
import { MAX_SHEET_COLUMNS, MAX_SHEET_ROWS, TABLE_LIMITS } from './table-limits.ts';
import type { SheetCell, TableBook, TableSheet } from './workbook.ts';

/** Throws the first failure, with the entity's cell as `issue`. `cellOf` stands in for a book without its cells. */
export function validateTableEntities(
  book: TableBook,
  entities: readonly TableEntity[],
  cellOf: (sheet: TableSheet, ref: string) => SheetCell | undefined = cellFinder(),
): void {
  const live = selectedExcelEntities(entities);
  const sheets = new Map(book.sheets.map((sheet) => [sheet.id, sheet]));
  const removed = new Set(live.flatMap(({ target, imageIds }) => (target === 'image' && imageIds) || []));
  for (const entity of live) {
    try {
      const sheet = sheets.get(entity.sheetId);
      if (!sheet || !entity.replacement?.trim() || entity.replacement.length > TABLE_LIMITS.cellText) {
        throw new Error('实体目标或替代内容无效，请重新审查');
      }
      excelPosition(entity.cellRef);
      if (entity.target === 'image') checkPicture(entity, sheet, removed);
      else checkText(entity, cellOf(sheet, entity.cellRef));
    } catch (error) {
      throw withCellIssue(error, entity);
    }
  }
}

/**
 * Indexes a sheet at its first lookup, so many marks don't each search the whole cell list. The
 * default argument makes a new finder for each validation.
 */
function cellFinder(): (sheet: TableSheet, ref: string) => SheetCell | undefined {
  const bySheet = new Map<TableSheet, Map<string, SheetCell>>();
  return (sheet, ref) => {
    if (!bySheet.has(sheet)) bySheet.set(sheet, new Map(sheet.cells.map((cell) => [cell.ref, cell])));
    return bySheet.get(sheet)?.get(ref);
  };
}

function checkText(entity: TableEntity, cell: SheetCell | undefined): void {
  if (entity.target === 'value') {
    if (!cell) throw excelEntityError('target');
    // A date mark carries the shown text: 2025-11-03 over a stored 45964 spans 0 to 5, and is
    // compared as 45964.
    demandSpanIn(cell.text, inStoredText(cell, entity));
    return;
  }
  if (entity.target !== 'formula') throw new Error('实体处理类型无效');
  // Offsets count within the literal's own text, not within the formula, and one fitting literal
  // is enough.
  if (
    !cell?.formula ||
    !cell.literals.some(({ text }) => text.slice(entity.start, entity.end) === entity.text)
  ) {
    throw new Error('公式字符串标记与原内容不一致');
  }
}

function checkPicture(
  { range, imageIds, cellRef }: TableEntity,
  { images }: TableSheet,
  removed: ReadonlySet<string>,
): void {
  const isIndex = (bound: number) => Number.isSafeInteger(bound) && bound >= 0;
  if (!range || !imageIds?.length || ![range.r1, range.c1, range.r2, range.c2].every(isIndex)) {
    throw new Error('图片覆盖范围无效');
  }
  const { row, col } = excelPosition(cellRef);
  // The mark must sit on the top left cell of its range.
  if (range.r1 !== row || range.c1 !== col || range.r2 < row || range.c2 < col) {
    throw new Error('图片标记位置与覆盖范围不一致');
  }
  // Bounds count from 0, so the last row allowed is 1,048,575.
  if (
    range.r2 >= MAX_SHEET_ROWS ||
    range.c2 >= MAX_SHEET_COLUMNS ||
    rangeArea(range) > TABLE_LIMITS.coveredCells
  ) {
    throw new Error('图片覆盖区域过大，请缩小范围');
  }
  for (const id of imageIds) {
    const image = images.find((candidate) => candidate.id === id);
    // With both corners inside the range, the whole picture is.
    const isCovered =
      image?.supported &&
      containsExcelCell(range, image.range.r1, image.range.c1) &&
      containsExcelCell(range, image.range.r2, image.range.c2);
    if (!isCovered) throw new Error('图片定位不完整，不能导出未落实的标记');
  }
  // Pictures that another live mark removes don't count as overlapped.
  const kept = images.filter(({ id }) => !removed.has(id)).map((image) => image.range);
  if (anyRangeIntersectsRange(kept, range)) {
    throw new Error('图片覆盖区域与其他图片重叠，请一并选择完整覆盖区域后再处理');
  }
}
