// Takes in what the workbench hands over: a new document, or a new detection of the same one.
import { watch } from 'vue';
import { reviewEntitiesSignature } from '#renderer/review/model/entities/entity-index.ts';
import { isDecidedEntity } from '#shared/workspace/finding-origin.ts';
import { entitiesFrom, reconciledEntities } from '../findings/entity-list.ts';
import { isEntityInvalidOccurrence } from '../findings/renderable.ts';
import type { DocumentReviewProps } from '../review-contract.ts';
import { buildReviewInputSignature } from '../text-surface/input-signature.ts';
import type { Drafts } from './drafts.ts';
import type { Findings } from './findings.ts';

export function useIntake(
  props: DocumentReviewProps,
  findings: Findings,
  drafts: Pick<Drafts, 'applyReviewDraft'>,
): void {
  let shown:
    | { fileName: string; text: string; reading: string; buffer: unknown; detection: string }
    | undefined;

  function initializeEntities(): void {
    const draft = props.initialReviewDraft;
    drafts.applyReviewDraft(draft ?? { entities: props.detectedEntities });
    // A draft that was taken before anything had been found says nothing about the findings.
    const isEmpty = findings.entities.value.every(
      (entity) => isEntityInvalidOccurrence(entity) && !isDecidedEntity(entity),
    );
    if (draft && isEmpty)
      findings.entities.value = entitiesFrom(props.detectedEntities, findings.document.value);
  }

  function takeInputs(): void {
    const { fileName, documentText: text, docxBuffer: buffer, detectedEntities } = props;
    const isComplete = props.recognitionComplete !== false;
    // The findings of a Markdown file count in the text that was scanned.
    const reading = props.markdownSourceSidecar?.scanTextSha256 ?? '';
    const detection = `${isComplete}|${text.length}|${reviewEntitiesSignature(fileName, detectedEntities)}`;
    // The text of a Word file grows when its pictures are read, and its bytes may arrive after the text.
    const isSameDocument =
      shown?.fileName === fileName &&
      shown.reading === reading &&
      (shown.buffer ? shown.buffer === buffer : shown.text === text);
    if (!isSameDocument || (findings.entities.value.length === 0 && props.initialReviewDraft))
      initializeEntities();
    else if (detection !== shown?.detection) {
      findings.entities.value = reconciledEntities(
        detectedEntities,
        findings.entities.value,
        findings.document.value,
        isComplete,
      );
    }
    shown = { fileName, text, reading, buffer, detection };
  }

  watch([() => buildReviewInputSignature(props), () => props.docxBuffer], takeInputs, { immediate: true });
}
