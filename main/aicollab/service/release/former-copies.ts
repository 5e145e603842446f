// What was handed over before a correction. A name that was missed then stands there in the clear, beside the corrected
// copy. Only what nobody has touched since is taken away, and the user is told of the rest.
import { access, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { hashFile } from '#main/base/sha256.ts';
import type { AiCollabJobView, AiFormerCopy } from '#shared/aicollab/job-view.ts';
import { codeOf } from '#shared/errors.ts';
import type { JobDesk } from '../job-desk.ts';

type WithCopies = Pick<AiCollabJob, 'sanitizedExports' | 'copyHashes'>;

const pathsOf = ({ sanitizedExports = {} }: WithCopies): string[] => [
  ...new Set(Object.values(sanitizedExports)),
];

/** What the assistant has made of the copies is work that the user may need. */
const resultsOf = ({ rounds }: AiCollabJob): string[] =>
  rounds.flatMap(({ sanitizedOutputPath }) => sanitizedOutputPath ?? []);

/** With the results that it has written, and the copies of earlier rounds. */
async function exchangeFilesOf(desk: JobDesk, { jobId }: AiCollabJob): Promise<string[]> {
  const folder = desk.exchangeFolder(jobId);
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => !entry.isDirectory())
    .map(({ parentPath, name }) => join(parentPath, name));
}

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

const fatesOf = (paths: readonly string[]): Promise<AiFormerCopy[]> =>
  Promise.all(paths.map(async (path) => ({ path, fate: await fateOf(path) })));

/** Beside a copy that was corrected. In the exchange area only what the assistant has open can still lie there. */
export async function findFormerResults(desk: JobDesk, job: AiCollabJob): Promise<AiFormerCopy[]> {
  const left = (await exchangeFilesOf(desk, job)).filter((path) => path !== job.artifact?.exchangePath);
  return fatesOf([...resultsOf(job), ...left]);
}

/** There is no better copy that could take their place. */
export async function findFormerCopies(desk: JobDesk, job: AiCollabJob): Promise<AiFormerCopy[]> {
  return fatesOf([...pathsOf(job), ...resultsOf(job), ...(await exchangeFilesOf(desk, job))]);
}

/** With the copies that still lie there, for a user who has corrected their documents since. */
export async function withCopies(desk: JobDesk, view: AiCollabJobView): Promise<AiCollabJobView> {
  const job = await desk.store.get(view.jobId);
  const copies = job ? await findFormerCopies(desk, job) : [];
  const { documents } = view;
  return {
    ...view,
    formerCopies: copies.filter(({ fate }) => fate === 'kept'),
    ...(documents && { documents: await Promise.all(documents.map((each) => withCopies(desk, each))) }),
  };
}
