// The user has chosen neither the data folder nor its disk. Whatever can't be written there therefore names them: a
// failure that only speaks of the file in hand would send him to the wrong place.
import { CodedError, codeOf } from '#shared/errors.ts';
import { isObject, isOneOf, textOf } from '#shared/unknown-values.ts';
import { getUserDataPath } from './paths.ts';

const FULL = ['ENOSPC', 'EDQUOT'];
const REFUSED = ['EACCES', 'EPERM', 'EBUSY', 'EROFS'];

export class DataFolderError extends CodedError<'DATA_DISK_FULL' | 'DATA_FOLDER_LOCKED'> {
  override readonly name = 'DataFolderError';
}

/** Also when only this user's share of the disk is used up. */
export const isFullDisk = (error: unknown): boolean => isOneOf(codeOf(error), FULL);
/** Also by a disk that can only be read. */
export const isRefusedWrite = (error: unknown): boolean => isOneOf(codeOf(error), REFUSED);

/** Outlives an error that became the cause of another. */
export function isDataFolderCode(code: string | undefined): boolean {
  return code === 'DATA_DISK_FULL' || code === 'DATA_FOLDER_LOCKED';
}

/** `folder`: another one that the user hasn't chosen either, for temporary files. */
export async function inDataFolder<Result>(write: () => Promise<Result>, folder?: string): Promise<Result> {
  try {
    return await write();
  } catch (error) {
    throw asDataFolderError(error, folder);
  }
}

/** Of whatever has another reason than the disk, nothing changes. */
export function asDataFolderError(error: unknown, folder = getUserDataPath()): unknown {
  if (error instanceof DataFolderError) return error;
  for (let at = error; isObject(at); at = at.cause) {
    // A write may also fail because its source can't be read.
    if (at.syscall === 'read' || !textOf(at.path || folder).startsWith(folder)) return error;
    if (isOneOf(at.code, FULL))
      return new DataFolderError(
        'DATA_DISK_FULL',
        `软件数据所在的磁盘空间不足，请释放该磁盘的空间后重试（${folder}）。`,
        { cause: error },
      );
    if (isOneOf(at.code, REFUSED))
      return new DataFolderError(
        'DATA_FOLDER_LOCKED',
        `软件的数据文件夹无法写入，请关闭占用它的程序或检查写入权限后重试（${folder}）。`,
        { cause: error },
      );
  }
  return error;
}
