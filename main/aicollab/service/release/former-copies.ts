// What an earlier release has written into the user's folder. A name that was missed then stands there in the clear,
// beside the corrected copy. Only what nobody has touched since is taken away, and the user is told of the rest.
import { access, rm } from 'node:fs/promises';
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { hashFile } from '#main/base/sha256.ts';
import type { AiCollabJobView, AiFormerCopy } from '#shared/aicollab/job-view.ts';
import { codeOf } from '#shared/errors.ts';

type WithCopies = Pick<AiCollabJob, 'sanitizedExports' | 'copyHashes'>;

const pathsOf = ({ sanitizedExports = {} }: WithCopies): string[] => [
  ...new Set(Object.values(sanitizedExports)),
];

/** @param own The hash of the copy as it was written, when another one takes its place. */
async function fateOf(path: string, own?: string): Promise<AiFormerCopy['fate']> {
  try {
    await access(path);
    if (!own || (await hashFile(path)) !== own) return 'kept';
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
    copies.push({ path, fate: await fateOf(path, former.copyHashes?.[path]) });
  }
  return copies;
}

/** There is no better copy that could take their place. */
export async function findFormerCopies(job: WithCopies, ...others: string[]): Promise<AiFormerCopy[]> {
  const copies: AiFormerCopy[] = [];
  for (const path of [...pathsOf(job), ...others]) copies.push({ path, fate: await fateOf(path) });
  return copies;
}

/** With the copies that still lie there, for a user who has corrected their documents since. */
export async function withCopies(view: AiCollabJobView): Promise<AiCollabJobView> {
  const { sanitizedExports, sanitizedResult, sanitizedArtifact, documents } = view;
  const others = [sanitizedResult?.outputPath, sanitizedArtifact?.exchangePath].filter(
    (path) => path !== undefined,
  );
  const copies = await findFormerCopies({ sanitizedExports }, ...others);
  return {
    ...view,
    formerCopies: copies.filter(({ fate }) => fate === 'kept'),
    ...(documents && { documents: await Promise.all(documents.map(withCopies)) }),
  };
}
