// The list under review and what follows from it. Every other unit changes the list through this one.
import { computed, shallowRef } from 'vue';
import { type Change, withoutChanges } from '#renderer/review/model/decisions/changes.ts';
import { orgExemptedEntityIds } from '#renderer/review/model/org-exemption.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { StepRecorder } from '#renderer/review/screen/undo.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { markKey, oneForEachMark } from '../findings/link-marks.ts';
import { absorbSelectionOverlaps } from '../findings/missed-findings.ts';
import { getRenderableEntities, pruneRedundantEntities } from '../findings/renderable.ts';
import type { ReviewedText } from '../findings/reviewed-text.ts';
import type { DocumentReviewProps, ReviewEmit } from '../review-contract.ts';

const UNMAPPED = { sourceMap: [], regions: [] };

export function useFindings(
  props: DocumentReviewProps,
  emit: ReviewEmit,
  steps: Pick<StepRecorder, 'noteFindings'>,
) {
  const profiles = useProfilesStore();
  const document = computed(
    (): ReviewedText => ({
      text: props.documentText,
      markdown: props.documentKind === 'markdown' ? (props.markdownSourceSidecar ?? UNMAPPED) : null,
      pictures: props.ocrImageInfos ?? [],
    }),
  );
  const entities = shallowRef<readonly ReviewEntity[]>([]);

  // A name inside an organisation that stays readable is still masked, so the exempted leave first.
  const renderable = computed(() => {
    const exempted = orgExemptedEntityIds(
      entities.value,
      props.documentText,
      profiles.inForce,
      props.orgExemptionRun,
    );
    return getRenderableEntities(
      entities.value.filter(({ id }) => !exempted.has(id)),
      document.value,
    );
  });
  /** What is highlighted, previewed and exported; in the order of the text. */
  const masked = computed(() => renderable.value.entities.toSorted((a, b) => a.startOffset - b.startOffset));
  const listed = computed(() => oneForEachMark(masked.value));

  /** The finding that stands for this one in the list. */
  function listedIdOf(id: string): string {
    const entity = liveEntity(id);
    if (entity?.region !== 'link_destination') return id;
    const key = markKey(entity);
    return listed.value.find((other) => markKey(other) === key)?.id ?? id;
  }

  function liveEntity(id: string | null | undefined): ReviewEntity | undefined {
    return id ? entities.value.find((entity) => entity.id === id && !entity.deleted) : undefined;
  }

  function replace(list: readonly ReviewEntity[]): void {
    entities.value = list;
    emit('review-state-change');
  }

  /** A change by the user. */
  function edit(list: readonly ReviewEntity[]): void {
    steps.noteFindings(entities.value, list);
    replace(list);
  }

  function takeBack(changes: readonly Change<ReviewEntity>[]): readonly Change<ReviewEntity>[] {
    const { entities: list, undone } = withoutChanges(entities.value, changes);
    if (undone.length > 0) replace(list);
    return undone;
  }

  function add(added: readonly ReviewEntity[], to = entities.value): void {
    if (added.length > 0)
      edit(pruneRedundantEntities([...absorbSelectionOverlaps(to, added), ...added], document.value));
  }

  return {
    document,
    entities,
    masked,
    listed,
    listedIdOf,
    conflicts: computed(() => renderable.value.conflicts),
    isMarkdown: computed(() => !!document.value.markdown),
    liveEntity,
    edit,
    takeBack,
    add,
  };
}

export type Findings = ReturnType<typeof useFindings>;
