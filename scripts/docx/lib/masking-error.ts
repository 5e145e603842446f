import { CodedError, codeOf } from '#shared/errors.ts';

/** Why a document could not be masked, in a word for programs and a Chinese sentence for the user. */
export type MaskingErrorCode =
  | 'INVALID_PACKAGE'
  | 'ENCRYPTED'
  | 'LEGACY_WORD'
  | 'PACKAGE_TOO_LARGE'
  | 'MAIN_PART_MISSING'
  | 'BODY_MISSING'
  | 'XML_DAMAGED'
  | 'XML_UNSAFE'
  | 'FILE_LOCKED'
  | 'DISK_FULL';

export class MaskingError extends CodedError<MaskingErrorCode> {
  override readonly name = 'MaskingError';
}

const SYSTEM_ERRORS: Record<string, { code: MaskingErrorCode; text: string }> = {
  EBUSY: { code: 'FILE_LOCKED', text: '文件正被其他程序占用，请关闭打开它的程序后重试' },
  EPERM: { code: 'FILE_LOCKED', text: '文件正被其他程序占用或没有写入权限，请关闭打开它的程序后重试' },
  EACCES: { code: 'FILE_LOCKED', text: '文件正被其他程序占用或没有访问权限，请关闭打开它的程序后重试' },
  ENOSPC: { code: 'DISK_FULL', text: '磁盘空间不足，请清理磁盘后重试' },
  EDQUOT: { code: 'DISK_FULL', text: '磁盘空间不足，请清理磁盘后重试' },
};

/** The errors of the file system that a user can do something about, said so; every other error as it is. */
export function explainFileError(error: unknown, path: string): unknown {
  const known = SYSTEM_ERRORS[codeOf(error) ?? ''];
  return known ? new MaskingError(known.code, `${known.text}: ${path}`) : error;
}
