// A formula that reads a masked cell leaves as its value, and only with the user's consent.
import { runExcelOperation } from '#renderer/review/tables/run-operation.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { type BatchItem, sheetDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { leavesAsWorkbook } from '#renderer/workbench/kinds/tables/output-format.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';

/** For the table on screen, whose view shows the formulas and offers the formats without them. */
export async function confirmShownFormulas(item: BatchItem): Promise<boolean> {
  if (!sheetDraftOf(item) || !leavesAsWorkbook(item)) return true;
  const review = useActiveReview();
  const choice = await review.view?.confirmFormulaExport?.();
  if (!choice) return false;
  review.syncActiveReviewIntoItem();
  if (choice !== 'own') item.excelOutputFormat = choice;
  return true;
}

/** For a batch. Who declines is taken to the table. Formulas that can't be written at all fail in its export. */
export async function confirmFormulas(items: readonly BatchItem[], leave: () => void): Promise<boolean> {
  const review = useActiveReview();
  for (const item of items) {
    const draft = sheetDraftOf(item);
    if (!draft || draft.formulaConsent || !item.excelDocument || !leavesAsWorkbook(item)) continue;
    const request = {
      sessionId: item.excelDocument.sessionId,
      entities: selectedExcelEntities(draft.entities),
    };
    const answer = await runExcelOperation(pelno().excel, 'formulaPlan', request);
    if (!answer.success) throw new Error(`${item.file.name}：公式关联检查未完成，请稍后重试`);
    if (answer.plan.affected.length === 0 || answer.plan.blockers.length > 0) continue;
    const consent = await useConfirmStore().open({
      title: '公式与引用',
      description:
        '此处有公式或引用。选择脱敏后，导出文件中的相关公式将转为当前值，不再保留公式；关联单元格中未脱敏的内容按当前值显示。',
      details: [{ label: '文档', value: item.file.name }],
      confirmText: '我已了解，保留当前值',
      cancelText: '返回审查',
      variant: 'warning',
    });
    if (consent !== true) {
      leave();
      await review.showDocument(item);
      return false;
    }
    review.editSheet(item, (own) => ({ ...own, formulaConsent: true }));
  }
  return true;
}
