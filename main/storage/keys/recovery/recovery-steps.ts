import type { PasswordRecoveryRequest } from '#bridge/contract/password-recovery.ts';
import { codeOf } from '#shared/errors.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import {
  jsonOf,
  type PendingRecovery,
  readPending,
  readSmallFile,
  removePending,
  writePending,
  writePrivateJson,
} from './files.ts';
import { recoveryError } from './recovery-error.ts';
import type { RecoveryTokenService } from './token-service.ts';

/** A stored request that fails so will never serve again. */
const HOPELESS = [
  'RECOVERY_REQUEST_INVALID',
  'RECOVERY_REQUEST_EXPIRED',
  'RECOVERY_REQUEST_BINDING_MISMATCH',
  'KEY_HIERARCHY_NOT_CONFIGURED',
  // What a damaged request id is reported as.
  'RECOVERY_TOKEN_INVALID',
];

/**
 * The user's steps, which may lie days and restarts apart: the request lives in a file and is read again each
 * time, the verified token only in memory. One step runs at a time. A step answers null when no file was chosen.
 */
export class RecoverySteps {
  readonly #service: RecoveryTokenService;
  readonly #pendingFile: string;

  constructor(service: RecoveryTokenService, pendingFile: string) {
    this.#service = service;
    this.#pendingFile = pendingFile;
  }

  async request(): Promise<{ request: PasswordRecoveryRequest; exported: boolean }> {
    const pending = await this.#resume();
    if (pending) return { request: this.#service.getActiveRequest(), exported: pending.exportedAt !== null };
    const { request } = await this.#service.createRequest();
    await writePending(this.#pendingFile, { request, exportedAt: null });
    return { request, exported: false };
  }

  async save(choose: (requestId: string) => Promise<string | undefined>): Promise<string | null> {
    await this.#resume();
    const request = this.#service.getActiveRequest();
    const path = await choose(request.requestId);
    if (!path) return null;
    await writePrivateJson(path, request);
    await writePending(this.#pendingFile, { request, exportedAt: new Date().toISOString() });
    return path;
  }

  async import(choose: () => Promise<string | undefined>): Promise<{ expiresAt: string } | null> {
    const pending = await this.#resume();
    if (!pending?.exportedAt) throw recoveryError('SESSION_REQUIRED', '请先导出密码恢复申请文件');
    const path = await choose();
    if (!path) return null;
    const text = await readSmallFile(path);
    if (text === null) throw recoveryError('TOKEN_INVALID', '恢复文件大小或类型无效');
    const token = jsonOf(text);
    if (token === undefined) throw new Error('恢复文件内容无法解析；请选择官方签发的 .mvr 文件');
    return this.#service.prepare(token);
  }

  async complete(nextPassword: string): Promise<void> {
    await this.#service.completePrepared(nextPassword);
    // The new password holds from here on, and the user must not be told otherwise.
    await removePending(this.#pendingFile).catch((error) =>
      console.warn('The used recovery request could not be removed:', codeOf(error)),
    );
  }

  cancel(): Promise<void> {
    this.#service.cancel();
    return removePending(this.#pendingFile);
  }

  async #resume(): Promise<PendingRecovery | null> {
    const pending = await readPending(this.#pendingFile);
    if (pending) {
      try {
        await this.#service.resumeRequest(pending.request);
        return pending;
      } catch (error) {
        if (!isOneOf(codeOf(error), HOPELESS)) throw error;
      }
    }
    await this.cancel();
    return null;
  }
}
