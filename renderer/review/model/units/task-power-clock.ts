import type { TaskPowerSnapshot } from '#bridge/contract/task-power.ts';

/** A clock that stands still while the computer sleeps, so that no wait runs out overnight. */
export class TaskPowerClock {
  readonly #now: () => number;
  #state: TaskPowerSnapshot = { suspended: false, suspendedAt: null, totalSleepMs: 0, revision: -1 };

  constructor(now: () => number = () => Date.now()) {
    this.#now = now;
  }

  get suspended(): boolean {
    return this.#state.suspended;
  }

  /** The answer to a request may arrive after a newer event; it is then refused. */
  update(snapshot: TaskPowerSnapshot): boolean {
    if (snapshot.revision <= this.#state.revision) return false;
    this.#state = { ...snapshot };
    return true;
  }

  awakeNow(): number {
    const { suspended, suspendedAt, totalSleepMs } = this.#state;
    return ((suspended ? suspendedAt : null) ?? this.#now()) - totalSleepMs;
  }
}
