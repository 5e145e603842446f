// Timers and a clock that stand still while the computer sleeps, so that a time limit of a long task doesn't
// run out because the lid was closed.
import type { TaskPowerSnapshot } from '#bridge/contract/task-power.ts';

type NativeTimer = ReturnType<typeof setTimeout>;

export interface TimerScheduler {
  setTimeout(callback: () => void, delayMs: number): NativeTimer;
  clearTimeout(timer: NativeTimer): void;
}

export class TaskTimer {
  readonly callback: () => void;
  remainingMs: number;
  startedAt: number;
  native: NativeTimer | undefined;
  #keepsProcessAlive = true;

  constructor(callback: () => void, remainingMs: number, startedAt: number) {
    this.callback = callback;
    this.remainingMs = remainingMs;
    this.startedAt = startedAt;
  }

  /** As with native timers: the process may end while this one is pending. Holds across sleeps. */
  unref(): this {
    this.#keepsProcessAlive = false;
    this.applyKeepAlive();
    return this;
  }

  applyKeepAlive(): void {
    if (!this.#keepsProcessAlive) this.native?.unref?.();
  }
}

export class TaskPowerState {
  readonly #clock: () => number;
  readonly #scheduler: TimerScheduler;
  readonly #timers = new Set<TaskTimer>();
  #state: TaskPowerSnapshot = { suspended: false, suspendedAt: null, totalSleepMs: 0, revision: 0 };

  constructor(
    clock: () => number = Date.now,
    // Looked up at each call, so that tests with fake timers steer the shared instance as well.
    scheduler: TimerScheduler = {
      setTimeout: (callback, delayMs) => setTimeout(callback, delayMs),
      clearTimeout: (timer) => clearTimeout(timer),
    },
  ) {
    this.#clock = clock === Date.now ? () => Date.now() : clock;
    this.#scheduler = scheduler;
  }

  setTimeout(callback: () => void, delayMs: number): TaskTimer {
    const timer = new TaskTimer(callback, Math.max(0, delayMs), this.#clock());
    this.#timers.add(timer);
    if (!this.#state.suspended) this.#arm(timer);
    return timer;
  }

  clearTimeout(timer: TaskTimer | null | undefined): void {
    if (!timer) return;
    this.#disarm(timer);
    this.#timers.delete(timer);
  }

  suspend(): boolean {
    if (this.#state.suspended) return false;
    const now = this.#clock();
    this.#state = { ...this.#state, suspended: true, suspendedAt: now, revision: this.#state.revision + 1 };
    for (const timer of this.#timers) {
      if (!timer.native) continue;
      this.#disarm(timer);
      timer.remainingMs = Math.max(0, timer.remainingMs - (now - timer.startedAt));
    }
    return true;
  }

  resume(): boolean {
    const { suspended, suspendedAt, totalSleepMs, revision } = this.#state;
    if (!suspended) return false;
    const slept = Math.max(0, this.#clock() - (suspendedAt ?? 0));
    this.#state = {
      suspended: false,
      suspendedAt: null,
      totalSleepMs: totalSleepMs + slept,
      revision: revision + 1,
    };
    for (const timer of this.#timers) this.#arm(timer);
    return true;
  }

  /** Milliseconds of awake time; only differences between two readings mean something. */
  awakeNow(): number {
    return (this.#state.suspendedAt ?? this.#clock()) - this.#state.totalSleepMs;
  }

  snapshot(): TaskPowerSnapshot {
    return { ...this.#state };
  }

  #arm(timer: TaskTimer): void {
    timer.startedAt = this.#clock();
    timer.native = this.#scheduler.setTimeout(() => this.#fire(timer), timer.remainingMs);
    timer.applyKeepAlive();
  }

  #disarm(timer: TaskTimer): void {
    if (timer.native) this.#scheduler.clearTimeout(timer.native);
    timer.native = undefined;
  }

  #fire(timer: TaskTimer): void {
    if (this.#state.suspended || !this.#timers.delete(timer)) return;
    timer.native = undefined;
    timer.callback();
  }
}

/** The state of this process or thread. */
export const taskPowerState = new TaskPowerState();

export function setTaskTimeout(callback: () => void, delayMs: number): TaskTimer {
  return taskPowerState.setTimeout(callback, delayMs);
}

export function clearTaskTimeout(timer: TaskTimer | null | undefined): void {
  taskPowerState.clearTimeout(timer);
}
