// Brings one large file to the disk, going on where an earlier attempt broke off. Its caller checks the digest.

import { once } from 'node:events';
import { createWriteStream } from 'node:fs';
import { get as getPlain, type IncomingMessage } from 'node:http';
import { get as getSecure } from 'node:https';
import { finished } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { OcrComponentProgress } from '#bridge/contract/ocr-components.ts';
import { recordNetworkRequest } from '#main/base/network-stats.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { removePath, sizeOnDisk } from './install-files.ts';

const RETRY_DELAYS_MS = [500, 1000];
const MAX_REDIRECTS = 5;
const REDIRECTS = [301, 302, 303, 307, 308];
const PARTIAL_CONTENT = 206;
const RANGE_NOT_SATISFIABLE = 416;
/** A connection that died unnoticed, as after sleep, would otherwise be waited for without end. */
const SILENCE_LIMIT_MS = 60_000;
const CANCELLED_TEXT = '下载已取消';

export type StreamOpener = (
  url: URL,
  headers: Record<string, string>,
  signal: AbortSignal,
) => Promise<IncomingMessage>;

export interface Transfer {
  url: string;
  partialPath: string;
  /** The total where the server names none. */
  sizeBytes: number;
  /** A partial file of that size is then whole, and a transfer that ends at another size has failed. */
  isSizeExact: boolean;
  signal: AbortSignal;
  onChunk(progress: OcrComponentProgress): void;
  openStream?: StreamOpener;
}

export const openDownloadStream: StreamOpener = (url, headers, signal) =>
  new Promise((resolve, reject) => {
    recordNetworkRequest();
    const get = url.protocol === 'https:' ? getSecure : getPlain;
    const request = get(url, { headers, signal, timeout: SILENCE_LIMIT_MS }, resolve);
    request.on('error', reject).on('timeout', () => request.destroy(new Error('官方源长时间没有响应')));
  });

/** Passes on about one record for each hundredth of the total. */
export function inHundredths(
  report: (progress: OcrComponentProgress) => void,
): (progress: OcrComponentProgress) => void {
  let reported = 0;
  return (progress) => {
    // The count falls when a server makes a file begin again.
    if (Math.abs(progress.receivedBytes - reported) < Math.max(progress.totalBytes / 100, 1)) return;
    reported = progress.receivedBytes;
    report(progress);
  };
}

/** Answers the final count. */
export async function fetchWithResume(transfer: Transfer): Promise<OcrComponentProgress> {
  const { partialPath, sizeBytes, isSizeExact, signal } = transfer;
  for (let attempt = 0; ; attempt++) {
    try {
      if (isSizeExact && sizeOnDisk(partialPath) > sizeBytes) await removePath(partialPath);
      const offset = sizeOnDisk(partialPath);
      const receivedBytes = isSizeExact && offset === sizeBytes ? offset : await fetchOnce(transfer, offset);
      return { receivedBytes, totalBytes: receivedBytes, resumedFromBytes: offset };
    } catch (error) {
      throwIfAborted(signal, CANCELLED_TEXT);
      if (attempt === RETRY_DELAYS_MS.length) throw error;
      await sleep(RETRY_DELAYS_MS[attempt], undefined, { signal });
    }
  }
}

async function fetchOnce(transfer: Transfer, offset: number): Promise<number> {
  const response = await openFollowingRedirects(transfer, offset);
  const resumedFromBytes = response.statusCode === PARTIAL_CONTENT ? offset : 0;
  const length = Number(response.headers['content-length']);
  const totalBytes = length > 0 ? resumedFromBytes + length : transfer.sizeBytes;
  let receivedBytes = resumedFromBytes;
  // No pipeline: on a broken connection it would drop what has arrived and is not yet written.
  const file = createWriteStream(transfer.partialPath, { flags: resumedFromBytes > 0 ? 'a' : 'w' });
  file.on('error', (error) => response.destroy(error));
  try {
    for await (const chunk of response as AsyncIterable<Buffer>) {
      if (!file.write(chunk) && !file.destroyed) await once(file, 'drain');
      receivedBytes += chunk.length;
      transfer.onChunk({ receivedBytes, totalBytes, resumedFromBytes });
    }
  } finally {
    await finished(file.end());
  }
  if (transfer.isSizeExact && receivedBytes !== totalBytes) {
    throw new Error(`下载不完整（收到 ${receivedBytes} 字节，预期 ${totalBytes} 字节）`);
  }
  return receivedBytes;
}

async function openFollowingRedirects(transfer: Transfer, offset: number): Promise<IncomingMessage> {
  const { openStream = openDownloadStream, signal } = transfer;
  let url = new URL(transfer.url);
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await openStream(url, offset > 0 ? { Range: `bytes=${offset}-` } : {}, signal);
    const { statusCode = 0, headers } = response;
    if (statusCode < 400 && !REDIRECTS.includes(statusCode)) return response;
    response.destroy();
    // The next attempt would ask for the same impossible range.
    if (statusCode === RANGE_NOT_SATISFIABLE) await removePath(transfer.partialPath);
    if (statusCode >= 400) throw new Error(`官方源返回 HTTP ${statusCode}（${url}）`);
    if (!headers.location) throw new Error(`下载重定向缺少 location（HTTP ${statusCode}）`);
    url = new URL(headers.location, url);
  }
  throw new Error(`下载重定向超过 ${MAX_REDIRECTS} 次（${transfer.url}）`);
}
