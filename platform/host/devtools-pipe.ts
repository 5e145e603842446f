// The browser's remote control: commands and events as JSON texts, each ended by a zero byte. Nobody but the
// process that started the browser has this line.
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

/**
 * Gives each command a number, parks its promise under that number and settles it when an answer
 * with the same id arrives; a message without an id goes to the event callback. Once a stream
 * fails or the reader closes, waiting commands are rejected and later ones fail at once.
 */
type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

export type BrowserEvent = {
  [Name in keyof Events]: { method: Name; params: Events[Name][0]; sessionId?: string };
}[keyof Events];

type Answer = { id: number; result?: unknown; error?: { message: string } };

export class DevToolsPipe {
  #writer: Writable;
  #lastId = 0;
  #waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  #isClosed = false;

  constructor(writer: Writable, reader: Readable, onEvent: (event: BrowserEvent) => void) {
    this.#writer = writer;
    writer.on('error', () => this.#close());
    reader.on('error', () => this.#close());
    reader.on('close', () => this.#close());
    let parts: Buffer[] = [];
    reader.on('data', (data: Buffer) => {
      let start = 0;
      // One chunk may hold several messages or part of one: after `{"id":1}\0{"me` the first is
      // settled and `{"me` stays in `parts` until its zero byte comes. Bytes are joined before
      // decoding, so a character split between chunks survives.
      for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
        parts.push(data.subarray(start, end));
        const message = JSON.parse(Buffer.concat(parts).toString()) as Answer | BrowserEvent;
        parts = [];
        start = end + 1;
        if ('id' in message) this.#settle(message);
        else onEvent(message);
      }
      if (start < data.length) parts.push(data.subarray(start));
    });
  }

  /** Rejects when the browser refuses the command, the page is gone, or the browser has ended. */
  send<Name extends keyof Commands>(
    method: Name,
    params?: Commands[Name]['paramsType'][0],
    sessionId?: string,
  ): Promise<Commands[Name]['returnType']> {
    if (this.#isClosed) return Promise.reject(new Error('The browser has ended.'));
    const id = ++this.#lastId;
    // JSON escapes control characters, so the zero byte can only be the end mark.
    this.#writer.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve: resolve as (result: unknown) => void, reject });
    });
  }

  #settle({ id, result, error }: Answer): void {
    const waiting = this.#waiting.get(id);
    // An answer whose id is not waiting is ignored.
    this.#waiting.delete(id);
    if (error) waiting?.reject(new Error(error.message));
    else waiting?.resolve(result);
  }

  #close(): void {
    // May run repeatedly, as after an error and then a close; the emptied map makes that harmless.
    this.#isClosed = true;
    for (const { reject } of this.#waiting.values()) reject(new Error('The browser has ended.'));
    this.#waiting.clear();
  }
}
