import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import type { JobDesk } from '../job-desk.ts';
import { realFolder } from '../named-paths.ts';

/** Where the assistant reads its documents, it would read the restored ones, too. */
export async function assertOutOfReach(
  desk: JobDesk,
  folder: string,
  sanitizedOutputDir: string,
): Promise<void> {
  const [restored, ...readable] = await Promise.all(
    [folder, sanitizedOutputDir, desk.exchangeFolder('')].map(realFolder),
  );
  if (!readable.some((open) => isInsideFolder(restored, open))) return;
  throw new AiCollabError(
    'INVALID_OUTPUT_DIRECTORY',
    '还原目录不能位于脱敏文件目录或 AI 协作目录中，否则 AI 助手能读到还原后的文件',
  );
}
