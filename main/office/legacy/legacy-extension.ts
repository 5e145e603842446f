/*
 * Tells from a file name whether it is a .doc or .wps file, and names that format for messages.
 */
import type { LegacyOfficeOrigin } from '#bridge/contract/sources.ts';

export type LegacyOfficeExtension = LegacyOfficeOrigin['extension'];

export function resolveLegacyOfficeExtension(fileName: string): LegacyOfficeExtension | undefined {
  // Something other than a slash must precede the dot: "A.DOC" gives ".doc", while a bare ".doc"
  // and "a.docx" give undefined.
  const extension = /[^\\/]\.(doc|wps)$/i.exec(fileName)?.[1]?.toLowerCase();
  return extension ? (`.${extension}` as LegacyOfficeExtension) : undefined;
}

/** "DOC" or "WPS". */
export function formatNameOf(extension: LegacyOfficeExtension): string {
  return extension.slice(1).toUpperCase();
}
