import type { PasswordRecoveryRequest } from '#bridge/contract/password-recovery.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { KeyHierarchy } from '../key-hierarchy.ts';
import { checkPassword } from '../key-wrapping.ts';
import { isSha256Hex } from './fields.ts';
import { recoveryError } from './recovery-error.ts';
import { type DeviceBinding, drawRequest, isSameDevice, validatePasswordRecoveryRequest } from './request.ts';
import {
  type RecoveryPublicKeys,
  type RecoverySession,
  type RecoveryToken,
  verifyRecoveryToken,
} from './token.ts';

export type RecoveryContext = Pick<PasswordRecoveryRequest, 'installationId' | 'deviceIdHash' | 'appVersion'>;

export interface RecoveryRedeemer {
  redeem(token: RecoveryToken): Promise<{ redeemed: boolean; reason?: string }>;
}

/** Offline there is nobody to ask. Single use rests on the token's short life and its binding to one request. */
export class NoopRecoveryRedeemer implements RecoveryRedeemer {
  async redeem() {
    return { redeemed: true };
  }
}

export interface RecoveryServices {
  keys: KeyHierarchy;
  context(): Promise<RecoveryContext>;
  publicKeys: RecoveryPublicKeys;
  redeemer: RecoveryRedeemer;
  now(): number;
}

/** Lets the password be reset through the device's own slot, for a token that was signed for the active request. */
export class RecoveryTokenService {
  readonly #services: RecoveryServices;
  #session: RecoverySession | null = null;
  #prepared: RecoveryToken | null = null;

  constructor(services: RecoveryServices) {
    this.#services = services;
  }

  async createRequest(): Promise<{ request: PasswordRecoveryRequest; requestCode: string }> {
    const request = drawRequest(await this.#device(), this.#services.now());
    this.#begin(request);
    return { request, requestCode: request.requestCode };
  }

  async resumeRequest(stored: unknown): Promise<PasswordRecoveryRequest> {
    const request = validatePasswordRecoveryRequest(stored, this.#services.now());
    if (!isSameDevice(request, await this.#device())) {
      throw recoveryError('REQUEST_BINDING_MISMATCH', '待处理的恢复申请不属于当前设备；请重新发起');
    }
    this.#begin(request);
    return this.getActiveRequest();
  }

  getActiveRequest(): PasswordRecoveryRequest {
    return structuredClone(this.#requireSession().request);
  }

  cancel(): void {
    this.#session = null;
    this.#prepared = null;
  }

  /** A file that is refused leaves the one that was verified before it. */
  prepare(token: unknown): { expiresAt: string } {
    this.#prepared = structuredClone(this.verifyToken(token, this.#requireSession()));
    return { expiresAt: this.#prepared.payload.expiresAt };
  }

  async completePrepared(nextPassword: string): Promise<void> {
    const session = this.#requireSession();
    if (!this.#prepared) throw recoveryError('TOKEN_REQUIRED', '请先导入并验证恢复文件');
    // Its time may have run out since it was imported.
    const token = this.verifyToken(this.#prepared, session);
    // A password that is too short must neither spend the token nor be reported as damaged recovery data.
    checkPassword(nextPassword);
    const { redeemed, reason } = await this.#services.redeemer.redeem(token);
    if (!redeemed) throw recoveryError('TOKEN_REDEEM_FAILED', reason || '恢复凭证已使用、撤销或过期');
    await this.#services.keys.recoverPasswordFromDeviceSlot(nextPassword);
    this.cancel();
  }

  async complete(token: unknown, nextPassword: string): Promise<void> {
    this.prepare(token);
    await this.completePrepared(nextPassword);
  }

  verifyToken(token: unknown, session: RecoverySession): RecoveryToken {
    return verifyRecoveryToken(token, session, this.#services.publicKeys, this.#services.now());
  }

  async #device(): Promise<DeviceBinding & RecoveryContext> {
    const context = await this.#services.context();
    if (!context.installationId || !isSha256Hex(context.deviceIdHash)) {
      throw recoveryError('CONTEXT_INVALID', '本机的设备标识不完整，无法申请密码恢复；请联系支持人员');
    }
    const { recoverySlotId } = await this.#services.keys.getDeviceRecoveryBinding();
    return { ...context, recoverySlotId };
  }

  #begin(request: PasswordRecoveryRequest): void {
    const challengeHash = sha256(Buffer.from(request.challenge, 'base64url'));
    // Each step reads the same request again, and what was verified for it still holds.
    if (this.#session?.challengeHash !== challengeHash) this.#prepared = null;
    this.#session = { request: structuredClone(request), challengeHash };
  }

  #requireSession(): RecoverySession {
    if (!this.#session) throw recoveryError('SESSION_REQUIRED', '当前没有有效的密码恢复申请；请重新发起');
    return this.#session;
  }
}
