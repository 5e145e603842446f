// A Markdown finding on its way into the review, and on its way out.
import { splitBlankEdges } from '#renderer/review/model/entities/text/blank-text.ts';
import { makePseudonymKey } from '#renderer/review/model/entity-keys.ts';
import type { PseudonymEntryMap } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { IncomingEntity, ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { asUserAdded } from '#renderer/review/screen/review-state.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import type { ReviewSettings, SerializedMarkdownEntity } from '../review-contract.ts';
import {
  type MarkdownPlace,
  mapMarkdownScanToSource,
  mapMarkdownSourceToScan,
  markdownPlaceMeta,
  type SourceMap,
  scannedTextAt,
} from './markdown-coordinates.ts';
import { collectExactTextMatches } from './text-matches.ts';

const DEFAULT_SCORE = 0.8;
const SEARCH_MARGINS = [0, 512];

type PseudonymChoice = Pick<ReviewSettings, 'enablePseudonymization' | 'pseudonymStyle'>;

function onlyOccurrenceNear(source: string, text: string, { start, end }: TextSpan): TextSpan | undefined {
  for (const margin of SEARCH_MARGINS) {
    const from = Math.max(0, start - margin);
    const found = collectExactTextMatches(source.slice(from, end + margin), text);
    if (found.length === 1) return { start: from + found[0].start, end: from + found[0].end };
  }
  return undefined;
}

/** The export goes by the scanned offsets, so a finding only moves when these are plainly wrong. */
function exactPlace(source: string, map: SourceMap, text: string, stated: MarkdownPlace) {
  const mapped = mapMarkdownScanToSource(map, stated.scan);
  if (!mapped) return source.slice(stated.source.start, stated.source.end) === text ? stated : undefined;
  if (scannedTextAt(source, map, mapped) === text) return { ...mapped, region: stated.region };
  const occurrence = onlyOccurrenceNear(source, text, stated.source);
  return occurrence && mapMarkdownSourceToScan(map, occurrence);
}

export function normalizeMarkdownReviewEntity(
  finding: IncomingEntity,
  index: number,
  source: string,
  map: SourceMap,
): ReviewEntity {
  const { meta = {}, position } = finding;
  const written = finding.original || finding.text || '';
  const { core: text, leading, trailing } = splitBlankEdges(written);
  const trimmed = (start: number, end = start + written.length): TextSpan => ({
    start: start + leading,
    end: Math.max(start + leading, end - trailing),
  });
  const scanStart =
    meta.markdownScanStart ?? finding.scanStart ?? position?.start ?? finding.startOffset ?? 0;
  const scan = trimmed(
    scanStart,
    meta.markdownScanEnd ?? finding.scanEnd ?? position?.end ?? finding.endOffset,
  );
  const mapped = mapMarkdownScanToSource(map, scan);
  const sourceStart = meta.markdownSourceStart ?? finding.sourceStart;
  const stated: MarkdownPlace = {
    scan,
    source:
      sourceStart === undefined
        ? (mapped?.source ?? scan)
        : trimmed(sourceStart, meta.markdownSourceEnd ?? finding.sourceEnd),
    region: meta.region || finding.region || mapped?.region || 'text',
  };
  const exact = exactPlace(source, map, text, stated);
  const place = exact ?? stated;

  const statuses = [finding.reviewState?.status, meta.reviewState?.status];
  const deleted = finding.deleted === true || statuses.includes('rejected');
  const isAdded = finding.userAdded || statuses.includes('user-added') || statuses.includes('user_added');
  const type = finding.type || 'other';
  // What the stored form says beside `meta` would outlive the user's next decision.
  const { reviewState: _state, userAdded: _added, ...fields } = finding;
  const entity: ReviewEntity = {
    ...fields,
    id: finding.id || `markdown-entity-${index + 1}`,
    type,
    text,
    original: text,
    startOffset: place.source.start,
    endOffset: place.source.end,
    score: finding.score ?? finding.confidence ?? DEFAULT_SCORE,
    masked: finding.masked || generateMaskedText(type, text),
    deleted,
    confirmed: finding.confirmed === true,
    region: place.region,
    meta: { source: 'markdown', ...meta, ...markdownPlaceMeta(place, !!exact) },
  };
  return isAdded && !deleted ? asUserAdded(entity, meta.reviewState?.note) : entity;
}

export function scanSpanOf({ meta, startOffset, endOffset }: ReviewEntity): TextSpan {
  return { start: meta.markdownScanStart ?? startOffset, end: meta.markdownScanEnd ?? endOffset };
}

export function serializeMarkdownEntity(
  entity: ReviewEntity,
  { enablePseudonymization, pseudonymStyle }: PseudonymChoice,
  entries: PseudonymEntryMap,
): SerializedMarkdownEntity {
  const scan = scanSpanOf(entity);
  const entry =
    entries.get(entity.canonicalKey ?? '') ?? entries.get(makePseudonymKey(entity.type, entity.text));
  const usePseudonym =
    enablePseudonymization && (pseudonymStyle !== 'selective' || entry?.action === 'pseudonym');
  const isChosen = entry && (entry.locked || entry.currentValue !== entry.autoValue);
  return {
    ...entity,
    startOffset: scan.start,
    endOffset: scan.end,
    sourceStart: entity.startOffset,
    sourceEnd: entity.endOffset,
    scanStart: scan.start,
    scanEnd: scan.end,
    confidence: entity.score ?? DEFAULT_SCORE,
    normalizedText: normalizeEntityIdentityText(entity.text),
    contextBefore: entity.selectionContextBefore ?? '',
    contextAfter: entity.selectionContextAfter ?? '',
    textHash: entity.meta.textHash ?? '',
    userAdded: isUserAddedEntity(entity),
    usePseudonym,
    customReplacement: usePseudonym && isChosen ? entry.currentValue : '',
  };
}
