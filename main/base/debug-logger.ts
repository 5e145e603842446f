/*
 * Gathers developer messages in memory and appends them to a text file of its own below the user
 * data folder. The level methods add a prefix and pass through `log`, which restarts a short
 * timer; `flush` then writes what has gathered in one synchronous append. The constructor settles
 * whether anything is recorded: without the switch, or when the file can't be prepared, later
 * messages are dropped. `getDebugLogger` makes one shared instance on first use.
 */
import { appendFileSync, mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { environment } from '#platform/environment.ts';
import { isObject } from '#shared/unknown-values.ts';
import { getUserDataPath } from './paths.ts';

const KEPT_MS = 7 * 24 * 60 * 60 * 1000;
const FLUSH_AFTER_MS = 500;
const RULER = '='.repeat(80);

function formatValue(value: unknown): string {
  if (!isObject(value)) return String(value);
  try {
    // Throws for a circular structure or a BigInt inside; the plain string form, often "[object
    // Object]", then has to do.
    return JSON.stringify(value, null, 2);
  } catch {
    return String(value);
  }
}

/** A text log for developers; it exists only when `DEBUG_MASK` is "1". */
export class DebugLogger {
  #enabled = environment.DEBUG_MASK === '1';
  #path = '';
  #buffer: string[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    if (!this.#enabled) return;
    try {
      const folder = join(getUserDataPath(), 'debug_logs');
      // Windows allows no colon in a file name, so 08:30:15.123Z becomes 08-30-15-123Z.
      const stamp = new Date().toISOString().replace(/[:.]/g, '-').replace('T', '_');
      mkdirSync(folder, { recursive: true });
      this.#path = join(folder, `debug_${stamp}.log`);
      // The byte order mark tells editors that would guess another encoding that the Chinese
      // header is UTF-8.
      writeFileSync(this.#path, `\uFEFF${this.#header()}`);
      deleteOldLogs(folder);
    } catch {
      this.#enabled = false;
    }
  }

  #header(): string {
    return [
      RULER,
      'MorvekTavrin - 调试日志',
      `时间: ${new Date().toLocaleString('zh-CN')}`,
      `DEBUG_MASK: ${environment.DEBUG_MASK}`,
      `Node.js: ${process.versions.node}`,
      `MorvekTavrin: ${environment.npm_package_version ?? '-'}`,
      `平台: ${process.platform} ${process.arch}`,
      RULER,
      '',
    ].join('\n');
  }

  log(message: string, ...values: unknown[]): void {
    if (!this.#enabled) return;
    const extra = values.length > 0 ? ` ${values.map(formatValue).join(' ')}` : '';
    this.#buffer.push(`[${new Date().toISOString()}] ${message}${extra}\n`);
    // Each message restarts the wait, so a burst ends in one write, 500 ms after its last message.
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flush(), FLUSH_AFTER_MS);
  }

  error(message: string, error?: unknown): void {
    const details =
      error === undefined || error === null
        ? ''
        : `\n错误详情: ${error instanceof Error ? error.stack || error.message : String(error)}`;
    this.log(`❌ ERROR: ${message}${details}`);
  }

  warn(message: string, ...values: unknown[]): void {
    this.log(`\u26A0\uFE0F  WARN: ${message}`, ...values);
  }

  info(message: string, ...values: unknown[]): void {
    this.log(`\u2139\uFE0F  INFO: ${message}`, ...values);
  }

  debug(message: string, ...values: unknown[]): void {
    this.log(`🐛 DEBUG: ${message}`, ...values);
  }

  flush(): void {
    if (!this.#enabled || this.#buffer.length === 0) return;
    const text = this.#buffer.join('');
    // Emptied before the write, so lines that can't be written are dropped and not tried again.
    this.#buffer = [];
    try {
      appendFileSync(this.#path, text);
    } catch {
      // A debug log that can't be written must not disturb what it observes.
    }
  }

  /** Empty without a log. This and the next are for callers outside the application. */
  getLogFilePath(): string {
    return this.#path;
  }

  isDebugEnabled(): boolean {
    return this.#enabled;
  }
}

function deleteOldLogs(folder: string): void {
  for (const name of readdirSync(folder)) {
    if (!name.startsWith('debug_') || !name.endsWith('.log')) continue;
    const path = join(folder, name);
    // Age counts from the last write, not from the time in the name.
    if (Date.now() - statSync(path).mtimeMs > KEPT_MS) rmSync(path, { force: true });
  }
}

let shared: DebugLogger | undefined;

export function getDebugLogger(): DebugLogger {
  shared ??= new DebugLogger();
  return shared;
}
