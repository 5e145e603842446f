import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { exportModeFlags } from '../documents/export-modes.ts';
import { useAiJob } from './ai-job.ts';
import { resolveItemProfile } from './profile-in-force.ts';

const MODES: Partial<Record<AiCollabRedactionOptions['maskingMode'], ExportMode>> = {
  pseudonym: 'default_pseudonym',
  full_star: 'full_star',
};

/** How the assistant wants the document masked. */
export function aiJobExportMode(item: BatchItem): ExportMode {
  const options = useAiJob().aiRedactionOptionsFor(item);
  if (!options) return 'default_star';
  const { advanced, useProfileModeDefault, maskingMode, taskMode } = options;
  const ofProfile =
    advanced?.profile && useProfileModeDefault
      ? resolveItemProfile(item)?.[item.fileKind]?.defaultMode
      : undefined;
  // Most profiles are made for copies that never come back, and nobody could put the names back over stars.
  const isOfUse = ofProfile && (taskMode !== 'ai_process_restore' || exportModeFlags(ofProfile).pseudonym);
  return advanced?.exportMode ?? (isOfUse ? ofProfile : undefined) ?? MODES[maskingMode] ?? 'default_star';
}
