// What can go wrong when masks are put into a Markdown text by searching it.

import { groupBy } from '#shared/group-by.ts';
import { countPatternOccurrences } from '#shared/literal-finder.ts';
import { countDisjointSourceSpans } from '../masking/source-spans.ts';
import type { MarkdownGateError } from '../records/export-request.ts';
import { type GateSubject, operationIdsOf } from './gate-subject.ts';
import { unmaskedSource } from './original-residue.ts';
import { residueForm } from './residue-forms.ts';
import { markdownVerificationText } from './verification-text.ts';

const RUNS = 3;

export function findTellingMasks({ applied, mustGo, withoutPseudonyms }: GateSubject): MarkdownGateError[] {
  const masks = new Map<string, string>();
  for (const edit of applied?.applied ?? []) {
    const mask = residueForm(withoutPseudonyms(markdownVerificationText(edit.replacement)));
    for (const operationId of operationIdsOf(edit)) masks.set(operationId, mask);
  }
  return mustGo
    .filter(({ operationId, original }) => masks.get(operationId)?.includes(residueForm(original)))
    .map(({ operationId }) => ({
      code: 'original-residual',
      message: '该审查位置的最终替换值仍包含原值',
      operationId,
    }));
}

/** Each reviewed text needs as many places of its own as the Markdown showed of it. */
export function findSharedPlaces(subject: GateSubject): MarkdownGateError[] {
  const { applied, input } = subject;
  if (!applied) return [];
  const groups = groupBy(subject.mustGo, ({ original }) => residueForm(original));
  const before = countPatternOccurrences(unmaskedSource(input), [...groups.keys()]);
  const placeOf = new Map<string, string>();
  for (const edit of applied.applied) {
    for (const operationId of operationIdsOf(edit)) placeOf.set(operationId, `${edit.start}:${edit.end}`);
  }
  return [...groups].flatMap(([form, group]) => {
    const places = new Set(group.flatMap(({ operationId }) => placeOf.get(operationId) ?? []));
    const needed = Math.min(before.get(form)!, countDisjointSourceSpans(group));
    if (places.size >= needed) return [];
    const message = `同一审查原值需要 ${needed} 个唯一落点，实际仅 ${places.size} 个`;
    return [{ code: 'mapping-conflict', message, operationId: group[0].operationId }];
  });
}

export function findUnstableOutput({ ledger, hashes }: GateSubject): MarkdownGateError[] {
  if (ledger || (hashes.length >= RUNS && new Set(hashes).size === 1)) return [];
  return [{ code: 'nondeterministic-output', message: '同一候选的三次最终态映射输出哈希不一致' }];
}
