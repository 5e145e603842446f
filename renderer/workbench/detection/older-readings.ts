// Earlier versions left some places of a Markdown file out. A review that was saved by one goes on with all of it.
import { defineStore } from 'pinia';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { regionsLeftOut } from '#shared/markdown/left-out.ts';
import type { MarkdownRegion, MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import { type BatchItem, findingsDraftOf } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { filterToEnabledTypes } from '../documents/entity-choices.ts';
import { showToast } from '../documents/notices.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { textKindOf } from '../kinds/document-kinds.ts';
import { getItemEntities } from '../kinds/item-facts.ts';
import { useEntityScope } from './entity-scope.ts';
import { useFurtherRecognition } from './further-recognition.ts';
import { dropTextsDeletedInProject } from './project-deletions.ts';
import { detectOnly, type ItemRequest, useDetectionRequests } from './requests.ts';
import { trimEntityText } from './trim-entity-text.ts';

type KeepSaved = (change: () => void) => Promise<void>;
type Reading = Pick<MarkdownSourceSidecar, 'regions'>;

/** Leads from the scanned text of one reading to that of another, for texts that both have. */
function moverBetween(before: Reading, now: Reading): (span: TextSpan) => TextSpan | undefined {
  const keyOf = ({ kind, sourceStart, sourceEnd, scanStart, scanEnd }: MarkdownRegion) =>
    [kind, sourceStart, sourceEnd, scanEnd - scanStart].join();
  const places = new Map(now.regions.map((region) => [keyOf(region), region.scanStart]));
  const move = (offset: number): number | undefined => {
    const region =
      before.regions[firstPassing(before.regions.length, (at) => before.regions[at].scanEnd > offset)];
    const start = region && places.get(keyOf(region));
    return start === undefined || offset < region.scanStart ? undefined : offset - region.scanStart + start;
  };
  return ({ start, end }) => {
    const [first, last] = [move(start), move(end - 1)];
    return first === undefined || last === undefined ? undefined : { start: first, end: last + 1 };
  };
}

function movedTo(entity: ReviewEntity, { start, end }: TextSpan): ReviewEntity {
  const meta = { ...entity.meta, markdownScanStart: start, markdownScanEnd: end };
  return { ...entity, startOffset: start, endOffset: end, meta };
}

function isInside({ meta }: PIIMatch, regions: readonly MarkdownRegion[]): boolean {
  const start = Number(meta.markdownSourceStart);
  return regions.some(({ sourceStart, sourceEnd }) => start >= sourceStart && start < sourceEnd);
}

export const useOlderReadings = defineStore('workbench-older-readings', () => {
  const documents = useDocuments();
  const review = useActiveReview();
  const scope = useEntityScope();
  const requests = useDetectionRequests();
  const further = useFurtherRecognition();

  /**
   * Until that is done, and wherever it isn't possible, the export empties what was left out. `keepSaved` makes the
   * change, of which the user is not to be asked whether it is saved.
   */
  async function readLeftOut(items: readonly BatchItem[], keepSaved: KeepSaved): Promise<void> {
    for (const item of items) {
      const { markdownSourceSidecar: before, detectStatus } = item;
      if (!before || before.readsAll || detectStatus !== 'ready' || further.isRunning(item)) continue;
      if (documents.findItemById(item.id) !== item) continue;
      further.showWaiting(item, '正在补充识别较早版本未读取的内容，完成后可导出');
      await further.begin(item, (signal) => readAnew(item, before, keepSaved, signal)).catch(() => {});
      further.clearStatus(item);
    }
  }

  async function readAnew(
    item: BatchItem,
    before: MarkdownSourceSidecar,
    keepSaved: KeepSaved,
    signal: AbortSignal,
  ): Promise<void> {
    const request = requests.requestFor(item, 'detectOnly_left_out', scope.searchedTypesOf(item));
    const result = await detectOnly(request, signal);
    await keepSaved(() => {
      if (!signal.aborted) takeReading(item, before, result, request);
    });
  }

  function takeReading(
    item: BatchItem,
    before: MarkdownSourceSidecar,
    result: DetectOnlyResult,
    request: ItemRequest,
  ): void {
    const now = result.markdownSourceSidecar;
    if (!now) return;
    review.syncActiveReviewIntoItem();
    const move = moverBetween(before, now);
    const reviewed = findingsDraftOf(item)?.entities ?? [];
    const moved = reviewed.flatMap((entity) => {
      const place = move({ start: entity.startOffset, end: entity.endOffset });
      return place ? movedTo(entity, place) : [];
    });
    if (moved.length < reviewed.length) return;

    const known = getItemEntities(item).length;
    const kind = textKindOf(item);
    const leftOut = regionsLeftOut(before, now);
    const found = filterToEnabledTypes(
      kind.detection.takeResult(item, result, request),
      scope.searchedTypesOf(item),
    )
      .filter((match) => isInside(match, leftOut))
      .map(trimEntityText);
    review.editFindings(item, (draft) =>
      kind.withFindings(item, { ...draft, entities: moved }, found, false),
    );
    dropTextsDeletedInProject(item);
    const added = getItemEntities(item).length - known;
    if (added > 0)
      showToast(
        `《${item.file.name}》的审查由较早的版本保存，已补充读取注释、代码块名称等处，新增识别 ${added} 处，请核对`,
        'info',
      );
  }

  return { readLeftOut };
});
