/*
 * Applies the editing functions in turn to an empty profile and checks what is left in it.
 */
import { expect, test } from 'vitest';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { setAmountTrack, setNameStyle, setNameTrack } from './profile-edits.ts';

test('a name style outlives a change of track, and defaults leave nothing behind', () => {
  const profile = {} as DesensitizationProfileV1;
  setNameStyle(profile, 'de_surname');
  setNameTrack(profile, 'plain_code');
  setAmountTrack(profile, 'semantic');
  setNameTrack(profile, 'role_pseudonym');
  // `toEqual` overlooks keys that are undefined, such as the `tokenMode` just reset.
  expect(profile.pseudonym).toEqual({
    roleAlias: { enabled: true, defaultStyle: 'de_surname' },
    amountTier: { mode: 'semantic' },
  });
  setNameStyle(profile, 'auto');
  setAmountTrack(profile, 'code');
  // The strict comparison doesn't: `pseudonym` itself must be gone.
  expect(profile).toStrictEqual({});
});
