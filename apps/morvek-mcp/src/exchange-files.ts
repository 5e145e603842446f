// Documents pass between the assistant and the application as files. Only their paths and digests go through here.
import { lstat, readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { hashFile } from '#main/base/sha256.ts';
import type { AiArtifactView } from '#shared/aicollab/job-view.ts';
import { AdapterError } from './gatewayClient.ts';

const MAX_RESULT_BYTES = 20 * 1024 * 1024;
/** Memory sticks keep times in steps of two seconds. */
const CLOCK_STEP_MS = 2000;
/** 审查稿_已回填.docx, 审查稿_已回填_2.docx */
const RESTORED_NAME = /_已回填(?:_\d+)?\.[^.]+$/;

/** Fails unless the masked file, and each that comes with it, is still what the user released. */
export async function checkArtifact(artifact: AiArtifactView): Promise<void> {
  for (const { exchangePath, sha256 } of [artifact, ...(artifact.attachments ?? [])]) {
    const digest = exchangePath && (await hashFile(exchangePath).catch(() => undefined));
    if (!digest) {
      throw new AdapterError('ARTIFACT_NOT_AVAILABLE', '假名交换件无法读取');
    }
    if (digest !== sha256) throw new AdapterError('HASH_MISMATCH', '假名交换件已变化，请重新交付');
  }
}

/**
 * Copies a result into the place that the application reads it from. The assistant may be kept to a folder of its own
 * and gets back what it hands in, so this must not fetch the user's documents for it: a result is newer than the
 * document that it answers, and no restored file.
 */
export async function copyIntoSlot(resultPath: string, slotPath: string, receivedAt: number): Promise<void> {
  const format = extname(slotPath).toLowerCase();
  if (extname(resultPath).toLowerCase() !== format) {
    throw new AdapterError('UNSUPPORTED_FORMAT', `返回稿格式必须与本轮结果槽一致（${format}）`);
  }
  const status = await lstat(resultPath).catch(() => undefined);
  if (status?.isSymbolicLink()) throw new AdapterError('SYMLINK_NOT_ALLOWED', '成果文件不能是符号链接');
  if (!status?.isFile()) throw new AdapterError('RESULT_MISSING', '在 result_path 没有找到成果文件');
  const changedAt = Math.max(status.mtimeMs, status.ctimeMs, status.birthtimeMs);
  if (changedAt < receivedAt - CLOCK_STEP_MS || RESTORED_NAME.test(resultPath)) {
    throw new AdapterError(
      'RESULT_NOT_AVAILABLE',
      '只接受领取假名稿之后由你生成的成果文件，不接受本机的其他文档',
    );
  }
  if (status.size === 0) throw new AdapterError('EMPTY_FILE', '成果文件为空');
  if (status.size > MAX_RESULT_BYTES) throw new AdapterError('FILE_TOO_LARGE', '成果文件超过 20 MB');
  await replaceFileAtomically(slotPath, await readFile(resultPath));
}
