// Every way in which a finding is taken out of the review.
import { shallowRef } from 'vue';
import { holdsFindings } from '#renderer/review/components/recognition/recognition-status.ts';
import type { SidebarDeleteRequest } from '#renderer/review/components/sidebar/sidebar-deletion.ts';
import { hideEntityByType } from '#renderer/review/model/decisions/type-visibility.ts';
import { isSameType } from '#renderer/review/model/entities/conflicts/nesting.ts';
import { entityGroupKey, isPictureEntity } from '#renderer/review/model/entities/entity-identity.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { ReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import { useReviewSelectionOps } from '#renderer/review/model/units/selection-ops.ts';
import type { Feedback } from '#renderer/review/screen/feedback.ts';
import { isSelectedSeen } from '#renderer/review/screen/in-sight.ts';
import { asRejected } from '#renderer/review/screen/review-state.ts';
import { typedTextDetails } from '#renderer/review/screen/type-label.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { isUserAddedEntity, isUsersRecord } from '#shared/workspace/finding-origin.ts';
import { markKey } from '../findings/link-marks.ts';
import { scanSpanOf } from '../findings/markdown-entity.ts';
import { canStayAlone, unmarkedPlacesOf } from '../findings/unmarked-places.ts';
import { SpanIndex } from '../marks/span-index.ts';
import type { DocumentReviewProps, ReviewEmit } from '../review-contract.ts';
import type { Findings } from './findings.ts';
import type { Pane } from './pane.ts';

const SIDEBAR_NOTES = {
  type: '用户取消展示：按类型隐藏',
  group: '用户删除：按原文分组批量删除（误报）',
  multi: '用户删除：多选批量删除（误报）',
};

interface Needs {
  findings: Findings;
  selection: ReviewSelection;
  feedback: Feedback;
  pane: Pick<Pane, 'notice' | 'surface' | 'tellDeleted'>;
}

interface DeletionOptions {
  saveFeedback?: boolean;
  /** The type is switched off, which says nothing about the findings being wrong. */
  typeHidden?: boolean;
  occurrenceOnly?: boolean;
  /** All places of the text were meant. */
  everywhere?: boolean;
}

/** What detection finds too must stay as rejected, or the next detection revives it. */
const isAdditionOnly = (entity: ReviewEntity) => isUsersRecord(entity) && !entity.meta.found;

