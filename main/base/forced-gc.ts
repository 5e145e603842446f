import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

let collector: (() => void) | undefined;
let decided = false;

/** A full garbage collection for long page loops, or nothing where the runtime doesn't offer one. */
export function getForcedGc(): (() => void) | undefined {
  if (!decided) {
    decided = true;
    collector = findCollector();
  }
  return collector;
}

function findCollector(): (() => void) | undefined {
  if (typeof globalThis.gc === 'function') return () => void globalThis.gc?.();
  try {
    setFlagsFromString('--expose-gc');
    const exposed: unknown = runInNewContext('gc');
    return typeof exposed === 'function' ? () => void exposed() : undefined;
  } catch {
    return undefined;
  }
}
