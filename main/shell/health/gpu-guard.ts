// Some graphics drivers take the application down before its window stands. A start that never got that far
// makes the next ones run without hardware acceleration, until three of them have shown their window.
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const STARTS_BEFORE_RETRY = 3;

interface DisabledRecord {
  time: number;
  count: 1;
  successCount?: number;
}

const startingFile = (userData: string) => join(userData, '.app-starting');
const disabledFile = (userData: string) => join(userData, '.gpu-disabled');

function attempt(action: () => void): void {
  try {
    action();
  } catch {
    // A marker that can't be read or written must not keep the application from starting.
  }
}

/** At every start, before the first window. Answers whether hardware acceleration has to stay off. */
export function beginGuardedStart(userData: string): boolean {
  let disabled = false;
  attempt(() => {
    if (existsSync(startingFile(userData))) {
      disabled = true;
      const record: DisabledRecord = { time: Date.now(), count: 1 };
      writeFileSync(disabledFile(userData), JSON.stringify(record));
    } else if (existsSync(disabledFile(userData))) {
      disabled = true;
      const record = JSON.parse(readFileSync(disabledFile(userData), 'utf8')) as DisabledRecord;
      if ((record.successCount ?? 0) >= STARTS_BEFORE_RETRY) {
        rmSync(disabledFile(userData));
        disabled = false;
      }
    }
  });
  attempt(() => writeFileSync(startingFile(userData), String(Date.now())));
  return disabled;
}

/** Once the main window is visible: this start has survived its graphics driver. */
export function endGuardedStart(userData: string): void {
  attempt(() => rmSync(startingFile(userData), { force: true }));
  attempt(() => {
    if (!existsSync(disabledFile(userData))) return;
    const record = JSON.parse(readFileSync(disabledFile(userData), 'utf8')) as DisabledRecord;
    record.successCount = (record.successCount ?? 0) + 1;
    writeFileSync(disabledFile(userData), JSON.stringify(record));
  });
}
