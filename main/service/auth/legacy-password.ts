// Earlier versions kept the password itself, encrypted by the system's secret storage.
import { timingSafeEqual } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import type { DeviceSecrets } from '#main/storage/keys/key-hierarchy.ts';
import { AuthServiceError } from './auth-error.ts';

export const LEGACY_PASSWORD_FILE_NAME = 'restore_pwd.enc';

export async function hasLegacyPassword(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isFile() ?? false;
}

export async function readLegacyPassword(path: string, secrets: DeviceSecrets): Promise<string> {
  if (!(await hasLegacyPassword(path))) {
    throw new AuthServiceError('AUTH_LEGACY_PASSWORD_MISSING', '未发现需要迁移的旧密码');
  }
  if (!(await secrets.isAvailable())) {
    throw new AuthServiceError('AUTH_LEGACY_STORAGE_UNAVAILABLE', '系统安全存储不可用，无法迁移旧密码');
  }
  try {
    return await secrets.decrypt(await readFile(path));
  } catch (cause) {
    throw new AuthServiceError('AUTH_LEGACY_PASSWORD_INVALID', '旧密码文件无法验证，请联系支持人员处理', {
      cause,
    });
  }
}

/** Fails when there is no such file. */
export async function verifyLegacyPassword(
  path: string,
  secrets: DeviceSecrets,
  password: string,
): Promise<boolean> {
  const stored = Buffer.from(await readLegacyPassword(path, secrets));
  const given = Buffer.from(password);
  const isSame = stored.length === given.length && timingSafeEqual(stored, given);
  stored.fill(0);
  given.fill(0);
  return isSame;
}
