// The one key hierarchy of the process, the password that opens it, and the moments at which it locks.
import { join } from 'node:path';
import { getUserDataPath } from '#main/base/paths.ts';
import { registerAuthChannels } from '#main/service/auth/auth-channels.ts';
import { AuthService } from '#main/service/auth/auth-service.ts';
import { AuthSessions } from '#main/service/auth/auth-sessions.ts';
import { LEGACY_PASSWORD_FILE_NAME } from '#main/service/auth/legacy-password.ts';
import { registerPasswordRecoveryIpc } from '#main/service/auth/recovery-channels.ts';
import { alignCopies, KEY_FILE_NAME } from '#main/storage/keys/key-file.ts';
import { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import { app } from '#platform/app.ts';
import { powerMonitor } from '#platform/power.ts';
import { createSecretStorage } from '#platform/secret-storage.ts';
import { optionalStep } from './startup-sequence.ts';

export interface PasswordServices {
  keys: KeyHierarchy;
  auth: AuthService;
  sessions: AuthSessions;
  tables: PseudonymMappingStore;
}

export async function startPasswords(): Promise<PasswordServices> {
  const folder = join(getUserDataPath(), 'auth');
  const keyFile = join(folder, KEY_FILE_NAME);
  await optionalStep('key file', () => alignCopies(keyFile));
  const secrets = createSecretStorage();
  const keys = new KeyHierarchy(keyFile, secrets, { sessionTtlMs: null });
  const auth = new AuthService(keys, secrets, join(folder, LEGACY_PASSWORD_FILE_NAME));
  const tables = new PseudonymMappingStore(join(getUserDataPath(), 'pseudonym-mappings'), keys);
  const services = { keys, auth, sessions: new AuthSessions(), tables };

  // When it fails, the page offers the migration.
  await optionalStep('legacy password', async () => {
    if (await auth.migrateAtStartup()) await tables.migrateLegacy();
  });
  registerAuthChannels(services);
  // A damaged list of the maker's keys must not keep anybody from his documents.
  await optionalStep('password recovery', () =>
    registerPasswordRecoveryIpc(keys, getUserDataPath(), services.sessions),
  );

  const lock = () => auth.lockAuth();
  powerMonitor.on('lock-screen', lock);
  powerMonitor.on('suspend', lock);
  app.once('will-quit', lock);
  return services;
}
