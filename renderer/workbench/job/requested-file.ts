// A document that an assistant asked for, before anything but its path is known.

import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { baseName, pathExtensionOf } from '#shared/file-kinds.ts';
import { type BatchItem, batchItemIdOf } from '../documents/batch-item.ts';
import type { IncomingFile } from '../documents/sources.ts';
import { aiText } from './texts.ts';

export function requestedFile(path: string): IncomingFile {
  const name = baseName(path);
  return {
    name: name || aiText('dashboard.aiCollabUnnamedDocument'),
    path,
    type: pathExtensionOf(name),
    size: 0,
    isUnseen: true,
  };
}

/** What the id of a document says outlives its path, which no review file keeps. */
export const requestedItemId = (path: string): string => batchItemIdOf(requestedFile(path));

export const isRequestedAt = (path: string, { id, file }: BatchItem): boolean =>
  file.path ? file.path === path : id === requestedItemId(path);

/** Of all documents of a job. Once they have been handed over, each knows only its own. */
export const requestedPathsOf = (job: AiCollabJobView): string[] =>
  (job.documents?.length ? job.documents : [job]).flatMap(({ sourceRequest }) => sourceRequest?.paths ?? []);
