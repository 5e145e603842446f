// Preselects the type of whole cells that the user marks.
import { typeOfAddedText } from '#renderer/review/model/type-guess.ts';
import { type EntityType, isTextType } from '#shared/entities/entity-type.ts';
import type { SheetCell } from '#shared/tables/workbook.ts';
import { writtenDateOf } from '#shared/tables/written-date.ts';

/** 8500, 1,200 or 86.50; but no age, and no count */
const SUM = /^[¥￥$€£]?\s*[+-]?(?:\d{4,10}|\d{1,3}(?:,\d{3})+|\d+(?=\.))(?:\.\d+)?$/;

function typeOfCell(cell: SheetCell): EntityType {
  const text = (writtenDateOf(cell) ?? cell.text).trim();
  if (SUM.test(text)) return 'contract_amount';
  const type = typeOfAddedText(text);
  return isTextType(type) ? type : 'other';
}

/** Of most of them, since a column has a header; undefined where none has a text. */
export function typeOfCells(cells: readonly SheetCell[]): EntityType | undefined {
  const counts = new Map<EntityType, number>();
  for (const cell of cells) {
    if (!cell.text.trim()) continue;
    const type = typeOfCell(cell);
    counts.set(type, (counts.get(type) ?? 0) + 1);
  }
  return [...counts].sort(([, a], [, b]) => b - a)[0]?.[0];
}
