// The menu at a stretch of text that the user selected, or that the project found uncovered.
import { computed, nextTick, ref, shallowRef, watch } from 'vue';
import { entitySpanOf } from '#renderer/review/model/entities/text/text-ranges.ts';
import { typeOfAddedText } from '#renderer/review/model/type-guess.ts';
import type { ReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import type { Feedback } from '#renderer/review/screen/feedback.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import {
  findSelectionEntity,
  idStamp,
  missedFinding,
  type Spot,
  spotAt,
} from '../findings/missed-findings.ts';
import { buildEntityTextAuditCoverageIndex, collectTextMatches } from '../findings/text-audit.ts';
import type { DocumentReviewProps, ReviewEmit } from '../review-contract.ts';
import type { BatchAdd } from './batch-add.ts';
import type { Findings } from './findings.ts';
import type { Pane } from './pane.ts';

/**
 * Measured on the trimmed text, so a plain click or a single character opens no menu.
 */
const SHORTEST_SELECTION = 2;
const MENU_GAP = 10;

interface Needs {
  findings: Findings;
  selection: ReviewSelection;
  feedback: Feedback;
  pane: Pane;
  batchAdd: BatchAdd;
}

/**
 * `selected` is set only when the menu came from a mouse selection, and `missed` only while a
 * project candidate is being shown. Both may be absent.
 */
interface SelectionPopup {
  x: number;
  y: number;
  spot: Spot;
  /** What the browser's own selection says, as long as that shows the stretch. */
  selected?: string;
  /** The text whose uncovered places the user is being led through. */
  missed?: TypedText;
}

