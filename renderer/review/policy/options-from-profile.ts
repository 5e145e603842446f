// For callers outside the application, which has these defaults in the draft of each document.
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { exportModesFromProfile, exportsMarkdownFor } from './export-policy.ts';

const DEFAULT_TABLE_NAME = '{fileName}_假名表';
const LAST_EXTENSION = /\.[^.]+$/;

/** How a document of this kind is exported until the user says otherwise. */
export function buildExportOptionsFromProfile(
  profile: DesensitizationProfileV1,
  kind: 'docx' | 'pdf' | 'image',
  fileName = '',
  isBatch = false,
) {
  const mode = exportModesFromProfile(profile, kind)[isBatch ? 'batchMode' : 'singleMode'];
  const isPseudonymous = mode.includes('pseudonym');
  const template = profile.batch.pseudonymTableNameTemplates.singleDocument || DEFAULT_TABLE_NAME;
  const common = {
    mode,
    exportMarkdown: exportsMarkdownFor(profile, kind),
    // By a function, since a "$" in a file name would be read as a pattern.
    pseudonymTableName: template.replaceAll(
      '{fileName}',
      () => fileName.replace(LAST_EXTENSION, '') || '文档',
    ),
    materialDefault: { source: isBatch ? 'profile.batch' : 'profile.single', mode },
  };
  if (kind === 'docx') return { kind, ...common, pseudonym: isPseudonymous, fullMask: mode === 'full_star' };
  const visual = {
    ...common,
    redact: true,
    redactPseudo: isPseudonymous,
    maskStyle: profile[kind].maskStyle,
  };
  return kind === 'pdf'
    ? { kind, ...visual, exportDocx: !isBatch && profile.pdf.exportPdfAsDocx }
    : { kind, ...visual };
}
