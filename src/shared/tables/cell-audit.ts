// Where one text stands in a workbook, and whether a mark covers it there.
import { normalizeEntityType } from '../entities/entity-type.ts';
import { holdTogether } from '../entities/joint-cover.ts';
import { textSeeker } from '../entities/sought-texts.ts';
import { textPlaces } from '../entities/text-places.ts';
import { normalizeRuleMatchText } from '../user-rules/rule-match-text.ts';
import { tableCellKey } from './cell-address.ts';
import { cellsInScope, liveEntitiesByCell, type SearchedBook } from './cell-search.ts';
import { selectedExcelEntities, type TableEntity } from './table-entities.ts';
import type { TableScope } from './table-queries.ts';
import {
  type CellHit,
  type CellOccurrence,
  cellHit,
  showsOther,
  tableTextOf,
  wholeCell,
} from './table-text.ts';
import type { SheetCell } from './workbook.ts';
import { writtenDateOf } from './written-date.ts';

export interface TableCovering {
  /** "same": the whole hit is marked, as that text and type. */
  kind: 'same' | 'other';
  entityId: string;
  entityKey: string;
  entityText: string;
  entityType: string;
}

export interface ExcelAuditHit
  extends CellHit,
    Partial<Pick<TableCovering, 'entityId' | 'entityText' | 'entityType'>> {
  covering?: TableCovering;
}

export interface ExcelAuditState {
  visible: true;
  text: string;
  type: string;
  totalCount: number;
  sameTypeCount: number;
  otherTypeMatches: ExcelAuditHit[];
  uncoveredMatches: ExcelAuditHit[];
  matches: ExcelAuditHit[];
}

export const findCellTextOccurrences = (text: string, query: string): CellOccurrence[] =>
  textPlaces(text)(query).map(({ start, end }) => {
    return { start, end, normalized: text.slice(start, end) !== query };
  });

/** Whether a cell holds one of the texts, however it writes it. */
export function cellTest(texts: readonly string[]): (cell: SheetCell) => boolean {
  const wanted = texts.map(normalizeRuleMatchText).filter(Boolean);
  return (cell) => {
    const date = writtenDateOf(cell);
    const form = normalizeRuleMatchText(date ?? cell.text);
    return wanted.some((text) => (date === undefined ? form.includes(text) : form === text));
  };
}

const occurrencesWithText = (text: string, query: string) =>
  findCellTextOccurrences(text, query).map((one) => ({ ...one, text: text.slice(one.start, one.end) }));

/** What a cell shows in place of its text is found as a whole. */
function occurrencesIn(cell: SheetCell, query: string): (CellOccurrence & { text: string })[] {
  if (showsOther(cell) && normalizeRuleMatchText(cell.display) === normalizeRuleMatchText(query))
    return [{ ...wholeCell(cell), normalized: cell.display !== query }];
  return writtenDateOf(cell) === undefined ? occurrencesWithText(cell.text, query) : [];
}

/** None where a part of the hit stays readable. */
export function findCoveringTableEntity(
  entities: readonly TableEntity[],
  hit: Pick<TableEntity, 'sheetId' | 'cellRef' | 'target' | 'start' | 'end'>,
  type: string,
  query: string,
): TableCovering | undefined {
  const candidates = selectedExcelEntities(entities).filter(
    ({ sheetId, cellRef, target, start, end }) =>
      sheetId === hit.sheetId &&
      cellRef === hit.cellRef &&
      target === hit.target &&
      start < hit.end &&
      hit.start < end,
  );
  const same = candidates.find(
    (entity) =>
      normalizeEntityType(entity.type) === normalizeEntityType(type) &&
      normalizeRuleMatchText(entity.text) === normalizeRuleMatchText(query) &&
      entity.start <= hit.start &&
      hit.end <= entity.end,
  );
  const entity = same ?? (holdTogether(candidates, hit) ? candidates[0] : undefined);
  if (!entity) return undefined;
  const { id, text: entityText, type: entityType } = entity;
  return { kind: same ? 'same' : 'other', entityId: id, entityKey: id, entityText, entityType };
}

/** Indexes the entities once, for a workbook that is audited block by block. */
export function excelAuditor(
  entities: readonly TableEntity[],
  query: string,
  type: string,
  scope?: TableScope,
): (book: SearchedBook) => ExcelAuditHit[] {
  if (!query.trim()) return () => [];
  const byCell = liveEntitiesByCell(entities);
  // 8万元 stands in a table as 80000, too.
  const isSum = normalizeEntityType(type) === 'contract_amount';
  const seekSums = isSum ? textSeeker([{ text: query, type }]) : undefined;
  return (book) => {
    const hits = new Map<string, ExcelAuditHit>();
    const add = (hit: CellHit) => {
      if (hits.has(hit.id)) return;
      const marks = byCell.get(tableCellKey(hit.sheetId, hit.cellRef)) ?? [];
      hits.set(hit.id, withCovering(hit, findCoveringTableEntity(marks, hit, type, query)));
    };
    for (const { sheet, cell } of cellsInScope(book, scope)) {
      const literals = cell.literals.map(({ text }) => occurrencesWithText(text, query));
      for (const [index, occurrences] of [occurrencesIn(cell, query), ...literals].entries()) {
        const target = index === 0 ? 'value' : 'formula';
        for (const occurrence of occurrences) add(cellHit(sheet, cell, target, occurrence));
      }
    }
    if (seekSums) {
      const table = tableTextOf(book, scope);
      for (const place of seekSums(table.text)) {
        const hit = table.hitAt(place);
        if (hit) add(hit);
      }
    }
    return [...hits.values()];
  };
}

function withCovering(hit: CellHit, covering: TableCovering | undefined): ExcelAuditHit {
  if (!covering) return hit;
  const { entityId, entityText, entityType } = covering;
  return { ...hit, covering, entityId, entityText, entityType };
}

export function searchExcelCells(
  book: SearchedBook,
  entities: readonly TableEntity[],
  text: string,
  type: string,
): ExcelAuditHit[] {
  return excelAuditor(entities, text, type)(book);
}

export function excelAuditStateOf(matches: ExcelAuditHit[], text: string, type: string): ExcelAuditState {
  return {
    visible: true,
    text,
    type,
    totalCount: matches.length,
    sameTypeCount: matches.filter(({ covering }) => covering?.kind === 'same').length,
    otherTypeMatches: matches.filter(({ covering }) => covering?.kind === 'other'),
    uncoveredMatches: matches.filter(({ covering }) => !covering),
    matches,
  };
}

export function buildExcelAuditState(
  book: SearchedBook,
  { entities }: { entities: readonly TableEntity[] },
  text: string,
  type: string,
  scope?: TableScope,
): ExcelAuditState {
  return excelAuditStateOf(excelAuditor(entities, text, type, scope)(book), text, type);
}
