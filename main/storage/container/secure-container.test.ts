/*
 * Writes real containers into temporary folders, then reads them back, deciphers one by hand and
 * damages others to see that they are refused. Most tests go through write() and read(), which
 * share one random key. The layout is checked against numbers and texts written out here, so a
 * change of the stored format fails even if writer and reader still agree with each other.
 */
import { createDecipheriv, randomBytes } from 'node:crypto';
import { open, readdir, readFile, truncate, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { codeOf } from '#shared/errors.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { type SecureContainerRequest, writeSecureContainer } from './secure-container.ts';
import { SecureContainerReader } from './secure-container-reader.ts';

/**
 * Written out and not imported, so that these tests notice when a constant of the format changes.
 */
const CHUNK = 4 * 1024 ** 2;
const DATA = 65_552;
const dek = randomBytes(32);

async function write(input: SecureContainerRequest['input'], more: Partial<SecureContainerRequest> = {}) {
  // The folder 'new' doesn't exist yet, so the writer has to create it.
  const outputPath = more.outputPath ?? join(await temporaryFolder(), 'new', 'a.zir');
  await writeSecureContainer({
    outputPath,
    input,
    dek,
    objectType: 'pseudonym-mapping',
    objectId: '表',
    keySlots: [{ kind: 'x', n: 1 }],
    ...more,
  });
  return outputPath;
}

async function read(path: string, key: Uint8Array = dek): Promise<Buffer> {
  const reader = await SecureContainerReader.open(path, key);
  return buffer(reader.createReadStream()).finally(() => reader.close());
}

/**
 * Gives 'read' on success and the error code otherwise, so both outcomes can be compared as text.
 */
const failureOf = (path: string) => read(path).then(() => 'read', codeOf);

// The sizes lie at the chunk borders: nothing, one byte, a full chunk, one byte more, and two
// chunks with a rest.
test.each([0, 1, CHUNK, CHUNK + 1, 2 * CHUNK + 7])(
  '%i bytes come back, however they were handed in',
  async (size) => {
    const plain = randomBytes(size);
    // Cut 0 hands in an empty block and then the whole; cut 5 shifts the second block, so full
    // chunks must be put together from two parts.
    for (const cut of [0, 5]) {
      const path = await write([plain.subarray(0, cut), plain.subarray(cut)]);
      // CHUNK + 1 bytes take two chunks and so 2 * 28 = 56 bytes of overhead.
      expect((await readFile(path)).length).toBe(DATA + size + 28 * Math.ceil(size / CHUNK));
      expect((await read(path)).equals(plain)).toBe(true);
    }
  },
);

test('the file can be read from its description alone', async () => {
  // Two characters but six bytes in UTF-8, hence plaintextLength 6 below.
  const file = await readFile(await write([Buffer.from('张三')]));
  expect(file.toString('latin1', 0, 8)).toBe('MVQSC001');
  const aad =
    '{"chunkIndex":0,"format":"morvek-secure-container","objectId":"表","objectType":"pseudonym-mapping","plaintextLength":6,"version":1}';
  const decipher = createDecipheriv('aes-256-gcm', dek, file.subarray(DATA, DATA + 12));
  decipher.setAAD(Buffer.from(aad)).setAuthTag(file.subarray(DATA + 12, DATA + 28));
  expect(Buffer.concat([decipher.update(file.subarray(DATA + 28)), decipher.final()]).toString()).toBe(
    '张三',
  );
});

test('a range crosses chunks, and stays inside the plaintext of an open reader', async () => {
  const plain = randomBytes(CHUNK + 10);
  const reader = await SecureContainerReader.open(await write([plain]), dek);
  expect(await reader.readRange({ start: CHUNK - 5, length: 10 })).toEqual(
    plain.subarray(CHUNK - 5, CHUNK + 5),
  );
  // Ten bytes follow CHUNK, so 11 are too many; the last pair asks for nothing but starts beyond
  // the end.
  for (const [start, length] of [
    [CHUNK, 11],
    [-1, 1],
    [0, 0.5],
    [CHUNK + 11, 0],
  ]) {
    await expect(reader.readRange({ start, length })).rejects.toMatchObject({
      code: 'SECURE_CONTAINER_RANGE_INVALID',
    });
  }
  // Not awaited, so that close() overtakes the read.
  const running = reader.readChunk(0).catch(codeOf);
  await reader.close();
  expect(await running).toBe('SECURE_CONTAINER_CLOSED');
});

test('a change of any byte but the padding, a cut and a wrong key are refused', async () => {
  const path = await write([Buffer.from('身份证号')]);
  await expect(read(path, randomBytes(32))).rejects.toMatchObject({ code: 'SECURE_CONTAINER_AUTH_FAILED' });
  const bytes = await readFile(path);
  const headerEnd = 16 + bytes.readUInt32LE(12);
  // The padding between the header and the first chunk is under no tag, so it is left out.
  const places = [...bytes.keys()].filter((at) => at < headerEnd || at >= DATA);
  const file = await open(path, 'r+');
  for (const at of places) {
    // Flips a single bit, a different one from place to place, and the byte is restored before the
    // next turn.
    await file.write(Buffer.of(bytes[at] ^ (1 << (at % 8))), 0, 1, at);
    expect(await failureOf(path), `byte ${at}`).toMatch(/^SECURE_CONTAINER_/);
    await file.write(bytes, at, 1, at);
  }
  await file.close();
  // Shows that the restoring worked, so each failure above came from its own bit.
  expect(await failureOf(path)).toBe('read');
  // Goes from the longest to the shortest, because a cut file can't be cut to a greater length.
  for (const length of places.reverse()) {
    await truncate(path, length);
    expect(await failureOf(path), `length ${length}`).toBe('SECURE_CONTAINER_TRUNCATED');
  }
});

// Swapped and doubled chunks leave the file size as declared, so only the chunk tags can give them
// away.
test.each([
  [1, 0],
  [0, 0],
])('chunks stored in the order %i, %i are refused', async (...order) => {
  const path = await write([randomBytes(2 * CHUNK)]);
  const bytes = await readFile(path);
  const chunk = (index: number) =>
    bytes.subarray(DATA + index * (CHUNK + 28), DATA + (index + 1) * (CHUNK + 28));
  await writeFile(path, [bytes.subarray(0, DATA), ...order.map(chunk)]);
  expect(await failureOf(path)).toBe('SECURE_CONTAINER_AUTH_FAILED');
});

test('a failed write leaves the old file and nothing else', async () => {
  const outputPath = await write([Buffer.from('old')]);
  function* failing() {
    // More than one chunk, so that encrypted data has already been written when the input fails.
    yield Buffer.alloc(CHUNK + 1);
    throw new Error('gone');
  }
  await expect(write(failing(), { outputPath })).rejects.toMatchObject({
    code: 'SECURE_CONTAINER_WRITE_FAILED',
  });
  // The slot alone has 65,536 characters, and the JSON around it pushes the header over the limit.
  await expect(write([], { outputPath, keySlots: ['x'.repeat(65_536)] })).rejects.toMatchObject({
    code: 'SECURE_CONTAINER_HEADER_TOO_LARGE',
  });
  // Neither failure may leave its temporary file behind.
  expect(await readdir(dirname(outputPath))).toEqual(['a.zir']);
  expect(String(await read(outputPath))).toBe('old');
});
