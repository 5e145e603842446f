// Requests arrive as lines. A client waits for each answer before it asks again, so more than this is no client.
const MOST_PENDING_BYTES = 64 * 1024;
const LINE_FEED = 0x0a;

/** Answers a function that takes what a connection sends and gives the lines that are whole, or nothing: too much. */
export function requestLines(): (chunk: Buffer) => string[] | undefined {
  let pending: Buffer[] = [];
  let pendingBytes = 0;
  return (chunk) => {
    pending.push(chunk);
    pendingBytes += chunk.length;
    if (pendingBytes > MOST_PENDING_BYTES) return undefined;
    if (!chunk.includes(LINE_FEED)) return [];
    const received = Buffer.concat(pending);
    const end = received.lastIndexOf(LINE_FEED) + 1;
    pending = [received.subarray(end)];
    pendingBytes = received.length - end;
    return received
      .toString('utf8', 0, end)
      .split('\n')
      .filter((line) => line !== '');
  };
}
