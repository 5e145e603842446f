/*
 * Appends timestamped lines to a log file, turning each logged value into text first and carrying
 * on silently when the file can't be written.
 */
import { appendFileSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';

type Level = 'INFO' | 'WARN' | 'ERROR' | 'DEBUG';

function describePart(part: unknown): string {
  if (part instanceof Error) {
    const cause = part.cause === undefined ? '' : `\ncause: ${describePart(part.cause)}`;
    return (part.stack || part.message) + cause;
  }
  if (typeof part === 'string') return part;
  try {
    // JSON.stringify gives undefined for undefined or a function, so String steps in; a cycle or a
    // bigint throws and ends in the catch.
    return JSON.stringify(part) ?? String(part);
  } catch {
    return String(part);
  }
}

/** What support reads when an update didn't work. */
export class UpdaterLog {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  write(level: Level, ...parts: unknown[]): void {
    const line = `[${new Date().toISOString()}] [${level}] ${parts.map(describePart).join(' ')}\n`;
    try {
      mkdirSync(dirname(this.#path), { recursive: true });
      appendFileSync(this.#path, line);
    } catch {
      // An update must not fail because of its log.
    }
  }
}
