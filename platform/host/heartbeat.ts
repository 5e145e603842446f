const BEAT_MS = 500;
/** So many beats without an answer make a page count as hanging. */
const LATE_BEATS = 2;

export interface HeartbeatOptions {
  ask(): Promise<unknown>;
  onLate(): void;
  /** Called only after `onLate`. */
  onAnswer(): void;
}

/** Notices that a page's thread has stopped. It counts beats, not time, which jumps when a computer wakes. */
export class Heartbeat {
  #options: HeartbeatOptions;
  #timer: ReturnType<typeof setInterval> | undefined;
  #missed = 0;

  constructor(options: HeartbeatOptions) {
    this.#options = options;
  }

  start(): void {
    this.stop();
    this.#timer = setInterval(() => this.#beat(), BEAT_MS);
    this.#timer.unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
    this.#missed = 0;
  }

  #beat(): void {
    if (this.#missed === 0) {
      const timer = this.#timer;
      void this.#options.ask().then(() => {
        if (timer !== this.#timer) return;
        const wasLate = this.#missed > LATE_BEATS;
        this.#missed = 0;
        if (wasLate) this.#options.onAnswer();
      });
    }
    this.#missed += 1;
    if (this.#missed === LATE_BEATS + 1) this.#options.onLate();
  }
}
