// How far the drafts that are to be finished by hand have been saved, and the review with them.

/** Text of the document: it is never stored or logged. */
export interface MarkdownDraft {
  content: string;
  /** Where the copy would have gone. The back end gives the draft a name of its own beside it. */
  outputPath: string;
  issueCount: number;
}

export type SaveStatus = 'pending' | 'saving' | 'saved' | 'cancelled' | 'failed' | 'unknown';

export interface DraftSave {
  status: SaveStatus;
  requestId?: string;
}

export interface ManualDraftOutcome {
  workspace: { status: SaveStatus; message?: string };
  /** By document. */
  drafts: Readonly<Record<string, DraftSave>>;
}

const STATUS_LABELS: Record<SaveStatus, string> = {
  pending: '人工审查稿尚未导出',
  saving: '人工审查稿正在保存',
  saved: '人工审查稿已保存',
  failed: '人工审查稿未生成',
  cancelled: '已取消保存，人工审查稿尚未导出',
  unknown: '人工审查稿保存结果尚未确认',
};

const WORKSPACE_TITLES: Partial<Record<SaveStatus, string>> = {
  unknown: '审查文件保存结果尚未确认',
  cancelled: '已取消保存',
};

export const manualDraftStatusLabel = (status: SaveStatus = 'pending') => STATUS_LABELS[status];

export function manualDraftOutcomeTitle({ workspace, drafts }: ManualDraftOutcome): string {
  const statuses = Object.values(drafts).map(({ status }) => status);
  const savedCount = statuses.filter((status) => status === 'saved').length;
  if (workspace.status === 'saving') return '正在保存审查文件';
  if (workspace.status !== 'saved') {
    const ending =
      savedCount > 0 ? `，已保存的 ${savedCount} 份人工审查稿保留` : `，${STATUS_LABELS.pending}`;
    return (WORKSPACE_TITLES[workspace.status] ?? '本次审查文件未保存') + ending;
  }
  if (statuses.includes('saving')) return '审查文件已保存，正在保存人工审查稿';
  if (statuses.includes('unknown')) {
    return `审查文件已保存，${statuses.length > 1 ? '部分人工审查稿的保存结果尚未确认' : STATUS_LABELS.unknown}`;
  }
  if (savedCount > 0 && savedCount === statuses.length) return '人工审查稿和审查文件已保存';
  if (savedCount > 0)
    return `审查文件已保存，${savedCount} 份人工审查稿已保存，${statuses.length - savedCount} 份未生成`;
  return `审查文件已保存，${STATUS_LABELS[statuses.includes('failed') ? 'failed' : 'pending']}`;
}

export function manualDraftOutcomeDetail({ workspace, drafts }: ManualDraftOutcome): string {
  if (workspace.status !== 'saved') return workspace.message ?? '当前审查仍保留在页面中。';
  const statuses = Object.values(drafts).map(({ status }) => status);
  const savedCount = statuses.filter((status) => status === 'saved').length;
  return [
    `已保存 1 份审查文件（QAV），包含本次完整审查进度；人工审查稿已保存 ${savedCount} 份。`,
    statuses.includes('unknown') ? '请点击“核对保存结果”，不会重复写入已保存的文件。' : '可返回继续审查。',
    savedCount > 0 ? '人工审查稿可能仍有敏感信息，请逐项检查后再使用。' : '',
  ].join('');
}
