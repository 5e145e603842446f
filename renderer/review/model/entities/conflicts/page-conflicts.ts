// Findings of a page that touch: duplicates are suppressed, the other pairs are conflicts.

import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { areaOf } from '#shared/geometry/box-math.ts';
import { isUserOriginEntity } from '#shared/workspace/finding-origin.ts';
import {
  areBoxesContained,
  areBoxesPainted,
  buildConflictRecords,
  type ConflictRecord,
  conflictCandidatePairs,
  doBoxesOverlap,
  haveBoxes,
  isContainedEntityRecord,
  isRangeContained,
  type PageFinding,
} from './page-records.ts';

const PICTURE_OCR = /image_ocr/i;

export interface EntityConflict {
  key: string;
  entityKeys: [string, string];
  longEntityKey: string;
  relation: 'contain' | 'overlap';
  pageNumber: number;
}

type Pair = [ConflictRecord, ConflictRecord];

/** Seals lie over text by their nature. */
function pairsWithoutSeals(all: readonly ConflictRecord[]): Pair[] {
  const records = all.filter(({ type }) => type !== 'seal');
  return conflictCandidatePairs(records).map(([a, b]) => [records[a], records[b]]);
}

function longAndShort([a, b]: Pair): Pair {
  const area = ({ bboxes }: ConflictRecord) => bboxes.reduce((sum, box) => sum + areaOf(box), 0);
  return (a.textNorm.length - b.textNorm.length || area(a) - area(b)) >= 0 ? [a, b] : [b, a];
}

function isTableCell({ entity: { meta } }: ConflictRecord): boolean {
  return (meta?.visualTable === true || meta?.tableBoundaryStatus === 'constrained') && !!meta.tableCellBBox;
}

function areInDifferentCells(pair: Pair): boolean {
  const [a, b] = pair.map(({ entity: { meta } }) => [meta?.tableId, meta?.rowIndex, meta?.colIndex]);
  if (!pair.every(isTableCell) || ![...a, ...b].every(Number.isInteger)) return false;
  return pair[0].pageNumber === pair[1].pageNumber && a[0] === b[0] && (a[1] !== b[1] || a[2] !== b[2]);
}

function strengthOf({ entity, rangeReliable, bboxes, index }: ConflictRecord): number {
  return (
    (PICTURE_OCR.test(entity.meta?.source || entity.meta?.region || '') ? 1_000_000 : 0) +
    (rangeReliable ? 100_000 : 0) +
    (bboxes.length > 0 ? 10_000 : 0) +
    Math.round((entity.confidence ?? entity.score ?? 0) * 1000) -
    index
  );
}

/** What is suppressed isn't masked, and isn't reported as unlocated either, so the survivor must stand in its place. */
function covers(survivor: ConflictRecord, other: ConflictRecord): boolean {
  return other.bboxes.length > 0 ? areBoxesPainted(other, survivor) : isRangeContained(other, survivor);
}

/** Detection keeps a part of a name for the sake of its table, and says which longer one stands there. */
function isSupersededBy({ entity }: ConflictRecord, { textNorm }: ConflictRecord): boolean {
  return normalizeEntityIdentityText(entity.meta?.supersededBy?.original) === textNorm;
}

/** What the user gave another type is no longer what was found there, or what he took it for before. */
function retypedOf(pair: Pair): ConflictRecord | undefined {
  const [latest, other] = pair.toSorted(
    (a, b) =>
      Number(isUserOriginEntity(b.entity)) - Number(isUserOriginEntity(a.entity)) || b.index - a.index,
  );
  const isRetyped = latest.textNorm === other.textNorm && isUserOriginEntity(latest.entity);
  return isRetyped && covers(latest, other) ? other : undefined;
}

function duplicateOf(pair: Pair): ConflictRecord | undefined {
  const [a, b] = pair;
  if (areInDifferentCells(pair)) return undefined;
  if (a.type !== b.type) return retypedOf(pair);
  if (a.textNorm === b.textNorm) {
    if (!haveBoxes(a, b) && !(isRangeContained(a, b) && isRangeContained(b, a))) return undefined;
    const [strong, weak] = strengthOf(a) >= strengthOf(b) ? [a, b] : [b, a];
    if (covers(strong, weak)) return weak;
    return covers(weak, strong) ? strong : undefined;
  }
  const [long, short] = longAndShort(pair);
  let survivor: ConflictRecord;
  if (isSupersededBy(short, long)) {
    survivor = long;
  } else if (
    long.textNorm.includes(short.textNorm) &&
    isTableCell(a) !== isTableCell(b) &&
    doBoxesOverlap(a, b)
  ) {
    survivor = isTableCell(a) ? a : b;
  } else if (isContainedEntityRecord(short, long)) {
    survivor = long.rangeReliable || !short.rangeReliable ? long : short;
  } else {
    return undefined;
  }
  const other = survivor === a ? b : a;
  return covers(survivor, other) ? other : undefined;
}

