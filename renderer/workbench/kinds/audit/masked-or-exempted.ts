import { orgExemptedEntities } from '#renderer/review/model/org-exemption.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { useOrgExemptions } from '#renderer/workbench/job/org-exemptions.ts';
import { resolveItemProfile } from '#renderer/workbench/job/profile-in-force.ts';

/**
 * Organisations that stay readable in this review are masked nowhere, so they hide nothing inside them. Their own
 * text, though, isn't missing: the user knows of it.
 */
export function splitExempted(
  entities: readonly ReviewEntity[],
  documentText: string,
): { maskable: ReviewEntity[]; exempted: ReviewEntity[] } {
  const live = entities.filter(({ deleted }) => !deleted);
  const exempted = orgExemptedEntities(live, documentText, resolveItemProfile(), useOrgExemptions().inForce);
  const leaving = new Set(exempted);
  return { maskable: live.filter((entity) => !leaving.has(entity)), exempted };
}