export function useDeletion(
  props: DocumentReviewProps,
  emit: ReviewEmit,
  { findings, selection, feedback, pane }: Needs,
) {
  const confirmStore = useConfirmStore();
  const toast = useToastStore();
  const contextMenu = shallowRef<{ x: number; y: number; entity: ReviewEntity } | null>(null);

  function liveEntities(isMeant: (entity: ReviewEntity) => boolean): ReviewEntity[] {
    return findings.entities.value.filter((entity) => !entity.deleted && isMeant(entity));
  }

  function withLinkTargets(chosen: ReviewEntity[]): ReviewEntity[] {
    const labels = new Set(chosen.filter(({ region }) => region?.startsWith('link_')).map(markKey));
    if (labels.size === 0) return chosen;
    return [...new Set([...chosen, ...liveEntities((entity) => labels.has(markKey(entity)))])];
  }

  /** With what lies under the additions among them and says the same. Whatever else lies there counts again. */
  function withCopies(chosen: ReviewEntity[], typeHidden: boolean): ReviewEntity[] {
    const additions = chosen.filter(isUserAddedEntity);
    if (additions.length === 0) return chosen;
    const index = new SpanIndex(additions.map((entity) => ({ ...scanSpanOf(entity), entity })));
    const isCopy = (entity: ReviewEntity, { start, end }: TextSpan, addition: ReviewEntity) => {
      const span = scanSpanOf(entity);
      if (span.start < start || end < span.end || isPictureEntity(entity)) return false;
      return typeHidden
        ? isSameType(entity, addition)
        : normalizeEntityIdentityText(entity.text) === normalizeEntityIdentityText(addition.text);
    };
    const copies = liveEntities((entity) =>
      [...index.overlapping(scanSpanOf(entity))].some((span) => isCopy(entity, span, span.entity)),
    );
    return [...new Set([...chosen, ...copies])];
  }

  function reportRejected(going: readonly ReviewEntity[], note: string): void {
    const decisions = [...groupBy(going, entityGroupKey).values()].map((group) => ({
      entity: group[0],
      notes: group.length > 1 ? `${note}（共 ${group.length} 处）` : note,
    }));
    void feedback.sendReviewFeedback('FP', decisions);
  }

  /** What the user had added leaves the list; what detection found stays in it as rejected. */
  function markEntitiesAsFP(ids: readonly string[], note: string, options: DeletionOptions = {}): number {
    const { typeHidden = false, saveFeedback = !typeHidden } = options;
    const scope = options.occurrenceOnly ? 'occurrence' : options.everywhere ? 'document' : undefined;
    const wanted = new Set(ids);
    const chosen = holdsFindings(props.recognition)
      ? []
      : withLinkTargets(liveEntities(({ id }) => wanted.has(id)));
    if (chosen.length === 0) return 0;
    const going = withCopies(chosen, typeHidden);
    const goingIds = new Set(going.map(({ id }) => id));
    selection.leaveSelection(goingIds);
    const ticked = selection.selectedEntityIds;
    if (ticked.value.size > 0) ticked.value = new Set([...ticked.value].filter((id) => !goingIds.has(id)));

    // In a Word file only a rejected finding spares its place while the same text is masked elsewhere.
    const staying =
      !findings.isMarkdown.value && going.some(isAdditionOnly)
        ? liveEntities(({ id }) => !goingIds.has(id))
        : [];
    const stillMasked = new Set(staying.map(({ text }) => text));
    const list: ReviewEntity[] = [];
    for (const entity of findings.entities.value) {
      if (!goingIds.has(entity.id)) list.push(entity);
      else if (typeHidden) list.push(hideEntityByType(entity, isUserAddedEntity(entity)));
      else if (!isAdditionOnly(entity) || stillMasked.has(entity.text))
        list.push(asRejected(entity, note, scope));
    }
    if (saveFeedback) reportRejected(going, note);
    findings.edit(list);
    pane.tellDeleted(chosen.length);
    if (!findings.isMarkdown.value) tellOfPlacesStillMasked(going);
    return chosen.length;
  }

  function tellOfPlacesStillMasked(gone: readonly ReviewEntity[]): void {
    const text = props.documentText;
    const doubtful = gone.filter(
      (entity) => !canStayAlone(text, { start: entity.startOffset, end: entity.endOffset }),
    );
    if (doubtful.length === 0) return;
    const starts = new Set(doubtful.map(({ startOffset }) => startOffset));
    const { echoes } = unmarkedPlacesOf(findings.masked.value, findings.entities.value, text);
    if (!echoes.some(({ startOffset }) => starts.has(startOffset))) return;
    toast.warning('此处导出时仍会脱敏', {
      description:
        '页眉页脚、批注、图表中的文字和跨段落的文字无法单独保留。如需保留，请删除相同内容的全部标记。',
    });
  }

  function takeMenuEntity(): ReviewEntity | undefined {
    const entity = findings.liveEntity(contextMenu.value?.entity.id);
    contextMenu.value = null;
    return entity;
  }

  function markOccurrenceAsFP(target: ReviewEntity, note: string, everywhere = false): void {
    const isCopy = (entity: ReviewEntity) =>
      !isPictureEntity(entity) &&
      entity.startOffset < target.endOffset &&
      target.startOffset < entity.endOffset &&
      entityGroupKey(entity) === entityGroupKey(target);
    // In Markdown two places of one escaped stretch have the same offsets.
    const copies = findings.isMarkdown.value ? [] : liveEntities(isCopy);
    markEntitiesAsFP(
      [target, ...copies].map(({ id }) => id),
      note,
      { everywhere },
    );
  }

  function markAsFP(): void {
    const entity = takeMenuEntity();
    if (entity) markOccurrenceAsFP(entity, '用户右键删除（误报）');
  }

  async function confirmContextMenuDeleteAll(): Promise<void> {
    const entity = takeMenuEntity();
    if (!entity) return;
    const ids = selection.getRelatedSelectedEntityIds(entity.id);
    if (ids.length <= 1) return markOccurrenceAsFP(entity, '用户右键批量删除：仅1个命中（误报）', true);
    const answer = await confirmStore.open({
      title: '确认删除',
      description: '确认将这些标记为误报并从清单隐藏？',
      confirmText: '确认删除',
      cancelText: '取消',
      variant: 'danger',
      details: [...typedTextDetails(entity), { label: '删除数量', value: `${ids.length}处` }],
    });
    if (answer !== true) return;
    selection.clearSelection();
    markEntitiesAsFP(ids, '用户右键批量删除（误报）', { everywhere: true });
  }

  function deleteInProject(): void {
    const entity = takeMenuEntity();
    if (!entity) return;
    // Other documents have seals of the same label, but not this one.
    if (hasOnlyLabel(entity)) markOccurrenceAsFP(entity, '用户右键删除（误报）');
    else emit('project-delete-entity', { text: entity.text, type: entity.type });
  }

  function handleTreeDelete({ level, ids }: SidebarDeleteRequest): void {
    markEntitiesAsFP(ids, SIDEBAR_NOTES[level], { typeHidden: level === 'type', everywhere: true });
  }

  function deletePseudonymKeys(keys: string[]): void {
    if (props.unifiedMode) {
      emit('pv-batch-delete', keys);
      return;
    }
    const wanted = new Set(keys);
    const ids = liveEntities((entity) => wanted.has(entityPseudonymKey(entity))).map(({ id }) => id);
    markEntitiesAsFP(ids, '用户删除：脱敏设置清单批量删除（误报）', { everywhere: true });
  }

  const ofSelection = useReviewSelectionOps({
    entities: findings.entities,
    selection,
    confirmStore,
    markEntitiesAsFP,
    replaceEntities: (list) => findings.edit(list),
  });

  async function deleteByKeyboard(): Promise<void> {
    if (contextMenu.value) markAsFP();
    else if (await isSelectedSeen(selection, pane)) ofSelection.deleteSelectedEntityByKeyboard();
  }

  return {
    ...ofSelection,
    deleteByKeyboard,
    contextMenu,
    takeMenuEntity,
    markEntitiesAsFP,
    markAsFP,
    confirmContextMenuDeleteAll,
    deleteInProject,
    handleTreeDelete,
    deletePseudonymKeys,
  };
}

export type Deletion = ReturnType<typeof useDeletion>;
