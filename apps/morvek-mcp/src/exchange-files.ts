// Documents pass between the assistant and the application as files. Only their paths and digests go through here.
import { hashFile } from '#main/base/sha256.ts';
import type { AiArtifactView } from '#shared/aicollab/job-view.ts';
import { AdapterError } from './gatewayClient.ts';

/** Fails unless the masked file, and each that comes with it, is still what the user released. */
export async function checkArtifact(artifact: AiArtifactView): Promise<void> {
  for (const { exchangePath, sha256 } of [artifact, ...(artifact.attachments ?? [])]) {
    const digest = exchangePath && (await hashFile(exchangePath).catch(() => undefined));
    if (!digest) {
      throw new AdapterError('ARTIFACT_NOT_AVAILABLE', '假名交换件无法读取');
    }
    if (digest !== sha256) throw new AdapterError('HASH_MISMATCH', '假名交换件已变化，请重新交付');
  }
}
