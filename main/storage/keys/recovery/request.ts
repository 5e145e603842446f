import { randomBytes, randomUUID } from 'node:crypto';
import type { PasswordRecoveryRequest } from '#bridge/contract/password-recovery.ts';
import { sha256 } from '#main/base/sha256.ts';
import { type Fields, isRecord, textOf } from '#shared/unknown-values.ts';
import { checkUuid, decodeBase64Url, isLooseId, isRunningPeriod, isSha256Hex } from './fields.ts';
import { recoveryError } from './recovery-error.ts';

export const RECOVERY_RESPONSE_VALIDITY_MS = 48 * 3_600_000;
const REQUEST_LIFETIME_MS = 7 * 24 * 3_600_000;
const CHALLENGE_BYTES = 32;
const MAX_VERSION_LENGTH = 64;
/** "0A1B2C3D4E5F" */
const REQUEST_CODE = /^[0-9A-F]{12}$/;

const KIND = {
  schema: 'morvek-password-recovery-request',
  requestVersion: 1,
  purpose: 'password-reset',
} as const;

const PRIVACY = {
  containsPassword: false,
  containsDocumentContent: false,
  containsPseudonymMapping: false,
  containsEncryptionKey: false,
} as const;

export type DeviceBinding = Pick<
  PasswordRecoveryRequest,
  'installationId' | 'deviceIdHash' | 'recoverySlotId'
>;

export function isSameDevice(claimed: Partial<Record<keyof DeviceBinding, unknown>>, own: DeviceBinding) {
  return (
    claimed.installationId === own.installationId &&
    claimed.deviceIdHash === own.deviceIdHash &&
    claimed.recoverySlotId === own.recoverySlotId
  );
}

export function drawRequest(
  device: DeviceBinding & { appVersion: string },
  now: number,
): PasswordRecoveryRequest {
  const requestId = randomUUID();
  const challenge = randomBytes(CHALLENGE_BYTES).toString('base64url');
  return {
    ...KIND,
    requestId,
    requestCode: requestCodeOf(requestId, challenge),
    installationId: device.installationId,
    deviceIdHash: device.deviceIdHash,
    recoverySlotId: device.recoverySlotId,
    challenge,
    requestedAt: new Date(now).toISOString(),
    requestExpiresAt: new Date(now + REQUEST_LIFETIME_MS).toISOString(),
    responseValiditySeconds: RECOVERY_RESPONSE_VALIDITY_MS / 1000,
    privacy: { ...PRIVACY },
    appVersion: device.appVersion,
  };
}

export function validatePasswordRecoveryRequest(request: unknown, now: number): PasswordRecoveryRequest {
  if (!isRecord(request)) throw invalid('恢复申请格式无效');
  if (!hasMembers(request, KIND)) throw invalid('恢复申请版本或用途无效');
  checkIdentity(request);
  if (!isRunningPeriod(request.requestedAt, request.requestExpiresAt, REQUEST_LIFETIME_MS, now)) {
    throw recoveryError('REQUEST_EXPIRED', '恢复申请已过期或时间范围无效；请让用户重新生成');
  }
  if (request.responseValiditySeconds !== RECOVERY_RESPONSE_VALIDITY_MS / 1000) {
    throw invalid('恢复文件有效期策略无效');
  }
  if (!hasMembers(request.privacy, PRIVACY)) throw invalid('恢复申请隐私声明无效');
  const version = textOf(request.appVersion);
  if (!version || version.length > MAX_VERSION_LENGTH) throw invalid('客户端版本信息无效');
  return request as unknown as PasswordRecoveryRequest;
}

function checkIdentity(request: Fields): void {
  const { requestId, requestCode, challenge } = request;
  checkUuid(requestId, 'requestId');
  if (!REQUEST_CODE.test(textOf(requestCode))) throw invalid('恢复申请码格式无效');
  const isBound =
    isLooseId(request.installationId) &&
    isSha256Hex(request.deviceIdHash) &&
    isLooseId(request.recoverySlotId);
  if (!isBound) throw invalid('恢复申请的设备绑定信息无效');
  if (!decodeBase64Url(challenge, CHALLENGE_BYTES)) throw invalid('恢复申请 challenge 格式无效');
  if (requestCode !== requestCodeOf(textOf(requestId), textOf(challenge))) {
    throw invalid('恢复申请码与申请内容不一致');
  }
}

function requestCodeOf(requestId: string, challenge: string): string {
  return sha256(`${requestId}:${challenge}`).slice(0, 12).toUpperCase();
}

function hasMembers(value: unknown, expected: Fields): boolean {
  return isRecord(value) && Object.entries(expected).every(([name, member]) => value[name] === member);
}

function invalid(message: string): Error {
  return recoveryError('REQUEST_INVALID', message);
}
