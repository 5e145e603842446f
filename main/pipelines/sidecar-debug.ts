import { join } from 'node:path';
import { getResourcesPath, getSafeTempDir } from '#main/base/paths.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { type CanonicalSidecarDebug, pipelineService } from './pipeline-services.ts';

/** Keeps a document's canonical form for inspection; an installed copy never writes a document's text. */
export async function persistCanonicalDocumentSidecar(
  sidecar: CanonicalDocumentSidecar | undefined,
  bufferHash: string,
): Promise<CanonicalSidecarDebug | undefined> {
  if (!sidecar || getResourcesPath()) return undefined;
  try {
    const canonical = pipelineService('canonical');
    const cachePath = join(getSafeTempDir(), '.morvek-cache', bufferHash, 'canonical-document.json');
    await canonical.saveSidecar(sidecar, cachePath);
    return { cachePath, summary: canonical.summarizeSidecar(sidecar) };
  } catch {
    return undefined;
  }
}
