// How much the user has decided to leave readable: a number, never the texts.

import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { onKeptPages } from '#renderer/review/pages/findings/masked-entities.ts';
import {
  isApproximateFallbackBox,
  isMovedOff,
  leftBoxesOf,
  pageBoxesOf,
  storedBoxesOf,
} from '#renderer/review/pages/geometry/entity-boxes.ts';
import { rectCoverageRatio } from '#renderer/review/pages/geometry/rects.ts';
import { classifyOccurrenceCover, coverageOf } from '#renderer/review/pages/tools/text/occurrences.ts';
import { marksBeside } from '#renderer/views/sheet-review/draft/marks.ts';
import {
  type BatchItem,
  findingsDraftOf,
  pageDraftOf,
  sheetDraftOf,
} from '#renderer/workbench/documents/batch-item.ts';
import { knownMetrics } from '#renderer/workbench/kinds/audit/page-documents.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { freeParts } from '#shared/free-parts.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import { doAtOnce } from '#shared/long-work.ts';
import { isRejectedEntity, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { useReadableTexts } from '../settings/readable-texts.ts';
import type { ExportNotice } from './export-notices.ts';

interface Place {
  isLeft: boolean;
  cell: string;
  start: number;
  end: number;
}

/** Where the user drew a region without a text, there may have been none before he moved it. */
const leavesText = (entity: ReviewEntity) =>
  isMovedOff(entity) && !(hasOnlyLabel(entity) && isUserAddedEntity(entity));

/** Of a place that the user has drawn over. A round mask leaves its corners bare. */
const DRAWN_OVER_FROM = 0.9;

const hasPlaceInText = ({ startOffset, endOffset }: ReviewEntity) =>
  startOffset >= 0 && endOffset > startOffset;

/** Whether rectangles that the user has drawn lie over all that a mark was taken from. */
function drawnOverTest(item: BatchItem, entities: readonly ReviewEntity[]): (left: ReviewEntity) => boolean {
  const metrics = knownMetrics(item);
  const drawn = entities
    .filter((entity) => isUserAddedEntity(entity) && !isRejectedEntity(entity) && !hasPlaceInText(entity))
    .flatMap((entity) => pageBoxesOf(entity, metrics))
    .filter(({ shape }) => shape === 'rect');
  return (left) => {
    // Its text may stand beside its box, too.
    if (isApproximateFallbackBox(left)) return false;
    const own = pageBoxesOf(left, metrics);
    const bare = isRejectedEntity(left) ? [...own, ...(left.meta.movedFrom ?? [])] : leftBoxesOf(left);
    const isCovered = (box: PageBox) =>
      rectCoverageRatio(
        box,
        drawn.filter(({ pageNumber }) => pageNumber === box.pageNumber),
      ) > DRAWN_OVER_FROM;
    return bare.length > 0 && own.length === storedBoxesOf(left).length && bare.every(isCovered);
  };
}

/**
 * Whether a mark without a place in the text was deleted where the same text was deleted with one: who keeps that readable
 * before the export leaves a second mark there.
 */
function deletedTwiceTest(
  item: BatchItem,
  entities: readonly ReviewEntity[],
): (left: ReviewEntity) => boolean {
  const metrics = knownMetrics(item);
  const isDeletedHere = (entity: ReviewEntity) => isRejectedEntity(entity) && !isMovedOff(entity);
  const coverage = coverageOf(
    entities.filter((entity) => isDeletedHere(entity) && hasPlaceInText(entity)),
    metrics,
  );
  return (left) => {
    if (!isDeletedHere(left) || hasPlaceInText(left) || !left.text || isApproximateFallbackBox(left))
      return false;
    const boxes = pageBoxesOf(left, metrics);
    if (boxes.length === 0) return false;
    return !!classifyOccurrenceCover({ pageNumber: boxes[0].pageNumber, boxes }, left, coverage);
  };
}

function placesOf(item: BatchItem, isPainted: boolean): Place[] {
  const sheet = sheetDraftOf(item);
  if (sheet) {
    const left = sheet.entities.filter(({ deleted }) => deleted);
    // What a formula holds is shown by its cell.
    return doAtOnce(marksBeside(sheet.entities, left))
      .filter(({ target, selected, deleted }) => target !== 'formula' && (selected || deleted))
      .map(({ sheetId, cellRef, start, end, deleted }) => ({
        ...{ isLeft: deleted, cell: `${sheetId} ${cellRef}`, start, end },
      }));
  }
  const entities = findingsDraftOf(item)?.entities ?? [];
  const leaving = onKeptPages(entities, pageDraftOf(item)?.deletedPageNumbers ?? []);
  const isDrawnOver = pageDraftOf(item) ? drawnOverTest(item, leaving) : () => false;
  const isDeletedTwice = pageDraftOf(item) ? deletedTwiceTest(item, leaving) : () => false;
  return leaving.flatMap((entity) => {
    const isLeft = isRejectedEntity(entity) || (isPainted && leavesText(entity));
    if (isLeft && (isDrawnOver(entity) || isDeletedTwice(entity))) return [];
    return { isLeft, cell: '', start: entity.startOffset, end: entity.endOffset };
  });
}

/**
 * A mark that was deleted in favour of another one over the same text leaves nothing readable.
 * @param isPainted Masks are painted where the marks are. In a text they are written wherever the text stands.
 */
export function countLeftReadable(item: BatchItem, isPainted = false): number {
  let count = sheetDraftOf(item) ? useReadableTexts().countConsented(item.id) : 0;
  for (const places of groupBy(placesOf(item, isPainted), ({ cell }) => cell).values()) {
    const left = places.filter(({ isLeft }) => isLeft);
    if (left.length === 0) continue;
    const masked = new Uint8Array(Math.max(0, ...left.map(({ end }) => end)));
    for (const { isLeft, start, end } of places) if (!isLeft && start >= 0) masked.fill(1, start, end);
    const seen = new Set<string>();
    for (const place of left) {
      const key = `${place.start}:${place.end}`;
      // Seals and signatures have no place in a text.
      const hasText = place.start >= 0 && place.end > place.start;
      if (hasText && (seen.has(key) || freeParts(masked, place).length === 0)) continue;
      seen.add(key);
      count++;
    }
  }
  return count;
}

export function leftReadableNoticesOf(count: number): ExportNotice[] {
  if (count === 0) return [];
  const text = '审查时删除或移开了这些标记，或在导出前选择保留。它们在导出文件中仍可读到。';
  return [{ tone: 'info', title: `${count} 处按您的选择保留原文`, text }];
}
