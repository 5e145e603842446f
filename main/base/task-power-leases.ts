export interface PowerSaveBlocker {
  start(kind: 'prevent-app-suspension'): number;
  stop(id: number): void;
}

/** Keeps the computer from suspending the application while at least one long task runs. */
export class TaskPowerLeases {
  readonly #blocker: PowerSaveBlocker;
  #blockerId: number | undefined;
  #active = 0;

  constructor(blocker: PowerSaveBlocker) {
    this.#blocker = blocker;
  }

  get active(): number {
    return this.#active;
  }

  get blockerId(): number | undefined {
    return this.#blockerId;
  }

  async run<T>(task: () => Promise<T>): Promise<T> {
    if (this.#active === 0) this.#blockerId = this.#blocker.start('prevent-app-suspension');
    this.#active += 1;
    try {
      return await task();
    } finally {
      this.#active -= 1;
      if (this.#active === 0 && this.#blockerId !== undefined) {
        this.#blocker.stop(this.#blockerId);
        this.#blockerId = undefined;
      }
    }
  }
}
