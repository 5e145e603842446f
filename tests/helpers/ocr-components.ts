// Packages of the optional OCR components, and a server on the loopback that hands out files as a real host does.
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { zipSync } from 'fflate';
import { onTestFinished } from 'vitest';
import { sha256 } from '#main/base/sha256.ts';

export const PACKAGE_FILES = { 'models/权重.bin': 'w'.repeat(200_000), 'run.py': 'print()' };

/** `extraEntries` are in the archive without being listed. */
export function componentPackage(changes: object = {}, extraEntries: Record<string, string> = {}): Buffer {
  const files = Object.entries(PACKAGE_FILES).map(([path, text]) => ({
    path,
    sizeBytes: text.length,
    sha256: sha256(text),
  }));
  const manifest = { schemaVersion: 1, id: 'high-accuracy-ocr', version: '1.3.0', files, ...changes };
  const texts = Object.entries({
    'manifest.json': JSON.stringify(manifest),
    ...PACKAGE_FILES,
    ...extraEntries,
  });
  const entries = Object.fromEntries(texts.map(([name, text]) => [name, Buffer.from(text)]));
  return Buffer.from(zipSync(entries, { level: 0 }));
}

/** "break" and "stall" send half of what is due; a number is a status. */
type ServerMood = 'break' | 'stall' | 'ignore-range' | 'redirect' | number;

export interface FileServer {
  origin: string;
  /** One for each coming request; after them it behaves. */
  moods: ServerMood[];
  /** The path, and the first byte that was asked for. */
  requests: [path: string, start: number][];
}

export async function startFileServer(contentOf: (path: string) => Buffer): Promise<FileServer> {
  const moods: ServerMood[] = [];
  const requests: FileServer['requests'] = [];
  const answer = (path: string, asked: number, response: ServerResponse) => {
    requests.push([path, asked]);
    const mood = moods.shift();
    if (typeof mood === 'number') return response.writeHead(mood).end();
    if (mood === 'redirect') return response.writeHead(302, { location: `/mirror${path}` }).end();
    const start = mood === 'ignore-range' ? 0 : asked;
    const body = contentOf(path).subarray(start);
    response.writeHead(start > 0 ? 206 : 200, { 'content-length': body.length });
    if (mood !== 'break' && mood !== 'stall') return response.end(body);
    return response.write(
      body.subarray(0, body.length >> 1),
      () => mood === 'break' && response.socket?.end(),
    );
  };
  const server = createServer(({ url = '', headers }, response) => {
    answer(url, Number(headers.range?.match(/^bytes=(\d+)-$/)?.[1] ?? 0), response);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    server.close().closeAllConnections();
  });
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, moods, requests };
}
