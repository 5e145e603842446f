// Which findings a view has really drawn. For callers outside the application.
import { groupBy } from '#shared/group-by.ts';
import type { ReviewEntity } from '../model/review-entity.ts';

export interface RenderDiagnostics {
  /** What the marks lie on. */
  source: 'docx-preview' | 'plain-text' | 'pdf-overlay';
  diagnostics: {
    signature: string;
    entityId: string;
    renderedSegmentCount: number;
    /** In characters. Absent where boxes are drawn over the text. */
    renderedTextLength?: number;
    hasRenderedHighlight: boolean;
    /** Empty where the pages have no numbers. */
    renderedPages: number[];
  }[];
}

/** Each names its finding, in the preview too. A button beside it is no part of it. */
const MARKS = '[data-id]:not(button)';

const pageOf = (mark: Element): number =>
  Number(mark.closest('[data-page]')?.getAttribute('data-page') ?? Number.NaN);

export function renderDiagnosticsOf(
  source: RenderDiagnostics['source'],
  entities: readonly ReviewEntity[],
  surface: Element | null | undefined,
): RenderDiagnostics {
  const drawn = surface?.querySelectorAll(MARKS) ?? [];
  const marksById = groupBy(drawn, (mark) => mark.getAttribute('data-id'));
  const diagnostics = entities
    .filter(({ deleted }) => !deleted)
    .map(({ id, type, text, startOffset, endOffset }) => {
      const marks = marksById.get(id) ?? [];
      const texts = marks.map(({ textContent }) => [...textContent]);
      return {
        signature: [type.trim(), text.trim(), startOffset, endOffset].join('|'),
        entityId: id,
        renderedSegmentCount: marks.length,
        ...(source !== 'pdf-overlay' && { renderedTextLength: texts.flat().length }),
        hasRenderedHighlight: marks.length > 0,
        renderedPages: [...new Set(marks.map(pageOf))].filter(Number.isInteger),
      };
    });
  return { source, diagnostics };
}
