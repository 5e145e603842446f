// Ctrl+Z in the review of a text or of pages. Spreadsheets keep their steps in the same history.
import { type Ref, ref } from 'vue';
import { type Change, changesBetween, effectOfUndoing } from '../model/decisions/changes.ts';
import { findingsAt } from '../model/entities/conflicts/same-places.ts';
import { otherHolderOf } from '../model/pseudonyms/entry-edits.ts';
import type { PseudonymEntry, PseudonymEntryMap } from '../model/pseudonyms/pseudonym-entry.ts';
import { sameCanonicalJson } from '../model/pseudonyms/review-signature.ts';
import type { ReviewEntity } from '../model/review-entity.ts';
import type { ReviewSelection } from '../model/units/review-selection.ts';
import { isMarkInSight, type ShownDocument } from './in-sight.ts';
import { type ReviewStep, useReviewHistory } from './review-history.ts';
import {
  CHANGED_SINCE,
  NOTHING_TO_UNDO,
  type Outcome,
  PROJECT_TOKENS_STAY,
  SHOWN_BEFORE_UNDO,
  undoneText,
} from './undo-texts.ts';
import type { ReviewViewProps } from './view-contract.ts';

/** What the user sets for a whole document. */
export interface ReviewSettingsState {
  values: Readonly<Record<string, unknown>>;
  tokens: PseudonymEntryMap;
}

interface OwnStep extends ReviewStep {
  findings: readonly Change<ReviewEntity>[];
  /** Of what has changed: as it was, and as the user left it. */
  settings: { before: ReviewSettingsState; after: ReviewSettingsState };
}

const NONE: ReviewSettingsState = { values: {}, tokens: new Map() };
const NO_SETTINGS = { before: NONE, after: NONE };
const sizeOf = ({ before }: OwnStep['settings']) => Object.keys(before.values).length + before.tokens.size;
const SETTING_NAMES: Record<string, string> = {
  removeHeaderFooter: '元素删除的修改',
  commentHandlingMode: '元素删除的修改',
  removeImages: '图片删除的修改',
  deletedPageNumbers: '页面删除的修改',
  pageRotations: '页面旋转',
  manualOnlyPages: '页面旋转',
};

/** Detection may have counted the entries anew in the meantime. */
const isSameChoice = (a: PseudonymEntry, b?: PseudonymEntry) =>
  a === b ||
  (a.currentValue === b?.currentValue &&
    a.locked === b.locked &&
    a.action === b.action &&
    a.canonicalKey === b.canonicalKey);

/** Of the earlier settings, those that nothing else has changed since, and no token that is somebody else's by now. */
function restorable({ before, after }: OwnStep['settings'], now: ReviewSettingsState): ReviewSettingsState {
  const values = Object.entries(before.values).filter(([name]) =>
    sameCanonicalJson(now.values[name], after.values[name]),
  );
  const tokens = [...before.tokens].filter(([key, entry]) => {
    const [left, current] = [after.tokens.get(key), now.tokens.get(key)];
    const isAsLeft = left && current ? isSameChoice(left, current) : left === current;
    return isAsLeft && !otherHolderOf(entry.currentValue, now.tokens.values(), [entry]);
  });
  return { values: Object.fromEntries(values), tokens: new Map(tokens) };
}

export function useStepRecorder(props: Pick<ReviewViewProps, 'documentId'>) {
  const history = useReviewHistory();
  const ownId = crypto.randomUUID();
  const documentId = () => props.documentId ?? ownId;
  const changes = ref(0);
  let open:
    | {
        id: string;
        before: readonly ReviewEntity[];
        after: readonly ReviewEntity[];
        settings?: OwnStep['settings'];
      }
    | undefined;

  function record(id: string, findings: OwnStep['findings'], settings = NO_SETTINGS): void {
    const step: OwnStep = { documentIds: [id], size: findings.length + sizeOf(settings), findings, settings };
    history.record(step);
  }

  function close(): void {
    if (open)
      record(
        open.id,
        changesBetween(open.before, open.after, ({ id }) => id),
        open.settings,
      );
    open = undefined;
  }

  /** What is changed in one go is one step. */
  function noteFindings(before: readonly ReviewEntity[], after: readonly ReviewEntity[]): void {
    changes.value++;
    if (!open) queueMicrotask(close);
    open = { ...open, id: documentId(), before: open?.before ?? before, after };
  }

  function noteSettings(before: ReviewSettingsState, after: ReviewSettingsState): void {
    changes.value++;
    const values = Object.fromEntries(
      Object.entries(before.values).filter(([name, value]) => value !== after.values[name]),
    );
    const tokens = new Map(
      [...before.tokens].filter(([key, entry]) => !isSameChoice(entry, after.tokens.get(key))),
    );
    // Not the whole list of tokens, which each change makes anew.
    const left = new Map([...after.tokens].filter(([key]) => tokens.has(key)));
    const settings = { before: { values, tokens }, after: { values: after.values, tokens: left } };
    if (open && !open.settings) open.settings = settings;
    else record(documentId(), [], settings);
  }

  function takeLast(): ReviewStep | undefined {
    close();
    return history.takeLast(documentId());
  }

  return { changes, noteFindings, noteSettings, takeLast, putBack: history.record };
}

