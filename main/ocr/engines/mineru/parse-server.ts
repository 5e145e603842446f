// MinerU's command line hands a parse to its resident service, and that to a parse server. This makes sure that such
// a server answers on the loopback, starting one if need be, and that MinerU is set to use it.
import { dirname, isAbsolute, join } from 'node:path';
import { parseJsonRecord } from '#main/ocr/runner/script-protocol.ts';
import type { Environment } from '#platform/environment.ts';
import { sleep } from '#shared/sleep.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import {
  failureCodeOf,
  MineruChannelRejection,
  OCR_CHILD_PYTHON_UTF8_ENV,
  type OcrCommandRunner,
} from '../command-runner.ts';
import { resolveMineruHome } from './discovery.ts';
import { MINERU_SERVICE_START_MS, MINERU_TIER } from './protocol.ts';
import {
  defaultMineruParseServerProbe,
  defaultMineruParseServerSpawn,
  findFreePort,
  MINERU_PARSE_SERVER_DEFAULT_PORT,
  MINERU_PARSE_SERVER_HOST,
  type MineruServerProcess,
} from './server-host.ts';
import { throwIfRefused } from './service-refusals.ts';

const MINERU_PARSE_SERVER_STARTUP_TIMEOUT_MS = 60_000;
/**
 * Counts from the moment when MinerU is pointed at the server; the time for the server to come up
 * has its own limit.
 */
const MINERU_PARSE_SERVER_READINESS_TIMEOUT_MS = 30_000;
const MINERU_PARSE_SERVER_POLL_INTERVAL_MS = 1000;
const PROBE_MS = 5000;
const STARTUP_PROBE_MS = 3000;
const STATUS_MS = 15_000;
const CONFIG_MS = 30_000;
/**
 * Used twice: before the start, to notice a refusal, and after the configuration, to see which
 * server is in use.
 */
const STATUS = ['server', 'status', '--json'];

/**
 * `reused` is a server that already answered when it was looked for, which may be one that this
 * manager spawned earlier.
 */
export interface MineruParseServerHandle {
  url: string;
  source: 'reused' | 'spawned';
}

export interface MineruParseServerManager {
  ensureReady(exe: string, options?: { force?: boolean }): Promise<MineruParseServerHandle>;
  /** A server that somebody else started is left running. */
  stop(): void;
}

/**
 * Tests replace these to avoid long waits and the real program.
 */
const DEFAULTS = {
  probe: defaultMineruParseServerProbe,
  spawn: defaultMineruParseServerSpawn,
  defaultPort: MINERU_PARSE_SERVER_DEFAULT_PORT,
  startupTimeoutMs: MINERU_PARSE_SERVER_STARTUP_TIMEOUT_MS,
  readinessTimeoutMs: MINERU_PARSE_SERVER_READINESS_TIMEOUT_MS,
  pollIntervalMs: MINERU_PARSE_SERVER_POLL_INTERVAL_MS,
};

export interface MineruParseServerOptions extends Partial<typeof DEFAULTS> {
  runner: OcrCommandRunner;
  env: Environment;
  exists: (path: string) => boolean;
}

/**
 * Holds three things: the server that MinerU was last seen to use, the process if this manager
 * spawned it, and the preparation under way. A process without a handle is one that is still
 * coming up.
 */
export class DefaultMineruParseServerManager implements MineruParseServerManager {
  readonly #options: Required<MineruParseServerOptions>;
  #handle: MineruParseServerHandle | undefined;
  #process: MineruServerProcess | undefined;
  #preparation: Promise<MineruParseServerHandle> | undefined;

  constructor(options: MineruParseServerOptions) {
    // The later spread wins, so leave an option out to get its default; an explicit undefined
    // would replace it.
    this.#options = { ...DEFAULTS, ...options };
  }

