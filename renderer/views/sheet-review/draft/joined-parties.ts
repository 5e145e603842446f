// 云栖织造 beside 杭州云栖织造有限公司, 沈总 beside 沈慕白: who else might be meant only the whole table tells, so that their
// tokens are joined once it has been read.
import type { AmountDisplay } from '#renderer/review/model/amounts/render-amount.ts';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { textOfKey } from '#renderer/review/model/entity-keys.ts';
import { sharingTest, subjectKeyOf } from '#renderer/review/model/pseudonyms/entry-merge.ts';
import { sharedKeysOf } from '#renderer/review/model/pseudonyms/shared-keys.ts';
import { type LongWork, SHORT_STEPS } from '#shared/long-work.ts';
import { isLiveMark, type TableEntity } from '#shared/tables/table-entities.ts';
import type { IssuedPseudonyms, StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import type { ExcelReviewDraft } from '../sheet-review-contract.ts';
import { isPicture } from './marks.ts';
import { keyedEntriesOf, syncingWork, withChangedEntries } from './pseudonym-sync.ts';

const NAME_TYPES = ['name_cn', 'org_name'];
/** The Tom of one column need not be the Tom Reed of another. */
const HAN = /\p{Script=Han}/u;

/** Of a synced draft. Tokens that the user has typed or that have left stay. */
export function* joiningWork(
  draft: ExcelReviewDraft,
  amounts: AmountDisplay,
  issued: IssuedPseudonyms,
): LongWork<ExcelReviewDraft> {
  // What an earlier review has told apart stays apart.
  if (inheritedPseudonymRegistry.enabled) return draft;
  const { entries, keyAt } = keyedEntriesOf(draft);
  const named = new Map<string, Pick<TableEntity, 'type' | 'text'>>();
  for (const [place, mark] of draft.entities.entries()) {
    if (place % SHORT_STEPS === 0) yield;
    if (!NAME_TYPES.includes(mark.type) || !isLiveMark(mark) || isPicture(mark)) continue;
    const key = keyAt(place);
    if (!named.has(key)) named.set(key, { type: mark.type, text: mark.text });
  }
  const mayShare = sharingTest(entries, issued);
  yield;
  const joined = new Map<string, StoredPseudonymEntry>();
  for (const [alias, whole] of sharedKeysOf([...named.values()], () => null, mayShare)) {
    const [entry, other] = [entries.get(alias), entries.get(whole)];
    if (!entry || !other || subjectKeyOf(entry) === subjectKeyOf(other)) continue;
    const isSameText = textOfKey(alias) === textOfKey(whole);
    if (isSameText || !HAN.test(alias) || !mayShare(alias, whole)) continue;
    const { autoValue, currentValue, locked, subjectId, identityPolicy } = other;
    const token = { autoValue, currentValue, locked, subjectId, identityPolicy };
    joined.set(alias, { ...entry, ...token, canonicalKey: subjectKeyOf(other) });
  }
  if (joined.size === 0) return draft;
  const next = withChangedEntries(draft, (entry) => joined.get(entry.key) ?? entry);
  const changed = draft.entities.filter((_, place) => joined.has(keyAt(place)));
  return yield* syncingWork(next, amounts, changed);
}
