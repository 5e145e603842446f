/*
 * Rewrites a match so that its detector, the hand that changed it, its history and its boxes are
 * found in fixed places. withNormalizedProvenance sorts the sources out first, because the chain
 * needs a name for its origin, and aligns the boxes last. Snapshots and evidence are therefore
 * taken from the boxes as they came in, before they are cut to a table cell. The input isn't
 * changed, and a chain that is already recorded is carried over, so a match can go through again.
 */
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type {
  MatchEvidence,
  PIIMatch,
  PIIMatchMeta,
  PositionSnapshot,
  SourceChainStep,
} from '#shared/entities/pii-match.ts';
import { intersectBoxes, isValidRect } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { isObject } from '#shared/unknown-values.ts';
import { isUserSource } from '#shared/workspace/finding-origin.ts';

const MAX_CHAIN_STEPS = 16;
const MAX_SNAPSHOT_BOXES = 8;

/**
 * Blank strings and other types become undefined, so that a chain of ?? moves on to the next
 * candidate.
 */
function trimmed(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined;
}

/** The numbers of a usable box and what says where it lies, or nothing. */
export function normalizedBox(value: unknown): PageBox | undefined {
  if (!isValidRect(value)) return undefined;
  const { x, y, width, height, pageNumber, shape }: PageBox = value;
  // Spreading false or undefined adds no key, so absent values leave no empty fields behind.
  return {
    x,
    y,
    width,
    height,
    ...(Number.isFinite(pageNumber) && { pageNumber }),
    ...(trimmed(shape) && { shape }),
  };
}

function validBoxes(list: unknown): PageBox[] {
  return Array.isArray(list) ? list.map(normalizedBox).filter((box) => box !== undefined) : [];
}

function snapshotOf({ position, pageNumber, meta }: PIIMatch): PositionSnapshot | undefined {
  const bbox = normalizedBox(meta?.bbox);
  // Unusable boxes are dropped before the cut, so they don't use up the eight places.
  const bboxes = validBoxes(meta?.bboxes).slice(0, MAX_SNAPSHOT_BOXES);
  const snapshot: PositionSnapshot = {
    ...(Number.isFinite(position?.start) && { start: position.start }),
    ...(Number.isFinite(position?.end) && { end: position.end }),
    ...(Number.isFinite(pageNumber) && { pageNumber }),
    ...(bbox && { bbox }),
    ...(bboxes.length > 0 && { bboxes }),
  };
  // An empty snapshot becomes undefined, which lets callers leave out the key.
  return Object.keys(snapshot).length > 0 ? snapshot : undefined;
}

function chainOf(match: PIIMatch, origin: string): SourceChainStep[] {
  const snapshot = snapshotOf(match);
  const recorded: unknown = match.meta?.sourceChain;
  const steps = (Array.isArray(recorded) ? recorded : [])
    .filter((step): step is SourceChainStep => isObject(step))
    .slice(0, MAX_CHAIN_STEPS)
    .map((step) => {
      const own = isObject(step.positionSnapshot) ? step.positionSnapshot : undefined;
      const ownBox = normalizedBox(own?.bbox);
      // A step keeps the position it recorded; only one without its own gets the present position.
      const positionSnapshot = own ? { ...own, ...(ownBox && { bbox: ownBox }) } : snapshot;
      const reason = trimmed(step.reason);
      return {
        phase: trimmed(step.phase) ?? 'detect',
        source: trimmed(step.source) ?? origin,
        action: trimmed(step.action) ?? 'detected',
        ...(reason && { reason }),
        ...(positionSnapshot && { positionSnapshot }),
      };
    });
  // A match without usable steps gets a single one that says who detected it.
  if (steps.length > 0) return steps;
  return [
    { phase: 'detect', source: origin, action: 'detected', ...(snapshot && { positionSnapshot: snapshot }) },
  ];
}

function evidenceOf({ original, context, pageNumber, meta }: PIIMatch): MatchEvidence {
  const previewText = trimmed(original)?.slice(0, 48);
  const contextPreview = (trimmed(context) ?? trimmed(meta?.context))?.slice(0, 80);
  const bboxCount = Array.isArray(meta?.bboxes)
    ? validBoxes(meta.bboxes).length
    : Number(normalizedBox(meta?.bbox) !== undefined);
  // Evidence that is already there is spread last and wins over the values computed here.
  return {
    ...(previewText && { previewText }),
    ...(contextPreview && { contextPreview }),
    ...(Number.isFinite(pageNumber) && { pageNumber }),
    ...(bboxCount > 0 && { bboxCount }),
    ...(isObject(meta?.evidence) && meta.evidence),
  };
}

/** Keeps the boxes of a match the same at both levels, and inside the cell of a table drawn on the page. */
function withAlignedBoxes(match: PIIMatch): PIIMatch {
  const { meta } = match;
  const single = [meta.bbox, match.bbox].find(isObject);
  const list = [meta.bboxes, match.bboxes].find((boxes) => Array.isArray(boxes) && boxes.length > 0);
  if (!single && !list) return match;
  // Boxes are cut only for a table marked as visual whose cell is known.
  const cell = meta.visualTable && isObject(meta.tableCellBBox) ? meta.tableCellBBox : undefined;
  if (!cell) {
    const boxes = { ...(single && { bbox: single }), ...(list && { bboxes: list }) };
    return { ...match, ...boxes, meta: { ...meta, ...boxes } };
  }
  const bbox = single && intersectBoxes(single, cell);
  // A box with no part inside the cell yields undefined and drops out.
  const bboxes = list?.map((box) => intersectBoxes(box, cell)).filter((box) => box !== undefined) ?? [];
  const boxes = { ...(bbox && { bbox }), ...(bboxes.length > 0 && { bboxes }) };
  // The old boxes have to go first. If the cut leaves none, the spread below adds no key, and the
  // uncut ones would otherwise survive.
  const { bbox: _box, bboxes: _boxes, ...bareMatch } = match;
  const { bbox: _metaBox, bboxes: _metaBoxes, ...bareMeta } = meta;
  return { ...bareMatch, ...boxes, meta: { ...bareMeta, ...boxes } };
}

/** A copy of the match whose fields say in one way who found it, who changed it and where it stands. */
export function withNormalizedProvenance(match: PIIMatch): PIIMatch {
  const given: PIIMatchMeta = match.meta ?? {};
  const source = trimmed(given.source);
  // It names the hand behind the match instead of its detector.
  const byHand = isUserSource(source) ? source : undefined;
  // A recorded operation goes first, then a user source, then the manual flag.
  const operationSource =
    trimmed(given.operationSource) ?? byHand ?? (given.manual === true ? 'manual' : undefined);
  // A user source is passed over here, so the detector comes from the match itself if meta doesn't
  // name one.
  const detectionSource = (trimmed(given.detectionSource) ??
    (byHand ? undefined : source) ??
    trimmed(match.source)) as FindingSource | undefined;

  // Taken out so that an old source doesn't remain when no new one is set, as with a user source
  // and no known detector.
  const { source: _source, detectionSource: _detection, operationSource: _operation, ...rest } = given;
  return withAlignedBoxes({
    ...match,
    meta: {
      ...rest,
      ...(detectionSource && { source: detectionSource, detectionSource }),
      ...(operationSource && { operationSource }),
      ...(operationSource === 'manual' && { manual: true }),
      sourceChain: chainOf(match, detectionSource ?? operationSource ?? 'unknown'),
      evidence: evidenceOf(match),
    },
  });
}
