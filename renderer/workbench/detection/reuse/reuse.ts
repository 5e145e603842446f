// What a new review takes over from an earlier one: its corrections and its pseudonyms.

import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import type { ReviewProfile } from '#bridge/contract/workspace.ts';
import {
  inheritedPseudonymRegistry,
  isCompletePseudonymProfile,
} from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { RECENT_UNREADABLE } from '#renderer/workbench/documents/failure-texts.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { usePasswordGate } from '#renderer/workbench/documents/password-gate.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import { needsPassword } from '#shared/password-codes.ts';
import { MAX_REUSED_PSEUDONYMS } from '#shared/workspace/pseudonyms.ts';
import type { StoredCorrection } from '#shared/workspace/snapshot.ts';

const NO_PSEUDONYMS = { schemaVersion: 1 as const, entries: [], reservedTokens: [] };

export const useReuse = defineStore('workbench-reuse', () => {
  const workspace = useWorkspaceStore();
  const passwordGate = usePasswordGate();

  const record = shallowRef<ReviewProfile | null>(null);
  const reuseCorrections = ref(false);
  const reusePseudonyms = ref(false);
  const reusePseudonymsConfirmed = ref(false);
  const busy = ref(false);
  const error = ref('');

  const isChosen = computed(() => record.value !== null);
  const needsTokenChoice = computed(() => reusePseudonyms.value && !reusePseudonymsConfirmed.value);
  /** Once a review has a snapshot, what was taken over lives on in it. */
  const corrections = computed<StoredCorrection[]>(
    () =>
      workspace.snapshot?.workspaceCorrections ??
      (reuseCorrections.value ? (record.value?.corrections ?? []) : []),
  );

  const options = computed(() => {
    const listed = workspace.recent
      .filter((item) => item.fileExists)
      .filter(
        (item) => !item.reusableContentKnown || item.reusableCorrectionCount || item.reusablePseudonymCount,
      )
      .map((item) => ({
        value: item.filePath,
        label: item.reusableContentKnown
          ? `${item.displayName} · ${item.reusableCorrectionCount ?? 0} 项识别记录 / ${item.reusablePseudonymCount ?? 0} 项假名`
          : `${item.displayName} · 选择后读取`,
      }));
    const chosen = record.value;
    const unlisted =
      chosen && !listed.some(({ value }) => value === chosen.filePath)
        ? [{ value: chosen.filePath, label: chosen.sourceName }]
        : [];
    return [{ value: '', label: '不沿用（默认）' }, ...unlisted, ...listed];
  });

  async function whileBusy(failure: string, work: () => Promise<void>): Promise<void> {
    busy.value = true;
    error.value = '';
    try {
      await work();
    } catch {
      error.value = failure;
    } finally {
      busy.value = false;
    }
  }

  const refreshRecentWorkspaces = () =>
    whileBusy(RECENT_UNREADABLE, async () => {
      if (!(await workspace.listRecent())) throw workspace.lastError;
    });

  const readReviewProfileFile = (filePath: string) =>
    whileBusy('暂时无法确认审查记录读取结果，请重新打开此入口核对后再试。', async () => {
      const read = () => pelno().workspace.readReviewProfile({ filePath });
      let answer = await read();
      if (!answer.success && needsPassword(answer.error.code)) {
        if (!(await passwordGate.ensureProtectionPassword())) return;
        answer = await read();
      }
      if (answer.success) return takeOver(answer.data);
      error.value = needsPassword(answer.error.code)
        ? '加密密码尚未验证，请验证后重新选择这份审查文件。'
        : '无法读取这份审查文件中的可沿用记录。请核对文件和加密密码，或选择其他 QAV。';
    });

  async function takeOver(found: ReviewProfile): Promise<void> {
    const hasTooMany = found.pseudonyms.entries.length > MAX_REUSED_PSEUDONYMS;
    const profile = hasTooMany ? { ...found, pseudonyms: NO_PSEUDONYMS, conflicts: [] } : found;
    if (hasTooMany) error.value = '这份审查文件的假名超过 50 万项，无法沿用；本次将使用新的假名。';
    if (profile.corrections.length === 0 && profile.pseudonyms.entries.length === 0) {
      error.value ||= '这份审查文件没有可沿用的识别记录或假名表，请选择其他 QAV。';
      return;
    }
    record.value = profile;
    reuseCorrections.value = profile.corrections.length > 0;
    reusePseudonyms.value = profile.pseudonyms.entries.length > 0;
    reusePseudonymsConfirmed.value = profile.conflicts.length === 0;
    await workspace.listRecent();
  }

  const chooseReviewProfileFile = () =>
    whileBusy('暂时无法选择审查文件，请确认文件仍在原位置后重试。', async () => {
      const answer = await pelno().workspace.selectReviewProfile();
      if (!answer.success) throw answer.error;
      if (answer.data) await readReviewProfileFile(answer.data.filePath);
    });

  function resetReuseState(): void {
    record.value = null;
    reuseCorrections.value = false;
    reusePseudonyms.value = false;
    error.value = '';
  }

  const entryOf = (key: string) => record.value?.pseudonyms.entries.find((entry) => entry.key === key);
  const reusedPseudonymToken = (key: string) => entryOf(key)?.token ?? '';

  function setReusedPseudonymToken(key: string, token: string): void {
    const canonicalKey = entryOf(key)?.canonicalKey;
    if (!record.value || !canonicalKey) return;
    const { pseudonyms } = record.value;
    const entries = pseudonyms.entries.map((entry) =>
      entry.canonicalKey === canonicalKey ? { ...entry, token: token.trim() } : entry,
    );
    record.value = { ...record.value, pseudonyms: { ...pseudonyms, entries } };
    reusePseudonymsConfirmed.value = false;
  }

  function confirmReusedPseudonyms(): void {
    reusePseudonymsConfirmed.value =
      record.value !== null && isCompletePseudonymProfile(record.value.pseudonyms);
    error.value = reusePseudonymsConfirmed.value ? '' : '假名不能为空；同一内容的多个假名请选择一致后确认。';
  }

  /** False, with a warning, while the choice is not settled. */
  function prepareStart(): boolean {
    if (busy.value || needsTokenChoice.value) {
      showToast(busy.value ? '审查记录正在读取，请稍后开始' : '请先选择同一内容本次沿用的假名', 'warning');
      return false;
    }
    inheritedPseudonymRegistry.set(reusePseudonyms.value ? (record.value?.pseudonyms ?? null) : null);
    return true;
  }

  useSession().onHome(() => {
    resetReuseState();
    inheritedPseudonymRegistry.set(null);
  });

  return {
    record,
    reuseCorrections,
    reusePseudonyms,
    busy,
    error,
    isChosen,
    needsTokenChoice,
    corrections,
    options,
    refreshRecentWorkspaces,
    chooseReviewProfileFile,
    resetReuseState,
    chooseReuseReviewFile: (filePath: string) =>
      filePath ? readReviewProfileFile(filePath) : resetReuseState(),
    reusedPseudonymToken,
    setReusedPseudonymToken,
    confirmReusedPseudonyms,
    prepareStart,
  };
});
