import { randomBytes } from 'node:crypto';
import { basename } from 'node:path';
import type { WebSocket } from 'ws';
import type {
  EventChannel,
  EventPayload,
  MessageArgs,
  MessageChannel,
  RequestChannel,
} from '#bridge/contract.ts';
import { openWindows } from './open-windows.ts';
import type { AppPage, ChannelHandlers, Unsubscribe } from './types.ts';
import {
  ANSWER,
  describeError,
  FAILURE,
  type Frames,
  GO_ON,
  PIECE_BYTES,
  pack,
  piecesOf,
  REQUEST,
  TEXT_FOLLOWS,
  unpack,
} from './wire-format.ts';

/** The page's host name. Only the browser of the windows knows it. */
export const PAGE_HOST = 'page.localhost';

/** Files outside the page's folder that pages may load, by a name that can't be guessed. */
export const servedFiles = new Map<string, string>();

let pageOrigin = `http://${PAGE_HOST}`;

// What arrives on the line is whatever a page sent, so behind the typed doors a channel is any text.
type Receiver = (page: AppPage, ...args: never[]) => unknown;

const handlers = new Map<string, Receiver>();
const listeners = new Map<string, Receiver[]>();

/** Answers the page's requests on a channel; one handler a channel, a second one throws. */
export function handle<Channel extends RequestChannel>(
  channel: Channel,
  handler: ChannelHandlers[Channel],
): Unsubscribe {
  if (handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already.`);
  handlers.set(channel, handler);
  return () => {
    if (handlers.get(channel) === handler) handlers.delete(channel);
  };
}

/** Receives the page's one-way messages on a channel. */
export function onMessage<Channel extends MessageChannel>(
  channel: Channel,
  listener: (page: AppPage, ...args: MessageArgs<Channel>) => void,
): Unsubscribe {
  const receiver = listener as unknown as Receiver;
  listeners.set(channel, [...(listeners.get(channel) ?? []), receiver]);
  return () => {
    const left = (listeners.get(channel) ?? []).filter((item) => item !== receiver);
    listeners.set(channel, left);
  };
}

/** Sends an event to every open page that has the bridge. */
export function sendToAll<Channel extends EventChannel>(
  channel: Channel,
  payload: EventPayload<Channel>,
): void {
  for (const window of openWindows) window.page.send(channel, payload);
}

/** Lets the pages load one more file, at the returned address, until released. */
export function serveFile(file: string): { url: string; release: Unsubscribe } {
  const token = randomBytes(16).toString('hex');
  servedFiles.set(token, file);
  return {
    url: `${pageOrigin}/file/${token}/${encodeURIComponent(basename(file))}`,
    release: () => servedFiles.delete(token),
  };
}

/** A page in a browser of the user's own knows us by another name: its own. */
export function servePagesElsewhere(): void {
  pageOrigin = '';
}

export function sendFrames(line: WebSocket, { text, buffers }: Frames): void {
  if (line.readyState !== line.OPEN) return;
  for (const buffer of buffers) {
    if (text === '' && buffer === buffers.at(-1)) line.send(TEXT_FOLLOWS);
    for (const piece of piecesOf(buffer)) line.send(piece);
  }
  line.send(text);
}

/** Connects a page's line with the handlers. */
export function serveLine(line: WebSocket, page: AppPage): void {
  let buffers: Uint8Array[] = [];
  let pieces: Uint8Array[] = [];
  line.on('message', (data: Buffer, isBinary) => {
    if (isBinary) {
      pieces.push(data);
      if (data.length === PIECE_BYTES) {
        sendFrames(line, pack([GO_ON, 0]));
        return;
      }
      buffers.push(pieces.length > 1 ? Buffer.concat(pieces) : data);
      pieces = [];
      return;
    }
    const message = readRequest(data.toString(), buffers);
    buffers = [];
    if (!message) {
      // Our own side of the line writes no such thing.
      line.terminate();
      return;
    }
    const [kind, id, channel, ...args] = message;
    if (kind === REQUEST) void answer(line, id, () => callHandler(channel, page, args));
    else for (const listener of listeners.get(channel) ?? []) listener(page, ...args);
  });
}

type Request = [kind: number, id: number, channel: string, ...args: never[]];

function readRequest(text: string, buffers: Uint8Array[]): Request | undefined {
  try {
    const message: unknown = unpack({ text, buffers });
    return Array.isArray(message) ? (message as Request) : undefined;
  } catch {
    return undefined;
  }
}

function callHandler(channel: string, page: AppPage, args: never[]): unknown {
  const handler = handlers.get(channel);
  if (!handler) throw new Error(`No handler registered for "${channel}"`);
  return handler(page, ...args);
}

async function answer(line: WebSocket, id: number, call: () => unknown): Promise<void> {
  try {
    sendFrames(line, pack([ANSWER, id, await call()]));
  } catch (error) {
    sendFrames(line, pack([FAILURE, id, describeError(error)]));
  }
}
