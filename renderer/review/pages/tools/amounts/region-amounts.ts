// Reads the amounts inside a drawn region, and takes them back again.
import { computed, onScopeDispose, shallowRef, watch } from 'vue';
import type { RegionAmountRequest } from '#bridge/contract/pdf-review.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { DrawnBox } from '#renderer/review/pages/surface-contract.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import {
  type RegionAmountFailureCode,
  safeRegionAmountFailureCode,
} from '#shared/pdf/region-amount-rules.ts';
import type { ToolContext } from '../tool-context.ts';
import { evaluateCandidates } from './amount-candidates.ts';

const HISTORY_DEPTH = 20;

/**
 * A region goes from `drawing` through `choose` and `busy` to `done`. A failure also ends in
 * `done`, from where it can be tried again; `cancel` leads back to `idle` from anywhere.
 */
export type RegionAmountPhase = 'idle' | 'drawing' | 'choose' | 'busy' | 'done';

export interface RegionAmountFailure {
  code: RegionAmountFailureCode;
  retried: boolean;
}

export interface AmountSource {
  buffer(): Uint8Array | ArrayBuffer | null | undefined;
  watermarkHints(pageNumber: number): string[];
}

/** What the user has worked on since is no longer the recognition's to take back. */
const isUntouched = ({ deleted, meta }: ReviewEntity) =>
  !deleted && !meta.userAdjusted && !meta.ocrTextCorrection;

export function useRegionAmounts(
  { props, findings, blockedBy, deletedPageNumbers, notify }: ToolContext,
  { buffer, watermarkHints }: AmountSource,
) {
  const phase = shallowRef<RegionAmountPhase>('idle');
  const selection = shallowRef<DrawnBox | null>(null);
  const failure = shallowRef<RegionAmountFailure | null>(null);
  /** For each region that was read, the findings that it gave. */
  const history = shallowRef<readonly (readonly string[])[]>([]);
  const scope = () => props.ocrCacheKey || props.fileName;
  // Set only while an answer is awaited. An answer whose id no longer matches is dropped.
  let requestId: string | undefined;
  // Tries at the current region; a newly drawn one starts again at 0.
  let attempts = 0;

  // Leaves the history alone, so findings already added can still be undone.
  function cancel(): void {
    if (requestId) window.ipc?.invoke('pdf-review:cancel-region-amounts', requestId).catch(() => {});
    requestId = undefined;
    selection.value = failure.value = null;
    phase.value = 'idle';
  }

  function start(): void {
    if (blockedBy.value) return;
    cancel();
    phase.value = 'drawing';
  }

  function drawn(box: DrawnBox): void {
    selection.value = box;
    attempts = 0;
    phase.value = 'choose';
  }

  /** The back end has its own copy of a registered source, so the bytes travel only when that is gone. */
  async function ask(id: string, box: DrawnBox) {
    const request: RegionAmountRequest = {
      requestId: id,
      ocrCacheKey: scope(),
      pageNumber: box.pageNumber,
      region: scaleRect(box, 1 / box.page.width, 1 / box.page.height),
      watermarkHints: watermarkHints(box.pageNumber),
    };
    if (request.ocrCacheKey.startsWith('source:')) {
      const answer = await window.ipc?.invoke('pdf-review:region-amounts', request);
      // Only a source that is gone leads to the second request, and not if the user has cancelled
      // meanwhile. No answer at all is returned as it is.
      if (answer?.success || answer?.code !== 'SOURCE_UNAVAILABLE' || requestId !== id) return answer;
    }
    return window.ipc?.invoke('pdf-review:region-amounts', { ...request, pdfBuffer: buffer() ?? undefined });
  }

  async function recognize(): Promise<void> {
    const box = selection.value;
    // While busy, the phase isn't `choose` and the failure is null, so a second call does nothing.
    if (!box || blockedBy.value || (phase.value !== 'choose' && !failure.value)) return;
    const id = crypto.randomUUID();
    requestId = id;
    // The first try opens a group for its region and retries add to the same group, so one undo
    // takes back what all of them gave. Beyond 20 groups the oldest drops out and can't be undone
    // any more.
    if (attempts++ === 0) history.value = [...history.value, []].slice(-HISTORY_DEPTH);
    phase.value = 'busy';
    failure.value = null;
    // A rejected call is treated like a missing answer and ends as a failure below.
    const answer = await ask(id, box).catch(() => undefined);
    if (requestId !== id) return;
    requestId = undefined;

    let code = answer?.success ? undefined : safeRegionAmountFailureCode(answer?.code);
    if (answer?.success) {
      // Earlier tries at this region are passed along, to be told apart from findings that were
      // there before.
      const added = history.value.at(-1) ?? [];
      const { additions, left, failureCode } = evaluateCandidates(
        answer.result,
        findings.entities.value,
        `pdf-region-${id}`,
        added,
      );
      // The history takes the ids from what `add` returns, not from the candidates.
      const ids = findings.add(additions).map((entity) => entity.id);
      history.value = [...history.value.slice(0, -1), [...added, ...ids]];
      // A successful answer can both add findings and leave a failure, when some amounts were
      // clear and others weren't.
      code = failureCode ? safeRegionAmountFailureCode(failureCode) : undefined;
      const kept = left > 0 ? `；已删除的 ${left} 处金额仍可读，再次框选即可补录` : '';
      if (ids.length > 0) notify(`已添加 ${ids.length} 处敏感信息${kept}`);
      else if (!code) notify(`选区内的金额已处理，未新增敏感信息${kept}`);
    }
    phase.value = 'done';
    if (code) failure.value = { code, retried: attempts > 1 };
  }

  const canUndo = computed(() => !!history.value.at(-1)?.some(findings.liveEntity));

  /** They leave the list: as deleted ones they would keep the next recognition from adding them. */
  function undo(): void {
    if (blockedBy.value || phase.value === 'busy' || !canUndo.value) return;
    // Read before the group is dropped, since `canUndo` and the last entry change with it.
    const ids = new Set(history.value.at(-1));
    history.value = history.value.slice(0, -1);
    cancel();
    findings.edit(findings.entities.value.filter((entity) => !ids.has(entity.id) || !isUntouched(entity)));
  }

  // The ids in the history belong to the findings of the previous document.
  watch([scope, buffer], () => {
    cancel();
    history.value = [];
  });
  watch([blockedBy, deletedPageNumbers], () => {
    // Without a selection, 0 stands in, which is no page number, so deleting pages then cancels
    // nothing.
    if (blockedBy.value || deletedPageNumbers.value.includes(selection.value?.pageNumber ?? 0)) cancel();
  });
  // A stored review may hold amounts that still waited for a confirmation, which nothing asks for.
  watch(
    [findings.entities, blockedBy],
    ([entities]) => {
      const settled = entities.filter(({ meta }) => meta.regionAmountStatus !== 'pending');
      // Settles only when something was filtered out; otherwise replacing the list would trigger
      // this watcher again without end.
      if (!blockedBy.value && settled.length < entities.length) findings.settle(settled);
    },
    { immediate: true },
  );
  // Also tells the back end to stop a recognition that is still running.
  onScopeDispose(cancel);

  return { phase, selection, failure, canUndo, start, drawn, recognize, cancel, undo };
}
