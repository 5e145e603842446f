// What the user has opened, picked and begun in the project panel. All changes leave it as events.

import { computed, type EmitFn, ref, shallowReactive, shallowRef } from 'vue';
import {
  createPolicySelection,
  mergingBlockedBy,
} from '#renderer/review/components/pseudonyms/policy-selection.ts';
import { PSEUDONYM_UI_TEXTS } from '#renderer/review/components/pseudonyms/pseudonym-texts.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import { type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import type {
  AuditRequest,
  ProjectPanelAudit,
  ProjectPanelEvents,
  ProjectPanelRow,
} from './panel-contract.ts';
import { deleteRequestOf, groupTypeOf, mergeKeysOf, panelGroupsOf } from './panel-rows.ts';
import { createRowCheck } from './row-check.ts';
import { createTokenEdit } from './token-edit.ts';

export interface ProjectPanelInput {
  readonly entities: readonly ProjectPanelRow[];
  readonly defaultTokens: ReadonlyMap<string, string>;
  readonly auditPayload?: ProjectPanelAudit | null;
}

type PanelDialog = { kind: 'merge' } | { kind: 'split' | 'split-merged'; row: ProjectPanelRow };

export function createProjectPanel(input: ProjectPanelInput, emit: EmitFn<ProjectPanelEvents>) {
  const selection = createPolicySelection();
  const check = createRowCheck(() => input.auditPayload);
  const edit = createTokenEdit(() => input.defaultTokens, emit);
  const openTypes = shallowReactive(new Set<EntityType>());
  /** The rows with their further actions, and those with their list of documents. */
  const openRows = shallowReactive(new Set<string>());
  const openFiles = shallowReactive(new Set<string>());
  /** The line whose deletion a right click has offered. */
  const offeredLine = ref<string | null>(null);
  const dialog = shallowRef<PanelDialog | null>(null);

  const groups = computed(() => panelGroupsOf(input.entities));
  const selectedRows = computed(() =>
    input.entities.filter(({ key }) => selection.selectedKeys.value.has(key)),
  );
  const mergeBlockedBy = computed(() =>
    mergingBlockedBy(mergeKeysOf(selectedRows.value), selectedRows.value.map(groupTypeOf)),
  );

  /** Answers whether the text is on its way into the documents. */
  function add(text: string, type: string): boolean {
    const wanted = text.trim();
    if (!wanted) return false;
    const folded = normalizeEntityType(type);
    const added = entityPseudonymKey({ type: folded, text: wanted });
    if (input.entities.some(({ key, mergedKeys }) => key === added || mergedKeys.includes(added))) {
      emit('validation-toast', { message: PSEUDONYM_UI_TEXTS.addEntityExists, kind: 'error' });
      return false;
    }
    emit('add-entity', { text: wanted, type, source: 'panel' });
    openTypes.add(folded);
    return true;
  }

  const auditRequestOf = ({ key, normalized, displayText, baseType }: ProjectPanelRow): AuditRequest => ({
    key,
    text: normalized || displayText,
    type: baseType,
  });

  function checkRow(row: ProjectPanelRow): void {
    if (!row.isSplitEntry && check.toggle(row)) emit('audit-entity', auditRequestOf(row));
  }

  function deleteRows(rows: readonly ProjectPanelRow[]): void {
    const request = deleteRequestOf(rows);
    offeredLine.value = null;
    if (request) emit('delete-entity', request);
  }

  function deleteSelected(): void {
    const request = deleteRequestOf(selectedRows.value);
    selection.exitMode();
    if (request) emit('delete-entity', { ...request, stageFeedback: true });
  }

  function merge(token: string): void {
    const keys = mergeKeysOf(selectedRows.value);
    if (!token) emit('validation-toast', { message: PSEUDONYM_UI_TEXTS.mergeTokenRequired, kind: 'error' });
    if (!token || keys.length < 2) return;
    emit('merge', keys, token);
    dialog.value = null;
    selection.exitMode();
  }

  function split({ key }: ProjectPanelRow, fileIds: string[]): void {
    emit('split', key, fileIds);
    dialog.value = null;
  }

  function splitMerged({ key }: ProjectPanelRow, keys: string[]): void {
    emit('split-merged', { canonicalKey: key, keys });
    dialog.value = null;
  }

  function unsplit({ splitFromKey, splitToken, displayText, fileOccurrences }: ProjectPanelRow): void {
    if (!splitFromKey || !splitToken) return;
    const fileNames = fileOccurrences.map(({ fileName }) => fileName);
    emit('unsplit', { originalKey: splitFromKey, splitToken, label: displayText, fileNames });
  }

  /** In a selection, the first press only ends that. */
  function close(): void {
    if (selection.isSelecting.value) selection.exitMode();
    else emit('close');
  }

  return {
    selection,
    check,
    edit,
    openTypes,
    openRows,
    openFiles,
    offeredLine,
    dialog,
    groups,
    selectedRows,
    mergeBlockedBy,
    add,
    checkRow,
    jump: (row: ProjectPanelRow, fileId: string) => emit('audit-jump', { ...auditRequestOf(row), fileId }),
    fix: (row: ProjectPanelRow, fileId: string) => emit('audit-fix', { ...auditRequestOf(row), fileId }),
    fixAll: (row: ProjectPanelRow) => emit('audit-fix-all', auditRequestOf(row)),
    deleteRows,
    deleteSelected,
    merge,
    split,
    splitMerged,
    unsplit,
    close,
  };
}

export type ProjectPanel = ReturnType<typeof createProjectPanel>;
