// What tells marks apart, where they lie, and how the user's and recognition's get into a draft.
import { normalizeEntityKey, normalizeEntityText } from '#renderer/review/model/entity-keys.ts';
import { holdTogether } from '#shared/entities/joint-cover.ts';
import { codedError } from '#shared/errors.ts';
import { groupBy, pushToMultimap } from '#shared/group-by.ts';
import { type LongWork, SHORT_STEPS } from '#shared/long-work.ts';
import { excelRange, tableCellKey } from '#shared/tables/cell-address.ts';
import { anyRangeIntersectsRange } from '#shared/tables/cell-ranges.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { isLiveMark, selectedExcelEntities, type TableEntity } from '#shared/tables/table-entities.ts';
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
/** Two strings of one formula may each have a mark at the same offsets. */
const areInOneText = (a: MarkPlace, b: MarkPlace) =>
  a.target === b.target && (a.target === 'value' || a.text.includes(b.text) || b.text.includes(a.text));
const spansOverlap = (a: MarkPlace, b: MarkPlace) => areInOneText(a, b) && a.start < b.end && b.start < a.end;

/** A list ends with what was found or added last, wherever that stands. */
export function inReadingOrder<Mark extends MarkPlace>(
  marks: readonly Mark[],
  sheetIds: readonly string[],
): Mark[] {
  const placed = marks.map((mark) => {
    const { r1, c1 } = areaOf(mark);
    return { mark, place: [sheetIds.indexOf(mark.sheetId), r1, c1, mark.start] };
  });
  placed.sort(({ place: a }, { place: b }) => a[0] - b[0] || a[1] - b[1] || a[2] - b[2] || a[3] - b[3]);
  return placed.map(({ mark }) => mark);
}

export const liesWithinLonger = (inner: MarkPlace, outer: MarkPlace) =>
  inner.target === outer.target &&
  outer.start <= inner.start &&
  inner.end <= outer.end &&
  outer.end - outer.start > inner.end - inner.start;

/** Marks with one key share one pseudonym entry. */
export function pseudonymKeyOf(mark: TableEntity): string {
  const { id, type, text } = mark;
  return normalizeEntityKey(isPicture(mark) ? `image:${id}` : `${type}:${normalizeEntityText(type, text)}`);
}

/** Leaves alone what the mark's key is made of. */
export type MarkChange = Omit<Partial<TableEntity>, 'id' | 'type' | 'text' | 'target'> &
  Pick<StoredPseudonymEntry, 'identityPolicy'>;

export const changedMark = (mark: TableEntity, change: MarkChange): TableEntity => ({ ...mark, ...change });

export const textInCell = ({ sheetId, cellRef, type, text }: TableEntity) =>
  [sheetId, cellRef, type, text].join('\n');

/**
 * Those in the text of a formula whose cell shows the same: ="青禾商贸"&A2. Both are masked, and the user sees one.
 * `among`: the part of the marks that has all those in formulas.
 */
export function marksBehindOthers(
  marks: readonly TableEntity[],
  among = marks,
): ReadonlyMap<string, TableEntity[]> {
  const inFormulas = among.filter(({ target }) => target === 'formula');
  if (inFormulas.length === 0) return new Map();
  const shown = new Set(marks.flatMap((mark) => (mark.target === 'value' ? textInCell(mark) : [])));
  return groupBy(
    inFormulas.filter((mark) => shown.has(textInCell(mark))),
    textInCell,
  );
}

/** Each once, as the user sees them; whatever counts marks in front of him counts these. */
export function listedMarks(
  marks: readonly TableEntity[],
  behindOthers = marksBehindOthers(marks),
): readonly TableEntity[] {
  const hidden = new Set([...behindOthers.values()].flat());
  return hidden.size > 0 ? marks.filter((mark) => !hidden.has(mark)) : marks;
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
  if (selectedExcelEntities(marks).length > TABLE_LIMITS.marks)
    throw codedError('TABLE_MARK_LIMIT', `标记超过 ${inTenThousands(TABLE_LIMITS.marks)}处`);
}

