// Finds a text in the whole document, in the file's own text and on the recognised pages, and adds findings there.
import { applyOcrTextCorrection } from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { toPageEntity } from '#renderer/review/pages/findings/page-entity.ts';
import { searchOcrPages } from '#renderer/review/pages/search/ocr-search.ts';
import type { TextPlace } from '#renderer/review/pages/surface-contract.ts';
import { useFeedback } from '#renderer/review/screen/feedback.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { OcrTextCorrection } from '#shared/entities/pii-match.ts';
import { manualEntity } from '../manual-entity.ts';
import type { ToolContext } from '../tool-context.ts';
import {
  type Coverage,
  classifyOccurrenceCover,
  coverageOf,
  distinctOccurrences,
  type Occurrence,
  takesAddition,
} from './occurrences.ts';

export interface FoundText {
  occurrences: Occurrence[];
  /** Pages that could not be searched: the text may stand there too. */
  failedPages: number;
}

export const uncheckedPagesText = (count: number): string => `${count} 页未能检查，结果可能不完整`;

export function useTextFinder(
  { props, findings, surface, deletedPageNumbers }: ToolContext,
  ocrPages: () => readonly number[],
) {
  const toast = useToastStore();
  const feedback = useFeedback(props);

  function shownSurface() {
    if (!surface.value) throw new Error('页面尚未就绪，请稍后重试');
    return surface.value;
  }

  async function coverage(): Promise<Coverage> {
    const metrics = await shownSurface().measurePages();
    return coverageOf(findings.masked.value, metrics);
  }

  async function collectTextOccurrences({ text, type }: TypedText): Promise<FoundText> {
    const pages = shownSurface();
    const [own, recognised] = await Promise.all([
      pages.searchTextLayer(text),
      // A file that has only its own text has no recognised pages to ask.
      pages.measurePages().then((metrics) => searchOcrPages(props, text, metrics).catch(() => undefined)),
    ]);
    const deleted = new Set(deletedPageNumbers.value);
    const checked = new Set(recognised?.checkedPageNumbers);
    const isAmount = normalizeEntityType(type) === 'contract_amount';
    const from = (source: Occurrence['source'], places: readonly TextPlace[] = []): Occurrence[] =>
      places
        .filter(({ pageNumber, withinNumber }) => !deleted.has(pageNumber) && !(isAmount && withinNumber))
        .map((place) => ({ ...place, source, recognizedText: text }));
    return {
      occurrences: distinctOccurrences([...from('text', own.places), ...from('ocr', recognised?.places)]),
      failedPages: own.failedPages + ocrPages().filter((page) => !checked.has(page)).length,
    };
  }

  /** Those that no finding with this text and type masks yet. */
  async function openFor(occurrences: readonly Occurrence[], wanted: TypedText): Promise<Occurrence[]> {
    const covers = await coverage();
    return occurrences.filter((occurrence) =>
      takesAddition(classifyOccurrenceCover(occurrence, wanted, covers), wanted.text),
    );
  }

  /** @param correctedBy Given when the text is the user's correction of what was found there. */
  function addOccurrenceEntities(
    occurrences: readonly Occurrence[],
    wanted: TypedText,
    correctedBy?: OcrTextCorrection['source'],
  ): ReviewEntity[] {
    // Also when nothing is added here: the text may stand on pages that are still to be read.
    void feedback.sendRuntimeRuleUpdate(wanted, props.runtimeRuleScope ?? 'file');
    if (occurrences.length === 0) return [];
    return findings.add(
      occurrences.map(({ source, boxes, recognizedText }) => {
        const origin =
          source === 'ocr'
            ? { textSource: 'pdf_image_ocr' }
            : { textSource: 'pdf_native_text', rangeAdjusted: true, textLayerBbox: true };
        const entity = toPageEntity(
          manualEntity(wanted, boxes, origin),
          `entity-manual-${crypto.randomUUID()}`,
        );
        const correction = { recognizedText, correctedText: wanted.text, targetType: wanted.type };
        return correctedBy ? applyOcrTextCorrection(entity, { ...correction, source: correctedBy }) : entity;
      }),
    );
  }

  function warnOfFailedPages(count: number): void {
    if (count > 0) toast.warning(uncheckedPagesText(count));
  }

  return { coverage, collectTextOccurrences, openFor, addOccurrenceEntities, warnOfFailedPages };
}

export type TextFinder = ReturnType<typeof useTextFinder>;
