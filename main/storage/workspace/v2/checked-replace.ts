import { rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { removeAbandonedFiles, temporaryBeside } from '#main/base/atomic-file.ts';
import { codeOf } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';
import { QavV2ArchiveError } from './layout.ts';

const BUSY_CODES = new Set(['EACCES', 'EPERM', 'EBUSY', 'EEXIST']);
const ATTEMPTS = 10;
const BUSY_TEXT =
  '审查文件暂时被占用或无写入权限，原文件未被覆盖。请关闭其他打开该文件的程序后重试，或另存为新文件';
const FAILED_TEXT = '审查文件替换失败，原文件未被覆盖。请检查保存位置后重试或另存为新文件';

/** The target changes only after `writeAndCheck` has made a file beside it and found it sound. */
export async function replaceWhenChecked(
  target: string,
  writeAndCheck: (temporary: string) => Promise<void>,
): Promise<void> {
  // What a killed save has left may be the very space that this one needs.
  await removeAbandonedFiles(dirname(target));
  const temporary = temporaryBeside(target);
  try {
    await writeAndCheck(temporary);
    await moveOver(temporary, target);
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}

async function moveOver(temporary: string, target: string): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await rename(temporary, target);
    } catch (cause) {
      const isBusy = BUSY_CODES.has(codeOf(cause) ?? '');
      if (!isBusy || attempt === ATTEMPTS - 1) {
        throw new QavV2ArchiveError('QAV_V2_REPLACE_FAILED', isBusy ? BUSY_TEXT : FAILED_TEXT, { cause });
      }
      await sleep(Math.min(100 * 2 ** attempt, 750));
    }
  }
}
