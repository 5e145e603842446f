// Whether a document leaves with a Markdown copy: as the profile says, until the user says otherwise.
import { shallowReactive } from 'vue';
import { exportsMarkdownFor } from '#renderer/review/policy/export-policy.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';

const choices = shallowReactive(new WeakMap<BatchItem, boolean>());

/** Of a kind that can: Markdown files and spreadsheets have rules of their own. */
export const leavesWithMarkdown = (item: BatchItem): boolean =>
  choices.get(item) ?? exportsMarkdownFor(resolveItemProfile(), item.fileKind);

/** As a review file says. */
export function restoreMarkdownCopy(item: BatchItem, isWanted: boolean): void {
  choices.set(item, isWanted);
}

export interface MarkdownChoice {
  isChosen(item: BatchItem): boolean;
  /** It holds under another profile too, also where it changes nothing now. */
  choose(item: BatchItem, isWanted: boolean): void;
}

function chooseMarkdownCopy(item: BatchItem, isWanted: boolean): void {
  if (choices.get(item) === isWanted) return;
  choices.set(item, isWanted);
  useDocuments().markChanged(item);
}

export function setMarkdownCopy(item: BatchItem, isWanted: boolean): void {
  if (leavesWithMarkdown(item) !== isWanted) chooseMarkdownCopy(item, isWanted);
}

/** Beside the document's own format. */
export const MARKDOWN_COPY: MarkdownChoice = { isChosen: leavesWithMarkdown, choose: chooseMarkdownCopy };
