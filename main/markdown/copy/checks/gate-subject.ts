// What the safety gate judges. Either the document was masked before it was written as Markdown, and a ledger accounts
// for every reviewed text; or the masks were put into the Markdown, three times over.
import { sha256 } from '#main/base/sha256.ts';
import { messageOf } from '#shared/errors.ts';
import type { AppliedMarkdownEdit, ReviewedStateResult } from '../records/applied-state.ts';
import type { MarkdownRenderCandidate } from '../records/render-candidate.ts';
import type { SanitizationLedger } from '../records/sanitization.ts';
import { pseudonymBlanker } from '../review/pseudonyms.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import { hiddenTexts } from './hidden-text.ts';
import { isComparable, residueForm } from './residue-forms.ts';
import { type MarkdownReading, readMarkdown } from './verification-text.ts';

export interface MarkdownSafetyInput {
  candidate: MarkdownRenderCandidate;
  /** With the operations: the masked document's account. */
  sanitization?: SanitizationLedger;
  operations?: readonly ReviewedOperation[];
  /** Without them: the Markdown with its masks, as often as it was made. */
  appliedResults?: readonly ReviewedStateResult[];
  expectedNonBlankPages: readonly number[];
  /** The reviewed text. */
  sourceText: string;
  /** The same in the order in which the candidate tells it. */
  sourceAsTold?: () => string;
  contentCoverage?: number;
  minimumContentCoverage?: number;
  requirePageSpans?: boolean;
  /** Reviewed texts that may stay. */
  exemptedOriginals?: readonly string[];
}

export interface GateSubject {
  input: MarkdownSafetyInput;
  markdown: string;
  reading: MarkdownReading;
  /** What the Markdown holds that its reader doesn't see. */
  hidden: readonly string[];
  /** Of every output that has to be the same. */
  hashes: string[];
  /** Why the Markdown can't be read. */
  fault?: string;
  operations: readonly ReviewedOperation[];
  /** Of the operations, those that are known to be dealt with. */
  accountedCount: number;
  coverage: number;
  /** Operations whose text can be looked for. What was drawn by hand is known by its place alone. */
  mustGo: readonly ReviewedOperation[];
  /** Texts that may stay. */
  exempted: ReadonlySet<string>;
  withoutPseudonyms: (text: string) => string;
  ledger?: SanitizationLedger;
  applied?: ReviewedStateResult;
}

export function gateSubjectOf(input: MarkdownSafetyInput): GateSubject {
  const { candidate, sanitization: ledger, operations: masked, appliedResults = [] } = input;
  const isMaskedFirst = ledger !== undefined && masked !== undefined;
  const applied = isMaskedFirst ? undefined : appliedResults[0];
  const operations = (isMaskedFirst ? masked : applied?.operations) ?? [];
  const judged = isMaskedFirst ? candidate : (applied ?? { markdown: '' });
  const accounted = isMaskedFirst ? accountedIds(ledger) : new Set(applied?.applied.flatMap(operationIdsOf));
  const accountedCount = new Set(
    operations.map(({ operationId }) => operationId).filter((operationId) => accounted.has(operationId)),
  ).size;
  const { reading, fault } = tryReading(judged);
  const exempted = new Set((input.exemptedOriginals ?? []).map(residueForm).filter(isComparable));
  return {
    input,
    markdown: judged.markdown,
    reading,
    hidden: hiddenTexts(reading.parsed),
    hashes: (isMaskedFirst ? [candidate] : appliedResults).map(({ markdown }) => sha256(markdown)),
    fault,
    operations,
    accountedCount,
    coverage: operations.length > 0 ? accountedCount / operations.length : 1,
    mustGo: operations.filter(({ original, manualGeometricAnchor }) => {
      const form = residueForm(original);
      return !manualGeometricAnchor && isComparable(form) && !exempted.has(form);
    }),
    exempted,
    withoutPseudonyms: pseudonymBlanker(operations),
    ...(isMaskedFirst && { ledger }),
    applied,
  };
}

/** What can't be read shows nothing, which the gate holds against it. */
export function tryReading(holder: { markdown: string }): Pick<GateSubject, 'reading' | 'fault'> {
  try {
    return { reading: readMarkdown(holder) };
  } catch (error) {
    return { reading: readMarkdown({ markdown: '' }), fault: messageOf(error) };
  }
}

function accountedIds({ entries }: SanitizationLedger): Set<string> {
  const settled = entries.filter(({ status }) => status !== 'unresolved' && status !== 'visual-only');
  return new Set(settled.flatMap(({ operationIds }) => operationIds));
}

export const operationIdsOf = ({ operationId, operationIds }: AppliedMarkdownEdit): string[] =>
  operationIds.length > 0 ? operationIds : [operationId];
