import { foldAnchorText } from '#renderer/review/model/entities/text/blank-text.ts';
import { yieldToPage } from '#renderer/shell/yield-to-page.ts';
import { type BatchItem, isSpreadsheet } from '#renderer/workbench/documents/batch-item.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { foldFullWidth } from '#shared/entities/identity-text.ts';
import { isReviewed, type ReviewedItem } from './document-edits.ts';

/** Coarser than any search of a document, so that it misses nothing that one of them finds. */
const formOf = (text: string) => foldAnchorText(foldFullWidth(text)).toLowerCase();

const forms = new WeakMap<BatchItem, { sources: readonly unknown[]; form: string }>();

/** A quick look, since to search all documents of a large matter takes long. */
async function maySay(item: ReviewedItem, text: string): Promise<boolean> {
  // A spreadsheet that is not open yet is looked at before its export.
  if (isSpreadsheet(item) && !item.excelDocument) return false;
  if (item.excelDocument?.book.paged) return true;
  const { documentText, markdownSource, ocrImageInfos, pages, excelDocument } = item;
  const sources = [documentText, markdownSource, ocrImageInfos, pages.cachePages, excelDocument?.book];
  let known = forms.get(item);
  if (!known || sources.some((source, at) => source !== known?.sources[at])) {
    const read = await kindOf(item).audit.read(item, item.reviewDraft, []);
    known = { sources, form: formOf(read.text) };
    forms.set(item, known);
  }
  return known.form.includes(formOf(text));
}

/** How often the text stands in the documents with nothing masking it. No restore writes into the pictures of a text. */
export async function countReadablePlaces(items: readonly BatchItem[], text: string): Promise<number> {
  useActiveReview().syncActiveReviewIntoItem();
  let count = 0;
  for (const item of items.filter(isReviewed)) {
    await yieldToPage();
    if (!(await maySay(item, text))) continue;
    const { places } = await kindOf(item).audit.find(item, item.reviewDraft, { text, type: 'other' });
    count += places.filter(({ covering, source }) => !covering && source !== 'docx_image_ocr').length;
  }
  return count;
}