function meet(a: MarkPlace, b: MarkPlace): boolean {
  if (a.sheetId !== b.sheetId) return false;
  // A seal lies on a scan, and each needs its own mark: a picture that stays would be seen beside the other's mask.
  if (isPicture(a) && isPicture(b)) return a.imageIds?.some((id) => b.imageIds?.includes(id)) ?? false;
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

/**
 * A mark in the place of longer ones also takes in what lay under those and reaches out of it: the user has seen only
 * them, and decided nothing about a name that they covered.
 */
export function widenerOverUnseen(marks: readonly TableEntity[]) {
  let underOthers: MarkIndex | undefined;
  return <Place extends MarkPlace>(place: Place, replaced: readonly MarkPlace[]): Place => {
    const longer = replaced.filter((mark) => liesWithinLonger(place, mark));
    if (longer.length === 0) return place;
    underOthers ??= new MarkIndex(marks.filter(({ selected, deleted }) => !selected && !deleted));
    const unseen = underOthers
      .meeting(place)
      .filter((mark) => longer.some((replacedMark) => liesWithinLonger(mark, replacedMark)));
    return widenedOver(place, unseen);
  };
}

/**
 * The user's marks take the place of whatever they overlap, which counts again when they go. Only a picture's mark stays
 * over that of a text: without it the picture would be seen.
 */
export function mergeExcelMarks(draft: ExcelReviewDraft, marks: readonly TableEntity[]) {
  const index = new MarkIndex(selectedExcelEntities(draft.entities));
  const widenedOverUnseen = widenerOverUnseen(draft.entities);
  const added: TableEntity[] = [];
  const underPictures: TableEntity[] = [];
  const covered = new Set<TableEntity>();
  const confirmed = new Set<TableEntity>();
  for (const mark of marks) {
    const identity = excelMarkIdentityKey(mark);
    const met = index.meeting(mark).filter((other) => !covered.has(other));
    if (!isPicture(mark) && met.some(isPicture)) {
      underPictures.push({ ...mark, selected: false });
      continue;
    }
    const identical = met.find(
      (other) => excelMarkIdentityKey(other) === identity && `${other.imageIds}` === `${mark.imageIds}`,
    );
    for (const other of met) (other === identical ? confirmed : covered).add(other);
    if (identical) continue;
    const whole = widenedOverUnseen(mark, met);
    added.push(whole);
    index.add(whole);
  }
  const entities = draft.entities.concat(added, underPictures).map((mark) => {
    if (covered.has(mark)) return { ...mark, selected: false };
    return confirmed.has(mark) ? { ...mark, manual: true } : mark;
  });
  assertMarkLimit(entities);
  return { entities, added: added.length, kept: marks.length - added.length, covered: covered.size };
}

/**
 * The marks in the cells of these, and all pictures. A run brings a few hundred marks at a time: what it costs to take
 * them in must not grow with the table.
 */
export function* marksBeside(
  marks: readonly TableEntity[],
  places: readonly Pick<MarkPlace, 'cellRef'>[],
): LongWork<TableEntity[]> {
  const refs = new Set(places.map(({ cellRef }) => cellRef));
  const beside: TableEntity[] = [];
  for (const [at, mark] of marks.entries()) {
    if (refs.has(mark.cellRef) || isPicture(mark)) beside.push(mark);
    if (at % SHORT_STEPS === 0) yield;
  }
  return beside;
}

/** Those that stand for a decision of the user. In older files a mark that gave way to a longer one is deleted too. */
function* decidedMarks(marks: readonly TableEntity[]): LongWork<TableEntity[]> {
  const touched = marks.filter(({ manual, deleted }) => manual || deleted);
  const live = groupBy(selectedExcelEntities(yield* marksBeside(marks, touched)), cellKeyOf);
  const gaveWay = (mark: TableEntity) =>
    live.get(cellKeyOf(mark))?.some((other) => other.type === mark.type && liesWithinLonger(mark, other));
  return touched.filter((mark) => mark.manual || !gaveWay(mark));
}

/** `added` still have to be synced. */
export interface MergedFindings {
  draft: ExcelReviewDraft;
  added: TableEntity[];
}

/** With `replace`, earlier findings that the user didn't touch go. */
export function* mergeDetectedExcelEntities(
  draft: ExcelReviewDraft,
  detected: readonly TableEntity[],
  replace: boolean,
): LongWork<MergedFindings> {
  const beside = yield* marksBeside(draft.entities, detected);
  const decided = yield* decidedMarks(replace ? draft.entities : beside);
  // A deletion speaks of its own text: another one in its place is still news.
  const rejected = new Set(decided.filter(({ deleted }) => deleted).map(excelMarkIdentityKey));
  const known = new Map<string, TableEntity>();
  for (const mark of beside) {
    if (!mark.manual && !mark.deleted) known.set(excelMarkIdentityKey(mark), mark);
    yield;
  }
  const kept = new Set(decided);
  const fresh = new Map<string, TableEntity>();
  for (const mark of detected) {
    yield;
    const identity = excelMarkIdentityKey(mark);
    const before = known.get(identity);
    if (before) kept.add(before);
    if (before || fresh.has(identity) || rejected.has(identity)) continue;
    const action = mark.manual ? mark.action : defaultExcelMarkAction(draft, mark.type, mark.target);
    fresh.set(identity, { ...mark, action });
  }
  const added = [...fresh.values()];
  const staying = replace ? draft.entities.filter((mark) => kept.has(mark)) : draft.entities;
  if (added.length === 0 && staying.length === draft.entities.length) return { draft, added };
  return { draft: { ...draft, entities: staying.concat(added), formulaConsent: false }, added };
}

const lengthOf = ({ start, end }: MarkPlace) => end - start;

/** Over all of the marks that it takes the place of: what one of them masks outside it would be laid bare. */
export function widenedOver<Place extends MarkPlace>(place: Place, replaced: readonly MarkPlace[]): Place {
  let { start, end, text } = place;
  for (const other of replaced) {
    if (other.start < start) text = other.text.slice(0, start - other.start) + text;
    if (other.end > end) text += other.text.slice(end - other.end);
    start = Math.min(start, other.start);
    end = Math.max(end, other.end);
  }
  return { ...place, start, end, text };
}

/**
 * Which texts of a cell are masked where several lie over each other: none twice, and no character of them is left
 * readable. The user's marks come first. A finding that reaches out of one takes its place, unless the user has put the
 * mark there in its stead.
 */
function standingMarks(marks: readonly TableEntity[]): Set<TableEntity> {
  const byLength = marks.toSorted((a, b) => lengthOf(b) - lengthOf(a));
  const standing = new Set(marks.filter((mark) => mark.manual && isLiveMark(mark)));
  const hidden = marks.filter((mark) => mark.manual && !isLiveMark(mark)).reverse();
  const findings = byLength.filter(({ manual }) => !manual);
  for (const mark of [
    ...findings.filter(isLiveMark),
    ...hidden,
    ...findings.filter((one) => !isLiveMark(one)),
  ]) {
    const covers = [...standing].filter((other) => spansOverlap(mark, other));
    const gaveWay = !isLiveMark(mark) && covers.some(({ manual }) => manual);
    if (gaveWay || (covers.length > 0 && holdTogether(covers, mark))) continue;
    for (const cover of covers) standing.delete(cover);
    standing.add(covers.length > 0 ? widenedOver(mark, covers) : mark);
  }
  return standing;
}

/** What lies under another mark isn't selected, and is again when that one goes. Answers the new form of each such mark. */
export function* settlingWork(marks: readonly TableEntity[]): LongWork<Map<TableEntity, TableEntity>> {
  const settled = new Map<TableEntity, TableEntity>();
  const settle = (mark: TableEntity, standing?: TableEntity) => {
    const isSame = standing ? standing === mark && isLiveMark(mark) : !isLiveMark(mark);
    if (!isSame) settled.set(mark, changedMark(standing ?? mark, { selected: standing !== undefined }));
  };
  const pictures = marks.filter((mark) => !mark.deleted && isPicture(mark));
  const shown = pictures.filter(isLiveMark);
  for (const picture of pictures.filter((one) => !isLiveMark(one)).reverse()) {
    if (shown.some((other) => meet(other, picture))) continue;
    shown.push(picture);
    settle(picture, picture);
  }
  const areasBySheet = new Map(
    [...groupBy(shown, ({ sheetId }) => sheetId)].map(([id, own]) => [id, own.map(areaOf)]),
  );
  const texts: TableEntity[] = [];
  // Most cells have one mark. To look for the others first spares a large table a group for each.
  const [once, shared] = [new Set<string>(), new Set<string>()];
  for (const mark of marks) {
    yield;
    if (mark.deleted || isPicture(mark)) continue;
    const areas = areasBySheet.get(mark.sheetId);
    if (areas && anyRangeIntersectsRange(areas, areaOf(mark))) {
      settle(mark);
      continue;
    }
    texts.push(mark);
    (once.has(mark.cellRef) ? shared : once).add(mark.cellRef);
  }
  const inCompany = new Map<string, TableEntity[]>();
  for (const mark of texts) {
    yield;
    if (shared.has(mark.cellRef) || !isLiveMark(mark)) pushToMultimap(inCompany, cellKeyOf(mark), mark);
  }
  for (const group of inCompany.values()) {
    yield;
    const standing = new Map(Array.from(standingMarks(group), (mark) => [mark.id, mark]));
    for (const mark of group) settle(mark, standing.get(mark.id));
  }
  return settled;
}
