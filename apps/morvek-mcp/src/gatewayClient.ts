// The adapter's line to the application: one JSON request and one JSON reply per connection, over a local pipe. The
// application draws a new pipe and a new secret at every start, so both are read again for every request.
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { GatewayMethod } from '#shared/aicollab/tool-names.ts';
import { CodedError } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';
import { type Fields, fieldsOf, isRecord, textOf } from '#shared/unknown-values.ts';

/** The application closes a connection that sends more at once, line feed included. */
const MAX_REQUEST_BYTES = 65_536;
/** It may be between two starts of its service. */
const STARTING_MS = 1000;
/** Where we had a connection and lost it, the application is probably restarting. */
const RESTART_MS = 20_000;
const RETRY_PAUSE_MS = 250;

export interface GatewayOptions {
  userDataPath: string;
  caller: AiCollabCaller;
  /** Hears that a connection broke, before the request is sent again. */
  onConnectionLost?: (method: GatewayMethod, traceId: string) => void;
}

export interface GatewayCall {
  traceId: string;
  /** The request fails when there is no answer by then (`Date.now()`). */
  deadline: number;
  /** For the application's diagnostics. */
  client?: Fields;
  signal?: AbortSignal;
}

interface Address {
  pipeName: string;
  sessionSecret: string;
}

/** What went wrong, in words for the assistant and the user. Any other error is a fault of ours. */
export class AdapterError extends CodedError {
  override readonly name = 'AdapterError';
}

type Exchange = { reply: string } | 'unreachable' | 'lost' | 'too-late';

export class GatewayClient {
  readonly #options: GatewayOptions;

  constructor(options: GatewayOptions) {
    this.#options = options;
  }

  /**
   * Answers the result of a method, or fails with the application's own code and text. A request whose connection
   * broke is sent again: the application answers a repeated one as it did the first. Parameters that change with the
   * time come as a function.
   */
  async call(method: GatewayMethod, params: Fields | (() => Fields), call: GatewayCall): Promise<unknown> {
    const { traceId, deadline, client, signal } = call;
    const { caller, userDataPath, onConnectionLost } = this.#options;
    const id = randomUUID();
    const lineFor = ({ sessionSecret }: Address) =>
      lineOf({
        id,
        sessionSecret,
        caller,
        method,
        params: typeof params === 'function' ? params() : params,
        diagnostics: { traceId, client },
      });
    let giveUpAt = Date.now() + STARTING_MS;
    let wasLost = false;
    for (;;) {
      const address = await readAddress(userDataPath);
      const exchange = address ? await send(address.pipeName, lineFor(address), call) : 'unreachable';
      throwIfAborted(signal);
      if (typeof exchange === 'object') return resultOf(exchange.reply, id);
      if (exchange === 'too-late') {
        throw new AdapterError('GATEWAY_TIMEOUT', 'Tavrin暂未答复，请稍后用相同参数重试。');
      }
      if (exchange === 'lost' && !wasLost) {
        wasLost = true;
        giveUpAt = Date.now() + RESTART_MS;
        onConnectionLost?.(method, traceId);
      }
      if (Date.now() >= Math.min(giveUpAt, deadline)) throw noConnection(exchange);
      await sleep(RETRY_PAUSE_MS);
    }
  }
}

function noConnection(exchange: 'unreachable' | 'lost'): AdapterError {
  return exchange === 'lost'
    ? new AdapterError('GATEWAY_UNAVAILABLE', '与Tavrin的本机连接中断，请确认Tavrin运行正常后重试。')
    : new AdapterError(
        'CLIENT_NOT_RUNNING',
        'Tavrin未运行或尚未就绪。请提示用户打开Tavrin，待主窗口出现后重试。',
      );
}

/** None while the application doesn't run, or has only begun to start. */
async function readAddress(userDataPath: string): Promise<Address | undefined> {
  try {
    const file = await readFile(join(userDataPath, 'ai-collab', 'runtime', 'gateway-v1.json'), 'utf8');
    const { schemaVersion, pipeName, sessionSecret } = fieldsOf(JSON.parse(file));
    const isAddress = schemaVersion === 1 && textOf(pipeName) !== '' && textOf(sessionSecret) !== '';
    return isAddress ? { pipeName: textOf(pipeName), sessionSecret: textOf(sessionSecret) } : undefined;
  } catch {
    return undefined;
  }
}

function lineOf(request: Fields): string {
  const line = `${JSON.stringify(request)}\n`;
  if (Buffer.byteLength(line) > MAX_REQUEST_BYTES) {
    throw new AdapterError('INVALID_TOOL_ARGUMENTS', '请求过长：请改为传入文件夹路径，或把文件分成几批。');
  }
  return line;
}

function send(pipeName: string, line: string, { deadline, signal }: GatewayCall): Promise<Exchange> {
  return new Promise((resolve) => {
    let isConnected = false;
    let received = '';
    const socket = connect(pipeName);
    const end = (outcome: Exchange) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      socket.destroy();
      resolve(outcome);
    };
    const cancel = () => end('lost');
    const timer = setTimeout(() => end('too-late'), Math.max(0, deadline - Date.now()));
    signal?.addEventListener('abort', cancel);
    socket.setEncoding('utf8');
    socket.on('connect', () => {
      isConnected = true;
      socket.write(line);
    });
    socket.on('data', (chunk: string) => {
      received += chunk;
      const lineEnd = received.indexOf('\n', received.length - chunk.length);
      if (lineEnd >= 0) end({ reply: received.slice(0, lineEnd) });
    });
    // An error is always followed by this event.
    socket.on('error', () => {});
    socket.on('close', () => end(isConnected ? 'lost' : 'unreachable'));
  });
}

function resultOf(reply: string, id: string): unknown {
  let answer: unknown;
  try {
    answer = JSON.parse(reply);
  } catch {
    // No JSON is refused at the end, like any other answer of a wrong form.
  }
  const { ok, result, error, id: answeredId } = fieldsOf(answer);
  if (ok === true && answeredId === id) return result;
  if (ok === false && isRecord(error) && textOf(error.code) !== '') {
    throw new AdapterError(textOf(error.code), textOf(error.message));
  }
  throw new AdapterError(
    'INVALID_RESPONSE',
    'Tavrin的答复无法识别，请确认Tavrin与 AI 客户端中的配置为同一版本。',
  );
}
