import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { createSecretStorage } from './secret-storage.ts';

const TEXT = '恢复密钥';
const SESSION = `printf password | gnome-keyring-daemon --foreground --unlock --components=secrets > /dev/null &
until dbus-send --print-reply --dest=org.freedesktop.DBus / org.freedesktop.DBus.GetNameOwner \
  string:org.freedesktop.secrets > /dev/null; do kill -0 $! || exit; sleep 0.05; done
echo "$DBUS_SESSION_BUS_ADDRESS"; cat > /dev/null; kill $!; wait`;

// Each `createSecretStorage` is a new start of the application.
describe.skipIf(process.platform !== 'linux')('secret storage', () => {
  let home: string;
  let keyFile: string;
  const leaveSession = () => vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${home}/no-bus`);

  beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), 'tavrin-secrets-'));
    keyFile = join(home, 'morvek-tavrin', 'secret.key');
    vi.stubEnv('XDG_DATA_HOME', home);
    leaveSession();
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(home, { recursive: true, force: true });
    });
  });

  /** A real keyring, unlocked, on a bus of its own and without a display to ask on. */
  async function startKeyring() {
    const session = spawn('dbus-run-session', ['--', 'sh', '-c', SESSION], {
      env: { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home },
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    const ended = once(session, 'exit');
    const stop = async () => {
      leaveSession();
      session.stdin.end();
      await ended;
    };
    onTestFinished(stop);
    const [address] = await once(session.stdout, 'data');
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(address).trim());
    const lock = () =>
      execFileSync('dbus-send', [
        '--print-reply',
        '--dest=org.freedesktop.secrets',
        '/org/freedesktop/secrets',
        'org.freedesktop.Secret.Service.Lock',
        'array:objpath:/org/freedesktop/secrets/collection/login',
      ]);
    return { lock, stop };
  }

  test("a keyring's key outlives a session in which it is locked, and one in which it is absent", async () => {
    const keyring = await startKeyring();
    const bytes = await createSecretStorage().encrypt(TEXT);
    expect(Buffer.from(bytes).includes(TEXT)).toBe(false);

    keyring.lock();
    const storage = createSecretStorage();
    expect([await storage.isAvailable(), await storage.lacksKeyring()]).toEqual([false, false]);
    await expect(storage.encrypt(TEXT)).rejects.toThrow();
    await keyring.stop();
    await expect(storage.decrypt(bytes)).rejects.toThrow();
    expect(existsSync(keyFile)).toBe(false);
    const meanwhile = await storage.encrypt('其间');

    await startKeyring();
    expect([await storage.decrypt(bytes), await storage.decrypt(meanwhile)]).toEqual([TEXT, '其间']);
    bytes[30] ^= 1;
    await expect(storage.decrypt(bytes)).rejects.toThrow();
  });

  test('a locked keyring that holds no key yet is not taken for a missing one', async () => {
    (await startKeyring()).lock();
    const storage = createSecretStorage();
    expect(await storage.isAvailable()).toBe(false);
    await expect(storage.encrypt(TEXT)).rejects.toThrow();
    expect(await storage.hasKeyFile()).toBe(false);
  });

  test.each(['bus', 'program'])(
    'without the %s a private file keeps the key, also when a keyring comes',
    async (lack) => {
      const path = process.env.PATH;
      if (lack === 'program') vi.stubEnv('PATH', home);
      const storage = createSecretStorage();
      expect([await storage.isAvailable(), await storage.lacksKeyring()]).toEqual([true, true]);
      const bytes = await storage.encrypt(TEXT);
      expect(statSync(keyFile).mode & 0o777).toBe(0o600);

      vi.stubEnv('PATH', path);
      await startKeyring();
      const later = createSecretStorage();
      const newer = await later.encrypt('后来');
      expect(await later.decrypt(bytes)).toBe(TEXT);
      rmSync(keyFile);
      expect(await createSecretStorage().decrypt(newer)).toBe('后来');
    },
  );
});