  /**
   * Calls that come while a preparation runs share it, including forced ones, and then the
   * executable of the first call is the one used.
   */
  async ensureReady(exe: string, { force = false } = {}): Promise<MineruParseServerHandle> {
    const kept = this.#handle;
    // A kept server may have died since the last call, so it is probed again before it is handed
    // out. `force` skips this, for a server that answers while MinerU reports it as lost.
    if (!force && kept && (await this.#options.probe(kept.url, PROBE_MS)).healthy) return kept;
    this.#preparation ??= this.#prepare(exe).finally(() => {
      // Cleared on failure too, so the next call starts afresh instead of getting the old error
      // again.
      this.#preparation = undefined;
    });
    return this.#preparation;
  }

  /**
   * Forgetting the handle makes the next ensureReady() prepare anew. The kill is a request; the
   * process may take a moment to end.
   */
  stop(): void {
    this.#process?.kill();
    this.#process = undefined;
    this.#handle = undefined;
  }

  /**
   * First the resident service, then a server that already answers, and a new one as the last
   * choice. A forced call also comes this way, so a healthy server is kept and just configured
   * again.
   */
  async #prepare(exe: string): Promise<MineruParseServerHandle> {
    await this.#startResidentService(exe);
    const defaultUrl = urlOf(this.#options.defaultPort);
    let isPortTaken = false;
    // The last known address comes first, then the default. The Set drops the second if they are
    // the same, so one address isn't probed twice.
    for (const url of new Set([this.#handle?.url ?? defaultUrl, defaultUrl])) {
      const { healthy, connectionRefused } = await this.#options.probe(url, PROBE_MS);
      if (healthy) return this.#adopt(exe, { url, source: 'reused' });
      // The default address comes last, so its result stays in the flag. Something that answers
      // there without our tier, or lets the probe time out, holds the port; a refused connection
      // means that it is free.
      isPortTaken = url === defaultUrl && !connectionRefused;
    }
    // One of ours that no longer answers still holds its models in memory.
    this.stop();
    try {
      return await this.#adopt(exe, { url: await this.#spawn(exe, isPortTaken), source: 'spawned' });
    } catch (error) {
      // A server that didn't come up, or that MinerU didn't take up, would otherwise go on running
      // with no handle to it.
      this.stop();
      throw error;
    }
  }

  async #startResidentService(exe: string): Promise<void> {
    const home = resolveMineruHome(this.#options.env);
    // A status failure that throwIfRefused() lets pass is dropped, because the start below is
    // tried in either case and its failure is the one to report.
    await this.#run(exe, STATUS, STATUS_MS).catch((error) => throwIfRefused(error, 'status', home));
    await this.#run(exe, ['server', 'start'], MINERU_SERVICE_START_MS).catch((error) => {
      throwIfRefused(error, 'start', home);
      throw rejection(
        `MINERU_DOCLIB_START_FAILED(${failureCodeOf(error)}): mineru server start 失败（doclib 驻留服务不可用）`,
      );
    });
  }

