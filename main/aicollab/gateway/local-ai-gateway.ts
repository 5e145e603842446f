// The door for the outside assistants: a pipe on this machine that takes one request a line and answers each with one.
import { once } from 'node:events';
import { createServer, type Server, type Socket } from 'node:net';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import type { AiCollabDiagnostics } from '../diagnostics/ai-collab-diagnostics.ts';
import { authenticate } from './authentication.ts';
import { dispatchGatewayRequest, type GatewayAccess, type GatewayResponse } from './dispatch.ts';
import { journalRequest } from './request-journal.ts';
import { requestLines } from './request-lines.ts';

export interface GatewaySetup extends GatewayAccess {
  pipePath: string;
  diagnostics: Pick<AiCollabDiagnostics, 'record'>;
  /** After each call that succeeded, a ping excepted. */
  onVerifiedCall(caller: AiCollabCaller): Promise<unknown>;
  /** The server broke after it had stood. */
  onFailure(): void;
}

const NOT_UNDERSTOOD = JSON.stringify({
  id: 'invalid',
  ok: false,
  error: { code: 'INVALID_JSON', message: '请求格式无效' },
} satisfies GatewayResponse);

export class LocalAiGateway {
  readonly #setup: GatewaySetup;
  readonly #connections = new Set<Socket>();
  #server: Server | undefined;

  constructor(setup: GatewaySetup) {
    this.#setup = setup;
  }

  async start(): Promise<void> {
    if (this.#server) return;
    const server = createServer((connection) => this.#serve(connection));
    this.#server = server;
    server.listen(this.#setup.pipePath);
    await once(server, 'listening');
    server.on('error', () => this.#setup.onFailure());
  }

  async stop(): Promise<void> {
    const server = this.#server;
    if (!server) return;
    this.#server = undefined;
    const closed = new Promise((resolve) => server.close(resolve));
    for (const connection of this.#connections) connection.destroy();
    await closed;
  }

  #serve(connection: Socket): void {
    const linesOf = requestLines();
    this.#connections.add(connection);
    connection.on('close', () => this.#connections.delete(connection));
    // It closes by itself; the others go on.
    connection.on('error', () => undefined);
    connection.on('data', (chunk) => {
      const lines = linesOf(chunk);
      if (!lines) connection.destroy();
      // Side by side: a question about one job doesn't wait for a long poll on another.
      else for (const line of lines) void this.handleLine(connection, line);
    });
  }

  async handleLine(connection: Socket, line: string): Promise<void> {
    const reply = await this.#answer(line)
      .then(JSON.stringify)
      .catch(() => NOT_UNDERSTOOD);
    if (!connection.writable || connection.write(`${reply}\n`)) return;
    // Whoever doesn't read his answers gets no more of them.
    connection.pause();
    connection.once('drain', () => connection.resume());
  }

  async #answer(line: string): Promise<GatewayResponse> {
    const request: unknown = JSON.parse(line);
    const caller = this.#callerOf(request);
    // Strangers leave no trace in the journal: they could fill it.
    const journalEnd = caller && journalRequest(this.#setup.diagnostics, caller, request);
    const response = await dispatchGatewayRequest(this.#setup, request);
    if (caller && response.ok && fieldsOf(request).method !== 'gateway_ping') {
      await this.#setup.onVerifiedCall(caller).catch(() => undefined);
    }
    await journalEnd?.(response);
    return response;
  }

  #callerOf(request: unknown): AiCollabCaller | undefined {
    try {
      return authenticate(request, this.#setup.sessionSecret);
    } catch {
      return undefined;
    }
  }
}
