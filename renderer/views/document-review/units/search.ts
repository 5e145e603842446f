// The search box finds what the screen shows: in the masked preview the replacements, and what can still be read.
import { computed, nextTick } from 'vue';
import { isInLineMarker } from '#renderer/review/model/entities/text/docx-line-region.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { type DocumentSearch, useDocumentSearch } from '#renderer/review/model/units/document-search.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { markupInText } from '../findings/markdown-coordinates.ts';
import { placeIn, wordPreviewGroups } from '../marks/entity-marks.ts';
import { type ShownText, shownTextOf } from '../marks/shown-text.ts';
import { SpanIndex } from '../marks/span-index.ts';
import type { DocumentReviewProps } from '../review-contract.ts';
import { markdownPreviewGroups } from '../text-surface/markdown-preview.ts';
import type { Findings } from './findings.ts';
import type { Masking } from './masking.ts';
import type { Pane } from './pane.ts';

/** The hits are stretches of the document text. */
export function useSearch(
  props: DocumentReviewProps,
  findings: Findings,
  pane: Pick<Pane, 'searchQuery' | 'surface'>,
  { preview }: Pick<Masking, 'preview'>,
): DocumentSearch {
  function replacementsIn(text: string) {
    if (!preview.value) return [];
    const sidecar = props.markdownSourceSidecar;
    const masked = findings.masked.value;
    return sidecar
      ? markdownPreviewGroups(text, sidecar, masked, preview.value)
      : wordPreviewGroups(text, masked, preview.value, (entity) =>
          placeIn(text, entity.startOffset, entity.endOffset),
        );
  }

  /** null while it is the document text, character for character. */
  const shown = computed((): ShownText | null => {
    const { text, markdown } = findings.document.value;
    if (!pane.searchQuery.value.trim() || !(preview.value || markdown)) return null;
    const replacements = new SpanIndex(replacementsIn(text));
    const markup = markdown ? markupInText(markdown) : [];
    const free = markup.filter((piece) => replacements.overlapping(piece).next().done);
    return shownTextOf(
      text,
      [...replacements.items, ...free].sort((a, b) => a.start - b.start),
    );
  });
  const inDocument = (hit: TextSpan) => shown.value?.inDocument(hit) ?? hit;

  const entities = computed((): readonly ReviewEntity[] => {
    const text = shown.value;
    if (!text) return findings.masked.value;
    return [...findings.masked.value, ...(preview.value?.echoes ?? [])].map((entity) => {
      const { start, end } = text.inPreview({ start: entity.startOffset, end: entity.endOffset });
      // A corrected reading is masked too.
      return { ...entity, startOffset: start, endOffset: end, meta: {} };
    });
  });

  const search = useDocumentSearch({
    docSearchQuery: pane.searchQuery,
    documentText: computed(() => shown.value?.text ?? findings.document.value.text),
    entities,
    isShown: (hit) =>
      findings.isMarkdown.value || !isInLineMarker(findings.document.value.text, inDocument(hit).start),
    revealHit(hit) {
      const { start } = inDocument(hit);
      void nextTick().then(() => pane.surface.value?.scrollToOffset(start));
    },
  });
  const hits = search.docSearchHits;
  return {
    ...search,
    docSearchHits: computed(() => (shown.value ? hits.value.map(inDocument) : hits.value)),
  };
}
