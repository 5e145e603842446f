import { fileKindOf } from '#renderer/review/policy/file-kinds.ts';
import type { ReviewableKind } from '../documents/batch-item.ts';
import type { DocumentKind } from './document-kind.ts';
import { IMAGE } from './image.ts';
import { MARKDOWN } from './markdown.ts';
import { PDF } from './pdf.ts';
import { WORD } from './word.ts';

export const DOCUMENT_KINDS: Readonly<Record<ReviewableKind, DocumentKind>> = {
  docx: WORD,
  pdf: PDF,
  image: IMAGE,
  markdown: MARKDOWN,
};

export const isReviewableKind = (kind: string): kind is ReviewableKind => Object.hasOwn(DOCUMENT_KINDS, kind);

export function reviewableKindOf(fileName: string): ReviewableKind | null {
  const kind = fileKindOf(fileName);
  return isReviewableKind(kind) ? kind : null;
}
