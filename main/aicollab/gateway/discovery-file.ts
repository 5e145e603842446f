// Tells the adapters of this user where the gateway of this start listens, and the secret that it wants to hear.
import { mkdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { fieldsOf } from '#shared/unknown-values.ts';

export interface GatewayAddress {
  pipeName: string;
  sessionSecret: string;
}

interface GatewayDiscovery extends GatewayAddress {
  schemaVersion: 1;
  pid: number;
  createdAt: string;
}

export function discoveryPath(root: string): string {
  return join(root, 'runtime', 'gateway-v1.json');
}

export async function writeDiscovery(path: string, { pipeName, sessionSecret }: GatewayAddress) {
  const discovery: GatewayDiscovery = {
    schemaVersion: 1,
    pid: process.pid,
    pipeName,
    sessionSecret,
    createdAt: new Date().toISOString(),
  };
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await replaceFileAtomically(path, `${JSON.stringify(discovery, undefined, 2)}\n`, { mode: 0o600 });
}

/** Leaves the file of another start alone. */
export async function removeDiscovery(path: string, { pipeName, sessionSecret }: GatewayAddress) {
  try {
    const stored = fieldsOf(JSON.parse(await readFile(path, 'utf8')));
    if (stored.pipeName === pipeName && stored.sessionSecret === sessionSecret) await rm(path);
  } catch {
    // Gone or damaged: the next start replaces it.
  }
}
