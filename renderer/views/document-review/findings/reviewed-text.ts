import { SELECTION_CONTEXT_LENGTH } from '#renderer/review/model/entities/docx-entities.ts';
import type { DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import type { SourceMap } from './markdown-coordinates.ts';

/** The document as the rules of this folder see it. */
export interface ReviewedText {
  text: string;
  /** Given for Markdown; `text` is then the source. */
  markdown: SourceMap | null;
  pictures: readonly DocxOcrImageInfo[];
}

export function selectionContexts(text: string, { start, end }: TextSpan) {
  return {
    selectionContextBefore: text.slice(Math.max(0, start - SELECTION_CONTEXT_LENGTH), Math.max(0, start)),
    selectionContextAfter: text.slice(end, end + SELECTION_CONTEXT_LENGTH),
  };
}
