import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { useAiJob } from './ai-job.ts';

/** An outside assistant may have named a profile for its documents, and another one for some of them. */
export function resolveItemProfile(item?: BatchItem): DesensitizationProfileV1 | null {
  const profiles = useProfilesStore();
  return item ? (useAiJob().aiJobDocumentSettings(item)?.profile ?? profiles.chosen) : profiles.inForce;
}