export type StepRecorder = ReturnType<typeof useStepRecorder>;

interface Needs extends ShownDocument {
  steps: StepRecorder;
  findings: {
    /** As the list shows them: each place once. */
    listed: Readonly<Ref<readonly ReviewEntity[]>>;
    /** Answers which of the changes are gone. */
    takeBack(changes: readonly Change<ReviewEntity>[]): readonly Change<ReviewEntity>[];
  };
  masking: {
    isPreviewMode: Readonly<Ref<boolean>>;
    /** In unified mode without tokens, which are the project's. */
    settingsState(): ReviewSettingsState;
    restoreSettings(settings: ReviewSettingsState): void;
    isUnified(): boolean;
  };
  selection: ReviewSelection;
  blockedBy: Readonly<Ref<string>>;
}

function settingsText({ values, tokens }: ReviewSettingsState): string {
  const [name] = Object.keys(values);
  return `已撤销${SETTING_NAMES[name] ?? (tokens.size > 0 && !name ? '假名的修改' : '脱敏设置的修改')}`;
}

export function useUndo({
  steps,
  findings,
  masking,
  selection,
  surface,
  notice,
  blockedBy,
}: Needs): () => Promise<void> {
  let isBusy = false;
  let announced: ReviewStep | undefined;
  const isSeen = ({ id }: ReviewEntity) => isMarkInSight(surface.value?.scrollElement(), id);

  /** No press too many unmasks what the user has scrolled away from: it is shown first. */
  async function showsBeforeUnmasking(step: ReviewStep): Promise<boolean> {
    if (step === announced) return false;
    const gone = step.takeBack ? step.unmasks : effectOfUndoing((step as OwnStep).findings).gone;
    const ids = new Set(gone?.map(({ id }) => id));
    const going = findings.listed.value.filter(({ id }) => ids.has(id));
    if (going.length === 0 || going.some(isSeen)) return false;
    return (await surface.value?.scrollToEntity(going[0].id)) ?? false;
  }

  /** The user sees what comes back, and stays where he is if that is in sight. */
  function show(returned: readonly ReviewEntity[]): void {
    const seen = returned.find(isSeen);
    if (masking.isPreviewMode.value || returned.length === 0) return;
    selection.selectEntity((seen ?? returned[0]).id, { source: seen ? 'doc' : 'sidebar' });
  }

  function takeBackFindings(changes: readonly Change<ReviewEntity>[]): Outcome {
    const before = new Set(findings.listed.value.map(({ id }) => id));
    const undone = findings.takeBack(changes);
    const { back, gone: removed } = effectOfUndoing(undone);
    // Another finding may have stood for it in the list.
    const gone = removed.filter(({ id }) => before.has(id));
    const ids = new Set(back.map(({ id }) => id));
    const returned = findings.listed.value.filter(({ id }) => ids.has(id));
    show(returned);
    const found = findingsAt(gone, findings.listed.value).size;
    const left = changes.length - undone.length;
    return { back: returned.length > 0 ? returned : back, gone, found, undone: undone.length, left };
  }

  async function takeBack(step: ReviewStep): Promise<string> {
    if (step.takeBack) return step.takeBack();
    // Only views of this kind write steps of their own for the document.
    const { findings: changes, settings } = step as OwnStep;
    if (sizeOf(settings) === 0) return undoneText(takeBackFindings(changes));
    const earlier = restorable(settings, masking.settingsState());
    const isAny = Object.keys(earlier.values).length + earlier.tokens.size > 0;
    if (isAny) masking.restoreSettings(earlier);
    if (masking.isUnified() && settings.before.tokens.size > 0) return PROJECT_TOKENS_STAY;
    if (changes.length === 0) return isAny ? settingsText(earlier) : CHANGED_SINCE;
    const outcome = takeBackFindings(changes);
    return isAny ? `${settingsText(earlier)}，${outcome.back.length} 处标记恢复脱敏` : undoneText(outcome);
  }

  return async () => {
    if (isBusy || blockedBy.value) return;
    isBusy = true;
    const step = steps.takeLast();
    try {
      if (step && (await showsBeforeUnmasking(step))) {
        announced = step;
        steps.putBack(step);
        notice.value = SHOWN_BEFORE_UNDO;
      } else notice.value = step ? await takeBack(step) : NOTHING_TO_UNDO;
    } finally {
      isBusy = false;
    }
  };
}
