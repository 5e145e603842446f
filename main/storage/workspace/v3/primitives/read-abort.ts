import { finished, type Readable } from 'node:stream';
import { codedError } from '#shared/errors.ts';

export const READ_ABORTED_TEXT = '文档磁盘读取已经取消';

const attached = new WeakMap<Readable, Set<AbortSignal>>();

/** The stream fails when the signal fires. */
export function attachReadAbort(stream: Readable, signal?: AbortSignal): Readable {
  if (!signal || stream.readableEnded || stream.destroyed || attached.get(stream)?.has(signal)) return stream;
  attached.set(stream, (attached.get(stream) ?? new Set<AbortSignal>()).add(signal));
  const abort = () =>
    stream.destroy(codedError('ABORT_ERR', READ_ABORTED_TEXT, { name: 'AbortError', cause: signal.reason }));
  // Also keeps the failure of a stream that nobody reads yet from ending the process.
  finished(stream, () => signal.removeEventListener('abort', abort));
  if (signal.aborted) abort();
  else signal.addEventListener('abort', abort, { once: true });
  return stream;
}
