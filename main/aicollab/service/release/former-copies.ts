// What an earlier release has written into the user's folder. A name that was missed then stands there in the clear,
// beside the corrected copy. Only what nobody has touched since is taken away, and the user is told of the rest.
import { rm } from 'node:fs/promises';
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { hashFile } from '#main/base/sha256.ts';
import type { AiFormerCopy } from '#shared/aicollab/job-view.ts';
import { codeOf } from '#shared/errors.ts';

type WithCopies = Pick<AiCollabJob, 'sanitizedExports' | 'copyHashes'>;

const pathsOf = ({ sanitizedExports = {} }: WithCopies): string[] => [
  ...new Set(Object.values(sanitizedExports)),
];

async function fateOf(path: string, isRemovable: (hash: string) => boolean): Promise<AiFormerCopy['fate']> {
  try {
    if (!isRemovable(await hashFile(path))) return 'kept';
    await rm(path);
    return 'removed';
  } catch (error) {
    // Of one that somebody else has open, too, the user has to know.
    return codeOf(error) === 'ENOENT' ? 'missing' : 'kept';
  }
}

export async function removeFormerCopies(former: WithCopies, current: WithCopies): Promise<AiFormerCopy[]> {
  const copies: AiFormerCopy[] = [];
  for (const path of pathsOf(former)) {
    if (pathsOf(current).includes(path)) continue;
    const own = former.copyHashes?.[path];
    copies.push({ path, fate: await fateOf(path, (hash) => hash === own) });
  }
  return copies;
}

/** There is no better copy that could take their place. */
export async function findFormerCopies(job: WithCopies): Promise<AiFormerCopy[]> {
  const copies: AiFormerCopy[] = [];
  for (const path of pathsOf(job)) copies.push({ path, fate: await fateOf(path, () => false) });
  return copies;
}
