import type { WebSocket } from 'ws';
import type { EventChannel, EventPayload } from '#bridge/contract.ts';
import { sendFrames, serveLine } from './channels.ts';
import type { AppPage, DesktopWindow, Unsubscribe } from './types.ts';
import { type Frames, MESSAGE, pack } from './wire-format.ts';

/** Events wait for a page that hasn't opened its line yet; one that never does must not fill the memory. */
const MOST_WAITING_EVENTS = 1_000;

/** The page that a window shows, over all its reloads. */
export class WindowPage implements AppPage {
  readonly id: number;
  readonly window: DesktopWindow;
  #line: WebSocket | undefined;
  #waiting: Frames[] = [];
  #goneListeners = new Set<() => void>();

  constructor(window: DesktopWindow) {
    this.id = window.id;
    this.window = window;
  }

  get isGone(): boolean {
    return this.window.isClosed;
  }

  send<Channel extends EventChannel>(channel: Channel, payload: EventPayload<Channel>): void {
    if (this.isGone) return;
    // Packed at once, so that a value which can't cross fails its own sender.
    const frames = pack([MESSAGE, 0, channel, payload]);
    if (this.#line) {
      sendFrames(this.#line, frames);
      return;
    }
    this.#waiting.push(frames);
    if (this.#waiting.length > MOST_WAITING_EVENTS) this.#waiting.shift();
  }

  onGone(listener: () => void): Unsubscribe {
    const entry = () => listener();
    this.#goneListeners.add(entry);
    return () => this.#goneListeners.delete(entry);
  }

  /** A newly loaded page has opened its line; the one before it is gone, whether or not its line knows. */
  connect(line: WebSocket): void {
    this.leave();
    this.#line = line;
    serveLine(line, this);
    line.on('error', () => line.terminate());
    line.on('close', () => {
      if (this.#line === line) this.leave();
    });
    for (const frames of this.#waiting.splice(0)) sendFrames(line, frames);
  }

  leave(): void {
    const line = this.#line;
    this.#line = undefined;
    line?.close();
    if (!line && !this.isGone) return;
    const listeners = [...this.#goneListeners];
    this.#goneListeners.clear();
    for (const listener of listeners) listener();
  }
}
