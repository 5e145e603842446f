// The list under review and what follows from it. Every other unit changes the list through this one.
import { computed, type Ref, shallowRef } from 'vue';
import { type Change, withoutChanges } from '#renderer/review/model/decisions/changes.ts';
import { hideEntityByType } from '#renderer/review/model/decisions/type-visibility.ts';
import { suppressedPdfDuplicateKeys } from '#renderer/review/model/entities/conflicts/page-conflicts.ts';
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import { orgExemptedEntityIds } from '#renderer/review/model/org-exemption.ts';
import type { IncomingEntity, ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { StepRecorder } from '#renderer/review/screen/undo.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { visibleReviewEntities } from '../findings/listed-entities.ts';
import { maskedPageEntities, onKeptPages } from '../findings/masked-entities.ts';
import { isUnlocated, pageEntitiesFrom, toPageEntity } from '../findings/page-entity.ts';
import { openUnlocatedEntities } from '../findings/unlocated-entities.ts';
import type { PageReviewEmit, PageReviewProps } from '../page-review-contract.ts';

export interface RemovalOptions {
  /** The type is switched off, which says nothing about the findings being wrong. */
  typeHidden?: boolean;
  /** The decision holds for these places, not for their text. */
  occurrenceOnly?: boolean;
  /** All places of the text were meant. */
  everywhere?: boolean;
}

/** The origin stays as it is: a finding that detection made doesn't become the user's by being rejected. */
function asDeleted(
  entity: ReviewEntity,
  { typeHidden, occurrenceOnly, everywhere }: RemovalOptions,
): ReviewEntity {
  if (typeHidden) return hideEntityByType(entity, isUserAddedEntity(entity));
  const reviewState = { ...entity.meta.reviewState, status: 'rejected' } as const;
  const reviewDecisionScope = occurrenceOnly ? 'occurrence' : everywhere && 'document';
  const scope = reviewDecisionScope && { reviewDecisionScope };
  return { ...entity, deleted: true, meta: { ...entity.meta, ...scope, reviewState } };
}

export function usePageFindings(
  props: PageReviewProps,
  emit: PageReviewEmit,
  deletedPageNumbers: Readonly<Ref<readonly number[]>>,
  steps: Pick<StepRecorder, 'noteFindings'>,
) {
  const profiles = useProfilesStore();
  /** Deleted ones included. */
  const entities = shallowRef<readonly ReviewEntity[]>([]);
  const byId = computed(() => new Map(entities.value.map((entity) => [entity.id, entity])));
  /** Without those of deleted pages. */
  const kept = computed(() => onKeptPages(entities.value, deletedPageNumbers.value));
  const exemptedIds = computed(() =>
    orgExemptedEntityIds(entities.value, props.documentText ?? '', profiles.inForce, props.orgExemptionRun),
  );
  const analysis = computed(() =>
    maskedPageEntities(kept.value, { exemptedIds: exemptedIds.value, isStreaming: props.entityStreamActive }),
  );
  /** What is previewed and exported, page by page. */
  const masked = computed(() => analysis.value.entities);
  /** What is listed and highlighted: each place once. */
  const listed = computed(() => visibleReviewEntities(masked.value));

  function liveEntity(id: string | null | undefined): ReviewEntity | undefined {
    const entity = id ? byId.value.get(id) : undefined;
    return entity?.deleted ? undefined : entity;
  }

  /** A change by the user that he can't take back. */
  function settle(list: readonly ReviewEntity[]): void {
    entities.value = list;
    emit('review-state-change');
  }

  /** A change by the user. */
  function edit(list: readonly ReviewEntity[]): void {
    steps.noteFindings(entities.value, list);
    settle(list);
  }

  function takeBack(changes: readonly Change<ReviewEntity>[]): readonly Change<ReviewEntity>[] {
    const { entities: list, undone } = withoutChanges(entities.value, changes);
    if (undone.length > 0) settle(list);
    return undone;
  }

  /** Answers with those that were added. One that another finding already covers as its duplicate is left out. */
  function add(candidates: readonly IncomingEntity[]): ReviewEntity[] {
    const before = entities.value;
    const named = candidates.map((entity) => toPageEntity(entity, `entity-manual-${crypto.randomUUID()}`));
    const fresh = pageEntitiesFrom([...before, ...named]).slice(before.length);
    const pages = new Set(fresh.map(entityPageNumber));
    // One without a certain place masks nothing, so it can't stand in for a new one.
    const neighbours = masked.value.filter(
      (entity) => pages.has(entityPageNumber(entity)) && !isUnlocated(entity),
    );
    const suppressed = suppressedPdfDuplicateKeys([...neighbours, ...fresh]);
    const added = fresh.filter(({ id }) => !suppressed.has(id));
    if (added.length > 0) edit([...before, ...added]);
    return added;
  }

  function withReplaced(changed: readonly ReviewEntity[]): readonly ReviewEntity[] {
    const successors = new Map(changed.map((entity) => [entity.id, entity]));
    const list = entities.value.map((entity) => successors.get(entity.id) ?? entity);
    return list.some((entity, index) => entity !== entities.value[index]) ? list : entities.value;
  }

  /** Each takes the place of the finding with its id. */
  function replace(changed: readonly ReviewEntity[]): void {
    const list = withReplaced(changed);
    if (list !== entities.value) edit(list);
  }

  /** The same finding, measured or placed better: no change by the user. */
  function refine(refined: readonly ReviewEntity[]): void {
    entities.value = withReplaced(refined);
  }

  /** They stay in the list as deleted, or the next detection would bring them back. */
  function remove(ids: Iterable<string>, options: RemovalOptions = {}): void {
    replace(
      [...new Set(ids)].flatMap((id) => liveEntity(id) ?? []).map((entity) => asDeleted(entity, options)),
    );
  }

  return {
    entities,
    kept,
    masked,
    listed,
    /** Organisations that stay readable in this run. */
    exempted: computed(() => kept.value.filter(({ id }) => exemptedIds.value.has(id))),
    conflicts: computed(() => analysis.value.conflicts),
    /** An export would leave them readable. */
    unlocated: computed(() => (props.entityStreamActive ? [] : openUnlocatedEntities(masked.value))),
    liveEntity,
    settle,
    edit,
    takeBack,
    add,
    replace,
    refine,
    remove,
  };
}

export type PageFindings = ReturnType<typeof usePageFindings>;
