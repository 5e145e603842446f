// Findings whose text was read but whose place is unknown. An export can't mask them, so the user is told.

import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { isPageNumber, normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';
import { groupBy } from '#shared/group-by.ts';
import { comparePinyin } from '#shared/pinyin-order.ts';
import { isRejectedEntity, isUserAddedEntity } from '#shared/workspace/finding-origin.ts';

/**
 * Used for the label below and again where masks are matched, so both have to go by the same
 * string.
 */
const FORCED_REASON = 'forced_rule_unanchored';
/** In the order in which they are shown; any other reason follows under its own words. */
const REASON_LABELS: [reason: RegExp, label: string][] = [
  [/大段|表格/, '未定位（大段/表格文字）'],
  [/没有可验证的位置|未能匹配/, '未定位（未能匹配页面文字）'],
  [new RegExp(`^${FORCED_REASON}$`), '未定位（必遮值无有效坐标）'],
  [/^$/, '未定位'],
];

export interface UnlocatedEntity {
  id: string;
  anchorStatus: 'missing';
  type: string;
  text: string;
  pageNumber: number;
  anchorReason?: string;
}

export interface UnlocatedGroup {
  label: string;
  count: number;
  pages: number[];
}

export interface UnlocatedSummary {
  fileCount: number;
  /**
   * Counts findings, while `fileCount` leaves out the files that have none.
   */
  total: number;
  files: { fileId: string; fileName: string; total: number; groups: UnlocatedGroup[] }[];
  groups: UnlocatedGroup[];
}

/**
 * The first pattern that fits decides, so a reason with both 表格 and 未能匹配 gets the label for
 * tables. A missing reason is read as a blank one and gets the plain 未定位.
 */
function unlocatedReasonLabel(anchorReason = ''): string {
  const reason = anchorReason.trim();
  return REASON_LABELS.find(([pattern]) => pattern.test(reason))?.[1] ?? `未定位（${reason}）`;
}

/**
 * Labels outside the table share the rank after its last entry; the caller then sorts them by
 * pinyin.
 */
function unlocatedReasonOrder(label: string): number {
  const order = REASON_LABELS.findIndex(([, known]) => known === label);
  return order < 0 ? REASON_LABELS.length : order;
}

/**
 * The pattern's key stands in only for a finding without text that is marked as unanchored.
 */
function entityDisplayText({ original, text, meta }: IncomingEntity): string {
  return original || text || (meta?.forceDetectUnanchored && meta.forceDetectPatternKey) || '';
}

/**
 * A page that is missing or not valid becomes 1, so such a finding is listed, and matched with
 * masks, as one of page 1.
 */
export function entityPageNumber({ pageNumber, meta }: IncomingEntity): number {
  const page = Number(pageNumber ?? meta?.pageNumber ?? meta?.bbox?.pageNumber);
  return isPageNumber(page) ? page : 1;
}

/**
 * Masks and findings both get their key here; built in different ways, the two would not meet.
 */
function unlocatedIdentityKey(type: string, text: string): string {
  return `${normalizeEntityType(type)}|${normalizeEntityIdentityText(text)}`;
}

/**
 * A box without width or height covers nothing and doesn't count as a place.
 */
function hasUsableBox(...places: (PageBox | PageBox[] | undefined)[]): boolean {
  return places.flat().some((box) => box && box.width > 0 && box.height > 0);
}

function recordOf(entity: IncomingEntity, id: string): UnlocatedEntity {
  const text = entityDisplayText(entity);
  // A blank reason leaves the property out of the record, since spreading an empty string adds
  // nothing.
  const anchorReason = entity.meta?.anchorReason?.trim();
  return {
    id,
    anchorStatus: 'missing',
    type: entity.type || 'other',
    text,
    pageNumber: entityPageNumber(entity),
    ...(anchorReason && { anchorReason }),
  };
}

function isPlacedOnPdf({ meta, bbox, _splitBboxes }: IncomingEntity): boolean {
  return hasUsableBox(meta?.bbox, bbox, meta?.bboxes, _splitBboxes);
}

/**
 * A finding that has a usable box, was rejected or adjusted, or was decided on as a single
 * occurrence needs no further notice.
 */
function isOpenOnPdf(entity: IncomingEntity): boolean {
  const { meta } = entity;
  if (meta?.anchorStatus !== 'missing' || isPlacedOnPdf(entity) || isRejectedEntity(entity)) return false;
  return !meta.userAdjusted && !meta.rangeAdjusted && meta.reviewDecisionScope !== 'occurrence';
}

/** Each mask that the user drew settles one finding of its text: on its page, or a rule's value on any page. */
export function listPdfUnlocatedEntities(entities: readonly IncomingEntity[]): UnlocatedEntity[] {
  const masks = entities
    .filter((entity) => isUserAddedEntity(entity) && isPlacedOnPdf(entity) && !isRejectedEntity(entity))
    .map((entity) => ({
      page: entityPageNumber(entity),
      key: unlocatedIdentityKey(entity.type, entityDisplayText(entity)),
    }));
  // The groups ignore case, so a forced rule's value finds its mask in either case. Other findings
  // must still match the exact key and the page.
  const unused = groupBy(masks, ({ key }) => key.toLowerCase());
  return entities.flatMap((entity, index) => {
    if (!isOpenOnPdf(entity)) return [];
    // Made from the position in the full list, so the same finding gets another id when entries
    // before it come or go.
    const record = recordOf(entity, `pdf-unlocated-${index}`);
    const key = unlocatedIdentityKey(record.type, record.text);
    const alike = unused.get(key.toLowerCase()) ?? [];
    const at = alike.findIndex(
      (mask) =>
        record.anchorReason === FORCED_REASON || (mask.page === record.pageNumber && mask.key === key),
    );
    if (at < 0) return record;
    // Takes the mask out of the shared group, so it can't settle another finding: two open ones
    // with the same text and page and one mask leave one in the list.
    alike.splice(at, 1);
    return [];
  });
}

function groupUnlocatedByReason(records: readonly UnlocatedEntity[]): UnlocatedGroup[] {
  // Grouped by label, not by raw reason, so different reasons under one label are counted
  // together.
  return [...groupBy(records, ({ anchorReason }) => unlocatedReasonLabel(anchorReason))]
    .map(([label, group]) => ({
      label,
      count: group.length,
      pages: normalizePageNumberList(group.map(({ pageNumber }) => pageNumber)),
    }))
    .sort(
      (a, b) =>
        unlocatedReasonOrder(a.label) - unlocatedReasonOrder(b.label) || comparePinyin(a.label, b.label),
    );
}

export function summarizeUnlocatedEntities(
  sources: readonly { fileId?: string; fileName?: string; entities?: readonly UnlocatedEntity[] }[],
): UnlocatedSummary {
  // Substitute ids and names are given before files without findings are dropped. The third source
  // stays `file-2` and 文件3 even if the first two are empty.
  const files = sources
    .map(({ fileId, fileName, entities = [] }, index) => ({
      fileId: fileId || `file-${index}`,
      fileName: fileName || `文件${index + 1}`,
      total: entities.length,
      groups: groupUnlocatedByReason(entities),
    }))
    .filter(({ total }) => total > 0);
  const all = sources.flatMap(({ entities = [] }) => entities);
  // Page numbers of several files together would say nothing.
  const groups = groupUnlocatedByReason(all).map((group) =>
    files.length > 1 ? { ...group, pages: [] } : group,
  );
  return { fileCount: files.length, total: all.length, files, groups };
}
