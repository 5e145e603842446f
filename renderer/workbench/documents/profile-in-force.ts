import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { useAiJob } from '../ai-job/ai-job.ts';
import type { BatchItem } from './batch-item.ts';

/** An outside assistant may have named a profile for its documents, and another one for some of them. */
export function resolveItemProfile(item?: BatchItem): DesensitizationProfileV1 | null {
  const aiJob = useAiJob();
  const ofAll = aiJob.hasJobDocuments ? aiJob.aiCollabProfile : null;
  const ofJob = item ? aiJob.aiJobDocumentSettings(item)?.profile : ofAll;
  return ofJob ?? useProfilesStore().inForce;
}
