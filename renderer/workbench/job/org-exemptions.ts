import { defineStore } from 'pinia';
import { computed, shallowRef, watch } from 'vue';
import {
  emptyOrgExemptionOverrides,
  type OrgExemptionOverrides,
  orgExemptionKey,
  partyOrgNames,
} from '#renderer/review/model/org-exemption.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import type { StoredOrgExemptions } from '#shared/workspace/snapshot.ts';
import type { BatchItem, ReviewDraft } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useSession } from '../documents/session.ts';
import { resolveItemProfile } from './profile-in-force.ts';

const knownParties = new WeakMap<BatchItem, { text: string; names: ReadonlySet<string> }>();

function partiesOf(item: BatchItem): ReadonlySet<string> {
  const { documentText: text } = item;
  const known = knownParties.get(item);
  if (known?.text === text) return known.names;
  const names = partyOrgNames(text);
  knownParties.set(item, { text, names });
  return names;
}

const knownAdditions = new WeakMap<ReviewDraft, readonly string[]>();

/** What the user masks by hand in one document doesn't stay readable in another. */
function addedOrgsOf({ reviewDraft }: BatchItem): readonly string[] {
  if (!reviewDraft) return [];
  const findings: readonly { type: string; text: string; deleted?: boolean }[] = reviewDraft.entities;
  const names =
    knownAdditions.get(reviewDraft) ??
    findings
      .filter((one) => !one.deleted && normalizeEntityType(one.type) === 'org_name' && isUserAddedEntity(one))
      .map(({ text }) => orgExemptionKey(text));
  knownAdditions.set(reviewDraft, names);
  return names;
}

/** Which organisations stay readable, where the user has decided otherwise than the profile. For one review. */
export const useOrgExemptions = defineStore('workbench-org-exemptions', () => {
  const documents = useDocuments();
  const run = shallowRef(emptyOrgExemptionOverrides());

  /** The same set while the names are the same: what is drawn with it is remembered. */
  function namesOfAll(namesOf: (item: BatchItem) => Iterable<string>) {
    return computed<ReadonlySet<string>>((earlier) => {
      const read = documents.batchItems.filter(({ detectStatus }) => detectStatus === 'ready');
      const names = new Set(read.flatMap((item) => [...namesOf(item)]));
      return earlier?.size === names.size && [...names].every((name) => earlier.has(name)) ? earlier : names;
    });
  }
  /** Else nobody asks who the parties are, and a large batch takes a while to read. */
  const isAnyExempted = computed(() =>
    documents.batchItems.some((item) => {
      const { orgExemption } = resolveItemProfile(item) ?? {};
      return Object.values({ ...orgExemption, ...run.value.categoryOverrides }).includes(true);
    }),
  );
  /** The bank that is sued in one document is a party in the others too. */
  const partyNames = namesOfAll((item) => (isAnyExempted.value ? partiesOf(item) : []));
  const addedNames = namesOfAll(addedOrgsOf);
  const inForce = computed((): OrgExemptionOverrides => {
    const restoredNames = new Set([...run.value.restoredNames, ...addedNames.value]);
    return { ...run.value, restoredNames, partyNames: partyNames.value };
  });

  const stored = computed((): StoredOrgExemptions | undefined => {
    const { categoryOverrides, restoredNames } = run.value;
    const isEmpty = Object.keys(categoryOverrides).length === 0 && restoredNames.size === 0;
    return isEmpty ? undefined : { categoryOverrides, restoredNames: [...restoredNames] };
  });
  watch(run, () => documents.markChanged(), { flush: 'sync' });

  function takeStored({ categoryOverrides, restoredNames }: StoredOrgExemptions): void {
    documents.unasked(() => {
      run.value = { categoryOverrides, restoredNames: new Set(restoredNames) };
    });
  }

  function toggleOrgCategory({ category, exempted }: { category: string; exempted: boolean }): void {
    run.value = { ...run.value, categoryOverrides: { ...run.value.categoryOverrides, [category]: exempted } };
  }

  function restoreOrgName({ normalized }: { normalized: string }): void {
    if (normalized)
      run.value = { ...run.value, restoredNames: new Set(run.value.restoredNames).add(normalized) };
  }

  useSession().onReset(() =>
    documents.unasked(() => {
      run.value = emptyOrgExemptionOverrides();
    }),
  );

  return { run, inForce, stored, takeStored, toggleOrgCategory, restoreOrgName };
});
