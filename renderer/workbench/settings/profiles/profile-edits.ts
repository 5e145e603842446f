// Edits of the profile in place. A setting at its default is left out, so that a change and its undoing cancel out.
import {
  type AmountDisplayOptions,
  normalizeAmountDisplayOptions,
} from '#shared/export-gate/amount-display.ts';
import type {
  DesensitizationProfileV1,
  ProfilePseudonymSettings,
} from '#shared/profiles/desensitization-profile.ts';

type Profile = DesensitizationProfileV1;
type RoleAlias = NonNullable<ProfilePseudonymSettings['roleAlias']>;

/**
 * Merges the changes into the stored settings. An undefined value overwrites the stored one and is
 * then filtered out, which is how callers remove a setting. When nothing is left, `pseudonym`
 * itself is deleted.
 */
function changePseudonyms(profile: Profile, changes: ProfilePseudonymSettings): void {
  const fields = Object.entries({ ...profile.pseudonym, ...changes }).filter(
    ([, value]) => value !== undefined,
  );
  if (fields.length > 0) profile.pseudonym = Object.fromEntries(fields);
  else delete profile.pseudonym;
}

export function setAmountTrack(profile: Profile, mode: 'code' | 'semantic'): void {
  changePseudonyms(profile, { amountTier: mode === 'semantic' ? { mode } : undefined });
}

export function setAmountDisplay(profile: Profile, changes: Partial<AmountDisplayOptions>): void {
  // The changes are laid over the stored options before normalizing, so a caller can pass just the
  // option that was touched.
  const amountDisplay = normalizeAmountDisplayOptions({ ...profile.pseudonym?.amountDisplay, ...changes });
  changePseudonyms(profile, { amountDisplay });
}

function changeRoleAlias(profile: Profile, changes: Partial<RoleAlias>): void {
  // `enabled: true` is a starting value; a stored one or one in the changes overrides it.
  const alias = { enabled: true, ...profile.pseudonym?.roleAlias, ...changes };
  // `enabled` alone says nothing beyond the default. An alias such as `{ enabled: true,
  // defaultStyle: undefined }`, left after a return to 'auto', is therefore removed.
  const saysSomething = alias.defaultStyle || alias.numbering || alias.tokenMode === 'plain_code';
  changePseudonyms(profile, { roleAlias: saysSomething ? alias : undefined });
}

/**
 * Going back from 'plain_code' clears just `tokenMode`. A chosen `defaultStyle` stays in the alias
 * throughout and applies again afterwards.
 */
export function setNameTrack(profile: Profile, track: NonNullable<RoleAlias['tokenMode']>): void {
  changeRoleAlias(
    profile,
    track === 'plain_code' ? { enabled: true, tokenMode: track } : { tokenMode: undefined },
  );
}

export function setNameStyle(profile: Profile, style: NonNullable<RoleAlias['defaultStyle']> | 'auto'): void {
  changeRoleAlias(
    profile,
    style === 'auto' ? { defaultStyle: undefined } : { enabled: true, defaultStyle: style },
  );
}

export function usesMixedMode({ docx, markdown, excel, pdf, image }: Profile): boolean {
  return [docx, markdown, excel, pdf, image].some((kind) => kind?.defaultMode === 'selective_pseudonym');
}

/** Brings the fields that have no control of their own in line with those that have. */
export function prepareForSaving(profile: Profile): void {
  profile.name = profile.name.trim();
  // The batch defaults are overwritten by the modes set per kind of file, so this has to run after
  // the last edit and before the profile is stored.
  Object.assign(profile.batch, {
    docxDefaultMode: profile.docx.defaultMode,
    markdownDefaultMode: profile.markdown?.defaultMode,
    pdfDefaultMode: profile.pdf.defaultMode,
    imageDefaultMode: profile.image.defaultMode,
  });
  // Replaces the whole object: detection of QR codes follows from whether 'qr_code' is among the
  // enabled types.
  profile.visual = { detectQrCode: profile.enabledEntityTypeIds.includes('qr_code') };
}
