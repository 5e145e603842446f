import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';

export function resolveItemProfile(): DesensitizationProfileV1 | null {
  return useProfilesStore().inForce;
}
