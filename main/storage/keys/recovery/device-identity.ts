/*
 * Supplies the two identifiers that a recovery request is bound to: a random id kept in the auth
 * folder, and a hash of an id that the operating system reports. The first is created on demand
 * and from then on read back from its file; the second is worked out anew on each call and not
 * stored here.
 */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { sha256 } from '#main/base/sha256.ts';
import { environment } from '#platform/environment.ts';
import { runCommand } from '#platform/host/system-command.ts';
import { isLooseId } from './fields.ts';
import { emptyWhenMissing, writePrivateText } from './files.ts';

const MACHINE_ID_FILES = ['/etc/machine-id', '/var/lib/dbus/machine-id'];
/** "    MachineGuid    REG_SZ    3b241101-e2bb-…" */
const WINDOWS_ID = /MachineGuid\s+REG_SZ\s+(\S+)/;
/** `"IOPlatformUUID" = "3B241101-E2BB-…"` */
const MAC_ID = /"IOPlatformUUID" = "([^"]+)"/;

export async function readInstallationId(authFolder: string): Promise<string> {
  const path = join(authFolder, 'installation-id');
  const stored = (await readFile(path, 'utf8').catch(emptyWhenMissing)).trim();
  if (isLooseId(stored)) return stored;
  // A missing or malformed file leads here. The id is returned only once it is written, so a
  // failed write can't hand out an id that the next call would not find.
  const fresh = randomUUID();
  await writePrivateText(path, fresh);
  return fresh;
}

/** Empty when the system doesn't answer: another identifier in its place would void the pending request. */
export async function readDeviceIdHash(): Promise<string> {
  const id = await machineId().catch(() => undefined);
  return id ? sha256(id) : '';
}

async function machineId(): Promise<string | undefined> {
  if (process.platform === 'win32') {
    const file = join(environment.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe');
    // /reg:64 selects the 64-bit registry view, so a 32-bit process reads the same value.
    const args = ['query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid', '/reg:64'];
    return WINDOWS_ID.exec((await runCommand({ file, args })).output)?.[1];
  }
  if (process.platform === 'darwin') {
    const args = ['-rd1', '-c', 'IOPlatformExpertDevice'];
    return MAC_ID.exec((await runCommand({ file: '/usr/sbin/ioreg', args })).output)?.[1];
  }
  for (const path of MACHINE_ID_FILES) {
    // An empty file counts as missing, and the next one is tried.
    const id = (await readFile(path, 'utf8').catch(emptyWhenMissing)).trim();
    if (id) return id;
  }
  // Containers often have neither file.
  return hostname();
}
