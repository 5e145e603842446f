// Where one text stands in a workbook, and whether a mark covers it there.
import { normalizeEntityType } from '../entities/entity-type.ts';
import { foldFullWidth, normalizeEntityIdentityText } from '../entities/identity-text.ts';
import { holdTogether } from '../entities/joint-cover.ts';
import { tableCellKey } from './cell-address.ts';
import { cellsInScope, liveEntitiesByCell, type SearchedBook } from './cell-search.ts';
import { selectedExcelEntities, type TableEntity } from './table-entities.ts';
import type { TableScope } from './table-queries.ts';
import type { CellAddress, SheetCell } from './workbook.ts';
import { writtenDateOf } from './written-date.ts';

const IGNORABLE = /[\s\u00ad\u200b-\u200d\u2060]/g;
const KEPT = /[^\s\u00ad\u200b-\u200d\u2060]/g;

export interface CellOccurrence {
  start: number;
  end: number;
  /** Found only once blanks and full-width forms were set aside. */
  normalized: boolean;
}

export interface TableCovering {
  /** "same": the whole hit is marked, as that text and type. */
  kind: 'same' | 'other';
  entityId: string;
  entityKey: string;
  entityText: string;
  entityType: string;
}

export interface ExcelAuditHit
  extends CellOccurrence,
    CellAddress,
    Partial<Pick<TableCovering, 'entityId' | 'entityText' | 'entityType'>> {
  id: string;
  sheetName: string;
  target: 'value' | 'formula';
  text: string;
  /** For the user: "名单!B2". */
  location: string;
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

/** Overlapping ones too. */
function startsOf(text: string, query: string): number[] {
  const starts: number[] = [];
  if (!query) return starts;
  for (let at = text.indexOf(query); at >= 0; at = text.indexOf(query, at + 1)) starts.push(at);
  return starts;
}

const plainForm = (text: string) => foldFullWidth(text.replace(IGNORABLE, ''));

export function findCellTextOccurrences(text: string, query: string): CellOccurrence[] {
  const found = startsOf(text, query).map((start) => ({
    start,
    end: start + query.length,
    normalized: false,
  }));
  const plainQuery = plainForm(query);
  const plainStarts = startsOf(plainForm(text), plainQuery);
  if (plainStarts.length === 0) return found;
  const exact = new Set(found.map(({ start }) => start));
  const places = Array.from(text.matchAll(KEPT), ({ index }) => index);
  for (const at of plainStarts) {
    const start = places[at];
    const end = places[at + plainQuery.length - 1] + 1;
    if (!exact.has(start) || end - start !== query.length) found.push({ start, end, normalized: true });
  }
  return found.sort((a, b) => a.start - b.start || a.end - b.end);
}

const occurrencesWithText = (text: string, query: string) =>
  findCellTextOccurrences(text, query).map((one) => ({ ...one, text: text.slice(one.start, one.end) }));

/** The digits in which a date is kept are nothing that anybody reads: it is found as a whole, as its cell shows it. */
function occurrencesIn(cell: SheetCell, query: string): (CellOccurrence & { text: string })[] {
  const date = writtenDateOf(cell);
  if (date === undefined) return occurrencesWithText(cell.text, query);
  const isMeant = plainForm(date) === plainForm(query);
  return isMeant ? [{ start: 0, end: cell.text.length, normalized: date !== query, text: date }] : [];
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
      normalizeEntityIdentityText(entity.text) === normalizeEntityIdentityText(query) &&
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
  return (book) => {
    const hits = new Map<string, ExcelAuditHit>();
    for (const { sheet, cell } of cellsInScope(book, scope)) {
      const literals = cell.literals.map(({ text }) => occurrencesWithText(text, query));
      for (const [index, occurrences] of [occurrencesIn(cell, query), ...literals].entries()) {
        const target = index === 0 ? 'value' : 'formula';
        for (const occurrence of occurrences) {
          const key = tableCellKey(sheet.id, cell.ref);
          const id = `${key}:${target}:${occurrence.start}:${occurrence.end}`;
          if (hits.has(id)) continue;
          const hit: ExcelAuditHit = {
            ...occurrence,
            id,
            sheetId: sheet.id,
            sheetName: sheet.name,
            cellRef: cell.ref,
            target,
            location: `${sheet.name}!${cell.ref}${target === 'formula' ? ' · 公式文字' : ''}`,
          };
          hits.set(id, withCovering(hit, findCoveringTableEntity(byCell.get(key) ?? [], hit, type, query)));
        }
      }
    }
    return [...hits.values()];
  };
}

function withCovering(hit: ExcelAuditHit, covering: TableCovering | undefined): ExcelAuditHit {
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
