// A container against the bare cipher. Writing includes reading back the first and the last chunk.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, open, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeSecureContainer } from '#main/storage/container/secure-container.ts';
import { SecureContainerReader } from '#main/storage/container/secure-container-reader.ts';
import { reportAgainst } from './report.ts';

const AIM = { aim: 1.5, rounds: 9 };

const BLOCK = randomBytes(4 * 1024 ** 2);
const blocks: Buffer[] = Array(50).fill(BLOCK);
const [dek, nonce] = [randomBytes(32), randomBytes(12)];
const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));
const [barePath, outputPath] = [join(folder, 'bare'), join(folder, 'container')];
let tag = Buffer.alloc(0);

/**
 * Into a new file too, which then takes the place of the old one: to write over it costs half the system's time, since the
 * pages that it had in memory are used again.
 */
async function writeBare(): Promise<void> {
  const file = await open(`${barePath}.new`, 'w');
  const cipher = createCipheriv('aes-256-gcm', dek, nonce);
  for (const block of blocks) await file.write(cipher.update(block));
  cipher.final();
  tag = Buffer.from(cipher.getAuthTag());
  await file.sync();
  await file.close();
  await rename(`${barePath}.new`, barePath);
}

async function readBare(): Promise<void> {
  const decipher = createDecipheriv('aes-256-gcm', dek, nonce).setAuthTag(tag);
  const file = await open(barePath);
  for await (const block of file.createReadStream({ highWaterMark: BLOCK.length })) decipher.update(block);
  decipher.final();
}

async function readContainer(): Promise<void> {
  const reader = await SecureContainerReader.open(outputPath, dek);
  await once(reader.createReadStream().resume(), 'end');
  await reader.close();
}

await reportAgainst(
  'writing a container of 200 MB against bare AES-256-GCM',
  AIM,
  () =>
    writeSecureContainer({ outputPath, input: blocks, dek, objectType: 'qav-workspace', objectId: 'bench' }),
  writeBare,
);
await reportAgainst('reading a container of 200 MB against bare AES-256-GCM', AIM, readContainer, readBare);
await rm(folder, { recursive: true });
