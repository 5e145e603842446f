// The page's end of the line to the back end, and of what the desktop layer needs a page for.

import {
  ANSWER,
  type ErrorRecord,
  FAILURE,
  type Frames,
  GO_ON,
  MESSAGE,
  PIECE_BYTES,
  pack,
  piecesOf,
  REQUEST,
  reviveError,
  TEXT_FOLLOWS,
  unpack,
  type WireMessage,
} from '#platform/wire-format.ts';
import { joinBytes } from '#shared/join-bytes.ts';
import type {
  EventChannel,
  EventPayload,
  MessageArgs,
  MessageChannel,
  RequestAnswer,
  RequestArgs,
  RequestChannel,
} from './contract.ts';
import { askUser } from './page-dialogs.ts';
import { guardPage } from './page-guard.ts';

type Listener = (payload: unknown) => void;

interface LineAccess {
  key: string;
  address: string;
  frame: 'system' | 'page';
  /** Files whose place on this machine the back end may ask the browser for. */
  files: Map<number, File>;
}

const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
const listeners = new Map<string, Set<Listener>>();
const access = findAccess();
let lastId = 0;
let unsent: Frames[] | undefined = [];
const line = access && openLine(access);

/** Sends a request; the promise is rejected with the handler's message, name and code when it fails. */
export function invoke<Channel extends RequestChannel>(
  channel: Channel,
  ...args: RequestArgs<Channel>
): Promise<RequestAnswer<Channel>> {
  if (!line || line.readyState > WebSocket.OPEN) return Promise.reject(lineError());
  const id = ++lastId;
  return new Promise((resolve, reject) => {
    waiting.set(id, { resolve, reject });
    try {
      transmit([REQUEST, id, channel, ...args]);
    } catch (error) {
      waiting.delete(id);
      reject(error);
    }
  });
}

/** Sends a message that has no answer. */
export function send<Channel extends MessageChannel>(channel: Channel, ...args: MessageArgs<Channel>): void {
  if (line && line.readyState <= WebSocket.OPEN) transmit([MESSAGE, 0, channel, ...args]);
}

/** Listens to an event; the returned function removes exactly this listener. */
export function on<Channel extends EventChannel>(
  channel: Channel,
  listener: (payload: EventPayload<Channel>) => void,
): () => void {
  const entry: Listener = (payload) => listener(payload as EventPayload<Channel>);
  const others = listeners.get(channel) ?? new Set();
  listeners.set(channel, others.add(entry));
  return () => others.delete(entry);
}

/** Where a file that the user dropped or chose lies on this machine; null for one made by a script. */
export async function pathForFile(file: File): Promise<string | null> {
  if (!access) return null;
  const number = ++lastId;
  access.files.set(number, file);
  try {
    return await invoke('desktop:path-of-file', number);
  } finally {
    access.files.delete(number);
  }
}

/** Who draws the title bar and the window's buttons. */
export function windowFrame(): 'system' | 'page' {
  return access?.frame ?? 'system';
}

/** The browser that the application steers hands the key over; any other tab got it by its one-time link. */
function findAccess(): LineAccess | undefined {
  const given = (globalThis as Record<symbol, LineAccess | undefined>)[Symbol.for('desktop-line')];
  if (given) return given;
  const key = globalThis.sessionStorage?.getItem('line-key');
  return key ? { key, address: `ws://${location.host}/line`, frame: 'system', files: new Map() } : undefined;
}

function openLine({ address, key }: LineAccess): WebSocket {
  const socket = new WebSocket(`${address}?key=${key}`);
  let buffers: Uint8Array[] = [];
  let pieces: Uint8Array[] = [];
  /** Of a long message, decoded piece by piece: all at once would stop the page. */
  let text = '';
  let decoder: TextDecoder | undefined;
  socket.binaryType = 'arraybuffer';
  socket.onopen = () => {
    const early = unsent ?? [];
    unsent = undefined;
    for (const frames of early) sendFrames(frames);
  };
  socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
    if (data === TEXT_FOLLOWS) {
      decoder = new TextDecoder();
      return;
    }
    if (typeof data !== 'string') {
      if (decoder) {
        text += decoder.decode(data, { stream: true });
        return;
      }
      pieces.push(new Uint8Array(data));
      if (data.byteLength === PIECE_BYTES) return;
      buffers.push(pieces.length > 1 ? joinBytes(pieces) : pieces[0]);
      pieces = [];
      return;
    }
    const message = unpack({ text: data || text, buffers });
    [buffers, text, decoder] = [[], '', undefined];
    receive(message);
  };
  socket.onclose = () => {
    for (const { reject } of waiting.values()) reject(lineError());
    waiting.clear();
  };
  return socket;
}

/** Packs at once, so that a value which can't cross fails its own sender, also before the line is open. */
function transmit(message: WireMessage): void {
  const frames = pack(message);
  if (unsent) unsent.push(frames);
  else sendFrames(frames);
}

/** One that the back end reads, and one that is on its way. */
const MOST_PIECES_UNDER_WAY = 2;
/** In their order, since a message may be about the one before. */
const waitingFrames: (string | Uint8Array)[] = [];
let piecesUnderWay = 0;

function sendFrames({ text, buffers }: Frames): void {
  for (const buffer of buffers) waitingFrames.push(...piecesOf(buffer));
  waitingFrames.push(text);
  sendWaiting();
}

function sendWaiting(): void {
  while (waitingFrames.length > 0 && piecesUnderWay < MOST_PIECES_UNDER_WAY) {
    const frame = waitingFrames.shift() as string | Uint8Array<ArrayBuffer>;
    line!.send(frame);
    if (typeof frame !== 'string' && frame.length === PIECE_BYTES) piecesUnderWay++;
  }
}

function receive([kind, id, ...rest]: WireMessage): void {
  if (kind === GO_ON) {
    piecesUnderWay--;
    sendWaiting();
    return;
  }
  if (kind === MESSAGE) {
    const [channel, payload] = rest as [string, unknown];
    for (const listener of listeners.get(channel) ?? []) callListener(listener, payload);
    return;
  }
  const request = waiting.get(id);
  waiting.delete(id);
  if (kind === ANSWER) request?.resolve(rest[0]);
  else if (kind === FAILURE) request?.reject(reviveError(rest[0] as ErrorRecord));
}

/** One failing listener keeps no other from hearing the event. */
function callListener(listener: Listener, payload: unknown): void {
  try {
    listener(payload);
  } catch (error) {
    reportError(error);
  }
}

function lineError(): Error {
  return reviveError({ name: 'Error', message: '与后台的连接已断开，请重新启动软件', code: 'BRIDGE_CLOSED' });
}

if (access) {
  const applySettings = guardPage(send);
  on('desktop:settings', applySettings);
  on('desktop:ask', (question) => askUser(question, (value) => send('desktop:answer', question.id, value)));
}
