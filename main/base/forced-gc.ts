import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

const BUFFERS_KEPT_BYTES = 6 * 1024 ** 2;

let collector: NodeJS.GCFunction | undefined;
let decided = false;

/** A full garbage collection for long page loops, or nothing where the runtime doesn't offer one. */
export function getForcedGc(): (() => void) | undefined {
  const collect = getCollector();
  return collect && (() => collect());
}

/**
 * To be told of the bytes that a long loop has read and is done with. Buffers count as growth until a collection has seen
 * that they are gone. A loop that makes little else runs into none of the short ones, and each few dozen megabytes would
 * have the whole heap marked, which takes many times as long.
 */
export function bufferSweeper(): (bytes: number) => void {
  let left = 0;
  return (bytes) => {
    left += bytes;
    if (left < BUFFERS_KEPT_BYTES) return;
    left = 0;
    getCollector()?.({ type: 'minor' });
  };
}

function getCollector(): NodeJS.GCFunction | undefined {
  if (!decided) {
    decided = true;
    collector = findCollector();
  }
  return collector;
}

function findCollector(): NodeJS.GCFunction | undefined {
  if (typeof globalThis.gc === 'function') return globalThis.gc;
  try {
    setFlagsFromString('--expose-gc');
    const exposed: unknown = runInNewContext('gc');
    return typeof exposed === 'function' ? (exposed as NodeJS.GCFunction) : undefined;
  } catch {
    return undefined;
  }
}
