// A Markdown copy that failed its checks can be finished by hand. Its draft leaves only together with the review, and
// what may have been written already is asked after, never written again.
import type { SaveFileAnswer } from '#bridge/contract/export.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { DraftSave, ManualDraftOutcome, MarkdownDraft } from './draft-outcome.ts';
import type { BatchExportFailure, ExportResult } from './export-result.ts';

export type DraftRow = BatchExportFailure & { markdownDraft: MarkdownDraft };

const STILL_RUNNING = 'DRAFT_SAVE_ALREADY_RUNNING';

/** Those that can still be saved. */
export const openDraftsOf = ({ failedItems, manualDraftOutcome }: ExportResult): DraftRow[] =>
  failedItems.filter(
    (row): row is DraftRow =>
      row.markdownDraft !== undefined && manualDraftOutcome?.drafts[row.id]?.status !== 'saved',
  );

export const unconfirmedDraftsOf = (result: ExportResult): DraftRow[] =>
  openDraftsOf(result).filter(({ id }) => result.manualDraftOutcome?.drafts[id]?.status === 'unknown');

export async function confirmDrafts(drafts: readonly DraftRow[], isBatch: boolean): Promise<boolean> {
  const issueCount = drafts.reduce((sum, { markdownDraft }) => sum + markdownDraft.issueCount, 0);
  const answer = await useConfirmStore().open({
    title: isBatch ? `导出 ${drafts.length} 份待人工处理稿？` : '导出待人工处理稿？',
    description: `系统仍有 ${issueCount} 处内容无法确认已经完成脱敏。${isBatch ? '这些' : '这份'}文件可能保留真实姓名、机构名称、证件号码等敏感信息，请逐项检查并完成替换后再使用。`,
    details: [
      { label: '同时保存', value: '1 份加密审查文件（QAV），包含本次完整审查进度' },
      { label: '文件用途', value: '仅供人工检查和继续处理' },
      { label: '使用限制', value: '检查完成前不要发送或交付' },
    ],
    confirmText: '我已知晓，继续导出',
    cancelText: '取消',
    variant: 'warning',
  });
  return answer === true;
}

async function askAfter(requestId: string): Promise<SaveFileAnswer | null> {
  return pelno()
    .desensitization.getMarkdownDraftResult({ requestId })
    .catch(() => null);
}

/** One id is written once, so a save that may never have arrived can be sent again. */
async function saveDraft({ markdownDraft }: DraftRow, earlier?: DraftSave): Promise<DraftSave> {
  const { content, outputPath } = markdownDraft;
  const unconfirmedId = earlier?.status === 'unknown' ? earlier.requestId : undefined;
  const requestId = unconfirmedId ?? crypto.randomUUID();
  const answer =
    (unconfirmedId && (await askAfter(unconfirmedId))) ||
    (await pelno()
      .desensitization.saveMarkdownDraft({ requestId, outputPath, content })
      .catch(() => askAfter(requestId)));
  if (answer?.success) return { status: 'saved', requestId };
  return { status: answer && answer.error !== STILL_RUNNING ? 'failed' : 'unknown', requestId };
}

/** `show` is handed every step of the way. */
export async function saveReviewThenDrafts(
  rows: readonly DraftRow[],
  earlier: ManualDraftOutcome | undefined,
  saveReview: () => Promise<ManualDraftOutcome['workspace']>,
  show: (outcome: ManualDraftOutcome) => void,
): Promise<ManualDraftOutcome> {
  const pending = Object.fromEntries(rows.map(({ id }) => [id, { status: 'pending' as const }]));
  let outcome: ManualDraftOutcome = {
    workspace: { status: 'saving' },
    drafts: { ...pending, ...earlier?.drafts },
  };
  function change(changes: Partial<ManualDraftOutcome>): void {
    outcome = { ...outcome, ...changes };
    show(outcome);
  }

  change({});
  change({ workspace: await saveReview().catch(() => ({ status: 'unknown' as const })) });
  if (outcome.workspace.status !== 'saved') return outcome;
  for (const row of rows) {
    const before = outcome.drafts[row.id];
    change({ drafts: { ...outcome.drafts, [row.id]: { ...before, status: 'saving' } } });
    const saved = await saveDraft(row, before);
    change({ drafts: { ...outcome.drafts, [row.id]: saved } });
  }
  return outcome;
}
