// The profiles of a back end that a test plays: they outlive the page, as the real ones do.
import type { ProfileSummary } from '#bridge/contract/profiles.ts';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import type { BackEnd } from './workbench-page.ts';

const summaryOf = ({ id, name }: DesensitizationProfileV1) => ({ id, name }) as ProfileSummary;

export function profilesBackEnd(own: readonly DesensitizationProfileV1[], chosenId = SYSTEM_PROFILE.id) {
  let defaultProfileId = chosenId;
  let heldId: string | null = null;
  const preferences = () => ({
    schemaVersion: 1 as const,
    defaultProfileId,
    lastSuccessfulExportByKind: {},
    updatedAt: '',
  });
  const readable = () => [SYSTEM_PROFILE, ...own].filter(({ id }) => id !== heldId);
  return {
    'profile:list': () => ({
      success: true,
      data: {
        items: readable().map(summaryOf),
        preferences: preferences(),
        unreadable: own.filter(({ id }) => id === heldId).map(summaryOf),
      },
    }),
    'profile:get': ({ id }) => {
      const data = readable().find((profile) => profile.id === id);
      return data
        ? { success: true, data }
        : { success: false, error: { code: 'PROFILE_NOT_FOUND', message: '' } };
    },
    'preference:set-default-profile': ({ id }) => {
      defaultProfileId = id;
      return { success: true, data: preferences() };
    },
    /** Another program holds its file. */
    hold: (id: string | null) => {
      heldId = id;
    },
  } satisfies BackEnd & { hold: unknown };
}