export function useSelectionAdd(
  props: DocumentReviewProps,
  emit: ReviewEmit,
  { findings, selection, feedback, pane, batchAdd }: Needs,
) {
  const toast = useToastStore();
  const popup = shallowRef<SelectionPopup | null>(null);
  const popupType = ref<EntityType>('name_cn');
  // Nothing removes a key, so an ignored place stays ignored for as long as this instance lives.
  const ignoredCandidates = new Set<string>();
  // Holds one request that came before the pane was ready. A later request replaces it.
  let pendingCandidate: TypedText | undefined;

  function cancelSelection(): void {
    // Without an open menu the browser's selection is left alone, since it may belong to something
    // else.
    if (popup.value) window.getSelection()?.removeAllRanges();
    popup.value = null;
  }

  function open(
    span: TextSpan,
    place: Pick<SelectionPopup, 'x' | 'y' | 'selected'>,
    missed?: TypedText,
  ): void {
    const spot = spotAt(findings.document.value, span);
    // Returning here leaves `popup` as it was, so a stretch that has no spot never reaches the add
    // methods.
    if (!spot) return void toast.error('所选内容跨越不安全的 Markdown 区域，未添加。');
    // A project candidate brings its type along; for any other stretch the type is guessed from
    // its text. Either way it is a preselection, and `take` reads what `popupType` holds by then.
    popupType.value = missed ? normalizeEntityType(missed.type) : typeOfAddedText(spot.text);
    popup.value = { ...place, spot, missed };
  }

  function handleDocumentMouseUp({ clientX, clientY }: MouseEvent): void {
    const selected = window.getSelection();
    // Clears the menu without `cancelSelection`, which would also remove the ranges that are read
    // just below.
    popup.value = null;
    if (!selected?.rangeCount || selected.toString().trim().length < SHORTEST_SELECTION) return;
    const span = pane.surface.value?.offsetsOfRange(selected.getRangeAt(0));
    if (span) open(span, { x: clientX, y: clientY + MENU_GAP, selected: selected.toString() });
    else toast.error('所选文字无法映射到原文，请缩小选择范围后重试');
  }

  // Scrolls before it measures, because the rectangle is relative to the viewport. The surface is
  // read again after the wait, as it may have changed meanwhile. If the span has no rectangle, the
  // menu goes to the top left corner of the scroll frame; with no frame either, nothing opens.
  async function openAt(span: TextSpan, missed?: TypedText): Promise<void> {
    await nextTick();
    await pane.surface.value?.scrollToOffset(span.start);
    const surface = pane.surface.value;
    const rect = surface?.rectOfSpan(span);
    const frame = surface?.scrollElement()?.getBoundingClientRect();
    if (rect) open(span, { x: rect.left, y: rect.bottom + MENU_GAP }, missed);
    else if (frame) open(span, { x: frame.left + MENU_GAP, y: frame.top + MENU_GAP }, missed);
  }

  /** Closes the menu and answers with what it stood for. */
  function take(): (SelectionPopup & TypedText) | null {
    // Copied before `cancelSelection` empties the popup.
    const taken = popup.value && { ...popup.value, text: popup.value.spot.text, type: popupType.value };
    cancelSelection();
    return taken;
  }

  // Three cases: a place that is already masked is just selected, a known but unmasked finding is
  // brought back under its old id, and anything else becomes a new finding. Only the last is
  // reported as missed.
  function addSelectionEntity(): void {
    const taken = take();
    if (!taken) return;
    const { spot, type } = taken;
    const note = '用户手动补录（漏报）';
    let added = missedFinding(`entity-manual-${idStamp()}`, spot, type, note);
    const hit = findSelectionEntity(findings.entities.value, added);
    if (hit && findings.masked.value.includes(hit.entity)) added = hit.entity;
    else if (hit) {
      // It was deleted, or it is an organisation that the profile leaves readable.
      const { id, meta } = hit.entity;
      // These marks are dropped so that the finding doesn't come back in its former state. The
      // rest is kept, and the new spot's own meta wins where both have a key.
      const {
        reviewState: _state,
        hiddenByType: _hidden,
        reviewDecisionScope: _scope,
        invalidOccurrence: _invalid,
        syntheticOccurrence: _copy,
        ...kept
      } = meta;
      added = missedFinding(
        id,
        { ...spot, meta: { ...kept, ...spot.meta } },
        type,
        '用户重新启用并改写已删除实体',
      );
      // The old entry is filtered out because the new one has the same id, and the list would
      // otherwise hold both.
      findings.add(
        [added],
        findings.entities.value.filter((entity) => entity !== hit.entity),
      );
    } else {
      findings.add([added]);
      void feedback.sendReviewFeedback('FN', [{ entity: added, notes: note }]);
    }
    selection.clearSelection();
    selection.selectEntity(added.id, { source: 'doc' });
    // The place just added is now covered, so the search moves on to the next one.
    if (taken.missed) showProjectMissedCandidate(taken.missed);
  }

  async function addEverywhere(): Promise<void> {
    const taken = take();
    if (taken) await batchAdd.batchAddSameText(taken, props.runtimeRuleScope ?? 'file');
  }

  function addInProject(): void {
    const taken = take();
    if (taken) emit('project-add-entity', { text: taken.text, type: taken.type });
  }

  // The start offset is part of the key, so ignoring 张三 at 2 still leaves 张三 at 8 on offer.
  const candidateKey = ({ type, text }: TypedText, start: number) =>
    `${normalizeEntityType(type)}:${text}:${start}`;

  // Answers whether a place was found, without waiting for the menu to open. False can also mean
  // that the request was put off until the pane is ready.
  function showProjectMissedCandidate(wanted: TypedText): boolean {
    pendingCandidate = pane.isReady.value ? undefined : wanted;
    if (pendingCandidate) return false;
    const document = findings.document.value;
    const covered = buildEntityTextAuditCoverageIndex(findings.masked.value).inText;
    // Takes the first match that is not ignored, not wholly inside one masked finding, and
    // addressable as a spot. A match at 4–6 is skipped under a finding at 4–7, but still offered
    // beside one at 5–7.
    const span = collectTextMatches(document, wanted.text).find(
      (match) =>
        !ignoredCandidates.has(candidateKey(wanted, match.start)) &&
        ![...covered.overlapping(match)].some(({ start, end }) => start <= match.start && match.end <= end) &&
        spotAt(document, match),
    );
    if (span) void openAt(span, wanted);
    return !!span;
  }

  function ignoreMissedCandidate(): void {
    const taken = take();
    if (!taken?.missed) return;
    // Uses the candidate's own type, not `popupType`, so a type changed in the menu doesn't alter
    // the key.
    ignoredCandidates.add(candidateKey(taken.missed, taken.spot.startOffset));
    showProjectMissedCandidate(taken.missed);
  }

  watch(
    pane.isReady,
    (isReady) => isReady && pendingCandidate && showProjectMissedCandidate(pendingCandidate),
  );

  // The marks of new findings are drawn anew, and the browser then selects something else.
  watch(findings.masked, async () => {
    // The comparison below needs the DOM as it is after the marks were redrawn.
    await nextTick();
    const browsers = window.getSelection();
    if (popup.value?.selected === undefined || browsers?.toString() === popup.value.selected) return;
    browsers?.removeAllRanges();
    // A new object, since a shallow ref doesn't notice a changed property. With `selected` gone,
    // `candidate` yields the span and the stretch can still be marked.
    popup.value = { ...popup.value, selected: undefined };
  });

  return {
    popup,
    popupType,
    candidate: computed(() =>
      popup.value && popup.value.selected === undefined ? entitySpanOf(popup.value.spot) : null,
    ),
    cancelSelection,
    handleDocumentMouseUp,
    openAt,
    addSelectionEntity,
    addEverywhere,
    addInProject,
    showProjectMissedCandidate,
    ignoreMissedCandidate,
  };
}

export type SelectionAdd = ReturnType<typeof useSelectionAdd>;
