// One running copy for each user-data folder. The first start listens on a private local socket; a later one
// hands over its command line there. The key file, readable by this user alone, keeps strangers out.
import { createHash, randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { codeOf } from '#shared/errors.ts';
import { getPath } from './settings.ts';

const TRIES = 5;
const ANSWER_TIME_MS = 5_000;
const LARGEST_MESSAGE = 1024 * 1024;
/** What the shortest of the systems allows for the path of a socket. */
const LONGEST_SOCKET_PATH = 100;

type OnStart = (commandLine: string[], workingFolder: string) => void;

let server: Server | undefined;

/** true for the first start; false when an earlier one runs and has our command line. */
export async function claimInstance(onStart: OnStart): Promise<boolean> {
  const address = socketAddress();
  for (let attempt = 0; attempt < TRIES; attempt++) {
    const before = socketFile(address);
    if (await handOver(address)) return false;
    // Left behind by a copy that was killed, unless somebody has put a new one in its place meanwhile.
    if (before !== undefined && before === socketFile(address)) rmSync(address, { force: true });
    if (await listen(address, onStart)) return true;
  }
  return false;
}

/** A restarted copy must not find this one. */
export function releaseInstance(): void {
  server?.close();
  server = undefined;
}

function socketAddress(): string {
  const folder = getPath('userData');
  const hash = createHash('sha256').update(folder).digest('hex').slice(0, 20);
  if (process.platform === 'win32') return `\\\\.\\pipe\\morvek-tavrin-${hash}`;
  const address = join(folder, 'instance.sock');
  if (Buffer.byteLength(address) <= LONGEST_SOCKET_PATH) return address;
  const short = join(getPath('temp'), hash);
  mkdirSync(short, { recursive: true, mode: 0o700 });
  return join(short, 'instance.sock');
}

function socketFile(address: string): number | undefined {
  return process.platform === 'win32' ? undefined : statSync(address, { throwIfNoEntry: false })?.ino;
}

/** Answers false when nobody listens. A copy that is too busy to answer reads our message later. */
function handOver(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address);
    socket.on('error', () => resolve(false));
    socket.on('connect', () => {
      const start = { key: readKey(), commandLine: process.argv, folder: process.cwd() };
      socket.write(`${JSON.stringify(start)}\n`);
      const finish = () => {
        resolve(true);
        socket.destroy();
      };
      socket.setTimeout(ANSWER_TIME_MS, finish);
      socket.on('data', finish);
      socket.on('close', finish);
    });
  });
}

function listen(address: string, onStart: OnStart): Promise<boolean> {
  const key = readKey();
  return new Promise((resolve) => {
    const candidate = createServer((socket) => receive(socket, key, onStart));
    candidate.once('error', () => resolve(false));
    candidate.listen(address, () => {
      if (process.platform !== 'win32') chmodSync(address, 0o600);
      candidate.unref();
      server = candidate;
      resolve(true);
    });
  });
}

/** Made by the very first start and kept, so that two starts at one moment agree on it. */
function readKey(): string {
  const file = join(getPath('userData'), 'instance.key');
  try {
    writeFileSync(file, randomBytes(32).toString('hex'), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
  }
  return readFileSync(file, 'utf8');
}

function receive(socket: Socket, key: string, onStart: OnStart): void {
  let text = '';
  socket.setTimeout(ANSWER_TIME_MS, () => socket.destroy());
  socket.on('error', () => undefined);
  socket.on('data', (data) => {
    text += data;
    if (text.length > LARGEST_MESSAGE) socket.destroy();
    if (!text.endsWith('\n')) return;
    try {
      const start = JSON.parse(text) as { key: string; commandLine: string[]; folder: string };
      if (start.key !== key) return void socket.destroy();
      socket.end('received');
      onStart(start.commandLine, start.folder);
    } catch {
      socket.destroy();
    }
  });
}
