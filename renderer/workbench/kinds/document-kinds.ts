/*
 * Holds the one table from a document's `fileKind` to the object that answers for it, and the
 * lookups around it. A file name is first turned into a kind and checked against the table's keys,
 * so a kind without an entry gives null.
 */
import { fileKindOf } from '#shared/file-kinds.ts';
import type { BatchItem, ReviewableKind } from '../documents/batch-item.ts';
import type { AnyKind, DocumentKind, TableKind } from './document-kind.ts';
import { EXCEL } from './excel.ts';
import { IMAGE } from './image.ts';
import { MARKDOWN } from './markdown.ts';
import { PDF } from './pdf.ts';
import { WORD } from './word.ts';

export const DOCUMENT_KINDS: Readonly<
  Record<Exclude<ReviewableKind, 'excel'>, DocumentKind> & { excel: TableKind }
> = {
  docx: WORD,
  excel: EXCEL,
  pdf: PDF,
  image: IMAGE,
  markdown: MARKDOWN,
};

export const kindOf = ({ fileKind }: BatchItem): AnyKind => DOCUMENT_KINDS[fileKind];

/** For the roads that no spreadsheet takes. */
export function textKindOf({ fileKind }: BatchItem): DocumentKind {
  if (fileKind === 'excel') throw new Error('表格不支持此操作');
  return DOCUMENT_KINDS[fileKind];
}

/**
 * Own keys only: with `in`, an inherited name such as 'toString' would pass as a kind.
 */
export const isReviewableKind = (kind: string): kind is ReviewableKind => Object.hasOwn(DOCUMENT_KINDS, kind);

export function reviewableKindOf(fileName: string): ReviewableKind | null {
  const kind = fileKindOf(fileName);
  return isReviewableKind(kind) ? kind : null;
}
