// Whether an output shows reviewed texts more often than the review left them. The places that were masked may be gone;
// only what the source held beyond them may remain.

import { groupBy } from '#shared/group-by.ts';
import { countPatternOccurrences } from '#shared/literal-finder.ts';
import { countDisjointSourceSpans } from '../masking/source-spans.ts';
import type { MarkdownGateError } from '../records/export-request.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import { type GateSubject, type MarkdownSafetyInput, tryReading } from './gate-subject.ts';
import { countMaskedPlaces } from './masked-places.ts';
import { readForm, residueForm } from './residue-forms.ts';

/** One way of looking for reviewed texts. */
interface Search {
  formOf: (text: string) => string;
  /** What the masks were put into. */
  source: string;
  /** The same in the order of the output. */
  sourceAsTold?: () => string;
  countInOutput: (forms: readonly string[]) => ReadonlyMap<string, number>;
}

/** So long a text never comes about by chance where two blocks meet. */
const CLEAR_LENGTH = 8;
/** Two numbers beside each other soon make a short third one. */
const CLEAR_NUMBER_LENGTH = 6;
const LETTER = /\p{L}/u;

export function findOriginalResidues(subject: GateSubject): MarkdownGateError[] {
  const { mustGo, ledger } = subject;
  if (!ledger) return residuesOf(mustGo, searchApplied, subject);
  const texts = mustGo.filter((operation) => !isShortNumber(operation));
  return [
    ...residuesOf(texts, searchTornTexts, subject),
    ...residuesOf(mustGo.filter(isShortNumber), searchAsRead, subject),
  ];
}

function residuesOf(
  operations: readonly ReviewedOperation[],
  prepare: (subject: GateSubject) => Search,
  subject: GateSubject,
): MarkdownGateError[] {
  if (operations.length === 0) return [];
  const search = prepare(subject);
  const groups = groupBy(operations, ({ original }) => search.formOf(original));
  const forms = [...groups.keys()];
  const before = countPatternOccurrences(search.source, forms);
  const after = search.countInOutput(forms);
  const masked = countMaskedPlaces(subject, search.formOf, forms);
  let told: ReadonlyMap<string, number> | undefined;
  const countTold = (form: string) => {
    told ??= countPatternOccurrences(search.sourceAsTold?.() ?? '', forms);
    return told.get(form)!;
  };
  return [...groups].flatMap(([form, group]) => {
    const places = Math.max(countDisjointSourceSpans(group), masked.get(form) ?? 0);
    const found = after.get(form)!;
    let allowed = Math.max(0, before.get(form)! - places);
    if (found > allowed) allowed = Math.max(allowed, countTold(form) - places);
    if (found <= allowed) return [];
    const message = `同一审查原值最终残留 ${found} 处，允许最多 ${allowed} 处`;
    return [{ code: 'original-residual', message, operationId: group[0].operationId }];
  });
}

function isShortNumber({ original }: ReviewedOperation): boolean {
  const form = residueForm(original);
  return form.length < CLEAR_NUMBER_LENGTH && !LETTER.test(form);
}

function searchAsRead({ input, reading, hidden, withoutPseudonyms }: GateSubject): Search {
  const output = [reading.text, ...hidden].map(withoutPseudonyms).map(readForm).join('\0');
  return {
    formOf: readForm,
    source: readForm(input.sourceText),
    countInOutput: (forms) => countPatternOccurrences(output, forms),
  };
}

/** Finds a text too whose characters stand apart by blanks, on two lines or, if it is long, in several table cells. */
function searchTornTexts({ input, reading, hidden, withoutPseudonyms }: GateSubject): Search {
  const blocks = [...reading.blocks, ...hidden].map(withoutPseudonyms).map(residueForm);
  const isClear = (form: string) => form.length >= CLEAR_LENGTH;
  return {
    formOf: residueForm,
    source: residueForm(input.sourceText),
    sourceAsTold: () => residueForm(input.sourceAsTold?.() ?? ''),
    countInOutput(forms) {
      const clear = forms.filter(isClear);
      return new Map([
        ...countPatternOccurrences(blocks.join('\0'), forms),
        ...(clear.length > 0 ? countPatternOccurrences(blocks.join(''), clear) : []),
      ]);
    },
  };
}

function searchApplied({ input, reading, hidden, withoutPseudonyms }: GateSubject): Search {
  const output = [reading.text, ...hidden].map(withoutPseudonyms).map(residueForm).join('\0');
  return {
    formOf: residueForm,
    source: unmaskedSource(input),
    countInOutput: (forms) => countPatternOccurrences(output, forms),
  };
}

/** Masks that were put into the Markdown itself are held against the Markdown without them. */
export const unmaskedSource = ({ candidate }: MarkdownSafetyInput): string =>
  residueForm(tryReading(candidate).reading.text);

export function countKeptByDesign({ exempted, reading }: GateSubject): number {
  if (exempted.size === 0) return 0;
  const counts = countPatternOccurrences(residueForm(reading.text), [...exempted]);
  return [...counts.values()].reduce((sum, count) => sum + count, 0);
}
