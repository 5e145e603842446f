// Each reviewed text as one instruction: which text stands where, and what takes its place. The operations are what
// a Markdown copy is made by and accounted for with.

import type { PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import type { PageBox, Rect } from '#shared/geometry/boxes.ts';
import { boxFieldsOf, matchBoxes } from '#shared/geometry/mask-geometry.ts';
import { withoutHidden } from '#shared/masked-parts.ts';
import { isFiniteNumber, isObject, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { markdownCompactText } from '../text-forms.ts';

/** Written wherever the right mask is in doubt. */
export const GUARD_MASK = '████';

export interface ReviewedOperation {
  operationId: string;
  entityType?: string;
  /** The text to hide. */
  original: string;
  masked: string;
  pageNumber?: number;
  /** Into the text that was reviewed; not always true to it. */
  sourceStart?: number;
  sourceEnd?: number;
  /** The place of its match in the review's list. */
  occurrenceOrder: number;
  contextBefore?: string;
  contextAfter?: string;
  bboxes?: PageBox[];
  /** An amount that was read from a selected region. */
  regionAmountOnly?: true;
  /** Its place on the page is not certain. */
  physicalAnchorUnresolved?: true;
  /** A seal, a signature, a region that was drawn without a text: only its boxes say where it is. */
  manualGeometricAnchor?: true;
  /** The program found it in the picture. It may well cover no text. */
  detectedMark?: true;
  /** The user drew its boxes or moved them: they hide whatever they cover, beside its text. */
  coversBoxes?: true;
  /** In a Word file: the picture in which its boxes are measured. */
  imagePath?: string;
  /** A part of its text stood on a page that has left. */
  isCutOff?: true;
  /** Its mask tells the reader who is meant. */
  isPseudonym?: true;
}

/** The page adds the fields of its review entity. */
export type ReviewedMatch = PIIMatch & { id?: string | number; startOffset?: number; endOffset?: number };

const CONTEXT_LENGTH = 32;
const SEAL_TYPES = new Set(['seal', 'signature_seal']);
const ONLY_STARS = /^\*+$/;

const isSeal = (match: PIIMatch) => SEAL_TYPES.has(String(match.type ?? '').toLowerCase());
const metaOf = ({ meta }: PIIMatch): PIIMatchMeta => meta ?? {};

export function isManualRegionMatch(match: PIIMatch): boolean {
  const { manual, manualRegionOnly, no_text_replace: isNoText } = metaOf(match);
  return manual === true && (manualRegionOnly === true || isSeal(match) || isNoText === true);
}

const isDetectedMark = (match: PIIMatch): boolean =>
  (isSeal(match) || metaOf(match).no_text_replace === true) && !isManualRegionMatch(match);

/** Nobody knows which text it would cover. */
export function isVisualOnlyMatch(match: PIIMatch): boolean {
  return isDetectedMark(match) && boxesOf(match).length === 0;
}

export function buildReviewedOperations(
  matches: readonly ReviewedMatch[],
  sourceText = '',
): ReviewedOperation[] {
  if (!Array.isArray(matches)) return [];
  const operations = matches.flatMap((match, index) => operationOf(match, index, sourceText) ?? []);
  return withoutRepeats(operations);
}

function operationOf(match: ReviewedMatch, index: number, sourceText: string): ReviewedOperation | undefined {
  const meta = metaOf(match);
  if (meta.regionAmountStatus === 'pending' || isVisualOnlyMatch(match)) return undefined;
  const original = originalOf(match);
  if (!original) return undefined;
  const sourceStart = numberFrom(match.position?.start ?? match.startOffset);
  const sourceEnd = numberFrom(match.position?.end ?? match.endOffset);
  const bboxes = boxesOf(match);
  const pageNumber = numberFrom(match.pageNumber);
  const isDetected = isDetectedMark(match);
  const isRegion = isDetected || isManualRegionMatch(match);
  const isUsers = meta.manual === true || meta.userAdjusted === true;
  return {
    operationId: match.id === undefined ? `${match.type || 'entity'}:${index}` : String(match.id),
    ...(match.type && { entityType: match.type }),
    original,
    masked: trimmedTextOf(match.masked) || GUARD_MASK,
    ...(pageNumber !== undefined && { pageNumber }),
    ...(sourceStart !== undefined && { sourceStart }),
    ...(sourceEnd !== undefined && { sourceEnd }),
    occurrenceOrder: index,
    ...contextsOf(meta, original, sourceText, sourceStart, sourceEnd),
    ...(bboxes.length > 0 && { bboxes }),
    ...(meta.regionAmountBatchId !== undefined && { regionAmountOnly: true }),
    ...(meta.pdfRegionCoordinatesUnresolved === true && { physicalAnchorUnresolved: true }),
    ...(typeof meta.imagePath === 'string' && { imagePath: meta.imagePath }),
    ...(isRegion && { manualGeometricAnchor: true }),
    ...(isDetected && { detectedMark: true }),
    ...(meta.isCutOff === true && { isCutOff: true }),
    ...(leavesAsPseudonym(match) && { isPseudonym: true }),
    ...(isUsers && !isRegion && bboxes.length > 0 && { coversBoxes: true }),
  };
}

function originalOf(match: PIIMatch): string {
  const restored = trimmedTextOf(metaOf(match).restoreOriginal);
  return restored && !ONLY_STARS.test(restored) ? restored : markedTextOf(match);
}

/** A finding may hold its mask in place of its original. */
export function markedTextOf({ original, text }: PIIMatch): string {
  const [own, shown] = [trimmedTextOf(original), trimmedTextOf(text)];
  return own && !(shown && ONLY_STARS.test(own)) ? own : shown;
}

function numberFrom(value: unknown): number | undefined {
  const number = value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : undefined;
}

/** What stands around the text tells equal texts apart. */
function contextsOf(
  meta: PIIMatchMeta,
  original: string,
  sourceText: string,
  start = -1,
  end = -1,
): Pick<ReviewedOperation, 'contextBefore' | 'contextAfter'> {
  const isVerified =
    start >= 0 &&
    end > start &&
    markdownCompactText(sourceText.slice(start, end)) === markdownCompactText(original);
  const contextBefore =
    textOf(meta.contextBefore) ||
    (isVerified ? sourceText.slice(Math.max(0, start - CONTEXT_LENGTH), start) : '');
  const contextAfter =
    textOf(meta.contextAfter) || (isVerified ? sourceText.slice(end, end + CONTEXT_LENGTH) : '');
  return { ...(contextBefore && { contextBefore }), ...(contextAfter && { contextAfter }) };
}

function isValidRect(value: unknown): value is Rect {
  if (!isObject(value)) return false;
  const { x, y, width, height } = value;
  return [x, y, width, height].every(isFiniteNumber) && Number(width) > 0 && Number(height) > 0;
}

function boxesOf(match: PIIMatch): PageBox[] {
  const { meta } = match;
  const own = meta?.regionAmountSourceBbox ?? (meta?.imagePath && meta.imageBbox);
  // Those that are painted. Beside several boxes, the single one is only what lies around them.
  const given: readonly unknown[] = own ? [own] : matchBoxes({ meta: boxFieldsOf(match) });
  return given.filter(isValidRect).map((box) => ({ ...box }));
}

/** Two detectors may report the same text, one of them less of it. */
function withoutRepeats(operations: readonly ReviewedOperation[]): ReviewedOperation[] {
  const lengthOf = ({ sourceStart = 0, sourceEnd = 0 }: ReviewedOperation) => sourceEnd - sourceStart;
  const byLength = [...operations].sort(
    (a, b) => lengthOf(b) - lengthOf(a) || a.occurrenceOrder - b.occurrenceOrder,
  );
  const kept = new KeptOperations();
  for (const operation of byLength) if (!kept.holds(operation)) kept.add(operation);
  return operations.filter((operation) => kept.all.has(operation));
}

interface Placed {
  operation: ReviewedOperation;
  start: number;
  end: number;
  text: string;
}

const BUCKET_LENGTH = 256;

/** Kept operations by type, page and stretch of the text, so that each is compared only with its neighbours. */
class KeptOperations {
  readonly all = new Set<ReviewedOperation>();
  readonly #buckets = new Map<string, Placed[]>();

  add(operation: ReviewedOperation): void {
    this.all.add(operation);
    const placed = placedOf(operation);
    if (!placed) return;
    for (let slot = slotOf(placed.start); slot <= slotOf(placed.end); slot++) {
      const key = bucketKey(operation, slot);
      const bucket = this.#buckets.get(key);
      if (bucket) bucket.push(placed);
      else this.#buckets.set(key, [placed]);
    }
  }

  /** Whether a kept operation says the same, or the same and more. */
  holds(operation: ReviewedOperation): boolean {
    const placed = placedOf(operation);
    // What the user's boxes hide beside the text is in no other.
    if (!placed || operation.coversBoxes) return false;
    const { start, end, text } = placed;
    const neighbours = this.#buckets.get(bucketKey(operation, slotOf(start))) ?? [];
    return neighbours.some((other) => {
      const isSame = other.start === start && other.end === end;
      if (isSame && other.text === text) return other.operation.masked === operation.masked;
      const isAround = other.start <= start && other.end >= end;
      const isPart = isAround && other.text.length > text.length && other.text.includes(text);
      return isPart && !showsHidden(other, placed);
    });
  }
}

/** 138****5678 shows the 5678 that is masked too. */
function showsHidden(outer: Placed, inner: Placed): boolean {
  const [around, within] = [outer, inner].map(({ operation: { original, masked }, start }) => ({
    start: start - outer.start,
    end: start - outer.start + original.length,
    replacement: masked,
  }));
  return withoutHidden(outer.operation.original, around, [within]) !== around.replacement;
}

const slotOf = (offset: number) => Math.floor(offset / BUCKET_LENGTH);
const bucketKey = ({ entityType, pageNumber }: ReviewedOperation, slot: number) =>
  `${entityType} ${pageNumber ?? ''} ${slot}`;

function placedOf(operation: ReviewedOperation): Placed | undefined {
  const span = operation.entityType && sourceSpanOf(operation);
  return span ? { operation, ...span, text: markdownCompactText(operation.original) } : undefined;
}

/** An empty range stands for an unknown place: findings that share it may still be far apart. */
export function sourceSpanOf({
  sourceStart: start,
  sourceEnd: end,
}: Pick<ReviewedOperation, 'sourceStart' | 'sourceEnd'>): TextSpan | undefined {
  return start !== undefined && end !== undefined && end > start ? { start, end } : undefined;
}
