// Turns places that a check has found uncovered into findings.
import type { ProjectAuditMatch } from './project-audit.ts';

/** Answers how many findings were added: a place that is covered meanwhile gets none. */
export async function addAuditMatches(
  _matches: readonly ProjectAuditMatch[],
  _text: string,
  _type: string,
): Promise<number> {
  throw new Error('in progress');
}
