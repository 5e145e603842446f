// The copies that detection leaves of a Word file hold the original, so they live no longer than their source.
import { cleanupTempFile } from '#main/office/masking/temp-files.ts';
import type { SourceRecord } from './source-registry.ts';

/**
 * What detection recognised in the pictures of a Word file, by the path of the temporary copy that it left for
 * the export.
 */
export const tempDocxImageInfos = new Map<string, unknown[]>();

/** The pictures that detection has read, also those without text, by the same key. */
export const tempDocxReadPictures = new Map<string, readonly string[]>();

/** `source` is missing when it was released while its detection ran. */
export async function keepDocxCopy(source: SourceRecord | undefined, path: string): Promise<void> {
  if (source) (source.docxCopies ??= []).push(path);
  else await removeDocxCopy(path);
}

export async function removeDocxCopy(path: string): Promise<void> {
  tempDocxImageInfos.delete(path);
  tempDocxReadPictures.delete(path);
  await cleanupTempFile(path);
}