function suppressedDuplicateKeys(records: readonly ConflictRecord[]): Set<string> {
  const suppressed = new Set<string>();
  for (const pair of pairsWithoutSeals(records)) {
    // Under one key the survivor would go too.
    if (pair[0].key === pair[1].key || pair.some(({ key }) => suppressed.has(key))) continue;
    const duplicate = duplicateOf(pair);
    if (duplicate) suppressed.add(duplicate.key);
  }
  return suppressed;
}

/** 张三丰 and 丰子 may, 张三 and 李四 can't. */
function mayTextsMeet(one: string, other: string): boolean {
  const endsInto = (first: string, second: string) =>
    [...second].some((_, at) => first.endsWith(second.slice(0, at + 1)));
  return one.includes(other) || other.includes(one) || endsInto(one, other) || endsInto(other, one);
}

/** On a tilted page the boxes of neighbouring lines meet, and what was drawn may reach over other texts. */
function shareCharacters(pair: Pair): boolean {
  if (pair.some(({ entity }) => hasOnlyLabel(entity))) return false;
  const [a, b] = pair.map(({ range, rangeReliable }) => (rangeReliable ? range : undefined));
  if (a && b) return a.start < b.end && b.start < a.end;
  return mayTextsMeet(pair[0].textNorm, pair[1].textNorm);
}

function relationOf(short: ConflictRecord, long: ConflictRecord): EntityConflict['relation'] | undefined {
  if (!shareCharacters([short, long])) return undefined;
  if (haveBoxes(short, long)) {
    if (areBoxesContained(short, long)) return 'contain';
    return doBoxesOverlap(short, long) ? 'overlap' : undefined;
  }
  if (long.textNorm.includes(short.textNorm)) return 'contain';
  const [a, b] = [short.range, long.range];
  return a && b && a.start < b.end && b.start < a.end ? 'overlap' : undefined;
}

/** The person in the name of a shop: what the program found twice is no question for the user. */
function coveredOf(pair: Pair): ConflictRecord | undefined {
  const [long, short] = longAndShort(pair);
  if (long.type === short.type || pair.some(({ entity }) => isUserOriginEntity(entity))) return undefined;
  return long.textNorm.includes(short.textNorm) && long.textNorm !== short.textNorm && covers(long, short)
    ? short
    : undefined;
}

/** What is suppressed counts again when the finding around it is taken out. */
export function analyzeEntityConflicts(entities: readonly PageFinding[]): {
  suppressedKeys: Set<string>;
  conflicts: EntityConflict[];
} {
  const records = buildConflictRecords(entities);
  const suppressedKeys = suppressedDuplicateKeys(records);
  for (const pair of pairsWithoutSeals(records.filter(({ key }) => !suppressedKeys.has(key)))) {
    const covered = coveredOf(pair);
    if (covered) suppressedKeys.add(covered.key);
  }
  const conflicts: EntityConflict[] = [];
  for (const pair of pairsWithoutSeals(records.filter(({ key }) => !suppressedKeys.has(key)))) {
    const [long, short] = longAndShort(pair);
    const relation = relationOf(short, long);
    if (
      !relation ||
      (long.type === short.type && (relation === 'contain' || long.textNorm === short.textNorm))
    )
      continue;
    const { pageNumber } = long.bboxes[0] ?? short.bboxes[0] ?? long;
    conflicts.push({
      key: `${long.key}::${short.key}::${relation}::${pageNumber}`,
      entityKeys: [pair[0].key, pair[1].key],
      longEntityKey: long.key,
      relation,
      pageNumber,
    });
  }
  return { suppressedKeys, conflicts };
}

export function suppressedPdfDuplicateKeys(entities: readonly PageFinding[]): Set<string> {
  return suppressedDuplicateKeys(buildConflictRecords(entities));
}

export function approvedConflictOf({ key, entityKeys, relation, pageNumber }: EntityConflict) {
  return { key, operationIds: [...entityKeys], relation, pageNumber };
}
