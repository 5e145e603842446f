// The defaults that a profile gives an export.

import { cloneJson } from '#shared/clone-json.ts';
import type {
  DesensitizationProfileV1,
  ExportMode,
  ProfilePseudonymSettings,
} from '#shared/profiles/desensitization-profile.ts';
import type { Fields } from '#shared/unknown-values.ts';

type Profile = DesensitizationProfileV1;
type RoleAlias = NonNullable<ProfilePseudonymSettings['roleAlias']>;

export type ExportKind = 'docx' | 'pdf' | 'image' | 'markdown' | 'excel';

export interface RoleAliasSettings {
  enabled: boolean;
  tokenMode: NonNullable<RoleAlias['tokenMode']>;
  styleOverride?: RoleAlias['defaultStyle'];
  numberingOverride?: RoleAlias['numbering'];
}

/** Of a profile's mode for single files and for batches, each stands in for the other. */
const EXPORT_MODE_SOURCES: Record<
  ExportKind,
  { fallback: ExportMode; modes: (profile: Profile) => [single?: ExportMode, batch?: ExportMode] }
> = {
  docx: { fallback: 'default_star', modes: ({ docx, batch }) => [docx.defaultMode, batch.docxDefaultMode] },
  pdf: { fallback: 'custom_pseudonym', modes: ({ pdf, batch }) => [pdf.defaultMode, batch.pdfDefaultMode] },
  image: {
    fallback: 'custom_pseudonym',
    modes: ({ image, batch }) => [image.defaultMode, batch.imageDefaultMode],
  },
  markdown: {
    fallback: 'default_star',
    modes: ({ markdown, batch }) => [markdown?.defaultMode, batch.markdownDefaultMode],
  },
  excel: { fallback: 'custom_pseudonym', modes: ({ excel }) => [excel?.defaultMode] },
};

function foldDefaultPseudonymMode(mode: ExportMode): Exclude<ExportMode, 'default_pseudonym'> {
  return mode === 'default_pseudonym' ? 'custom_pseudonym' : mode;
}

export function exportModesFromProfile(profile: Profile | null | undefined, kind: ExportKind) {
  const { fallback, modes } = EXPORT_MODE_SOURCES[kind];
  const [single, batch] = profile ? modes(profile) : [];
  return {
    singleMode: foldDefaultPseudonymMode(single ?? batch ?? fallback),
    batchMode: foldDefaultPseudonymMode(batch ?? single ?? fallback),
  };
}

export function roleAliasSettingsOf(profile?: Pick<Profile, 'pseudonym'> | null): RoleAliasSettings {
  const roleAlias = profile?.pseudonym?.roleAlias;
  return {
    enabled: roleAlias?.enabled !== false,
    tokenMode: roleAlias?.tokenMode ?? 'role_pseudonym',
    styleOverride: roleAlias?.defaultStyle,
    numberingOverride: roleAlias?.numbering,
  };
}

/** Markdown files and spreadsheets have rules of their own and don't ask here. */
export function exportsMarkdownFor(profile: Profile | null | undefined, kind: ExportKind): boolean {
  return profile?.[kind === 'docx' || kind === 'pdf' ? kind : 'image'].exportMarkdown === true;
}

export function profileSnapshotForExport(profile?: Profile | null): Profile | null {
  if (!profile) return null;
  const snapshot = cloneJson(profile);
  // Older profiles carry the column heads of the user's own spreadsheets.
  if (snapshot.excel) delete (snapshot.excel as Fields).columnSchemes;
  return snapshot;
}

export function normalizeCommentHandlingMode(mode?: string | null): 'keep' | 'remove' {
  return mode === 'keep' ? 'keep' : 'remove';
}
