// What tells marks apart, where they lie, and how the user's and recognition's get into a draft.
import { pushToMultimap } from '#renderer/review/model/entities/entity-index.ts';
import { normalizeEntityKey, normalizeEntityText } from '#renderer/review/model/entity-keys.ts';
import { codedError } from '#shared/errors.ts';
import { groupBy } from '#shared/group-by.ts';
import { excelRange, tableCellKey } from '#shared/tables/cell-address.ts';
import { anyRangeIntersectsRange } from '#shared/tables/cell-ranges.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { selectedExcelEntities, type TableEntity } from '#shared/tables/table-entities.ts';
import { inTenThousands, TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import type { StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import type { ExcelReviewDraft } from '../sheet-review-contract.ts';
import { defaultExcelMarkAction } from './review-draft.ts';

export type MarkPlace = Pick<
  TableEntity,
  'sheetId' | 'cellRef' | 'target' | 'type' | 'text' | 'start' | 'end' | 'range' | 'imageIds'
>;

export const isPicture = ({ target }: MarkPlace) => target === 'image';
const cellKeyOf = ({ sheetId, cellRef }: MarkPlace) => tableCellKey(sheetId, cellRef);
export const areaOf = (mark: MarkPlace): CellRange => mark.range ?? excelRange(mark.cellRef);
const spansOverlap = (a: MarkPlace, b: MarkPlace) =>
  a.target === b.target && a.start < b.end && b.start < a.end;
export const liesWithinLonger = (inner: MarkPlace, outer: MarkPlace) =>
  inner.target === outer.target &&
  outer.start <= inner.start &&
  inner.end <= outer.end &&
  outer.end - outer.start > inner.end - inner.start;

const knownKeys = new WeakMap<TableEntity, string>();

/** Marks with one key share one pseudonym entry. */
export function pseudonymKeyOf(mark: TableEntity): string {
  let key = knownKeys.get(mark);
  if (!key) {
    const { id, type, text } = mark;
    key = normalizeEntityKey(isPicture(mark) ? `image:${id}` : `${type}:${normalizeEntityText(type, text)}`);
    knownKeys.set(mark, key);
  }
  return key;
}

/** Leaves alone what the mark's key is made of. */
export type MarkChange = Omit<Partial<TableEntity>, 'id' | 'type' | 'text' | 'target'> &
  Pick<StoredPseudonymEntry, 'identityPolicy'>;

/** One of hundreds of thousands keeps its key. */
export function changedMark(mark: TableEntity, change: MarkChange): TableEntity {
  const changed = { ...mark, ...change };
  const key = knownKeys.get(mark);
  if (key) knownKeys.set(changed, key);
  return changed;
}

export function excelMarkIdentityKey({
  sheetId,
  cellRef,
  target,
  type,
  start,
  end,
  text,
}: MarkPlace): string {
  return `${sheetId}:${cellRef}:${target}:${type}:${start}:${end}:${text}`;
}

export function manualMark(draft: ExcelReviewDraft, place: MarkPlace): TableEntity {
  const action = defaultExcelMarkAction(draft, place.type, place.target);
  return {
    ...place,
    id: crypto.randomUUID(),
    replacement: '',
    action,
    deleted: false,
    selected: true,
    manual: true,
  };
}

export function assertMarkLimit(marks: readonly TableEntity[]): void {
  if (marks.filter(({ deleted }) => !deleted).length > TABLE_LIMITS.marks)
    throw codedError('TABLE_MARK_LIMIT', `标记超过 ${inTenThousands(TABLE_LIMITS.marks)}处`);
}

function meet(a: MarkPlace, b: MarkPlace): boolean {
  if (a.sheetId !== b.sheetId) return false;
  if (isPicture(a) || isPicture(b)) return anyRangeIntersectsRange([areaOf(a)], areaOf(b));
  return a.cellRef === b.cellRef && spansOverlap(a, b);
}

/** Finds the marks that a new one meets, without going through all of them. */
export class MarkIndex {
  readonly #byCell = new Map<string, TableEntity[]>();
  readonly #pictures: TableEntity[] = [];

  constructor(marks: readonly TableEntity[]) {
    for (const mark of marks) this.add(mark);
  }

  add(mark: TableEntity): void {
    if (isPicture(mark)) this.#pictures.push(mark);
    else pushToMultimap(this.#byCell, cellKeyOf(mark), mark);
  }

  meeting(place: MarkPlace): TableEntity[] {
    const texts = isPicture(place)
      ? [...this.#byCell.values()].flat()
      : (this.#byCell.get(cellKeyOf(place)) ?? []);
    return [...texts, ...this.#pictures].filter((mark) => meet(mark, place));
  }
}

/** The user's marks take the place of whatever they overlap. */
export function mergeExcelMarks(draft: ExcelReviewDraft, marks: readonly TableEntity[]) {
  const index = new MarkIndex(draft.entities.filter(({ deleted }) => !deleted));
  const added: TableEntity[] = [];
  const covered = new Set<TableEntity>();
  const confirmed = new Set<TableEntity>();
  for (const mark of marks) {
    const identity = excelMarkIdentityKey(mark);
    const met = index.meeting(mark).filter((other) => !covered.has(other));
    const identical = met.find(
      (other) => excelMarkIdentityKey(other) === identity && `${other.imageIds}` === `${mark.imageIds}`,
    );
    for (const other of met) (other === identical ? confirmed : covered).add(other);
    if (identical) continue;
    added.push(mark);
    index.add(mark);
  }
  const entities = [...draft.entities, ...added].map((mark) => {
    if (covered.has(mark)) return { ...mark, deleted: true };
    return confirmed.has(mark) ? { ...mark, selected: true, manual: true } : mark;
  });
  assertMarkLimit(entities);
  return { entities, added: added.length, kept: marks.length - added.length, covered: covered.size };
}

/**
 * The marks in the cells of these, and all pictures. A run brings a few hundred marks at a time: what it costs to take
 * them in must not grow with the table.
 */
export function marksBeside(marks: readonly TableEntity[], places: readonly MarkPlace[]): TableEntity[] {
  const refs = new Set(places.map(({ cellRef }) => cellRef));
  return marks.filter((mark) => refs.has(mark.cellRef) || isPicture(mark));
}

/** Those that stand for a decision of the user. A mark that merely gave way to a longer one is none. */
function decidedMarks(marks: readonly TableEntity[]): TableEntity[] {
  const touched = marks.filter(({ manual, selected, deleted }) => manual || !selected || deleted);
  const live = groupBy(selectedExcelEntities(marksBeside(marks, touched)), cellKeyOf);
  const gaveWay = (mark: TableEntity) =>
    live.get(cellKeyOf(mark))?.some((other) => other.type === mark.type && liesWithinLonger(mark, other));
  return touched.filter((mark) => mark.manual || !mark.selected || !gaveWay(mark));
}

/** With `replace`, earlier findings that the user didn't touch go. `added` still have to be synced. */
export function mergeDetectedExcelEntities(
  draft: ExcelReviewDraft,
  detected: readonly TableEntity[],
  replace = false,
): { draft: ExcelReviewDraft; added: TableEntity[] } {
  const beside = marksBeside(draft.entities, detected);
  const known = new Map(beside.map((mark) => [excelMarkIdentityKey(mark), mark]));
  const decided = decidedMarks(replace ? draft.entities : beside);
  const decisions = new MarkIndex(decided);
  const staying = replace ? decided : draft.entities;
  const listed = new Set(replace ? decided.map(excelMarkIdentityKey) : known.keys());
  const added: TableEntity[] = [];
  for (const mark of detected) {
    const identity = excelMarkIdentityKey(mark);
    const before = known.get(identity);
    // A mark that stands is not taken away because another that overlaps it was removed.
    const stands = before !== undefined && !before.deleted;
    if (listed.has(identity) || (!stands && decisions.meeting(mark).length > 0)) continue;
    listed.add(identity);
    const action = mark.manual ? mark.action : defaultExcelMarkAction(draft, mark.type, mark.target);
    // One that gave way counts again: the longer mark may not be among the new findings.
    added.push(before?.deleted ? { ...before, deleted: false } : (before ?? { ...mark, action }));
  }
  if (!replace && added.length === 0) return { draft, added };
  return { draft: { ...draft, entities: [...staying, ...added], formulaConsent: false }, added };
}

/** Findings that lie under a mark of the user's, or under another of their type. */
export function overlappedFindings(marks: readonly TableEntity[]): Set<TableEntity> {
  const dropped = new Set<TableEntity>();
  const texts = selectedExcelEntities(marks).filter((mark) => !isPicture(mark));
  // Most cells have one mark. To look for the others first spares a large table a group for each.
  const [once, shared] = [new Set<string>(), new Set<string>()];
  for (const { cellRef } of texts) (once.has(cellRef) ? shared : once).add(cellRef);
  const inCompany = texts.filter(({ cellRef }) => shared.has(cellRef));
  for (const group of groupBy(inCompany, cellKeyOf).values()) {
    const kept = new Set<TableEntity>();
    for (const mark of group.filter(({ manual }) => !manual)) {
      const givesWayTo = (other: TableEntity) =>
        spansOverlap(mark, other) &&
        (other.manual || (other.type === mark.type && (kept.has(other) || liesWithinLonger(mark, other))));
      (group.some(givesWayTo) ? dropped : kept).add(mark);
    }
  }
  return dropped;
}
