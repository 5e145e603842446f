// Joins the tools with which the user adds and corrects findings on pages, and says what the pointer draws for.
import { computed, type Ref, shallowRef, watch } from 'vue';
import type { DrawMode } from '#renderer/review/components/toolbar/toolbar-types.ts';
import type { ReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import type { PageReviewEmit, PageReviewProps } from '../page-review-contract.ts';
import type { BoxShape, DrawnBox, OutlineBox, PageHit } from '../surface-contract.ts';
import type { PageDeletion } from '../units/deletion.ts';
import type { PageFindings } from '../units/findings.ts';
import type { PageState } from '../units/page-state.ts';
import type { PagePane } from '../units/pane.ts';
import { type AmountSource, useRegionAmounts } from './amounts/region-amounts.ts';
import { readRegion } from './read-region.ts';
import { useCorrections } from './regions/corrections.ts';
import { useRegionForm } from './regions/region-form.ts';
import { useSamePosition } from './regions/same-position.ts';
import { useAudit } from './text/audit.ts';
import { useSelectionAdd } from './text/selection-add.ts';
import { useTextAdd } from './text/text-add.ts';
import { useTextFinder } from './text/text-finder.ts';
import type { ToolContext } from './tool-context.ts';

export interface PageToolNeeds {
  findings: PageFindings;
  pane: PagePane;
  pages: PageState;
  selection: ReviewSelection;
  deletion: PageDeletion;
  blockedBy: Readonly<Ref<string>>;
  /** The kept pages that only OCR can read. */
  ocrPages(): readonly number[];
  /** Opens the search bar with a text. */
  searchFor(text: string): unknown;
  /** Only a PDF has one. */
  amountSource?: AmountSource;
}

const NO_AMOUNT_SOURCE: AmountSource = { buffer: () => null, watermarkHints: () => [] };

export function usePageTools(props: PageReviewProps, emit: PageReviewEmit, needs: PageToolNeeds) {
  const { findings, pane, pages, selection, deletion, blockedBy, ocrPages, searchFor } = needs;
  const context: ToolContext = {
    props,
    emit,
    findings,
    blockedBy,
    surface: pane.surface,
    deletedPageNumbers: pages.deletedPageNumbers,
    notify: (text) => (pane.notice.value = text),
    select: (id) => selection.selectEntity(id, { source: 'doc' }),
  };
  const shape = shallowRef<BoxShape | null>(null);

  const finder = useTextFinder(context, ocrPages);
  const textAdd = useTextAdd(context, finder, pane.dismiss);
  const selectionAdd = useSelectionAdd(context, { finder, textAdd, ocrPages });
  const audit = useAudit(context, {
    finder,
    searchFor,
    deleteEntity: (id) => deletion.deleteEntities([id]),
  });
  const amounts = useRegionAmounts(context, needs.amountSource ?? NO_AMOUNT_SOURCE);
  /** The back end only estimates where the characters of a text that it hasn't recognised itself stand. */
  const readOwnText = async (box: DrawnBox) =>
    ocrPages().includes(box.pageNumber) ? null : pane.surface.value?.readTextLayer(box).catch(() => null);
  const region = useRegionForm(async (box) => (await readOwnText(box)) ?? readRegion(props, box, box.page));
  const corrections = useCorrections(context, { region, finder, onApplied: closeRegion });
  const samePosition = useSamePosition(context, {
    region,
    pageCount: () => pages.totalPages.value,
    rotations: () => pages.shownRotations.value,
    onApplied: closeRegion,
  });

  function closeRegion(): void {
    region.close();
    shape.value = null;
  }

  function cancelAll(): void {
    closeRegion();
    amounts.cancel();
    selectionAdd.cancelSelection();
  }

  /** Between two pieces of one finding, it changes the shape of the next. */
  function arm(wanted: BoxShape): void {
    if (blockedBy.value) return;
    pane.dismiss();
    amounts.cancel();
    shape.value = wanted;
  }

  function startRegionAmounts(): void {
    pane.dismiss();
    closeRegion();
    amounts.start();
  }

  /** Shapes that were drawn aren't lost by it: their dialog comes back. False when nothing was being drawn. */
  function cancelDrawing(): boolean {
    const isAmounts = ['drawing', 'choose', 'busy'].includes(amounts.phase.value);
    if (!isAmounts && !shape.value) return false;
    amounts.cancel();
    if (!region.reopen()) closeRegion();
    return true;
  }

  function openRegion(box: DrawnBox, typedAs?: string): void {
    pane.dismiss();
    amounts.cancel();
    samePosition.resetRange();
    void region.openForRegion(box, typedAs);
  }

  function onBoxDrawn(box: DrawnBox): void {
    if (blockedBy.value) return;
    if (amounts.phase.value === 'drawing') amounts.drawn(box);
    else openRegion(box);
  }

  function openTextAdd(text?: string): void {
    if (blockedBy.value) return;
    amounts.cancel();
    textAdd.open(text);
  }

  /** Without a hit, what was searched for can still be typed on. */
  function addSearchHit(text: string, hit: PageHit | null): void {
    if (!hit) openTextAdd(text);
    if (!hit || blockedBy.value) return;
    amounts.cancel();
    const source = hit.source === 'text' ? 'text' : 'ocr';
    void selectionAdd.openAt({ ...hit, source, text: text.trim() });
  }

  function continueManualDraw(): void {
    shape.value ??= 'rect';
    region.keepShape();
  }

  function startManualFromRegionFailure(): void {
    if (amounts.selection.value) openRegion(amounts.selection.value, 'other');
  }

  const outlines = computed((): OutlineBox[] => {
    const amountRegion = amounts.phase.value === 'done' ? null : amounts.selection.value;
    const { missed, boxes = [] } = selectionAdd.popup.value ?? {};
    return [
      ...region.boxes.value.map((box): OutlineBox => ({ ...box, look: 'pending' })),
      ...(amountRegion ? [{ ...amountRegion, look: 'region' } as const] : []),
      ...(missed ? boxes.map((box): OutlineBox => ({ ...box, look: 'missed' })) : []),
    ];
  });

  pane.onDismiss(selectionAdd.cancelSelection);
  watch(blockedBy, (reason) => reason && cancelAll());
  watch(pages.deletedPageNumbers, (deleted) => {
    if (region.boxes.value.some(({ pageNumber }) => deleted.includes(pageNumber))) closeRegion();
  });

  return {
    /** For the toolbar. */
    drawMode: computed((): DrawMode => (amounts.phase.value === 'drawing' ? 'batch' : (shape.value ?? ''))),
    /** For the surface, as are the outlines. */
    tool: computed((): BoxShape | null => (amounts.phase.value === 'drawing' ? 'rect' : shape.value)),
    outlines,
    /** A picture has one page, and nothing to copy a box to. */
    copyPageCount: computed(() => (props.pdfType ? pages.totalPages.value : 0)),
    amountAnchor: computed(() => {
      const rect = amounts.selection.value && pane.surface.value?.clientRectOf(amounts.selection.value);
      return { x: rect?.left ?? 0, y: rect?.bottom ?? 0 };
    }),
    allowProject: computed(() => !!props.projectOcrTextCorrectionHandler),
    unified: computed(() => !!props.unifiedMode),
    region,
    corrections,
    samePosition,
    textAdd,
    selectionAdd,
    audit,
    amounts,
    readsAmounts: !!needs.amountSource,
    openTextAdd,
    addSearchHit,
    arm,
    startRegionAmounts,
    cancelDrawing,
    onBoxDrawn,
    closeRegion,
    continueManualDraw,
    startManualFromRegionFailure,
  };
}

export type PageTools = ReturnType<typeof usePageTools>;
