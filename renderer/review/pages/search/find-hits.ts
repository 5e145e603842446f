// One list of hits out of the file's own text, the recognised pages and the findings' texts.
import {
  getEffectiveEntityText,
  getOcrTextCorrection,
} from '#renderer/review/model/entities/ocr-correction.ts';
import { foldPunctuation } from '#renderer/review/model/entities/text/blank-text.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { centreXOf, centreYOf, holdsCentre, scaleRect, shareWithin } from '#shared/geometry/box-math.ts';
import type { PlacedBox, Rect } from '#shared/geometry/boxes.ts';
import { estimateCharRangeGeometry } from '#shared/geometry/char-ranges.ts';
import { groupBy } from '#shared/group-by.ts';
import type { PdfRegionEvidence } from '#shared/pdf/canonical-sidecar.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { sourceBoxesOf } from '../geometry/duplicates.ts';
import { isApproximateFallbackBox } from '../geometry/entity-boxes.ts';
import { grownRect } from '../geometry/rects.ts';
import { shownPagesOf } from '../overlay/by-page.ts';
import type { MetricsByPage, PageHit, TextPlace } from '../surface-contract.ts';

const TOLERANCE = 2;

export interface HitContext {
  entities: readonly ReviewEntity[];
  /** It has no text of its own, and what was recognised may be gone in a review that was opened again. */
  isPicture?: boolean;
  /** Organisations that stay readable this round: their places are no hits. */
  exempted?: readonly ReviewEntity[];
  regionEvidence?: readonly PdfRegionEvidence[];
  deletedPages?: readonly number[];
}

/** A text that is known to stand at some boxes. */
interface Label {
  form: string;
  boxes: PlacedBox[];
  isEntity: boolean;
  /** It holds over what the page's text or OCR says there. */
  overrides: boolean;
  /** The page's own text may not have it. */
  isSearched: boolean;
}

/** Texts and queries are compared in this form, in which a full stop has but one width as well. */
export const searchFormOf = (text: string): string => normalizeRuleMatchText(foldPunctuation(text));

function labelsOf(
  { entities, isPicture, regionEvidence = [] }: HitContext,
  metrics: MetricsByPage,
  query: string,
): Label[] {
  const ofEntities = entities.flatMap((entity): Label[] => {
    if (shownPagesOf(entity).length === 0 || isApproximateFallbackBox(entity)) return [];
    const form = searchFormOf(getEffectiveEntityText(entity));
    const overrides = getOcrTextCorrection(entity) !== null;
    if (!overrides && !form.includes(query)) return [];
    const { meta } = entity;
    const isOnPicture =
      isPicture ||
      !!meta.ocrImageWidth ||
      (entity.region ?? meta.region) === 'image_ocr' ||
      meta.source === 'text_pdf_image_ocr';
    const isSearched = overrides || isOnPicture || meta.no_text_replace === true || isUserAddedEntity(entity);
    return [{ form, boxes: sourceBoxesOf(entity, metrics), isEntity: true, overrides, isSearched }];
  });
  const ofEvidence = regionEvidence.flatMap(({ text, bbox, pageNumber, pageWidth, pageHeight }): Label[] => {
    const page = metrics[pageNumber];
    if (!page) return [];
    const box = { ...scaleRect(bbox, page.width / pageWidth, page.height / pageHeight), pageNumber };
    return [{ form: searchFormOf(text), boxes: [box], isEntity: false, overrides: true, isSearched: true }];
  });
  return [...ofEntities, ...ofEvidence];
}

/** The part of a label's boxes, taken as one long line, where the query stands. */
function matchedBoxes({ form, boxes }: Label, query: string): PlacedBox[] {
  const start = [...form.slice(0, form.indexOf(query))].length;
  const total = boxes.reduce((sum, { width }) => sum + width, 0);
  const { offset, width } = estimateCharRangeGeometry(form, start, start + [...query].length, total);
  let passed = 0;
  return boxes.flatMap((box) => {
    const from = Math.max(0, offset - passed);
    const to = Math.min(box.width, offset + width - passed);
    passed += box.width;
    return to - from > 0.5 ? [{ ...box, x: box.x + from, width: to - from }] : [];
  });
}

function lookupOf(boxes: readonly PlacedBox[]): (box: PlacedBox) => boolean {
  const byPage = groupBy(boxes, ({ pageNumber }) => pageNumber);
  return (box) =>
    byPage.get(box.pageNumber)?.some((area) => holdsCentre(grownRect(area, TOLERANCE), box)) ?? false;
}

/** By the centres, not by touching: the same name in the next line is a hit of its own. */
function isSamePlace(a: Rect, b: Rect): boolean {
  const isClose = Math.abs(centreXOf(a) - centreXOf(b)) <= 4 && Math.abs(centreYOf(a) - centreYOf(b)) <= 4;
  return isClose || shareWithin(a, b) >= 0.5 || shareWithin(b, a) >= 0.5;
}

/** In the order of the pages. A place that several sources know counts once. */
export function buildPageHits(
  query: string,
  found: { text: readonly TextPlace[]; ocr: readonly TextPlace[] },
  context: HitContext,
  metrics: MetricsByPage,
): PageHit[] {
  const form = searchFormOf(query);
  if (!form) return [];
  const labels = labelsOf(context, metrics, form);
  const matching = labels.filter((label) => label.form.includes(form));
  const boxesOf = (list: Label[]) => list.flatMap(({ boxes }) => boxes);
  const isInEntity = lookupOf(boxesOf(matching.filter(({ isEntity }) => isEntity)));
  const isOverridden = lookupOf(
    boxesOf(labels.filter((label) => label.overrides && !label.form.includes(form))),
  );
  const isExempted = lookupOf(context.exempted?.flatMap((entity) => sourceBoxesOf(entity, metrics)) ?? []);
  const deleted = new Set(context.deletedPages);
  const byPage = new Map<number, PageHit[]>();

  function add({ pageNumber, boxes }: TextPlace, source: PageHit['source']): void {
    if (deleted.has(pageNumber) || boxes.every(isExempted)) return;
    if (source !== 'entity' && boxes.some(isOverridden)) return;
    const hits = byPage.get(pageNumber) ?? [];
    const isKnown = (hit: PageHit) => hit.boxes.some((known) => boxes.some((box) => isSamePlace(known, box)));
    if (source !== 'text' && hits.some(isKnown)) return;
    hits.push({ pageNumber, boxes, source, inEntity: boxes.every(isInEntity) });
    byPage.set(pageNumber, hits);
  }

  for (const place of found.text) add(place, 'text');
  for (const place of found.ocr) add(place, 'ocr');
  for (const label of matching.filter(({ isSearched }) => isSearched)) {
    for (const [pageNumber, boxes] of groupBy(matchedBoxes(label, form), (box) => box.pageNumber)) {
      add({ pageNumber, boxes }, 'entity');
    }
  }
  return [...byPage].sort(([a], [b]) => a - b).flatMap(([, hits]) => hits);
}
