// The recovery file: the maker's signed permission to reset the password for one request.
import { createPublicKey, type KeyObject, verify } from 'node:crypto';
import type { PasswordRecoveryRequest } from '#bridge/contract/password-recovery.ts';
import { type Fields, isRecord } from '#shared/unknown-values.ts';
import { checkUuid, decodeBase64Url, isRunningPeriod } from './fields.ts';
import { recoveryError } from './recovery-error.ts';
import { isSameDevice, RECOVERY_RESPONSE_VALIDITY_MS } from './request.ts';

const SIGNATURE_BYTES = 64;

/** Ed25519 keys in PEM form, by key id. */
export type RecoveryPublicKeys = ReadonlyMap<string, string>;

export interface RecoveryToken {
  keyId: string;
  payload: Fields & { tokenId: string; expiresAt: string };
  signatureBase64Url: string;
}

export interface RecoverySession {
  request: PasswordRecoveryRequest;
  challengeHash: string;
}

/** Unlike `canonicalJson`, this sorts the top level only. The signing side does the same. */
function canonicalRecoveryPayload(payload: Fields): Buffer {
  const members = Object.keys(payload)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${JSON.stringify(payload[key])}`);
  return Buffer.from(`{${members.join(',')}}`);
}

export function verifyRecoveryToken(
  token: unknown,
  session: RecoverySession,
  publicKeys: RecoveryPublicKeys,
  now: number,
): RecoveryToken {
  if (!isRecord(token) || typeof token.keyId !== 'string' || !isRecord(token.payload)) {
    throw recoveryError('TOKEN_INVALID', '恢复凭证格式无效');
  }
  const key = trustedKey(publicKeys, token.keyId);
  const signature = decodeBase64Url(token.signatureBase64Url, SIGNATURE_BYTES);
  if (!signature) throw recoveryError('TOKEN_INVALID', '恢复凭证签名格式无效');
  if (!verify(null, canonicalRecoveryPayload(token.payload), key, signature)) {
    throw recoveryError('TOKEN_SIGNATURE_INVALID', '恢复凭证签名无效');
  }
  checkPayload(token.payload, session, now);
  return token as unknown as RecoveryToken;
}

function trustedKey(publicKeys: RecoveryPublicKeys, keyId: string): KeyObject {
  const pem = publicKeys.get(keyId);
  if (pem === undefined) throw recoveryError('TOKEN_KEY_UNKNOWN', '恢复凭证签名密钥不受信任或已经停用');
  let key: KeyObject;
  try {
    key = createPublicKey(pem);
  } catch (error) {
    throw recoveryError('TOKEN_KEY_INVALID', '恢复签名公钥无法读取', error);
  }
  if (key.asymmetricKeyType !== 'ed25519') throw recoveryError('TOKEN_KEY_INVALID', '恢复签名公钥类型无效');
  return key;
}

function checkPayload(payload: Fields, { request, challengeHash }: RecoverySession, now: number): void {
  if (payload.tokenVersion !== 1 || payload.purpose !== 'password-reset' || payload.maxUses !== 1) {
    throw recoveryError('TOKEN_INVALID', '恢复凭证版本或用途无效');
  }
  checkUuid(payload.tokenId, 'tokenId');
  checkUuid(payload.requestId, 'requestId');
  if (!isRunningPeriod(payload.issuedAt, payload.expiresAt, RECOVERY_RESPONSE_VALIDITY_MS, now)) {
    throw recoveryError('TOKEN_EXPIRED', '恢复凭证已过期或时间范围无效');
  }
  const isOurs =
    payload.requestId === request.requestId &&
    payload.challengeHash === challengeHash &&
    isSameDevice(payload, request);
  if (!isOurs) throw recoveryError('TOKEN_BINDING_MISMATCH', '恢复凭证不属于当前设备或本次申请');
}
