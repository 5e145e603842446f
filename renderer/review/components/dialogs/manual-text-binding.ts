import type { useManualEntityAdd } from '#renderer/review/model/units/manual-entity-add.ts';

/** Joins `ReviewManualTextDialog` to its rows. What submitting does and which types there are is the view's. */
export function manualTextBinding(unit: ReturnType<typeof useManualEntityAdd>) {
  return {
    rows: unit.manualTextAddRows.value,
    openTypeRowId: unit.manualTextAddTypeMenuRowId.value,
    submitting: unit.manualTextAddSubmitting.value,
    hasContent: unit.hasManualTextAddContent.value,
    onClose: unit.closeManualTextAddDialog,
    onCloseTypeMenu: () => (unit.manualTextAddTypeMenuRowId.value = null),
    onInputRow: unit.handleManualTextRowInput,
    onToggleType: unit.toggleManualTextAddTypeMenu,
    onSelectType: unit.selectManualTextAddType,
    onRemoveRow: unit.removeManualTextAddRow,
    onAddRow: unit.addManualTextAddRow,
  };
}
