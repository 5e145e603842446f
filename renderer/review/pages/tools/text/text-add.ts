// Adds one text wherever it stands.
import { useManualEntityAdd } from '#renderer/review/model/units/manual-entity-add.ts';
import { useBatchAddQuestion } from '#renderer/review/screen/batch-add-question.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { messageOf } from '#shared/errors.ts';
import type { ToolContext } from '../tool-context.ts';
import type { TextFinder } from './text-finder.ts';

const ADD_FAILED = '补录未完成，请重试';

export function useTextAdd({ notify, select }: ToolContext, finder: TextFinder, closeMenus: () => void) {
  const isConfirmed = useBatchAddQuestion();
  const toast = useToastStore();
  let isAdding = false;

  async function batchAddOccurrences(wanted: TypedText, { ask = false } = {}): Promise<void> {
    const { occurrences, failedPages } = await finder.collectTextOccurrences(wanted);
    const count = (await finder.openFor(occurrences, wanted)).length;
    if (ask && count > 1 && !(await isConfirmed(wanted, count))) return;
    // The list may have changed while the question stood.
    const added = finder.addOccurrenceEntities(await finder.openFor(occurrences, wanted), wanted);
    if (added[0]) select(added[0].id);
    finder.warnOfFailedPages(failedPages);
    if (occurrences.length > 0)
      notify(
        `批量添加：已添加 ${added.length} 处，跳过重复 ${occurrences.length - added.length} 处，检查失败 ${failedPages} 页`,
      );
    else
      toast.warning('未找到可补录内容', {
        description: `当前文档中未找到“${wanted.text}”，未新增敏感信息。`,
      });
  }

  async function confirmBatchAdd(wanted: TypedText): Promise<void> {
    if (isAdding) return;
    isAdding = true;
    await batchAddOccurrences(wanted, { ask: true }).catch((error) =>
      toast.error(messageOf(error, ADD_FAILED)),
    );
    isAdding = false;
  }

  const dialog = useManualEntityAdd({ addText: batchAddOccurrences, closeMenus });

  function open(text = ''): void {
    dialog.openManualTextAddDialog();
    const [row] = dialog.manualTextAddRows.value;
    if (!text.trim()) return;
    row.text = text.trim();
    dialog.handleManualTextRowInput(row);
  }

  async function submitManualTextRows(): Promise<void> {
    await dialog.submitManualTextAddDialog().catch((error) => toast.error(messageOf(error, ADD_FAILED)));
  }

  return { dialog, open, submitManualTextRows, confirmBatchAdd };
}

export type TextAdd = ReturnType<typeof useTextAdd>;
