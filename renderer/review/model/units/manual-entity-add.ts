// The dialog in which the user types texts that detection missed.

import { computed, ref } from 'vue';
import { textGroupKey } from '../entities/entity-identity.ts';
import { typeOfAddedText } from '../type-guess.ts';

export interface ManualTextRow {
  id: number;
  text: string;
  type: string;
  /** The user picked the type, so the guess leaves it alone. */
  typeTouched: boolean;
}

export interface ManualEntityAddNeeds {
  /** Adds every uncovered occurrence of the text, and tells the user when there is none. */
  addText(entry: { text: string; type: string }): unknown;
  closeMenus?(): void;
}

export function useManualEntityAdd(needs: ManualEntityAddNeeds) {
  let rowCount = 0;
  const newRow = (): ManualTextRow => ({ id: ++rowCount, text: '', type: 'name_cn', typeTouched: false });

  const visible = ref(false);
  const rows = ref([newRow()]);
  const submitting = ref(false);
  const typeMenuRowId = ref<number | null>(null);
  const hasManualTextAddContent = computed(() => rows.value.some(({ text }) => text.trim()));

  function openManualTextAddDialog(): void {
    needs.closeMenus?.();
    if (!visible.value) rows.value = [newRow()];
    visible.value = true;
  }

  function closeManualTextAddDialog(): void {
    if (submitting.value) return;
    visible.value = false;
    typeMenuRowId.value = null;
  }

  function addManualTextAddRow(): void {
    rows.value.push(newRow());
  }

  function removeManualTextAddRow(index: number): void {
    if (rows.value.length === 1) return;
    const [removed] = rows.value.splice(index, 1);
    if (removed?.id === typeMenuRowId.value) typeMenuRowId.value = null;
  }

  function handleManualTextRowInput(row: ManualTextRow): void {
    if (!row.typeTouched) row.type = typeOfAddedText(row.text.trim());
  }

  function toggleManualTextAddTypeMenu(rowId: number): void {
    typeMenuRowId.value = typeMenuRowId.value === rowId ? null : rowId;
  }

  function selectManualTextAddType(row: ManualTextRow, type: string): void {
    row.type = type;
    row.typeTouched = true;
    typeMenuRowId.value = null;
  }

  /** After a failure the dialog stays open with what was typed. */
  async function submitManualTextAddDialog(): Promise<void> {
    if (submitting.value || !hasManualTextAddContent.value) return;
    submitting.value = true;
    const added = new Set<string>();
    try {
      for (const { text, type } of rows.value) {
        const key = textGroupKey(type, text);
        if (!text.trim() || added.has(key)) continue;
        added.add(key);
        await needs.addText({ text: text.trim(), type });
      }
    } finally {
      submitting.value = false;
    }
    closeManualTextAddDialog();
  }

  return {
    manualTextAddDialogVisible: visible,
    manualTextAddRows: rows,
    manualTextAddSubmitting: submitting,
    manualTextAddTypeMenuRowId: typeMenuRowId,
    hasManualTextAddContent,
    openManualTextAddDialog,
    closeManualTextAddDialog,
    addManualTextAddRow,
    removeManualTextAddRow,
    handleManualTextRowInput,
    toggleManualTextAddTypeMenu,
    selectManualTextAddType,
    submitManualTextAddDialog,
  };
}
