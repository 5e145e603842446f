import type { AiAskedMask } from '#shared/aicollab/redaction-options.ts';
import { EXPORT_MODES, type ExportMode } from '#shared/profiles/desensitization-profile.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { exportModeFlags } from '../documents/export-modes.ts';
import { takesCopies, useAiJob } from './ai-job.ts';
import { resolveItemProfile } from './profile-in-force.ts';

export function exportModeOf(asked: AiAskedMask): ExportMode {
  if (asked === 'pseudonym') return 'default_pseudonym';
  return isOneOf(asked, EXPORT_MODES) ? asked : 'default_star';
}

/** Why the document can't leave as stars, in the words of its preview. '' when it can. */
export function starsBlockedBy(item: BatchItem): string {
  const { documentsJob, aiRedactionOptionsFor } = useAiJob();
  const isHandedOver = documentsJob !== null && takesCopies(documentsJob);
  const mustComeBack = isHandedOver && aiRedactionOptionsFor(item)?.taskMode === 'ai_process_restore';
  return mustComeBack ? 'AI 处理后要在本机还原，只能使用假名脱敏' : '';
}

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
  return advanced?.exportMode ?? (isOfUse ? ofProfile : undefined) ?? exportModeOf(maskingMode);
}
