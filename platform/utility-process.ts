/*
 * Forks a script into a child process and passes its events on to the listeners of a wrapper, with
 * messages going both ways over the IPC channel. An end that `kill` here did not cause is also
 * told to the whole app as `child-process-gone`. `parentPort` is the child's end of the same
 * channel.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { app } from './app.ts';
import { Emitter } from './emitter.ts';
import { environment } from './environment.ts';
import type { Unsubscribe, UtilityProcess, UtilityProcessEvents, UtilityProcessOptions } from './types.ts';

class Utility extends Emitter<UtilityProcessEvents> implements UtilityProcess {
  #child: ChildProcess;

  constructor(entry: string, options: UtilityProcessOptions) {
    super();
    const { args = [], execArgv = [], env = environment, cwd, serviceName, output = 'inherit' } = options;
    // With `advanced` serialization a `Uint8Array` arrives as one; the default JSON would make a
    // plain object of it.
    this.#child = fork(entry, args, {
      execArgv,
      env,
      cwd,
      serialization: 'advanced',
      stdio: ['ignore', output, output, 'ipc'],
    });
    this.#child.on('spawn', () => this.emit('spawn'));
    this.#child.on('message', (message) => this.emit('message', message));
    this.#child.on('error', (error) => this.emit('error', error));
    this.#child.on('exit', (code, signal) => {
      // Node.js gives a null code when a signal ended the child, so a `SIGKILL` from outside is
      // reported as `killed` with exit code 1.
      const exitCode = code ?? 1;
      this.emit('exit', exitCode);
      const reason = signal ? 'killed' : exitCode === 0 ? 'clean-exit' : 'abnormal-exit';
      // A process that we ended ourselves has not gone unexpectedly.
      if (!this.#child.killed)
        app.emit('child-process-gone', { type: 'Utility', reason, exitCode, name: serviceName });
    });
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  get stdout(): NodeJS.ReadableStream | null {
    return this.#child.stdout;
  }

  get stderr(): NodeJS.ReadableStream | null {
    return this.#child.stderr;
  }

  postMessage(message: unknown): void {
    // Once the channel is closed, a message is dropped silently, where `send` would raise an
    // error.
    if (this.#child.connected) this.#child.send(message as object);
  }

  kill(): boolean {
    return this.#child.exitCode === null && this.#child.kill();
  }
}

/** Starts a built script as a process of its own that exchanges messages with this one. */
export function startUtilityProcess(entry: string, options: UtilityProcessOptions = {}): UtilityProcess {
  return new Utility(entry, options);
}

/** Inside a utility process: the line to the process that started it. The process ends with that line. */
export const parentPort = {
  postMessage(message: unknown): void {
    process.send?.(message);
  },
  // The exit on disconnect outlives the returned unsubscribe, which takes off only the message
  // listener.
  onMessage(listener: (message: unknown) => void): Unsubscribe {
    process.on('message', listener);
    process.once('disconnect', () => process.exit());
    return () => process.off('message', listener);
  },
};
