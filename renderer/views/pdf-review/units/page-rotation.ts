// Turning pages that were scanned the wrong way. Their findings stay until the user has decided: a draft doesn't
// hold a pending rotation, and with the findings gone it would export the page unmasked.
import { computed, type Ref, shallowRef } from 'vue';
import type { BlockedBy } from '#renderer/review/components/toolbar/toolbar-types.ts';
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { PageRotations, PdfReviewEmit } from '#renderer/review/pages/page-review-contract.ts';
import type { PageFindings } from '#renderer/review/pages/units/findings.ts';
import type { PageMasking } from '#renderer/review/pages/units/masking.ts';
import { type PageState, sanitizeRotations, turnedPagesOf } from '#renderer/review/pages/units/page-state.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { addRotations } from '#shared/geometry/rotation.ts';
import { groupBy } from '#shared/group-by.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';

const NAMED_TEXTS = 5;

interface Needs {
  pages: PageState;
  findings: PageFindings;
  undoable: PageMasking['undoable'];
  blockedBy: Readonly<Ref<BlockedBy<'rotate'>>>;
}

/** The user's boxes are measured on the unturned page, and so still cover what they covered. */
const isUsersBox = (entity: ReviewEntity) => isUserAddedEntity(entity) || entity.meta.userAdjusted === true;

/** "李四、王五等 7 处" */
function namesOf(marks: readonly ReviewEntity[]): string {
  const texts = [...new Set(marks.map(({ text }) => text))];
  return `${texts.slice(0, NAMED_TEXTS).join('、')}${texts.length > NAMED_TEXTS ? '等' : ''} ${marks.length} 处`;
}

export function usePageRotation(emit: PdfReviewEmit, { pages, findings, undoable, blockedBy }: Needs) {
  const confirmStore = useConfirmStore();
  const isRedetecting = shallowRef(false);
  const { pendingRotations, pendingPages } = pages;

  const canDecide = () => pendingPages.value.length > 0 && !isRedetecting.value;
  const pendingTotals = (): PageRotations =>
    Object.fromEntries(pendingPages.value.map((page) => [page, pages.shownRotations.value[page] ?? 0]));

  /** The findings of a page that stands as in the file still hold, unless they went when it was kept turned. */
  const isUnchecked = (page: number, degrees: number) =>
    degrees !== 0 || pages.manualOnlyPages.value.includes(page);

  function commit(rotations: PageRotations, { manualOnly }: { manualOnly: boolean }): void {
    const decided = turnedPagesOf(rotations);
    const others = pages.manualOnlyPages.value.filter((page) => !decided.includes(page));
    pages.setRotations(
      { ...pages.pageRotations.value, ...rotations },
      manualOnly ? [...others, ...decided.filter((page) => isUnchecked(page, rotations[page]))] : others,
    );
    pendingRotations.value = {};
    isRedetecting.value = false;
    emit('review-state-change');
  }

  function markRotationRedetectComplete(rotations: PageRotations): void {
    const upright = Object.entries(pendingTotals()).filter(([, degrees]) => degrees === 0);
    commit({ ...Object.fromEntries(upright), ...rotations }, { manualOnly: false });
  }

  function requestRotationRedetect(): void {
    if (!canDecide()) return;
    const totals = pendingTotals();
    const pageNumbers = pendingPages.value.filter((page) => isUnchecked(page, totals[page]));
    const pageRotations = Object.fromEntries(pageNumbers.map((page) => [page, totals[page]]));
    isRedetecting.value = true;
    if (pageNumbers.length > 0) emit('rotation-redetect-request', { pageRotations, pageNumbers });
    else markRotationRedetectComplete({});
  }

  async function keepRotationForManualReview(): Promise<void> {
    if (!canDecide()) return;
    const totals = pendingTotals();
    const going = new Set(
      findings.entities.value.flatMap((entity) => {
        const page = entityPageNumber(entity);
        return isVoid(entity) && isUnchecked(page, totals[page]) ? entity.id : [];
      }),
    );
    const lost = findings.listed.value.filter(({ id }) => going.has(id));
    const loss =
      lost.length > 0 ? `原有的 ${lost.length} 处标记将移除，导出时不再遮盖，可按 Ctrl+Z 恢复。` : '';
    const answer = await confirmStore.open({
      variant: 'warning',
      icon: 'warning',
      title: '保留旋转并手动审查？',
      description: `这些页面将保持旋转后的方向，但不会自动重新检测。${loss}请手动补录需要遮盖的敏感信息。`,
      details: Array.from(groupBy(lost, entityPageNumber), ([page, marks]) => ({
        label: `第 ${page} 页将移除`,
        value: namesOf(marks),
      })),
      confirmText: '保留并手动审查',
      cancelText: '返回',
    });
    if (answer === true && canDecide()) keepTurned(totals, going);
  }

  const keepTurned = undoable((totals: PageRotations, going: ReadonlySet<string>) => {
    // They leave the list: as deleted ones they would keep a later detection from finding them again.
    findings.edit(findings.entities.value.filter(({ id }) => !going.has(id)));
    commit(totals, { manualOnly: true });
  });

  function isVoid(entity: ReviewEntity): boolean {
    const page = entityPageNumber(entity);
    // One that runs on into another page is still needed there.
    const liesOnlyThere = (entity.meta.bboxes ?? []).every((box) => (box.pageNumber ?? page) === page);
    return !entity.deleted && page in pendingRotations.value && liesOnlyThere && !isUsersBox(entity);
  }

  /** The banner asks what to do with the findings, once for all turns and pages. */
  function rotateCurrentPage(): void {
    if (blockedBy.value.rotate) return;
    const page = pages.currentPage.value;
    const pending = pendingRotations.value;
    pendingRotations.value = sanitizeRotations({ ...pending, [page]: addRotations(pending[page], 90) });
  }

  return {
    isRedetecting,
    /** "第 2 页(90°)、第 5 页(180°)" */
    pendingText: computed(() =>
      pendingPages.value.map((page) => `第 ${page} 页(${pendingRotations.value[page]}°)`).join('、'),
    ),
    isVoid,
    rotateCurrentPage,
    requestRotationRedetect,
    keepRotationForManualReview,
    markRotationRedetectComplete,
    markRotationRedetectFailed(): void {
      isRedetecting.value = false;
    },
  };
}
