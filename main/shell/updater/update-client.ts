// Fetches new versions and starts their installer. The feed's folder holds "release.json": {"release", "signature"},
// where "release" is the JSON text of a release and "signature" the Ed25519 signature of exactly that text, in base64.
// The release names its installer with size and SHA-512, so the signature vouches for the installer too. Nothing is
// kept that doesn't match, and nothing is started that doesn't match still.
import { createHash, verify } from 'node:crypto';
import { closeSync, openSync, readSync, rmSync, statSync } from 'node:fs';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { SoftwareUpdateRelease } from '#bridge/contract/software-update.ts';
import type { UpdateFeed } from './feed.ts';
import { toRelease } from './release.ts';

const RELEASE_FILE = 'release.json';
const MAX_RELEASE_BYTES = 256 * 1024;
/** A server that sends nothing for so long is given up. */
const SILENCE_LIMIT_MS = 30_000;
const FILE_NAME = /^[A-Za-z0-9][\w.-]{0,127}$/;
const SHA512 = /^[0-9a-f]{128}$/;
const READ_BYTES = 1024 * 1024;
const SILENT = '/S';
/** Asks the installer to start the application when it is done. */
const RESTART = '/RESTART';

export interface Installer {
  name: string;
  size: number;
  sha512: string;
}

export interface FoundUpdate {
  release: SoftwareUpdateRelease;
  installer: Installer;
}

export interface UpdateClientOptions {
  feed: UpdateFeed;
  /** Holds the installer; whatever else lies there is deleted. */
  folder: string;
  /** Asked before each request to the web; throws when it may not go out. */
  beforeRequest(address: string): void;
  /** The installer replaces our files, so it must outlive us. */
  startProgram(file: string, args: string[]): Promise<void>;
}

export class UpdateClient {
  readonly #options: UpdateClientOptions;

  constructor(options: UpdateClientOptions) {
    this.#options = options;
  }

  /** The newest version that the feed offers, also when it is the one that runs. */
  async findNewest(): Promise<FoundUpdate> {
    const chunks: Uint8Array[] = [];
    for await (const chunk of this.#request(RELEASE_FILE, MAX_RELEASE_BYTES)) chunks.push(chunk);
    return readRelease(Buffer.concat(chunks).toString(), this.#options.feed);
  }

  /** Leaves a checked installer in the folder, or nothing. */
  async download({ installer }: FoundUpdate, onProgress: (share: number) => void): Promise<void> {
    if (this.#hasInstaller(installer)) return;
    const { folder } = this.#options;
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const target = join(folder, installer.name);
    const partial = `${target}.part`;
    try {
      const hash = createHash('sha512');
      let received = 0;
      const file = await open(partial, 'wx', 0o700);
      try {
        for await (const chunk of this.#request(installer.name, installer.size)) {
          hash.update(chunk);
          await file.writeFile(chunk);
          received += chunk.length;
          onProgress(received / installer.size);
        }
        await file.sync();
      } finally {
        await file.close();
      }
      if (received !== installer.size || hash.digest('hex') !== installer.sha512) {
        throw new Error(`The download is not the installer that was signed (${received} bytes).`);
      }
      await rename(partial, target);
    } catch (error) {
      await rm(partial, { force: true });
      throw error;
    }
  }

  /** Throws at once for a file that isn't what was signed: when the process ends, nobody waits for a promise. */
  startInstaller({ installer }: FoundUpdate, { restart }: { restart: boolean }): Promise<void> {
    const file = join(this.#options.folder, installer.name);
    if (!this.#hasInstaller(installer)) {
      rmSync(file, { force: true });
      throw new Error('The installer has changed since its download.');
    }
    return this.#options.startProgram(file, restart ? [SILENT, RESTART] : [SILENT]);
  }

  async deleteDownloads(): Promise<void> {
    await rm(this.#options.folder, { recursive: true, force: true });
  }

  #hasInstaller({ name, size, sha512 }: Installer): boolean {
    const file = join(this.#options.folder, name);
    return statSync(file, { throwIfNoEntry: false })?.size === size && hashOf(file) === sha512;
  }

  async *#request(name: string, maxBytes: number): AsyncGenerator<Uint8Array> {
    const address = `${this.#options.feed.address}/${name}`;
    this.#options.beforeRequest(address);
    const controller = new AbortController();
    const limit = setTimeout(
      () => controller.abort(new Error('The update server has stopped answering.')),
      SILENCE_LIMIT_MS,
    );
    try {
      const response = await fetch(address, {
        headers: { 'Cache-Control': 'no-cache' },
        // Another address could be anybody's, and would not belong to what offline mode lets through.
        redirect: 'error',
        signal: controller.signal,
      });
      if (!response.ok || !response.body) throw new Error(`${address} was answered with ${response.status}.`);
      let received = 0;
      for await (const chunk of response.body) {
        limit.refresh();
        received += chunk.length;
        if (received > maxBytes) throw new Error(`${address} is larger than ${maxBytes} bytes.`);
        yield chunk;
      }
    } finally {
      clearTimeout(limit);
      controller.abort();
    }
  }
}

function readRelease(text: string, { publicKey }: UpdateFeed): FoundUpdate {
  const { release: signed, signature } = Object(JSON.parse(text)) as Record<string, unknown>;
  if (typeof signed !== 'string' || typeof signature !== 'string') {
    throw new Error('The feed holds no signed release.');
  }
  if (!verify(null, Buffer.from(signed), publicKey, Buffer.from(signature, 'base64'))) {
    throw new Error('The signature of the release is not the publisher’s.');
  }
  const content = Object(JSON.parse(signed));
  const release = toRelease(content);
  const { name, size, sha512 } = Object(content.installer) as Partial<Installer>;
  const isComplete =
    FILE_NAME.test(String(name)) && Number.isSafeInteger(size) && size! > 0 && SHA512.test(String(sha512));
  if (!release || !isComplete) throw new Error('The release is incomplete.');
  return { release, installer: { name: name!, size: size!, sha512: sha512! } };
}

function hashOf(path: string): string {
  const hash = createHash('sha512');
  const buffer = Buffer.alloc(READ_BYTES);
  const file = openSync(path, 'r');
  try {
    for (let length = readSync(file, buffer); length > 0; length = readSync(file, buffer)) {
      hash.update(buffer.subarray(0, length));
    }
  } finally {
    closeSync(file);
  }
  return hash.digest('hex');
}
