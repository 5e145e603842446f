// Pseudonyms that stand in the documents as ordinary text. A restore could not tell the two apart, so before anything is
// written the user is offered others.

import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { isAmountFigure } from '#renderer/project/pseudonyms/project-pseudonyms.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import {
  distinctFindings,
  entityPseudonymKey,
  normalizeEntityKey,
  textOfKey,
} from '#renderer/review/model/entity-keys.ts';
import { distinctFormOf } from '#renderer/review/model/pseudonyms/distinct-token.ts';
import { takesPseudonym } from '#renderer/review/model/pseudonyms/key-groups.ts';
import { writesToken } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { innerTextOf } from '#renderer/review/model/pseudonyms/token-forms.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import { type BatchItem, isSheetDraft } from '#renderer/workbench/documents/batch-item.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import { countReadablePlaces } from '#renderer/workbench/unified/audit/readable-places.ts';
import { projectDocumentOf } from '#renderer/workbench/unified/document-tokens.ts';
import { useMappingSync } from '#renderer/workbench/unified/mapping-sync.ts';
import { isDistinctPseudonym } from '#shared/entities/distinct-pseudonym.ts';

const LISTED = 8;

interface Clash {
  item: BatchItem;
  text: string;
  token: string;
  form: string;
}

/** The tokens that the document will leave with, each with one of the texts that it stands for. */
function writtenTokensOf(item: BatchItem): Map<string, string> {
  const draft = item.reviewDraft;
  if (!draft?.enablePseudonymization) return new Map();
  const keys = new Set(
    distinctFindings(getItemEntities(item)).filter(takesPseudonym).map(entityPseudonymKey),
  );
  const written = draft.pseudonymEntries.filter((entry) => {
    const { key, currentValue } = entry;
    const isLive = keys.has(normalizeEntityKey(key));
    return isLive && writesToken(entry, draft) && currentValue && !isAmountFigure(key, currentValue);
  });
  return new Map(written.map(({ key, currentValue }) => [currentValue.trim(), textOfKey(key)]));
}

/** Of documents that one table restores. */
async function clashesIn(documents: readonly BatchItem[]): Promise<Clash[]> {
  const written = new Map(
    documents.flatMap((item) =>
      [...writtenTokensOf(item)].map(([token, text]) => [token, { item, text }] as const),
    ),
  );
  if (written.size === 0) return [];
  const inTexts = new Set(
    documents.flatMap((item) => [...(projectDocumentOf(item).context.tokensInText?.() ?? [])]),
  );
  // In a document that has come back, those of its first round stand for the same people.
  const earlier = new Set([
    ...documents.flatMap(({ issuedPseudonyms }) => issuedPseudonyms.map(([, token]) => token)),
    ...(inheritedPseudonymRegistry.snapshot()?.entries.map(({ token }) => token) ?? []),
  ]);
  const taken = new Set([...written.keys(), ...earlier]);
  const countReadable = (text: string) => countReadablePlaces(documents, text);
  const ownerOf = (form: string) => (taken.has(form) ? form : undefined);
  const clashes: Clash[] = [];
  for (const [token, holder] of written) {
    // Most tokens are bracketed, and to search for each of them would take long.
    if (innerTextOf(token) !== null && (!inTexts.has(token) || earlier.has(token))) continue;
    // Earlier versions let 甲 be typed, which whoever works on the copy may add.
    if (isDistinctPseudonym(token) && (await countReadable(token)) === 0) continue;
    const form = await distinctFormOf(token, { countReadable, ownerOf });
    taken.add(form);
    clashes.push({ ...holder, token, form });
  }
  return clashes;
}

async function replaceTokens(clashes: readonly Clash[]): Promise<void> {
  const project = useProjectModeStore();
  if (project.isUnifiedMode) {
    for (const { token, form } of clashes) project.replaceToken(token, form);
    return useMappingSync().rebuildUnifiedMapping();
  }
  for (const { item, token, form } of clashes) {
    useActiveReview().editReview(item, (draft) => {
      const renamed = <Entry extends { currentValue: string }>(entry: Entry): Entry =>
        entry.currentValue.trim() === token ? { ...entry, currentValue: form, locked: true } : entry;
      if (!isSheetDraft(draft)) return { ...draft, pseudonymEntries: draft.pseudonymEntries.map(renamed) };
      return syncExcelPseudonymEntries(
        { ...draft, pseudonymEntries: draft.pseudonymEntries.map(renamed) },
        amountDisplayOf(resolveItemProfile(item)),
      );
    });
  }
}

/** False when the user goes back to the review. Where nobody is there to answer, the tokens are replaced. */
export async function settleClashingTokens(
  items: readonly BatchItem[],
  isAttended: boolean,
): Promise<boolean> {
  const { isUnifiedMode } = useProjectModeStore();
  const found: Clash[] = [];
  for (const documents of isUnifiedMode ? [items] : items.map((item) => [item]))
    found.push(...(await clashesIn(documents)));
  if (found.length === 0) return true;
  const answer =
    !isAttended ||
    (await useConfirmStore().open({
      title: '部分假名与文中词语相同',
      description: `有 ${found.length} 个假名与普通文字相同。回填时无法区分，同样的文字会被一并替换成原文。建议改用可以区分的假名：`,
      details: found.slice(0, LISTED).map(({ item, text, token, form }) => ({
        label: isUnifiedMode ? text : `${text}（${item.file.name}）`,
        value: `${token} → ${form}`,
      })),
      confirmText: '改用新的假名',
      cancelText: '返回审查',
      extraText: '仍要导出',
      variant: 'warning',
    }));
  if (answer === true) await replaceTokens(found);
  return answer !== false;
}
