// The findings that the user adds.
import { containsEntity, isSameType } from '#renderer/review/model/entities/conflicts/nesting.ts';
import {
  isPictureEntity,
  normalizeEntityFocusText,
} from '#renderer/review/model/entities/entity-identity.ts';
import { docxRegionAt } from '#renderer/review/model/entities/text/docx-line-region.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { asUserAdded } from '#renderer/review/screen/review-state.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isUserOriginEntity } from '#shared/workspace/finding-origin.ts';
import { SpanIndex } from '../marks/span-index.ts';
import type { SurfaceSelection } from '../surface-contract.ts';
import { mapMarkdownSourceToScan, markdownPlaceMeta, scannedTextAt } from './markdown-coordinates.ts';
import { isEntityInvalidOccurrence } from './renderable.ts';
import { type ReviewedText, selectionContexts } from './reviewed-text.ts';

/** All that a finding at a stretch of the text has, whatever its type. */
export type Spot = Pick<
  ReviewEntity,
  | 'text'
  | 'startOffset'
  | 'endOffset'
  | 'region'
  | 'meta'
  | 'selectionContextBefore'
  | 'selectionContextAfter'
>;

/** An occurrence in a line that was read in a picture. Its offsets are made up, behind the text. */
export interface PictureMatch extends TextSpan {
  source: 'image_ocr';
  imagePath: string;
  imageIndex: number;
  lineIndex: number;
  /** In the line. */
  offset: number;
  /** As the line writes it. */
  text: string;
  /** Among the places of the line that write it so. */
  occurrence: number;
  lineText: string;
}

let lastStamp = 0;

/** The time in milliseconds, but never the same twice: ids are made of it. */
export function idStamp(): number {
  lastStamp = Math.max(Date.now(), lastStamp + 1);
  return lastStamp;
}

/** The text is the one that the export will look for. None: a stretch of Markdown that can't be replaced. */
export function spotAt(
  { text, markdown }: ReviewedText,
  span: TextSpan & Partial<SurfaceSelection>,
): Spot | undefined {
  const { start, end, tableScan } = span;
  const common = { startOffset: start, endOffset: end, ...selectionContexts(text, span) };
  if (!markdown) {
    const written = text.slice(start, end);
    const line = docxRegionAt(text, start, written);
    return { ...common, text: written, region: line.region, meta: { ...line } };
  }
  const source = { start, end };
  const place = tableScan
    ? { source, scan: tableScan, region: 'table' }
    : mapMarkdownSourceToScan(markdown, source);
  if (!place) return undefined;
  const scanned = (tableScan && span.text) || scannedTextAt(text, markdown, place);
  return { ...common, text: scanned, region: place.region, meta: markdownPlaceMeta(place) };
}

export function pictureSpotOf(match: PictureMatch): Spot {
  const meta = {
    region: 'image_ocr',
    imagePath: match.imagePath,
    ocrLineIndex: match.lineIndex,
    ocrOccurrenceIndex: match.occurrence,
    ocrLineText: match.lineText,
  };
  return { text: match.text, startOffset: match.start, endOffset: match.end, region: 'image_ocr', meta };
}

export function missedFinding(id: string, spot: Spot, type: string, note?: string): ReviewEntity {
  return asUserAdded({ ...spot, id, type, score: 1, masked: generateMaskedText(type, spot.text) }, note);
}

export function findSelectionEntity(
  entities: readonly ReviewEntity[],
  wanted: ReviewEntity,
): { entity: ReviewEntity; mode: 'active' | 'deleted' } | undefined {
  const text = normalizeEntityFocusText(wanted.text);
  const here = entities.filter(
    (entity) =>
      entity.startOffset === wanted.startOffset &&
      entity.endOffset === wanted.endOffset &&
      normalizeEntityFocusText(entity.text) === text,
  );
  const active = here.find((entity) => !isEntityInvalidOccurrence(entity) && isSameType(entity, wanted));
  if (active) return { entity: active, mode: 'active' };
  const deleted = here.find((entity) => entity.deleted);
  return deleted && { entity: deleted, mode: 'deleted' };
}

/** Without what the user had added at their very place, under another type. */
export function absorbSelectionOverlaps(
  entities: readonly ReviewEntity[],
  added: readonly ReviewEntity[],
): ReviewEntity[] {
  const index = new SpanIndex(
    added.map((entity) => ({ start: entity.startOffset, end: entity.endOffset, entity })),
  );
  const isAbsorbed = (old: ReviewEntity) =>
    !isEntityInvalidOccurrence(old) &&
    !isPictureEntity(old) &&
    isUserOriginEntity(old) &&
    [...index.overlapping({ start: old.startOffset, end: old.endOffset })].some(
      ({ entity }) => containsEntity(entity, old) && containsEntity(old, entity) && !isSameType(entity, old),
    );
  return entities.filter((entity) => !isAbsorbed(entity));
}

export function typedTextOf({ text, type }: TypedText): TypedText {
  return { text: text.trim(), type: type.trim() || 'other' };
}
