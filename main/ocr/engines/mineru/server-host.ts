// The parse server as a process and a port on the loopback.
import { once } from 'node:events';
import { get } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { text } from 'node:stream/consumers';
import { startProcess } from '#main/base/child-process.ts';
import { codeOf } from '#shared/errors.ts';
import { fieldsOf, textOf } from '#shared/unknown-values.ts';
import { MINERU_TIER } from './protocol.ts';

/**
 * Port test, server and probe must use the same address, or a port found free on one could be
 * taken on another.
 */
export const MINERU_PARSE_SERVER_HOST = '127.0.0.1';
export const MINERU_PARSE_SERVER_DEFAULT_PORT = 8000;
const GRACE_MS = 3000;

/**
 * The result of one probe. Unhealthy with `connectionRefused` means that nothing listens there;
 * unhealthy without it may be a foreign or a slow server.
 */
export interface MineruServerHealth {
  /** It offers our tier, with a model of MinerU. */
  healthy: boolean;
  tiers: string[];
  connectionRefused: boolean;
}

/**
 * `exited` turns true some time after kill(), once the process has really ended, so wait for it
 * where that matters.
 */
export interface MineruServerProcess {
  readonly exited: boolean;
  kill(): void;
}

/**
 * Doesn't reject: a timeout, a status other than 200 and invalid JSON come back as unhealthy, so
 * callers can poll without a catch.
 */
export async function defaultMineruParseServerProbe(
  baseUrl: string,
  timeoutMs: number,
): Promise<MineruServerHealth> {
  try {
    const { data } = fieldsOf(JSON.parse(await getText(`${baseUrl}/v1/tiers`, timeoutMs)));
    const offered = Array.isArray(data) ? data.map(fieldsOf) : [];
    return {
      healthy: offered.some(
        (tier) => tier.id === MINERU_TIER && textOf(tier.current_model).startsWith('mineru'),
      ),
      tiers: offered.map(({ id }) => textOf(id)).filter(Boolean),
      connectionRefused: false,
    };
  } catch (error) {
    return { healthy: false, tiers: [], connectionRefused: codeOf(error) === 'ECONNREFUSED' };
  }
}

function getText(url: string, timeoutMs: number): Promise<string> {
  return new Promise((resolve, reject) => {
    // With no shared agent, a probe opens its own connection and can't pick up an old one to a
    // server that has gone. The time limit covers the body as well as the headers.
    get(url, { agent: false, signal: AbortSignal.timeout(timeoutMs) }, (response) => {
      if (response.statusCode === 200) text(response).then(resolve, reject);
      else {
        // The body isn't read, so the connection is closed rather than left waiting for a reader.
        response.destroy();
        reject(new Error(`HTTP ${response.statusCode}`));
      }
    }).on('error', reject);
  });
}

/** Like every child of ours, it ends when we do. */
export function defaultMineruParseServerSpawn(
  command: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
): MineruServerProcess {
  // Returns at once, before the server listens. kill() goes through the abort signal that
  // startProcess is given, with GRACE_MS as its grace period.
  const stopper = new AbortController();
  const ignored = { keepLastBytes: 0 };
  const server = { exited: false, kill: () => stopper.abort() };
  const options = { env, stdout: ignored, stderr: ignored, graceMs: GRACE_MS, signal: stopper.signal };
  void startProcess(command, args, options).finished.then(() => {
    server.exited = true;
  });
  return server;
}

/**
 * Port 0 lets the system choose, so a preferred 0 or a preferred port that is taken both end in
 * some free one.
 */
export function findFreePort(preferred: number): Promise<number> {
  return tryPort(preferred).catch(() => tryPort(0));
}

async function tryPort(wanted: number): Promise<number> {
  const server = createServer().listen(wanted, MINERU_PARSE_SERVER_HOST);
  // once() rejects if the server emits an error first, so a port in use becomes a rejection that
  // findFreePort() can catch.
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // Waits for the close, so that the port is released before its number is handed to the server
  // that will use it.
  await once(server.close(), 'close');
  return port;
}
