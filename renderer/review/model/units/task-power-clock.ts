import type { TaskPowerSnapshot } from '#bridge/contract/task-power.ts';
import { pelno } from '#renderer/shell/back-end.ts';

/** A clock that stands still while the computer sleeps, so that no wait runs out overnight. */
export class TaskPowerClock {
  readonly #now: () => number;
  #state: TaskPowerSnapshot = { suspended: false, suspendedAt: null, totalSleepMs: 0, revision: -1 };
  /** What was slept before the first news doesn't count, or that news would turn the clock back. */
  #sleptBefore: number | undefined;

  constructor(now: () => number = () => Date.now()) {
    this.#now = now;
  }

  /** For callers outside the application. */
  get suspended(): boolean {
    return this.#state.suspended;
  }

  /** The answer to a request may arrive after a newer event; it is then refused. */
  update(snapshot: TaskPowerSnapshot): boolean {
    if (snapshot.revision <= this.#state.revision) return false;
    this.#sleptBefore ??= snapshot.totalSleepMs;
    this.#state = { ...snapshot };
    return true;
  }

  awakeNow(): number {
    const { suspended, suspendedAt, totalSleepMs } = this.#state;
    return ((suspended ? suspendedAt : null) ?? this.#now()) - totalSleepMs + (this.#sleptBefore ?? 0);
  }
}

let pageClock: TaskPowerClock | undefined;

/** For waits on the page, in milliseconds. It follows the back end from the first question on. */
export function awakeNow(): number {
  if (!pageClock) {
    const clock = new TaskPowerClock();
    pageClock = clock;
    const { taskPower } = pelno();
    taskPower.onState((state) => clock.update(state));
    taskPower.getState().then(
      (state) => clock.update(state),
      () => {},
    );
  }
  return pageClock.awakeNow();
}
