// A review file goes to another machine as a copy under a password of its own.
import { CodedError, codeOf } from '#shared/errors.ts';
import { dataOf, pelno } from '../back-end.ts';
import { readAuthStatus } from '../workspace/password-gate.ts';
import { useWorkspaceStore } from '../workspace-store.ts';

export interface TransferCopy {
  filePath: string;
  transferPassword: string;
}

const NO_COPY = '所选文件不是可用的审查传输副本，请重新选择。';
const RECEIVE_ERROR_TEXTS: Record<string, string> = {
  QAV_TRANSFER_WORKSPACE_DIRTY: '当前审查有未保存修改。请先保存或结束审查，再接收传输副本。',
  TRANSFER_PASSWORD_INVALID: '传输密码不正确或副本已损坏，请向发送方核对密码与文件。',
  QAV_TRANSFER_FORMAT_REQUIRED: NO_COPY,
  QAV_TRANSFER_SLOT_REQUIRED: NO_COPY,
  TRANSFER_SLOT_INVALID: NO_COPY,
  PASSWORD_KDF_INVALID: NO_COPY,
  // Another kind of file, or a copy that arrived cut off or damaged.
  SECURE_CONTAINER_INVALID_MAGIC: NO_COPY,
  SECURE_CONTAINER_INVALID_HEADER: NO_COPY,
  SECURE_CONTAINER_TRUNCATED: NO_COPY,
  SECURE_CONTAINER_AUTH_FAILED: NO_COPY,
};
const CREATE_ERROR_TEXTS: Record<string, string> = {
  QAV_TRANSFER_SOURCE_REQUIRED: '传输副本包含的是已保存的内容。请先保存当前审查文件，再创建传输副本。',
  QAV_TRANSFER_TARGET_CONFLICT: '传输副本不能覆盖本地审查文件，请另选保存位置。',
};

export const receiveErrorText = (error: unknown) =>
  RECEIVE_ERROR_TEXTS[codeOf(error) ?? ''] ??
  '暂时无法确认接收结果，请核对当前审查页面后再重试；这不代表传输密码错误。';

export const createErrorText = (error: unknown) =>
  CREATE_ERROR_TEXTS[codeOf(error) ?? ''] ?? '传输副本未能创建，请检查审查文件和保存位置后重试。';

/** false: the user picked no file. */
export async function receiveTransferCopy(transferPassword: string): Promise<boolean> {
  const workspace = useWorkspaceStore();
  if (workspace.isDirty) throw new CodedError('QAV_TRANSFER_WORKSPACE_DIRTY', '当前审查有未保存修改');
  const received = await dataOf(pelno().workspace.receiveTransfer({ transferPassword }));
  if (received) workspace.applyReceivedWorkspace(received);
  return received !== null;
}

/** null: the user gave no password or picked no place. */
export async function createTransferCopy(): Promise<TransferCopy | null> {
  const workspace = useWorkspaceStore();
  const { filePath, isDirty, format } = workspace;
  if (!filePath || isDirty || format === 'v1')
    throw new CodedError('QAV_TRANSFER_SOURCE_REQUIRED', '请先保存当前审查文件');
  const { unlocked } = await readAuthStatus();
  if (!unlocked && !(await workspace.ensureProtectedDataUnlocked())) return null;
  return dataOf(pelno().workspace.createTransfer({ filePath }));
}