  /** Answers the address, once the server does. */
  async #spawn(exe: string, isPortTaken: boolean): Promise<string> {
    const { spawn, probe, env, exists, defaultPort, startupTimeoutMs } = this.#options;
    const command = resolveMineruApiExe(exe, exists);
    // The default port if it can be had, otherwise one that the system picks. The address must
    // therefore come from `port`, not from the option.
    const port = await findFreePort(defaultPort);
    const server = spawn(command, ['--host', MINERU_PARSE_SERVER_HOST, '--port', String(port)], {
      MINERU_HOME: resolveMineruHome(env),
      ...OCR_CHILD_PYTHON_UTF8_ENV,
    });
    // Kept before the waiting starts, so that stop() can reach a server that isn't up yet.
    this.#process = server;
    const isUp = await this.#poll(startupTimeoutMs, async () => {
      // The exit is checked before the probe. A server that crashes at once is then reported at
      // the next look, not after the full startup limit.
      if (!server.exited) return (await probe(urlOf(port), STARTUP_PROBE_MS)).healthy;
      // A port held by another program doesn't stop the start, since another port is taken; it is
      // mentioned as a hint if the server then exits.
      const taken = isPortTaken
        ? `；缺省端口 ${defaultPort} 已被异服务占用〔MINERU_PARSE_SERVER_PORT_OCCUPIED〕`
        : '';
      throw rejection(
        `MINERU_PARSE_SERVER_START_FAILED: mineru-api 启动即退出（可执行缺失/端口冲突/运行时异常${taken}）`,
      );
    });
    if (isUp) return urlOf(port);
    throw rejection(
      `MINERU_PARSE_SERVER_START_TIMEOUT: mineru-api ${startupTimeoutMs / 1000}s 内 /v1/tiers 未就绪（未公告 ${MINERU_TIER} 档）`,
    );
  }

  /** Points MinerU at the server, and waits until it says that it uses it. */
  async #adopt(exe: string, handle: MineruParseServerHandle): Promise<MineruParseServerHandle> {
    const { readinessTimeoutMs } = this.#options;
    // Two commands, one for the mode and one for the address. If either fails, the preparation
    // fails, and a server spawned for it is stopped.
    for (const [name, value] of Object.entries({ mode: 'self_hosted', self_hosted_url: handle.url })) {
      await this.#run(exe, ['config', 'set', `parse_server.local.${name}`, value], CONFIG_MS).catch(
        (error) => {
          throw rejection(
            `MINERU_PARSE_SERVER_CONFIG_FAILED(${failureCodeOf(error)}): mineru config set self_hosted 失败（doclib 配置面不可用）`,
          );
        },
      );
    }
    const isInUse = await this.#poll(readinessTimeoutMs, async () => {
      // A failed status call counts as "not yet" and is tried again until the limit.
      const output = await this.#run(exe, STATUS, STATUS_MS).catch(() => undefined);
      const { mode, healthy, url } = fieldsOf(
        fieldsOf(parseJsonRecord(output?.stdout ?? '')?.parse_server).local,
      );
      // The address is compared as well, because MinerU may still report an earlier server as
      // healthy just after the change.
      return mode === 'self_hosted' && healthy === true && url === handle.url;
    });
    if (!isInUse) {
      throw rejection(
        `MINERU_PARSE_SERVER_NOT_READY: doclib 未在 ${readinessTimeoutMs / 1000}s 内热加载 self_hosted 健康态（server status 三键断言未过）`,
      );
    }
    // Set here and nowhere else, so a handle stands for a server that MinerU has confirmed.
    this.#handle = handle;
    return handle;
  }

  /**
   * Checks before it looks at the clock, so a limit of 0 still gives one try. A slow check can
   * overrun the limit, and an error thrown by the check ends the waiting at once.
   */
  async #poll(limitMs: number, isDone: () => Promise<boolean>): Promise<boolean> {
    const end = Date.now() + limitMs;
    while (!(await isDone())) {
      if (Date.now() >= end) return false;
      await sleep(this.#options.pollIntervalMs);
    }
    return true;
  }

  #run(exe: string, args: readonly string[], timeoutMs: number) {
    const { runner, env } = this.#options;
    return runner.run(exe, args, { timeoutMs, env: { MINERU_HOME: resolveMineruHome(env) } });
  }
}

/**
 * A bare `mineru` came from the PATH, so its server is expected there too. For a full path the
 * server must lie in the same folder, which keeps both from one installation.
 */
function resolveMineruApiExe(exe: string, exists: (path: string) => boolean): string {
  const name = process.platform === 'win32' ? 'mineru-api.exe' : 'mineru-api';
  if (!isAbsolute(exe)) return name;
  const sibling = join(dirname(exe), name);
  if (exists(sibling)) return sibling;
  throw rejection(
    'MINERU_PARSE_SERVER_NOT_FOUND: 未找到 mineru-api 可执行（与 mineru 同目录的 sibling 缺失；basic/standard 版面档必需组件）',
  );
}

function urlOf(port: number): string {
  return `http://${MINERU_PARSE_SERVER_HOST}:${port}`;
}

/**
 * The added words tell the user that the built-in engine takes over, so the reasons passed in
 * leave that out.
 */
function rejection(reason: string): MineruChannelRejection {
  return new MineruChannelRejection(`${reason}，已回退 CPU 内置引擎`);
}
