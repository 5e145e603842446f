import { rm } from 'node:fs/promises';
import type { AuthStatus } from '#bridge/contract/auth.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import type { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import type { SecretStorage } from '#platform/types.ts';
import { AuthServiceError } from './auth-error.ts';
import { hasLegacyPassword, readLegacyPassword, verifyLegacyPassword } from './legacy-password.ts';

/** The user's one password: stands between the page and the key hierarchy, and takes over an earlier version's. */
export class AuthService {
  readonly #hierarchy: KeyHierarchy;
  readonly #secrets: SecretStorage;
  readonly #legacyPasswordPath: string;
  /** A proof of the old password must not end after the change that it was overtaken by. */
  readonly #inTurn = oneAtATime();

  constructor(hierarchy: KeyHierarchy, secrets: SecretStorage, legacyPasswordPath: string) {
    this.#hierarchy = hierarchy;
    this.#secrets = secrets;
    this.#legacyPasswordPath = legacyPasswordPath;
  }

  async getAuthStatus(): Promise<AuthStatus> {
    const status = await this.#hierarchy.status();
    const legacyPasswordPresent = await hasLegacyPassword(this.#legacyPasswordPath);
    return {
      ...status,
      legacyPasswordPresent,
      needsLegacyMigration: legacyPasswordPresent && !status.configured,
    };
  }

  async needsUnlock({ configured }: AuthStatus): Promise<boolean> {
    return configured && !(await this.#hierarchy.canWrite());
  }

  /** The device's key is drawn once, so only until then does it matter whether a keyring is there today. */
  async hasWeakSecretStorage({ initialized }: AuthStatus): Promise<boolean> {
    return initialized ? this.#secrets.hasKeyFile() : this.#secrets.lacksKeyring();
  }

  setPassword(password: string): Promise<void> {
    return this.#inTurn(async () => {
      if ((await this.#requireUnconfigured()).legacyPasswordPresent) {
        throw new AuthServiceError('AUTH_LEGACY_MIGRATION_REQUIRED', '请先验证旧回填密码并完成加密升级');
      }
      await this.#hierarchy.setup(password);
    });
  }

  /** A legacy password proves the user, but has nothing to unlock. */
  unlockAuth(password: string): Promise<void> {
    return this.#inTurn(async () => {
      const { configured, legacyPasswordPresent } = await this.getAuthStatus();
      if (configured) return this.#hierarchy.unlock(password);
      if (!legacyPasswordPresent) throw new AuthServiceError('AUTH_NOT_CONFIGURED', '尚未设置加密密码');
      if (!(await verifyLegacyPassword(this.#legacyPasswordPath, this.#secrets, password))) {
        throw new AuthServiceError('AUTH_LEGACY_MIGRATION_REQUIRED', '请先完成旧密码加密升级');
      }
    });
  }

  changePassword(currentPassword: string, nextPassword: string): Promise<void> {
    return this.#inTurn(() => this.#hierarchy.changePassword(currentPassword, nextPassword));
  }

  lockAuth(): void {
    this.#hierarchy.lock();
    // A proof that is under way would unlock again, behind a locked screen.
    void this.#inTurn(async () => this.#hierarchy.lock());
  }

  migrateLegacyPassword(currentPassword: string, nextPassword: string): Promise<void> {
    return this.#inTurn(async () => {
      await this.#requireUnconfigured();
      if (!(await verifyLegacyPassword(this.#legacyPasswordPath, this.#secrets, currentPassword))) {
        throw new AuthServiceError('AUTH_INVALID_CREDENTIALS', '密码错误');
      }
      await this.#migrateLegacyPasswordFile(nextPassword);
    });
  }

  /** Keeps the legacy password as the password. Answers whether there was one to take over. */
  migrateAtStartup(): Promise<boolean> {
    return this.#inTurn(async () => {
      const { needsLegacyMigration, legacyPasswordPresent } = await this.getAuthStatus();
      if (needsLegacyMigration) {
        await this.#migrateLegacyPasswordFile(
          await readLegacyPassword(this.#legacyPasswordPath, this.#secrets),
        );
      } else if (legacyPasswordPresent) {
        await this.#removeLegacyPassword();
      }
      return needsLegacyMigration;
    });
  }

  /** The file goes last: were the process to end with neither password in place, anybody could set a new one. */
  async #migrateLegacyPasswordFile(password: string): Promise<void> {
    await this.#hierarchy.setup(password);
    // The password is set, and the next start tries again to remove the file.
    await this.#removeLegacyPassword().catch(() => undefined);
  }

  #removeLegacyPassword(): Promise<void> {
    return rm(this.#legacyPasswordPath, { force: true });
  }

  async #requireUnconfigured(): Promise<AuthStatus> {
    const status = await this.getAuthStatus();
    if (status.configured) throw new AuthServiceError('AUTH_ALREADY_CONFIGURED', '加密密码已经设置');
    return status;
  }
}
