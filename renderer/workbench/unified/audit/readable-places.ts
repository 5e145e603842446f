import { auditComparisonForm } from '#renderer/review/model/entities/audit-text.ts';
import { yieldToPage } from '#renderer/shell/yield-to-page.ts';
import { type BatchItem, isSpreadsheet } from '#renderer/workbench/documents/batch-item.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { isReviewed } from './document-edits.ts';

/** A quick look, since to search all documents of a large matter takes long. */
function maySay(item: BatchItem, text: string): boolean {
  // A spreadsheet that is not open yet is looked at before its export.
  if (isSpreadsheet(item) && !item.excelDocument) return false;
  if (item.excelDocument?.book.paged) return true;
  const { mentions } = kindOf(item).audit;
  return mentions?.(item, text) ?? auditComparisonForm(item.documentText).includes(auditComparisonForm(text));
}

/** How often the text stands in the documents with nothing masking it. No restore writes into the pictures of a text. */
export async function countReadablePlaces(items: readonly BatchItem[], text: string): Promise<number> {
  useActiveReview().syncActiveReviewIntoItem();
  let count = 0;
  for (const item of items.filter(isReviewed)) {
    await yieldToPage();
    if (!maySay(item, text)) continue;
    const { places } = await kindOf(item).audit.find(item, item.reviewDraft, { text, type: 'other' });
    count += places.filter(({ covering, source }) => !covering && source !== 'docx_image_ocr').length;
  }
  return count;
}
