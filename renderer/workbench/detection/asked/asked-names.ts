// An assistant may say what the pseudonyms of a type begin with: 【当事人001】 in place of 【姓名001】.

import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { pseudonymEntryTypeOf } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { readableTextIn } from '#renderer/review/model/pseudonyms/readable-token.ts';
import { innerTextOf } from '#renderer/review/model/pseudonyms/token-forms.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { useAiJob } from '#renderer/workbench/job/ai-job.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';
import { materializeBatchPseudonyms } from '#renderer/workbench/unified/document-settings.ts';
import { projectDocumentOf } from '#renderer/workbench/unified/document-tokens.ts';
import { useMappingSync } from '#renderer/workbench/unified/mapping-sync.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { numberedToken } from '#shared/entities/pseudonym-token.ts';
import type { StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';

type Prefixes = ReadonlyMap<string, string>;

function askedPrefixesOf(item: BatchItem): Prefixes {
  const rules = useAiJob().aiRedactionOptionsFor(item)?.advanced?.pseudonymRules ?? [];
  return new Map(rules.flatMap(({ entityType, prefix }) => (prefix ? [[entityType, prefix]] : [])));
}

/** Those that stand in the text, and those of earlier files. */
function reservedTokensIn(item: BatchItem): string[] {
  const { issued = [], tokensInText } = projectDocumentOf(item).context;
  return [...(tokensInText?.() ?? []), ...issued.map(([, token]) => token)];
}

/** Names one token after the other. The same token gets the same name again: several keys may share it. */
function createNaming(prefixes: Prefixes, taken: Iterable<string>, hidden: readonly string[]) {
  const used = new Set(taken);
  const named = new Map<string, string>();
  return (type: string, token: string): string | null => {
    const prefix = prefixes.get(normalizeEntityType(type));
    // An amount that leaves as a range is no token, and a prefix may hold the very name that is to be hidden.
    if (!prefix || innerTextOf(token) === null || readableTextIn(prefix, hidden)) return null;
    const known = named.get(token);
    if (known) return known;
    let number = 1;
    while (used.has(numberedToken(prefix, number))) number++;
    const name = numberedToken(prefix, number);
    used.add(name);
    named.set(token, name);
    return name;
  };
}

/** As if the user had typed them: they stay when the document is looked at again. */
function withAskedNames<Entry extends StoredPseudonymEntry>(
  entries: readonly Entry[],
  prefixes: Prefixes,
  reserved: readonly string[],
): Entry[] {
  const nameOf = createNaming(
    prefixes,
    [...reserved, ...entries.map(({ currentValue }) => currentValue)],
    entries.map(({ key }) => key),
  );
  return entries.map((entry) => {
    const name = entry.locked ? null : nameOf(pseudonymEntryTypeOf(entry), entry.currentValue);
    return name ? { ...entry, currentValue: name, locked: true } : entry;
  });
}

async function nameInProject(prefixes: Prefixes): Promise<void> {
  const project = useProjectModeStore();
  const sync = useMappingSync();
  await sync.flushUnifiedMappingSync();
  const rows = new Map(project.allProjectEntities.map((row) => [row.key, row]));
  const taken = [...project.sharedMapping.values(), ...useDocuments().batchItems.flatMap(reservedTokensIn)];
  const nameOf = createNaming(prefixes, taken, [...rows.keys()]);
  // In the order in which the documents name them.
  for (const key of [...project.sharedMapping.keys()]) {
    const row = project.customMapping.has(key) ? undefined : rows.get(key);
    const name = row && nameOf(row.baseType, row.token);
    if (name) project.updateToken(key, name);
  }
  await sync.flushUnifiedMappingSync();
}

/** Pseudonyms that the user has chosen stay. In unified mode the back end has seen to it that all ask for the same. */
export async function giveAskedNames(items: readonly BatchItem[]): Promise<void> {
  const asking = items.filter((item) => askedPrefixesOf(item).size > 0);
  if (asking.length === 0) return;
  if (useProjectModeStore().isUnifiedMode) return nameInProject(askedPrefixesOf(asking[0]));
  materializeBatchPseudonyms(asking);
  const review = useActiveReview();
  for (const item of asking) {
    const prefixes = askedPrefixesOf(item);
    const reserved = reservedTokensIn(item);
    review.editFindings(item, (draft) => ({
      ...draft,
      pseudonymEntries: withAskedNames(draft.pseudonymEntries, prefixes, reserved),
    }));
    review.editSheet(item, (draft) => {
      const pseudonymEntries = withAskedNames(draft.pseudonymEntries, prefixes, reserved);
      return syncExcelPseudonymEntries(
        { ...draft, pseudonymEntries },
        amountDisplayOf(resolveItemProfile(item)),
      );
    });
  }
}
