// Whose signature may reset a password. The maker lists the public keys that the signing page exports in
// config/recovery-public-keys.json; a key that is taken off the list is no longer trusted.
import { isRecord, textOf } from '#shared/unknown-values.ts';
import { emptyWhenMissing, jsonOf, readSmallFile } from './files.ts';
import { recoveryError } from './recovery-error.ts';
import type { RecoveryPublicKeys } from './token.ts';

/** The packaged file that holds the maker's keys. */
export const MAKER_KEYS_FILE = 'recovery-public-keys.json';
/** "recovery-20260131-0a1b2c3d" */
const KEY_ID = /^recovery-\d{8}-[0-9a-f]{8}$/;

export async function loadRecoveryPublicKeys(
  makerFile: string,
  developmentFile?: string,
): Promise<RecoveryPublicKeys> {
  const listed = jsonOf((await readSmallFile(makerFile).catch(emptyWhenMissing)) ?? '');
  const fault = '官方验签公钥配置无效；请重新安装软件';
  if (!Array.isArray(listed)) throw recoveryError('KEY_BUNDLE_INVALID', fault);
  const keys = listed.map((bundle) => keyOf(bundle, fault));
  if (developmentFile) {
    const text = await readSmallFile(developmentFile);
    if (!text) throw recoveryError('KEY_BUNDLE_INVALID', '开发验签公钥配置大小无效');
    keys.push(keyOf(jsonOf(text), '开发验签公钥配置格式无效'));
  }
  return new Map(keys);
}

function keyOf(bundle: unknown, fault: string): [keyId: string, pem: string] {
  if (isRecord(bundle) && bundle.schemaVersion === 1 && bundle.algorithm === 'Ed25519') {
    const keyId = textOf(bundle.keyId);
    const pem = textOf(bundle.publicKeyPem);
    if (KEY_ID.test(keyId) && pem.includes('-----BEGIN PUBLIC KEY-----')) return [keyId, pem];
  }
  throw recoveryError('KEY_BUNDLE_INVALID', fault);
}
