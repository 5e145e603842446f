import { open } from 'node:fs/promises';
import { getUserDataPath } from '#main/base/paths.ts';
import { CodedError, codedError, codeOf, messageOf } from '#shared/errors.ts';
import { SECURE_CONTAINER_CONSTANTS } from '../container/container-format.ts';
import { peekSecureContainerHeader } from '../container/secure-container.ts';

/** A local file header, the end of an empty archive, the mark of a spanned one. */
const ZIP_SIGNATURES = [0x04034b50, 0x06054b50, 0x08074b50];

/** Of an opening that has its key: then no password is wrong. */
const DAMAGE =
  /^(?:ZIP_DAMAGED$|SECURE_CONTAINER_(?:TRUNCATED|INVALID|LIMIT|AUTH)|WORKSPACE_CHECKSUM|KEY_HIERARCHY_(?:AUTH_FAILED|INVALID)$)/;

class QavFormatError extends CodedError<'QAV_FORMAT_INVALID' | 'QAV_FORMAT_READ_FAILED'> {
  override readonly name = 'QavFormatError';
}

export function hasQavExtension(filePath: string): boolean {
  return filePath.toLowerCase().endsWith('.qav');
}

/** "v2" stands for both encrypted layouts: only a key tells them apart. */
export async function sniffQavFormat(filePath: string): Promise<'v1' | 'v2'> {
  try {
    const start = await readStart(filePath);
    if (start.length < 4) throw new QavFormatError('QAV_FORMAT_INVALID', 'QAV 文件过短或已经损坏');
    if (start.equals(Buffer.from(SECURE_CONTAINER_CONSTANTS.magic))) {
      const { objectType } = await peekSecureContainerHeader(filePath);
      if (objectType === 'qav-workspace') return 'v2';
      const advice =
        objectType === 'qav-transfer' ? '：这是传输副本，请改用接收传输副本，并输入对方提供的传输密码' : '';
      throw new QavFormatError('QAV_FORMAT_INVALID', `安全容器不是 QAV 工作区${advice}`);
    }
    if (ZIP_SIGNATURES.includes(start.readUInt32LE(0))) return 'v1';
    throw new QavFormatError('QAV_FORMAT_INVALID', '文件既不是 QAV V1 ZIP，也不是 QAV V2 安全容器');
  } catch (cause) {
    if (cause instanceof QavFormatError) throw cause;
    throw new QavFormatError('QAV_FORMAT_READ_FAILED', `无法识别 QAV 文件格式${adviceFor(cause)}`, { cause });
  }
}

/** Says plainly what is wrong with a file, where the failure speaks of chunks and checksums. */
export async function withAdvice<Opened>(open: () => Promise<Opened>): Promise<Opened> {
  try {
    return await open();
  } catch (cause) {
    if (codeOf(cause) === 'KEY_HIERARCHY_SLOT_INVALID')
      throw codedError('KEY_HIERARCHY_SLOT_INVALID', foreignFileText(), { cause });
    const advice = adviceFor(cause);
    throw advice ? codedError(codeOf(cause)!, messageOf(cause) + advice, { cause }) : cause;
  }
}

/** A part of the file can't be read any more, while the rest may be as it was. */
export function isDamage(error: unknown): boolean {
  const code = codeOf(error) ?? '';
  return (
    DAMAGE.test(code) || code === 'EIO' || (error instanceof Error && !!error.cause && isDamage(error.cause))
  );
}

function foreignFileText(): string {
  return [
    '这份审查文件属于另一台电脑或重装前的系统，在本机用密码也打不开。',
    '请在原电脑上打开它，从菜单“创建审查传输副本”，再到本机“接收审查传输副本”。',
    `原电脑已不能用时，请退出软件，把本机的数据文件夹 ${getUserDataPath()} 改名留存，再换上原电脑的。`,
  ].join('');
}

function adviceFor(error: unknown): string {
  const code = codeOf(error) ?? '';
  if (code === 'ENOENT') return '：文件已被移动或删除，请重新选择';
  if (code === 'SECURE_CONTAINER_UNSUPPORTED_VERSION') return '：文件由更新版本创建，请升级软件';
  if (DAMAGE.test(code)) return '：文件不完整或已损坏，请重新复制一份，或改用备份';
  return error instanceof Error && error.cause ? adviceFor(error.cause) : '';
}

async function readStart(filePath: string): Promise<Buffer> {
  const file = await open(filePath);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(8), 0, 8, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
