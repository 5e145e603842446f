// A Markdown export that failed its checks is not lost: the user may save it as a draft, marked as what it is, and
// finish it by hand.
import { randomUUID } from 'node:crypto';
import { basename, dirname, extname } from 'node:path';
import type { SaveFileAnswer, SaveMarkdownDraftRequest } from '#bridge/contract/export.ts';
import { handle } from '#main/base/channels.ts';
import { createMarkdownDiagnosticId } from '#main/markdown/markdown-commit.ts';
import { DraftSaveReceipts } from './draft-receipts.ts';
import { exportChannels } from './export-channels.ts';
import { appendMarkdownExportOutcome } from './export-logs.ts';

const DRAFT_SUFFIX = '_待人工处理稿';

const WARNING = [
  '> \u26a0\ufe0f 本文件未通过自动脱敏安全检查，可能仍有敏感信息。\n',
  '> 请逐项检查并完成替换后再使用，不要直接发送或交付。\n',
].join('');

export async function saveMarkdownDraft(request: Partial<SaveMarkdownDraftRequest>): Promise<SaveFileAnswer> {
  const path = String(request.outputPath ?? '').trim();
  const extension = extname(path);
  if (extension.toLowerCase() !== '.md') return { success: false, error: '待人工处理稿保存路径无效' };
  const content = String(request.content ?? '');
  if (!content.trim()) return { success: false, error: '没有可保存的 Markdown 内容' };

  const name = basename(path, extension);
  const plainName = name.endsWith(DRAFT_SUFFIX) ? name.slice(0, -DRAFT_SUFFIX.length) : name;
  const answer = await exportChannels.deliverReport({
    outputDir: dirname(path),
    fileName: `${plainName}${DRAFT_SUFFIX}.md`,
    content: WARNING + content,
  });
  if (!answer.success) return { success: false, error: answer.error || '待人工处理稿保存失败' };
  appendMarkdownExportOutcome(
    { status: 'degraded', diagnosticId: createMarkdownDiagnosticId() },
    { event: 'manual-draft', sourceKind: 'unknown' },
  );
  return { success: true, outputPath: answer.reportPath };
}

export function registerMarkdownDraftChannels(receipts = new DraftSaveReceipts()): void {
  handle('desensitization:save-markdown-draft', async (page, request) => {
    const requestId = request?.requestId || randomUUID();
    const result = await receipts.save(page.id, requestId, async () => ({
      ...(await saveMarkdownDraft(request ?? {})),
    }));
    return result as SaveFileAnswer;
  });
  handle('desensitization:get-markdown-draft-result', (page, request) => {
    const result = receipts.query(page.id, request?.requestId);
    return (result as SaveFileAnswer | undefined) ?? null;
  });
}
