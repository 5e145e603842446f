// Puts the masks into a Markdown text that was made of the text as it was reviewed. A text whose place isn't certain
// stays and is reported.
import type { ApprovedConflict } from '#bridge/contract/export.ts';
import { backslashEscapeMarkdown } from '#main/markdown/markdown-escapes.ts';
import type { AppliedMarkdownEdit, OperationIssue, ReviewedStateResult } from '../records/applied-state.ts';
import type { MarkdownPageSpan } from '../records/render-candidate.ts';
import {
  buildReviewedOperations,
  type ReviewedMatch,
  type ReviewedOperation,
  sourceSpanOf,
} from '../review/reviewed-operations.ts';
import { markdownCompactText } from '../text-forms.ts';
import { candidateChooser } from './candidate-places.ts';
import { withoutLinksTo } from './inline-links.ts';

/**
 * Taken off before comparing, so that an original such as "mail" doesn't match the scheme itself.
 */
const MAILTO = /^mailto:/i;

/**
 * Serves the operations by occurrenceOrder: each gets a place from the chooser, is merged with the
 * edits it overlaps, or goes into one of the three issue lists. The text itself is cut only after
 * the loop, so all places are offsets into the unedited Markdown.
 */
export function applyReviewedState(
  markdown: string,
  reviewed: readonly ReviewedOperation[] | readonly ReviewedMatch[],
  sourceText = '',
  pageSpans: readonly MarkdownPageSpan[] = [],
  approvedConflicts: readonly ApprovedConflict[] = [],
): ReviewedStateResult {
  const operations = isOperationList(reviewed) ? reviewed : buildReviewedOperations(reviewed, sourceText);
  const byId = new Map(operations.map((operation) => [operation.operationId, operation]));
  const isApproved = (first: string, second: string) =>
    approvedConflicts.some(
      ({ operationIds }) => operationIds.includes(first) && operationIds.includes(second),
    );
  const choose = candidateChooser(markdown, operations, sourceText, pageSpans);
  const issues: Pick<ReviewedStateResult, 'missing' | 'ambiguous' | 'conflicts'> = {
    missing: [],
    ambiguous: [],
    conflicts: [],
  };
  // No two of these edits overlap: a new one swallows those it touches and covers their whole
  // range. withEdits relies on that.
  let applied: AppliedMarkdownEdit[] = [];

  for (const operation of [...operations].sort((a, b) => a.occurrenceOrder - b.occurrenceOrder)) {
    const { operationId, original } = operation;
    const choice = choose(operation);
    const report = (list: OperationIssue[], reason: string) =>
      list.push({
        operationId,
        original,
        reason,
        ...(choice.count !== undefined && { candidateCount: choice.count }),
      });
    if ('issue' in choice) {
      report(issues[choice.issue], choice.reason);
      continue;
    }
    const { place } = choice;
    // Ends are exclusive, so edits at 0–2 and 2–4 only touch and stay separate.
    const overlapping = applied.filter(({ start, end }) => start < place.end && place.start < end);
    const others = overlapping.flatMap((edit) => edit.operationIds);
    // Texts that were apart in the source can't both stand in one place. The first to come keeps
    // it, unless one approved conflict names both ids.
    const stranger = others.find(
      (other) => standApart(byId.get(other), operation) && !isApproved(other, operationId),
    );
    if (stranger !== undefined) {
      report(issues.conflicts, `候选 Markdown 落点已被另一处非重叠源文操作占用（${stranger}）`);
      continue;
    }
    // In 北京张三律所, 张三律 takes 2–5 first, then 北京张三 comes with 0–4. Both become one edit over 0–5 with
    // the mask 甲乙, and 所 is left.
    const operationIds = [...new Set([...others, operationId])];
    const start = Math.min(place.start, ...overlapping.map((edit) => edit.start));
    const end = Math.max(place.end, ...overlapping.map((edit) => edit.end));
    const mask = mergedReplacement(operationIds, operations);
    const replacement = keepTablePipes(mask, markdown.slice(start, end));
    applied = applied.filter((edit) => !overlapping.includes(edit));
    applied.push({ operationId: operationIds[0], operationIds, start, end, replacement });
  }
  // Links come last, since dropping one earlier would shift the offsets of the edits. A masked
  // label may still have a destination that spells the original.
  const masked = withoutReviewedLinks(withEdits(markdown, applied), operations);
  return { markdown: masked, operations, applied, ...issues };
}

function isOperationList(
  reviewed: readonly ReviewedOperation[] | readonly ReviewedMatch[],
): reviewed is readonly ReviewedOperation[] {
  // The first entry decides for the whole list. An empty list counts as matches and goes through
  // buildReviewedOperations.
  return reviewed.length > 0 && 'operationId' in reviewed[0];
}

/**
 * If either has no source span, nothing shows that they were apart, so the overlap is merged and
 * not reported.
 */
function standApart(first: ReviewedOperation | undefined, second: ReviewedOperation): boolean {
  const [a, b] = [first && sourceSpanOf(first), sourceSpanOf(second)];
  return !!a && !!b && (a.end <= b.start || b.end <= a.start);
}

/** The masks of edits that fell together, each once. */
function mergedReplacement(
  operationIds: readonly string[],
  operations: readonly ReviewedOperation[],
): string {
  // Masks follow the source. Texts without an offset go last, and of two with the same start the
  // longer comes first.
  const startOf = ({ sourceStart = Number.MAX_SAFE_INTEGER }: ReviewedOperation) => sourceStart;
  const lengthOf = ({ sourceStart = 0, sourceEnd = 0 }: ReviewedOperation) => sourceEnd - sourceStart;
  const masks = operations
    .filter(({ operationId }) => operationIds.includes(operationId))
    .sort(
      (a, b) => startOf(a) - startOf(b) || lengthOf(b) - lengthOf(a) || a.occurrenceOrder - b.occurrenceOrder,
    )
    .map(({ masked }) => backslashEscapeMarkdown(masked));
  return [...new Set(masks)].join('');
}

/** A mask that runs over the cells of a table leaves their borders standing. */
function keepTablePipes(replacement: string, covered: string): string {
  // Everything from the first bar on loses its text but keeps bars and blanks. For "张 | 三" and the
  // mask 某 this gives "某 | ", so the row still has two cells.
  const borders = /\s*\|[\s\S]*/.exec(covered)?.[0] ?? '';
  return replacement + borders.replace(/[^|\s]+/g, '');
}

function withEdits(markdown: string, edits: readonly AppliedMarkdownEdit[]): string {
  let next = 0;
  const parts = [...edits]
    .sort((a, b) => a.start - b.start)
    .map(({ start, end, replacement }) => {
      const before = markdown.slice(next, start);
      next = end;
      return before + replacement;
    });
  return parts.join('') + markdown.slice(next);
}

function withoutReviewedLinks(markdown: string, operations: readonly ReviewedOperation[]): string {
  // An empty original is contained in every destination and would strip all links.
  const originals = operations.map(({ original }) => markdownCompactText(original)).filter(Boolean);
  return withoutLinksTo(markdown, (destination) => {
    const target = markdownCompactText(destination.replace(MAILTO, ''));
    return originals.some((original) => target.includes(original));
  });
}
