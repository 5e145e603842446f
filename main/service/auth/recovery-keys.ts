import { getConfigPath } from '#main/base/paths.ts';
import { loadRecoveryPublicKeys, MAKER_KEYS_FILE } from '#main/storage/keys/recovery/public-keys.ts';
import type { RecoveryPublicKeys } from '#main/storage/keys/recovery/token.ts';
import { environment } from '#platform/environment.ts';

/** Of this installation. Without one nobody can reset a forgotten password. */
export function readRecoveryKeys(): Promise<RecoveryPublicKeys> {
  const developmentKey = environment.MORVEK_DEV_RECOVERY_PUBLIC_KEY_PATH?.trim();
  return loadRecoveryPublicKeys(getConfigPath(MAKER_KEYS_FILE), developmentKey);
}
