// The random keys that macOS and Linux keep for us in the user's keyring, as hexadecimal texts.
import { randomUUID } from 'node:crypto';
import { isInstalled, runCommand } from './system-command.ts';

const NAME = 'morvek-tavrin';
const MAC_SECURITY = '/usr/bin/security';
const MAC_NOT_FOUND = 44;

/** No session bus ("Cannot autolaunch D-Bus without X11 $DISPLAY"), or nobody on it who keeps secrets. */
const NO_KEYRING =
  /Cannot autolaunch|dbus-launch|Cannot spawn a message bus|Could not connect: (?:No such file|Connection refused)|not provided by any \.service files|name is not activatable/;
/** "[/1]" */
const ITEM_LINE = /^\[.*\]$/gm;
/** "secret = 3fa0…" */
const SECRET_LINE = /^secret = (.*)$/gm;

/** "closed": locked or broken. It may hold a key of ours, so nothing may take its place. */
export type KeyringContent = string[] | 'closed' | 'absent';

export interface Keyring {
  /** Never asks the user. */
  isAbsent(): Promise<boolean>;
  /** May ask the user to unlock it. */
  read(): Promise<KeyringContent>;
  /** Never replaces a key. Only reading tells whether it has worked. */
  add(secret: string): Promise<unknown>;
}

const MAC_KEYRING: Keyring = {
  isAbsent: async () => false,
  async read() {
    const args = ['find-generic-password', '-a', NAME, '-s', NAME, '-w'];
    const { exitCode, output } = await runCommand({ file: MAC_SECURITY, args });
    if (exitCode === MAC_NOT_FOUND) return [];
    return exitCode === 0 ? [output.trim()] : 'closed';
  },
  // Read from the input, because everybody can see a command line.
  add: (secret) =>
    runCommand({
      file: MAC_SECURITY,
      args: ['-i'],
      input: `add-generic-password -a ${NAME} -s ${NAME} -w ${secret}\n`,
    }),
};

const LINUX_KEYRING: Keyring = {
  isAbsent: async () => (await searchOnLinux()) === 'absent',
  read: () => searchOnLinux('--unlock'),
  // An item with the same attributes would be overwritten, and some keyrings hide their items while locked.
  add: (secret) => secretTool(['store', '--label=Tavrin', 'application', NAME, 'id', randomUUID()], secret),
};

export function systemKeyring(): Keyring {
  return process.platform === 'darwin' ? MAC_KEYRING : LINUX_KEYRING;
}

/** Not "lookup": that answers for a locked keyring exactly as for an empty one. */
async function searchOnLinux(...options: string[]): Promise<KeyringContent> {
  if (!isInstalled('secret-tool')) return 'absent';
  const { exitCode, output, errors } = await secretTool(['search', '--all', ...options, 'application', NAME]);
  if (exitCode !== 0) return NO_KEYRING.test(errors) ? 'absent' : 'closed';
  const secrets = [...output.matchAll(SECRET_LINE)].map(([, secret]) => secret);
  return secrets.length < [...output.matchAll(ITEM_LINE)].length ? 'closed' : secrets;
}

/** Its messages are read, so they must not be translated. */
function secretTool(args: string[], input?: string) {
  return runCommand({
    file: '/usr/bin/env',
    args: ['LANGUAGE=C', 'LC_ALL=C.UTF-8', 'secret-tool', ...args],
    input,
  });
}
