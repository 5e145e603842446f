// Findings in a spreadsheet, and the one rule for a cell's masked text, which preview and export share.
import { codedError } from '../errors.ts';
import type { ExcelReviewEntity } from '../workspace/drafts.ts';
import type { CellAddress, SheetCell } from './workbook.ts';
import { writtenDateOf } from './written-date.ts';

export type TableEntity = ExcelReviewEntity & { subjectId?: string };

const MISPLACED = '实体位置与单元格内容不一致，请重新审查';
const ENTITY_ERRORS = {
  offset: ['EXCEL_ENTITY_OFFSET_INVALID', MISPLACED],
  text: ['EXCEL_ENTITY_TEXT_MISMATCH', MISPLACED],
  overlap: ['EXCEL_ENTITY_OVERLAP', '同一单元格存在重叠标记，请重新补录该单元格后导出'],
  target: ['EXCEL_ENTITY_TARGET_MISSING', MISPLACED],
} as const;

export function excelEntityError(kind: keyof typeof ENTITY_ERRORS): Error {
  const [code, text] = ENTITY_ERRORS[kind];
  return codedError(code, text);
}

/** The page opens the cell that an error names as its `issue`. */
export function withCellIssue(error: unknown, { sheetId, cellRef }: CellAddress): unknown {
  return error instanceof Error ? Object.assign(error, { issue: { sheetId, cellRef } }) : error;
}

type Decided = Pick<TableEntity, 'selected' | 'deleted'>;

/** The user deletes a mark. One that merely lies under another isn't selected, until that one goes. */
export const isLiveMark = ({ selected, deleted }: Decided): boolean => selected && !deleted;

export function selectedExcelEntities<Entity extends Decided>(entities: readonly Entity[]): Entity[] {
  return entities.filter(isLiveMark);
}

export function demandSpanIn(cellText: string, { start, end, text }: TableEntity): void {
  const isInside =
    Number.isSafeInteger(start) && Number.isSafeInteger(end) && start >= 0 && end <= cellText.length;
  if (!isInside || start >= end) throw excelEntityError('offset');
  if (cellText.slice(start, end) !== text) throw excelEntityError('text');
}

export function applyCellReplacements(
  cellText: string,
  entities: readonly TableEntity[],
  target: TableEntity['target'] = 'value',
): string {
  const fromTheRight = selectedExcelEntities(entities)
    .filter((entity) => entity.target === target)
    .sort((a, b) => b.start - a.start);
  let done = '';
  let doneFrom = cellText.length;
  for (const entity of fromTheRight) {
    demandSpanIn(cellText, entity);
    if (entity.end > doneFrom) throw excelEntityError('overlap');
    if (!entity.replacement.trim()) throw new Error('脱敏替代内容不能为空');
    done = entity.replacement + cellText.slice(entity.end, doneFrom) + done;
    doneFrom = entity.start;
  }
  return cellText.slice(0, doneFrom) + done;
}

/** With the text that the cell keeps, where a mark names the date that it shows. */
export function inStoredText(cell: SheetCell, mark: TableEntity): TableEntity {
  const isDate = mark.start === 0 && mark.end === cell.text.length && mark.text === writtenDateOf(cell);
  return isDate ? { ...mark, text: cell.text } : mark;
}

/** The value entities of a cell, and one more wherever its result shows a masked literal of its formula. */
export function maskedSpans(cell: SheetCell, entities: readonly TableEntity[]): TableEntity[] {
  const live = selectedExcelEntities(entities);
  const spans = live.filter(({ target }) => target === 'value').map((mark) => inStoredText(cell, mark));
  const literals = live.filter(({ target, text }) => target === 'formula' && text);
  for (const literal of literals.sort((a, b) => b.text.length - a.text.length)) {
    for (let start = cell.text.indexOf(literal.text); start >= 0; ) {
      const end = start + literal.text.length;
      if (!spans.some((span) => span.start < end && start < span.end)) {
        spans.push({ ...literal, target: 'value', start, end });
      }
      start = cell.text.indexOf(literal.text, end);
    }
  }
  return spans;
}

/** `entities` are those of this cell. */
export function excelRedactedCellText(cell: SheetCell, entities: readonly TableEntity[]): string {
  const spans = maskedSpans(cell, entities);
  return spans.length > 0 ? applyCellReplacements(cell.text, spans) : cell.display;
}
