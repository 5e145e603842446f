// The menu of a finding, and every way in which a finding is taken out of the review.
import { shallowRef } from 'vue';
import { holdsFindings } from '#renderer/review/components/recognition/recognition-status.ts';
import type { SidebarDeleteRequest } from '#renderer/review/components/sidebar/sidebar-deletion.ts';
import { entityGroupKey } from '#renderer/review/model/entities/entity-identity.ts';
import { isOcrDerivedEntity } from '#renderer/review/model/entities/ocr-correction.ts';
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { ReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import { isSelectedSeen } from '#renderer/review/screen/in-sight.ts';
import { typedTextDetails } from '#renderer/review/screen/type-label.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { withCopies } from '../findings/listed-entities.ts';
import type { PageReviewEmit, PageReviewProps } from '../page-review-contract.ts';
import type { PageFindings, RemovalOptions } from './findings.ts';
import type { PagePane } from './pane.ts';

interface Needs {
  findings: PageFindings;
  selection: ReviewSelection;
  pane: PagePane;
  ocrPages(): readonly number[];
}

const idsOf = (entities: readonly ReviewEntity[]) => entities.map(({ id }) => id);

export function usePageDeletion(
  props: PageReviewProps,
  emit: PageReviewEmit,
  { findings, selection, pane, ocrPages }: Needs,
) {
  const confirmStore = useConfirmStore();
  const contextMenu = shallowRef<{ x: number; y: number; entity: ReviewEntity; boxIndex: number } | null>(
    null,
  );
  pane.onDismiss(() => (contextMenu.value = null));

  function deleteEntities(ids: Iterable<string>, options?: RemovalOptions): void {
    const chosen = holdsFindings(props.recognition)
      ? []
      : [...ids].flatMap((id) => findings.liveEntity(id) ?? []);
    if (chosen.length === 0) return;
    const going = idsOf(withCopies(chosen, findings.entities.value, !!options?.typeHidden));
    selection.leaveSelection(new Set(going));
    findings.remove(going, options);
    pane.tellDeleted(chosen.length);
  }

  function openMenu(id: string, { clientX: x, clientY: y }: MouseEvent, boxIndex = 0): void {
    const entity = findings.liveEntity(id);
    if (!entity || pane.blockedBy.value) return;
    pane.dismiss();
    selection.setCurrentSelection(id);
    contextMenu.value = { x, y, entity, boxIndex };
  }

  function takeMenuEntity(): ReviewEntity | undefined {
    const entity = findings.liveEntity(contextMenu.value?.entity.id);
    contextMenu.value = null;
    return entity;
  }

  function isReadByOcr(entity: ReviewEntity): boolean {
    // Without a kind of PDF the document is a picture, all of whose text was recognised.
    if (!isOcrDerivedEntity(entity, { pdfType: props.pdfType ?? 'scanned' })) return false;
    // Detection gives a page's own text the same marks as recognised text; only the page tells them apart.
    return !props.pdfType || !!entity.meta.textSource || ocrPages().includes(entityPageNumber(entity));
  }

  function startRangeAdjust(): void {
    const boxIndex = contextMenu.value?.boxIndex ?? 0;
    const entity = takeMenuEntity();
    if (!entity) return;
    const isRegion = !!entity.meta.manualRegionOnly || !!entity.meta.shape || entity.startOffset < 0;
    pane.adjusting.value = { entityId: entity.id, boxIndex, edgesOnly: !isRegion && !isReadByOcr(entity) };
  }

  function deleteHere(): void {
    const entity = takeMenuEntity();
    if (entity) deleteEntities([entity.id]);
  }

  async function deleteSameTextEntities(): Promise<void> {
    const entity = takeMenuEntity();
    if (!entity) return;
    const isSame = (other: ReviewEntity) => entityGroupKey(other) === entityGroupKey(entity);
    const count = findings.listed.value.filter(isSame).length;
    if (count <= 1) return void deleteEntities([entity.id], { everywhere: true });
    // Fixed before the question: the answer doesn't hold for pages that arrive meanwhile.
    const ids = idsOf(findings.entities.value.filter(isSame));
    const answer = await confirmStore.open({
      title: '确认删除',
      description: '确认将这些标记为误报并从清单隐藏？',
      confirmText: '确认删除',
      cancelText: '取消',
      variant: 'danger',
      details: [...typedTextDetails(entity), { label: '删除数量', value: `${count}处` }],
    });
    if (answer === true) deleteEntities(ids, { everywhere: true });
  }

  function deleteInProject(): void {
    const entity = takeMenuEntity();
    if (!entity) return;
    // Other documents have seals of the same label, but not this one.
    if (hasOnlyLabel(entity)) deleteEntities([entity.id]);
    else emit('project-delete-entity', { text: entity.text.trim(), type: entity.type });
  }

  function handleTreeDelete({ level, ids }: SidebarDeleteRequest): void {
    deleteEntities(ids, { typeHidden: level === 'type', everywhere: true });
  }

  async function deletePseudonymKeys(keys: string[]): Promise<void> {
    if (props.unifiedMode) return void emit('pv-batch-delete', keys);
    const wanted = new Set(keys);
    const ids = idsOf(findings.listed.value.filter((entity) => wanted.has(entityPseudonymKey(entity))));
    if (ids.length === 0) return;
    const answer = await confirmStore.open({
      title: '确认批量删除',
      description: `将批量删除 ${ids.length} 个标注（误报）？`,
      confirmText: '确认删除',
      variant: 'danger',
    });
    if (answer === true) deleteEntities(ids, { everywhere: true });
  }

  async function deleteByKeyboard(): Promise<void> {
    const id = selection.selectedEntityId.value;
    if (contextMenu.value) deleteHere();
    else if (id && (await isSelectedSeen(selection, pane))) deleteEntities([id]);
  }

  return {
    contextMenu,
    openMenu,
    takeMenuEntity,
    isReadByOcr,
    startRangeAdjust,
    deleteEntities,
    deleteHere,
    deleteSameTextEntities,
    deleteInProject,
    deleteByKeyboard,
    handleTreeDelete,
    deletePseudonymKeys,
  };
}

export type PageDeletion = ReturnType<typeof usePageDeletion>;
