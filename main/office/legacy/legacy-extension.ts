import type { LegacyOfficeOrigin } from '#bridge/contract/sources.ts';

export type LegacyExtension = LegacyOfficeOrigin['extension'];

export function resolveLegacyOfficeExtension(fileName: string): LegacyExtension | undefined {
  const extension = /[^\\/]\.(doc|wps)$/i.exec(fileName)?.[1]?.toLowerCase();
  return extension ? (`.${extension}` as LegacyExtension) : undefined;
}

/** "DOC" or "WPS". */
export function formatNameOf(extension: LegacyExtension): string {
  return extension.slice(1).toUpperCase();
}
