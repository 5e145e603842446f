import type { AnchorStatus } from '#shared/docx/structured-input.ts';
import type { PIIMatch, PositionSnapshot } from '#shared/entities/pii-match.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { type Fields, isRecord, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import { isUserSource } from '#shared/workspace/finding-origin.ts';

interface EntitySourceStep {
  phase: string;
  source: string;
  action: string;
  reason?: string;
  positionSnapshot?: PositionSnapshot;
}

interface EntityAnchor {
  status: AnchorStatus;
  reason?: string;
  pageNumber?: number;
  bbox?: PageBox;
  bboxes?: PageBox[];
}

/** One final match in a form that explains itself: who found it, what supports it and how surely it is located. */
export interface MinimalDetectionEntity {
  entityId: string;
  type: string;
  text: string;
  normalized?: string;
  start?: number;
  end?: number;
  confidence?: number;
  detectionSource: string;
  operationSource?: string;
  sourceChain: EntitySourceStep[];
  evidence: Record<string, unknown>;
  anchors: [EntityAnchor];
  meta: Record<string, unknown>;
}

/** Beside the user's own. */
const FURTHER_OPERATIONS: readonly string[] = ['project_panel', 'imported_feedback', 'auto_rule'];

const ANCHOR_STATUSES: readonly string[] = ['ok', 'approximate', 'missing'];
const MOST_BOXES = 8;
const MOST_STEPS = 16;
const PREVIEW_LENGTH = 48;
const CONTEXT_LENGTH = 80;

function fieldsOf(value: unknown): Fields | undefined {
  return isRecord(value) ? value : undefined;
}

function filledTextOf(value: unknown): string | undefined {
  return trimmedTextOf(value) || undefined;
}

function parsedNumberOf(value: unknown): number | undefined {
  if (value === null || value === undefined || value === '' || typeof value === 'object') return undefined;
  const number = Number(value);
  return Number.isFinite(number) ? number : undefined;
}

function boxOf(value: unknown): PageBox | undefined {
  const box = fieldsOf(value);
  const x = parsedNumberOf(box?.x);
  const y = parsedNumberOf(box?.y);
  const width = parsedNumberOf(box?.width);
  const height = parsedNumberOf(box?.height);
  if (x === undefined || y === undefined || !width || !height || width < 0 || height < 0) return undefined;
  return { ...box, x, y, width, height };
}

/** Leaves out the fields that are not known. */
function known<T extends object>(fields: T): T {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T;
}

interface Sources {
  detectionSource: string;
  operationSource?: string;
}

function readSources(match: Fields, meta: Fields): Sources {
  const source = filledTextOf(meta.source);
  const isManual = source !== undefined && (isUserSource(source) || FURTHER_OPERATIONS.includes(source));
  return {
    operationSource:
      filledTextOf(meta.operationSource) ??
      (isManual ? source : undefined) ??
      (meta.manual === true ? 'manual' : undefined),
    detectionSource:
      filledTextOf(meta.detectionSource) ??
      (isManual ? undefined : source) ??
      filledTextOf(match.source) ??
      'unknown',
  };
}

function readChain(meta: Fields, source: string, snapshot?: PositionSnapshot): EntitySourceStep[] {
  const written: unknown[] = Array.isArray(meta.sourceChain) ? meta.sourceChain : [];
  const steps = written
    .map(fieldsOf)
    .filter((step) => step !== undefined)
    .slice(0, MOST_STEPS)
    .map((step) =>
      known({
        phase: filledTextOf(step.phase) ?? 'detect',
        source: filledTextOf(step.source) ?? source,
        action: filledTextOf(step.action) ?? 'detected',
        reason: filledTextOf(step.reason),
        positionSnapshot: (fieldsOf(step.positionSnapshot) as PositionSnapshot | undefined) ?? snapshot,
      }),
    );
  if (steps.length > 0) return steps;
  return [known({ phase: 'detect', source, action: 'detected', positionSnapshot: snapshot })];
}

