// Whether files are there, also when they lie on a drive that doesn't answer. Each look at such a drive holds one of
// the few threads that all file work shares, so there is one look at a time, and only one for each silent drive.
import { parse, resolve, sep } from 'node:path';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { pathExists } from '#main/base/path-exists.ts';

const LOOK_LIMIT_MS = 1000;
const MOST_SILENT_DRIVES = 2;
/** "/Volumes/nas", "/mnt/nas": where other systems than Windows show a drive. */
const MOUNT_POINT_DEPTH = 2;

export class FileLooks {
  readonly #ownDrive: string;
  readonly #exists: (path: string) => Promise<boolean>;
  readonly #limitMs: number;
  readonly #silentDrives = new Set<string>();
  readonly #inTurn = oneAtATime();

  /** `ownFolder`: without its drive nothing here would run, so that it is worth a look however many others are silent. */
  constructor(ownFolder: string, exists = pathExists, limitMs = LOOK_LIMIT_MS) {
    this.#ownDrive = driveOf(ownFolder);
    this.#exists = exists;
    this.#limitMs = limitMs;
  }

  /** In the order of the paths. False also for what can't be reached in time. */
  areThere(paths: readonly string[]): Promise<boolean[]> {
    return this.#inTurn(async () => {
      const answers: boolean[] = [];
      for (const path of paths) answers.push(await this.#isThere(path));
      return answers;
    });
  }

  async #isThere(path: string): Promise<boolean> {
    const drive = driveOf(path);
    if (this.#silentDrives.has(drive)) return false;
    if (this.#silentDrives.size >= MOST_SILENT_DRIVES && drive !== this.#ownDrive) return false;
    return new Promise((answer) => {
      const timer = setTimeout(() => {
        this.#silentDrives.add(drive);
        answer(false);
      }, this.#limitMs);
      void this.#exists(path).then((isThere) => {
        clearTimeout(timer);
        this.#silentDrives.delete(drive);
        answer(isThere);
      });
    });
  }
}

function driveOf(path: string): string {
  const full = resolve(path);
  const { root } = parse(full);
  return process.platform === 'win32' ? root.toLowerCase() : full.split(sep, MOUNT_POINT_DEPTH + 1).join(sep);
}
