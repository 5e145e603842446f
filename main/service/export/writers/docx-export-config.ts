import type { CapabilityPackV1, ExportConfigPayload } from '#main/engine/user-rules/capability-records.ts';
import {
  CapabilityRegistryError,
  exportConfigPackFlags,
} from '#main/engine/user-rules/capability-registry.ts';

/** What an administrator's pack sets for Word exports. Packs that disagree are a fault, not a choice. */
export function resolveDocxExportConfig(packs: readonly CapabilityPackV1[]): ExportConfigPayload {
  const [first, ...others] = packs.filter(({ kind }) => kind === 'export-config');
  if (!first) return { replacementsReport: false, healDanglingFontRels: false };
  const config = exportConfigPackFlags(first);
  for (const pack of others) {
    const other = exportConfigPackFlags(pack);
    if (
      other.replacementsReport !== config.replacementsReport ||
      other.healDanglingFontRels !== config.healDanglingFontRels
    ) {
      throw new CapabilityRegistryError(
        'CAPABILITY_EXPORT_CONFIG_CONFLICT',
        `多个 export-config 包设值冲突：${pack.id}（导出配置须单源设值）`,
        { packId: pack.id },
      );
    }
  }
  return config;
}