function readEvidence(match: Fields, meta: Fields, boxCount: number, pageNumber?: number): Fields {
  const evidence = { ...fieldsOf(meta.evidence) };
  const fill = (field: string, value: unknown, isMissing: boolean) => {
    if (isMissing && value !== undefined) evidence[field] = value;
  };
  const context = filledTextOf(match.context) ?? filledTextOf(meta.context);
  fill(
    'previewText',
    filledTextOf(match.original)?.slice(0, PREVIEW_LENGTH),
    !filledTextOf(evidence.previewText),
  );
  fill('contextPreview', context?.slice(0, CONTEXT_LENGTH), !filledTextOf(evidence.contextPreview));
  fill('pageNumber', pageNumber, parsedNumberOf(evidence.pageNumber) === undefined);
  fill('bboxCount', boxCount || undefined, parsedNumberOf(evidence.bboxCount) === undefined);
  return evidence;
}

interface Location {
  hasBox: boolean;
  hasOffsets: boolean;
  hasPage: boolean;
  isWordDocument: boolean;
}

function judgeLocation(location: Location): { status: AnchorStatus; reason?: string } {
  const { hasBox, hasOffsets, hasPage, isWordDocument } = location;
  if (hasBox || (isWordDocument && hasOffsets)) return { status: 'ok' };
  if (hasOffsets) return { status: 'approximate', reason: '仅有文本偏移或页码，缺少页面框坐标' };
  if (hasPage) return { status: 'approximate', reason: '仅有页码，缺少可靠位置框' };
  return { status: 'missing', reason: '缺少文本偏移、页码和页面框坐标' };
}

/**
 * Never fails on a malformed match: what can't be read is left out or takes its default. `documentKindOf`
 * tells the kind of document by its file name.
 */
export function toMinimalDetectionEntity(
  match: PIIMatch,
  index: number,
  documentKindOf: (fileName: string) => string,
): MinimalDetectionEntity {
  const fields = fieldsOf(match) ?? {};
  const meta = fieldsOf(fields.meta) ?? {};
  const position = fieldsOf(fields.position);
  const start = parsedNumberOf(position?.start);
  const end = parsedNumberOf(position?.end);
  const pageNumber = parsedNumberOf(fields.pageNumber);
  const bbox = boxOf(meta.bbox);
  const allBoxes = Array.isArray(meta.bboxes) ? meta.bboxes.flatMap((box) => boxOf(box) ?? []) : undefined;
  const bboxes = allBoxes?.length ? allBoxes.slice(0, MOST_BOXES) : undefined;
  const place = known({ start, end, pageNumber, bbox, bboxes });
  const snapshot = Object.keys(place).length > 0 ? place : undefined;
  const { detectionSource, operationSource } = readSources(fields, meta);

  const fileName = filledTextOf(meta.fileName) ?? filledTextOf(meta.sourceFile) ?? '';
  const judged = judgeLocation({
    hasBox: Boolean(bbox || bboxes),
    hasOffsets: start !== undefined && end !== undefined && end >= start,
    hasPage: pageNumber !== undefined,
    isWordDocument: documentKindOf(fileName) === 'docx',
  });
  const givenStatus = ANCHOR_STATUSES.includes(meta.anchorStatus as string)
    ? (meta.anchorStatus as AnchorStatus)
    : undefined;
  const anchor = known({
    status: givenStatus ?? judged.status,
    reason: filledTextOf(meta.anchorReason) ?? (givenStatus ? undefined : judged.reason),
    pageNumber,
    bbox,
    bboxes,
  });

  return known({
    entityId: filledTextOf(meta.entityId) ?? `pii-${index + 1}`,
    type: filledTextOf(fields.type) ?? 'unknown',
    text: textOf(fields.original),
    normalized: filledTextOf(meta.normalized),
    start,
    end,
    confidence: parsedNumberOf(fields.confidence),
    detectionSource,
    operationSource,
    sourceChain: readChain(meta, detectionSource, snapshot),
    evidence: readEvidence(fields, meta, allBoxes ? allBoxes.length : bbox ? 1 : 0, pageNumber),
    anchors: [anchor],
    meta: { legacyType: 'PIIMatch', ...meta },
  });
}
