import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import type { JobDesk } from '../job-desk.ts';

/** Where the assistant reads its documents, it would read the restored ones, too. */
export function assertOutOfReach(desk: JobDesk, folder: string, sanitizedOutputDir: string): void {
  const readable = [sanitizedOutputDir, desk.exchangeFolder('')];
  if (!readable.some((open) => isInsideFolder(folder, open))) return;
  throw new AiCollabError(
    'INVALID_OUTPUT_DIRECTORY',
    '还原目录不能位于脱敏文件目录或 AI 协作目录中，否则 AI 助手能读到还原后的文件',
  );
}
