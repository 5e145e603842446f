// Assistants read and write in the exchange area. None may lead the application elsewhere from there by putting a link
// in place of a folder.
import { mkdir, realpath } from 'node:fs/promises';
import { relative } from 'node:path';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import type { JobDesk } from '../job-desk.ts';

export async function makeExchangeFolder(desk: JobDesk, jobId: string, ...parts: string[]): Promise<string> {
  const folder = desk.exchangeFolder(jobId, ...parts);
  await mkdir(folder, { recursive: true });
  await assertNotLinked(desk, folder);
  return folder;
}

/** A folder that can't be followed passes: whoever goes on to read there finds out. */
export async function assertNotLinked(desk: JobDesk, folder: string): Promise<void> {
  const real = await realpath(folder).catch(() => undefined);
  // The user may have moved the whole area by a link.
  if (real && relative(await realpath(desk.root), real) !== relative(desk.root, folder)) {
    throw new AiCollabError('SYMLINK_NOT_ALLOWED', '协作交换区不支持符号链接');
  }
}
