/*
 * Settles how a document is masked for the assistant, from the most particular wish to the most
 * general, with 'default_star' when there are no options or none applies.
 */
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { resolveItemProfile } from '../documents/profile-in-force.ts';
import { useAiJob } from './ai-job.ts';

const MODES: Partial<Record<AiCollabRedactionOptions['maskingMode'], ExportMode>> = {
  pseudonym: 'default_pseudonym',
  full_star: 'full_star',
};

/** How the assistant wants the document masked. */
export function aiJobExportMode(item: BatchItem): ExportMode {
  const options = useAiJob().aiRedactionOptionsFor(item);
  if (!options) return 'default_star';
  const { advanced, useProfileModeDefault, maskingMode } = options;
  // The profile's own mode counts when a profile is named and its default is asked for as well.
  const ofProfile =
    advanced?.profile && useProfileModeDefault
      ? resolveItemProfile(item)?.[item.fileKind]?.defaultMode
      : undefined;
  // With maskingMode 'pseudonym' and no advanced settings this gives 'default_pseudonym'.
  return advanced?.exportMode ?? ofProfile ?? MODES[maskingMode] ?? 'default_star';
}
