import type { PageBox, PIIMatch, PositionSnapshot } from '#shared/entities/pii-match.ts';

export type AnchorStatus = 'ok' | 'approximate' | 'missing';
export type EntityRisk = 'must_redact' | 'suggest_redact' | 'review' | 'ignore';

export interface EntitySourceStep {
  phase: string;
  source: string;
  action: string;
  reason?: string;
  positionSnapshot?: PositionSnapshot;
}

export interface EntityAnchor {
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
  risk?: EntityRisk;
  detectionSource: string;
  operationSource?: string;
  sourceChain: EntitySourceStep[];
  evidence: Record<string, unknown>;
  anchors: [EntityAnchor];
  meta: Record<string, unknown>;
}

export const MANUAL_OPERATION_SOURCES: ReadonlySet<string> = new Set([
  'manual',
  'user',
  'project-panel',
  'project_panel',
  'imported_feedback',
  'auto_rule',
]);

const RISKS: readonly string[] = ['must_redact', 'suggest_redact', 'review', 'ignore'];
const ANCHOR_STATUSES: readonly string[] = ['ok', 'approximate', 'missing'];
const MOST_BOXES = 8;
const MOST_STEPS = 16;
const PREVIEW_LENGTH = 48;
const CONTEXT_LENGTH = 80;
const FURTHER_IMAGE = /\.(?:bmp|webp)$/i;

type Fields = Record<string, unknown>;

function fieldsOf(value: unknown): Fields | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : undefined;
}

function textOf(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined;
}

function numberOf(value: unknown): number | undefined {
  if (value === null || value === undefined || value === '' || typeof value === 'object') return undefined;
  const number = Number(value);
  return Number.isFinite(number) ? number : undefined;
}

function boxOf(value: unknown): PageBox | undefined {
  const box = fieldsOf(value);
  const x = numberOf(box?.x);
  const y = numberOf(box?.y);
  const width = numberOf(box?.width);
  const height = numberOf(box?.height);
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
  const source = textOf(meta.source);
  const isManual = source !== undefined && MANUAL_OPERATION_SOURCES.has(source);
  return {
    operationSource:
      textOf(meta.operationSource) ??
      (isManual ? source : undefined) ??
      (meta.manual === true ? 'manual' : undefined),
    detectionSource:
      textOf(meta.detectionSource) ?? (isManual ? undefined : source) ?? textOf(match.source) ?? 'unknown',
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
        phase: textOf(step.phase) ?? 'detect',
        source: textOf(step.source) ?? source,
        action: textOf(step.action) ?? 'detected',
        reason: textOf(step.reason),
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
  const context = textOf(match.context) ?? textOf(meta.context);
  fill('previewText', textOf(match.original)?.slice(0, PREVIEW_LENGTH), !textOf(evidence.previewText));
  fill('contextPreview', context?.slice(0, CONTEXT_LENGTH), !textOf(evidence.contextPreview));
  fill('pageNumber', pageNumber, numberOf(evidence.pageNumber) === undefined);
  fill('bboxCount', boxCount || undefined, numberOf(evidence.bboxCount) === undefined);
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
  const start = numberOf(position?.start);
  const end = numberOf(position?.end);
  const pageNumber = numberOf(fields.pageNumber);
  const bbox = boxOf(meta.bbox);
  const allBoxes = Array.isArray(meta.bboxes) ? meta.bboxes.flatMap((box) => boxOf(box) ?? []) : undefined;
  const bboxes = allBoxes?.length ? allBoxes.slice(0, MOST_BOXES) : undefined;
  const place = known({ start, end, pageNumber, bbox, bboxes });
  const snapshot = Object.keys(place).length > 0 ? place : undefined;
  const { detectionSource, operationSource } = readSources(fields, meta);

  const fileName = textOf(meta.fileName) ?? textOf(meta.sourceFile) ?? '';
  const kind = FURTHER_IMAGE.test(fileName) ? 'image' : documentKindOf(fileName);
  const judged = judgeLocation({
    hasBox: Boolean(bbox || bboxes),
    hasOffsets: start !== undefined && end !== undefined && end >= start,
    hasPage: pageNumber !== undefined,
    isWordDocument: kind === 'docx',
  });
  const givenStatus = ANCHOR_STATUSES.includes(meta.anchorStatus as string)
    ? (meta.anchorStatus as AnchorStatus)
    : undefined;
  const anchor = known({
    status: givenStatus ?? judged.status,
    reason: textOf(meta.anchorReason) ?? (givenStatus ? undefined : judged.reason),
    pageNumber,
    bbox,
    bboxes,
  });

  const risk = textOf(meta.risk);
  return known({
    entityId: textOf(meta.entityId) ?? `pii-${index + 1}`,
    type: textOf(fields.type) ?? 'unknown',
    text: typeof fields.original === 'string' ? fields.original : '',
    normalized: textOf(meta.normalized),
    start,
    end,
    confidence: numberOf(fields.confidence),
    risk: risk && RISKS.includes(risk) ? (risk as EntityRisk) : undefined,
    detectionSource,
    operationSource,
    sourceChain: readChain(meta, detectionSource, snapshot),
    evidence: readEvidence(fields, meta, allBoxes ? allBoxes.length : bbox ? 1 : 0, pageNumber),
    anchors: [anchor],
    meta: { legacyType: 'PIIMatch', ...meta },
  });
}
