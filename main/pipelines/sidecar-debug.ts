import { join } from 'node:path';
import { getResourcesPath, getSafeTempDir } from '#main/base/paths.ts';
import { CanonicalDocumentBuilder } from '#main/canonical/sidecar/sidecar-builder.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { CanonicalSidecarDebug } from './document-results.ts';

/** Keeps a document's canonical form for inspection; an installed copy never writes a document's text. */
export async function persistCanonicalDocumentSidecar(
  sidecar: CanonicalDocumentSidecar | undefined,
  bufferHash: string,
): Promise<CanonicalSidecarDebug | undefined> {
  if (!sidecar || getResourcesPath()) return undefined;
  try {
    const cachePath = join(getSafeTempDir(), '.morvek-cache', bufferHash, 'canonical-document.json');
    await CanonicalDocumentBuilder.save(sidecar, cachePath);
    return { cachePath, summary: CanonicalDocumentBuilder.summarize(sidecar) };
  } catch {
    return undefined;
  }
}
