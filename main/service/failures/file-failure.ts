/** What the system says when a file can't be written or read, and what the user can do about it. */
const TEXTS: Readonly<Record<string, string>> = {
  ENOSPC: '磁盘空间不足，文件未能写入。请释放空间或改存到其他磁盘后重试。',
  EDQUOT: '磁盘空间不足，文件未能写入。请释放空间或改存到其他磁盘后重试。',
  EACCES: '没有权限写入所选位置，或目标文件正被占用。请关闭该文件，或另选保存位置后重试。',
  EPERM: '没有权限写入所选位置，或目标文件正被占用。请关闭该文件，或另选保存位置后重试。',
  EBUSY: '目标文件正被其他程序占用。请关闭该文件，或另存为其他名称后重试。',
  EROFS: '所选位置为只读，文件未能写入。请另选保存位置后重试。',
  ENOENT: '源文件或保存位置已不存在。请重新选择后重试。',
  ENOTDIR: '所选保存位置不是文件夹。请重新选择后重试。',
  EISDIR: '所选文件名已被一个文件夹占用。请更换文件名后重试。',
  EEXIST: '目标文件已存在。请更换文件名或保存位置后重试。',
  ENAMETOOLONG: '文件名或路径过长。请缩短文件名，或改存到层级较少的文件夹。',
};

/** Nothing for an error that doesn't come from the file system. */
export function describeFileFailure(error: unknown): string | undefined {
  const { code, syscall } = (error ?? {}) as NodeJS.ErrnoException;
  if (!code) return undefined;
  // Our own checks speak of the same troubles before the system does.
  if (Object.hasOwn(TEXTS, code)) return TEXTS[code];
  if (!syscall) return undefined;
  return `文件读写未能完成（${code}）。请检查磁盘，或另选保存位置后重试。`;
}

/** The user has chosen the place, so a trouble with it is told together with it. */
export async function inTargetFolder<Result>(
  folder: string | undefined,
  write: () => Promise<Result>,
): Promise<Result> {
  try {
    return await write();
  } catch (error) {
    throw describeFileFailure(error) ? Object.assign(error as Error, { targetFolder: folder }) : error;
  }
}
