import { extname, resolve } from 'node:path';
import { MAX_TOKENS } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import type { JobDesk } from '../job-desk.ts';

/** The resolved path of a protected pseudonym table, which the page names. */
export function protectedTablePath(path: string | undefined, refusal: string): string {
  const resolved = resolve(path ?? '');
  if (extname(resolved).toLowerCase() !== '.zir') throw new AiCollabError('INVALID_MAPPING', refusal);
  return resolved;
}

/** The pseudonyms that the table leads back. Without a text for an unreadable table, the store's own error goes on. */
export async function tokensOfTable(
  desk: JobDesk,
  path: string,
  refusals: { unreadable?: string; tooMany: string },
): Promise<string[]> {
  let tokens: string[];
  try {
    tokens = await desk.dependencies.readApprovedTokens(path);
  } catch (cause) {
    if (!refusals.unreadable) throw cause;
    throw new AiCollabError('INVALID_MAPPING', refusals.unreadable, { cause });
  }
  if (tokens.length > MAX_TOKENS) throw new AiCollabError('INVALID_MAPPING', refusals.tooMany);
  return tokens;
}
