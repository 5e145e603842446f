/*
 * Tests the key hierarchy together with the object store that depends on it, mostly with real
 * files in a folder made for the test. A typical test stores one small object, disturbs the
 * password, the key file, its copy or the system's secret storage, and then looks at whether the
 * object still reads or which code comes back. Secret storage and clock are replaced where a test
 * needs to steer them. The order of steps matters, because a `KeyHierarchy` remembers its open
 * key, the device slot that last opened and the keys it found lost.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFile, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { codeOf } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';
import { buildProgram } from '#tests/helpers/build-program.ts';
import { createTestKeys, TEST_SECRETS, type TestKeyOptions } from '#tests/helpers/keys.ts';
import { ProtectedObjectStore } from '../protected-object-store.ts';
import { alignCopies } from './key-file.ts';
import { KeyHierarchy } from './key-hierarchy.ts';

/**
 * Built once, ahead of the tests. It has to be a program of its own, so that it can be killed in
 * the middle of a change.
 */
const changer = await buildProgram('tests/helpers/password-changer.ts');

/**
 * `store` writes the same object to the same path, so a later call replaces the earlier one and
 * its key slot. `read` turns a failure into its code instead of rejecting, so one `expect` covers
 * both outcomes.
 */
async function setUp(options?: TestKeyOptions) {
  const made = await createTestKeys(options);
  const objects = new ProtectedObjectStore(made.keys);
  const filePath = join(made.folder, 'recent.lri');
  return {
    ...made,
    objects,
    filePath,
    store: () =>
      objects.write({
        filePath,
        plaintext: [Buffer.from('张三')],
        objectType: 'recent-index',
        objectId: 'a',
      }),
    read: () => objects.readBuffer(filePath, 'recent-index').then(String, codeOf),
  };
}

/** Of the system's secret storage, which opens only what it has protected itself. Each letter is a keyring. */
const secretsOf = (device: { name: string }) => ({
  ...TEST_SECRETS,
  // The first letter of the name protects, and any letter in it opens: 'ba' protects as b and
  // opens what a or b has protected.
  encrypt: async (text: string) => Buffer.from(device.name[0] + text),
  decrypt: async (bytes: Uint8Array) => {
    const text = Buffer.from(bytes).toString();
    if (!device.name.includes(text[0])) throw new Error('Encrypted for another user.');
    return text.slice(1);
  },
});

// The first write makes a key file with `passwordPending`. `setup` keeps its master key as long as
// the device slot opens, and just puts a real password slot in.
test('what was stored before the first password is read after it, also when both happen at once', async () => {
  const early = await setUp({ password: null });
  await early.store();
  expect(await early.keys.status()).toMatchObject({ initialized: true, configured: false, unlocked: false });
  expect(await early.read()).toBe('KEY_HIERARCHY_NOT_CONFIGURED');
  await early.keys.setup('first');
  expect(await early.read()).toBe('张三');
  await expect(early.keys.setup('other')).rejects.toMatchObject({ code: 'KEY_HIERARCHY_ALREADY_CONFIGURED' });

  const racing = await setUp({ password: null });
  // All three find no key file. Taking turns and reading it again within the turn leaves them with
  // one master key; with two, an object could be sealed under the one that was overwritten.
  await Promise.all([racing.keys.setup('first'), racing.store(), racing.store()]);
  expect(await racing.read()).toBe('张三');
  if (process.platform !== 'win32') expect((await stat(racing.keyFile)).mode & 0o777).toBe(0o600);
});

test('while locked, objects are written and kept in order, but not read for the user', async () => {
  const { keys, objects, filePath, password, store, read } = await setUp();
  keys.lock();
  // With no key held, the write gets the master key through the device slot.
  await store();
  expect(await read()).toBe('KEY_HIERARCHY_LOCKED');
  expect(String(await objects.readBufferForProtectedWrite(filePath, 'recent-index', 'a'))).toBe('张三');
  await expect(keys.unlock('wrong')).rejects.toMatchObject({ code: 'KEY_HIERARCHY_AUTH_FAILED' });
  await expect(keys.unlock('abc')).rejects.toMatchObject({ code: 'PASSWORD_WEAK' });
  await keys.unlock(password);
  expect(await read()).toBe('张三');
  await expect(objects.open(filePath, 'pseudonym-index')).rejects.toMatchObject({
    code: 'PROTECTED_OBJECT_MISMATCH',
  });
  // The two characters take three bytes each in UTF-8, six in all, which is one more than the
  // limit of 5.
  await expect(objects.readBuffer(filePath, 'recent-index', 'a', 5)).rejects.toMatchObject({
    code: 'PROTECTED_OBJECT_TOO_LARGE',
  });
});

// A change wraps the same master key anew, so the object needs no rewriting. A reset does so as
// well but ends with `lock()`, which is why the read in between is refused.
test('objects outlive a change and a reset of the password; the old passwords do not', async () => {
  const { keys, password, store, read } = await setUp();
  await store();
  await keys.changePassword(password, 'second');
  await expect(keys.unlock(password)).rejects.toMatchObject({ code: 'KEY_HIERARCHY_AUTH_FAILED' });
  await keys.recoverPasswordFromDeviceSlot('third');
  expect(await read()).toBe('KEY_HIERARCHY_LOCKED');
  await expect(keys.unlock('second')).rejects.toMatchObject({ code: 'KEY_HIERARCHY_AUTH_FAILED' });
  await keys.unlock('third');
  expect(await read()).toBe('张三');
});

test('without the secret storage the password still opens everything', async () => {
  // Read anew at each call, so the storage can vanish after the setup.
  let isThere = true;
  const { keys, password, store, read } = await setUp({
    secrets: { ...TEST_SECRETS, isAvailable: async () => isThere },
  });
  isThere = false;
  keys.lock();
  await expect(store()).rejects.toMatchObject({ code: 'KEY_HIERARCHY_DEVICE_PROTECTION_UNAVAILABLE' });
  // Unlocking tries to renew the device slot, but leaves it when the storage is away. The write
  // that follows uses the key held in memory.
  await keys.unlock(password);
  await store();
  expect(await read()).toBe('张三');
});

test('on another computer, or with a new keyring, the next unlock lets objects be stored while locked again', async () => {
  const device = { name: 'a' };
  const secrets = secretsOf(device);
  const { keys, keyFile, password, store, read } = await setUp({ secrets });
  // Assigns to the property itself, so each round swaps the keyring that `secrets` uses. In the
  // second round the slot to be replaced is the one that b protected in the first.
  for (device.name of ['b', 'c']) {
    keys.lock();
    // A second instance has no key in memory and no device slot known to open, as after a restart.
    const moved = new KeyHierarchy(keyFile, secrets);
    expect(await moved.canWrite()).toBe(false);
    await expect(store()).rejects.toMatchObject({ code: 'KEY_HIERARCHY_DEVICE_MISMATCH' });
    await moved.unlock(password);
    moved.lock();
    // `keys` is still locked. It succeeds because the key file is read again for each write and
    // now holds the slot that `moved` has renewed.
    await store();
    await moved.recoverPasswordFromDeviceSlot(password);
    await keys.unlock(password);
    expect(await read()).toBe('张三');
  }
});

test('a new keyring keeps nobody from setting his first password, and what was stored before opens when the old one is back', async () => {
  const device = { name: 'a' };
  const secrets = secretsOf(device);
  const { keys, keyFile, filePath, store, read } = await setUp({ password: null, secrets });
  await store();
  device.name = 'b';
  // The device slot of a doesn't open under b, so `setup` sets that key file aside and draws a new
  // master key.
  await keys.setup('first');
  expect(await read()).toBe('KEY_HIERARCHY_SLOT_INVALID');

  device.name = 'ba';
  // `keys` has noted the earlier key as lost and won't try it again, so a new instance is needed.
  const next = new KeyHierarchy(keyFile, secrets);
  const readNext = () =>
    new ProtectedObjectStore(next).readBuffer(filePath, 'recent-index').then(String, codeOf);
  // No longer SLOT_INVALID: the file set aside is found and opens, and just the password is
  // wanting.
  expect(await readNext()).toBe('KEY_HIERARCHY_LOCKED');
  await next.unlock('first');
  expect(await readNext()).toBe('张三');

  keys.lock();
  // Replaces the object by one under the current key, which `keys` can read although it still
  // counts the earlier one as lost.
  await store();
  await keys.unlock('first');
  expect([await keys.canWrite(), await read()]).toEqual([true, '张三']);
});

test('a keyring that refuses once costs nothing', async () => {
  let refusals = 0;
  const decrypt = async (bytes: Uint8Array) => {
    // Zero or less lets the call through; the count goes on falling below zero, which does no
    // harm.
    if (refusals-- > 0) throw new Error('The keyring is locked.');
    return TEST_SECRETS.decrypt(bytes);
  };
  const { keys, store, read } = await setUp({ password: null, secrets: { ...TEST_SECRETS, decrypt } });
  await store();
  // `setup` tries the device slot, is refused (1 becomes 0), prepares a replacement and tries once
  // more. This time it opens, so the first key stays and the replacement is dropped.
  refusals = 1;
  await keys.setup('first');
  expect(await read()).toBe('张三');
});

test('what a password has protected is not opened by the next one, wherever its key file is put', async () => {
  const { keys, keyFile, store, read } = await setUp();
  await store();
  const { cmkId } = await keys.status();
  // This is the name under which a key set aside is looked for. The file is found there but has no
  // `passwordPending`, so it isn't used, although this device could open it.
  await rename(keyFile, `${keyFile}.${cmkId}.bak`);
  await rm(`${keyFile}.copy`);
  await keys.setup('next');
  expect(await read()).toBe('KEY_HIERARCHY_SLOT_INVALID');
});

test('a damaged key file is replaced by its second copy, which never brings an old password back', async () => {
  const { keys, keyFile, password, store, read } = await setUp();
  const copy = `${keyFile}.copy`;
  // Zero bytes are no JSON, so this counts as damage and the copy is read.
  const damage = () => writeFile(keyFile, Buffer.alloc(900));
  const opens = (candidate: string) => keys.unlock(candidate).then(() => true, codeOf);
  await store();
  // Still holds the first password; put back further down as an outdated copy.
  const old = await readFile(copy);
  await damage();
  await keys.unlock(password);
  await alignCopies(keyFile);
  expect([await read(), await readFile(keyFile, 'utf8')]).toEqual(['张三', await readFile(copy, 'utf8')]);

  for (const change of [
    () => keys.changePassword(password, 'second'),
    () => keys.recoverPasswordFromDeviceSlot('second'),
    // An earlier version changed the password, the power failed between the two, or a backup was copied over them.
    () => writeFile(copy, old).then(() => alignCopies(keyFile)),
    () => rm(copy).then(() => alignCopies(keyFile)),
  ]) {
    // After the damage just the copy can answer, so the two attempts show which password it holds.
    await change();
    await damage();
    expect([await opens(password), await opens('second')], String(change)).toEqual([
      'KEY_HIERARCHY_AUTH_FAILED',
      true,
    ]);
    // Writes both files again, so the next round starts from an intact pair.
    await keys.changePassword('second', 'second');
  }

  const other = await setUp({ password: 'backup' });
  // The two files now belong to different keys. `alignCopies` goes by the first, keeps the other
  // under a name of its own and renews the copy.
  await copyFile(other.keyFile, keyFile);
  await alignCopies(keyFile);
  expect([await opens('second'), await opens('backup')]).toEqual(['KEY_HIERARCHY_AUTH_FAILED', true]);
  await damage();
  expect(await opens('backup')).toBe(true);

  // With both unreadable there must be an error: the failed write may not put a new key in the
  // damaged file's place.
  await writeFile(copy, '');
  await store().catch(() => undefined);
  expect([await opens('backup'), await readFile(keyFile)]).toEqual([
    'KEY_HIERARCHY_INVALID',
    Buffer.alloc(900),
  ]);
});

// The changed character leaves the JSON valid but isn't base64, so the check of the fields finds
// it, not the parser.
test.each<[string, (keyFile: string) => Promise<unknown>]>([
  ['gone', (keyFile) => rm(keyFile)],
  [
    'damaged in one character',
    async (keyFile) =>
      writeFile(keyFile, (await readFile(keyFile, 'utf8')).replace(/(?<="ciphertextBase64": ")./, '?')),
  ],
])('a key file that is %s comes back from its copy at the next start', async (_, harm) => {
  const { keyFile, password, store, read, keys } = await setUp();
  await store();
  await harm(keyFile);
  await alignCopies(keyFile);
  await keys.unlock(password);
  expect(await read()).toBe('张三');
});

test('a key file that is deleted while the application runs is no reason for a new key', async () => {
  const early = await setUp({ password: null });
  await early.store();
  await rm(early.keyFile);
  // Finds the copy with its pending password and keeps that key.
  await early.keys.setup('first');
  expect(await early.read()).toBe('张三');

  const { keyFile, store, read } = await setUp();
  await store();
  await rm(keyFile);
  await store();
  expect(await read()).toBe('张三');
  // The file is missing, but a copy is there and can't be read. A new key is drawn when both are
  // missing, not here.
  await writeFile(`${keyFile}.copy`, '');
  await expect(store()).rejects.toMatchObject({ code: 'KEY_HIERARCHY_INVALID' });
});

test('a copy that belongs to another key is kept when it gives way', async () => {
  const { keys, keyFile } = await setUp();
  const { cmkId } = await keys.status();
  const copy = await readFile(`${keyFile}.copy`, 'utf8');
  await copyFile((await setUp()).keyFile, keyFile);
  await alignCopies(keyFile);
  expect(await readFile(`${keyFile}.copy`, 'utf8')).toBe(await readFile(keyFile, 'utf8'));
  // Equal to the byte, as the file set aside is written in the same JSON layout.
  expect(await readFile(`${keyFile}.${cmkId}.bak`, 'utf8')).toBe(copy);
});

test.each([
  ['password ', 'password'],
  ['password', '\u3000password\n'],
])('a blank that was pasted along locks nobody out: set as %j, entered as %j', async (set, entered) => {
  const { keys } = await setUp({ password: set });
  await keys.unlock(entered);
  await keys.changePassword(entered, `${set}\t`);
  await keys.unlock(set.trim());
  await expect(keys.unlock('pass word')).rejects.toMatchObject({ code: 'KEY_HIERARCHY_AUTH_FAILED' });
});

test('an object that is replaced while it is opened is not called damaged', async () => {
  let meanwhile: (() => Promise<void>) | undefined;
  const decrypt = async (bytes: Uint8Array) => {
    const overtake = meanwhile;
    // Cleared before the call, because `store` itself comes through `decrypt` while locked and
    // would otherwise start itself again.
    meanwhile = undefined;
    await overtake?.();
    return TEST_SECRETS.decrypt(bytes);
  };
  const { keys, objects, filePath, store } = await setUp({ secrets: { ...TEST_SECRETS, decrypt } });
  await store();
  keys.lock();
  // The write thus happens while the read is waiting for its key.
  meanwhile = store;
  expect(String(await objects.readBufferForProtectedWrite(filePath, 'recent-index'))).toBe('张三');
});

test('when a backup takes the place of the key file, nothing is stored under the key that was held', async () => {
  const { keys, keyFile, store, read } = await setUp();
  await copyFile((await setUp({ password: 'backup' })).keyFile, keyFile);
  // The held key has another id than the file, so it is dropped and the write goes through the
  // backup's device slot, which the same test secrets open.
  await store();
  expect(await keys.status()).toMatchObject({ unlocked: false });
  await keys.unlock('backup');
  expect(await read()).toBe('张三');
});

// The device key is protected while the key file is still being put together in memory, so a
// refusal comes before anything is written.
test('a keyring that refuses the device key is reported with a code, and no key file is made', async () => {
  const encrypt = () => Promise.reject(new Error('The keyring is locked.'));
  const { keys } = await setUp({ password: null, secrets: { ...TEST_SECRETS, encrypt } });
  await expect(keys.setup('first')).rejects.toMatchObject({
    code: 'KEY_HIERARCHY_DEVICE_PROTECTION_UNAVAILABLE',
  });
  expect(await keys.status()).toMatchObject({ initialized: false });
});

// Each read moves the end to 900 ms after itself: from 900 to 1740 at 840, then to 2600 at 1700.
// At 2700 that has passed.
test('use prolongs an unlock, idleness ends it', async () => {
  let now = 0;
  const { store, read } = await setUp({ now: () => now, sessionTtlMs: 900 });
  await store();
  for (const [time, expected] of [
    [840, '张三'],
    [1700, '张三'],
    [2700, 'KEY_HIERARCHY_LOCKED'],
  ] as const) {
    now = time;
    expect(await read()).toBe(expected);
  }
});

// A cost that is allowed but changed gives another key, so the password fails. The next two are
// refused as parameters. In none of these cases may `alignCopies` or a write touch the file.
test.each([
  ['"N": 16384', '"N": 32768', 'KEY_HIERARCHY_AUTH_FAILED'],
  ['"N": 16384', '"N": 2', 'PASSWORD_KDF_INVALID'],
  // 1 GiB of memory
  ['"N": 16384', '"N": 1048576', 'PASSWORD_KDF_INVALID'],
  // Of a later version: the second copy must not take its place.
  ['"schemaVersion": 1', '"schemaVersion": 2', 'KEY_HIERARCHY_INVALID'],
])('a key file with %s changed to %s is refused and never replaced', async (from, to, code) => {
  const { keys, keyFile, password, store } = await setUp();
  const changed = (await readFile(keyFile, 'utf8')).replace(from, to);
  await writeFile(keyFile, changed);
  await alignCopies(keyFile).catch(() => undefined);
  await expect(keys.unlock(password)).rejects.toMatchObject({ code });
  await store().catch(() => undefined);
  expect(await readFile(keyFile, 'utf8')).toBe(changed);
});

test.skipIf(process.platform === 'win32')(
  'after a kill or on a full disk, the old or the new password opens',
  async () => {
    const { keys, keyFile, password, store, read } = await setUp();
    await store();
    const opens = (candidate: string) =>
      keys.unlock(candidate).then(
        () => true,
        () => false,
      );
    // The password that opens now comes first, the one to change to second.
    let passwords = [password, 'other'];
    for (let round = 0; round < 5; round++) {
      const child = spawn(process.execPath, [changer, keyFile, ...passwords]);
      // The first output shows that the child is running. The waits of 0, 35, 70, 105 and 140 ms
      // then let the kill fall at different moments.
      await once(child.stdout, 'data');
      await sleep(round * 35);
      child.kill('SIGKILL');
      // The child must be gone before the file is judged, or it could still be changing it.
      await once(child, 'close');
      keys.lock();
      // If the first no longer opens, the change got through and the other must open.
      if (!(await opens(passwords[0]))) passwords = passwords.toReversed();
      await keys.unlock(passwords[0]);
    }
    // The shell limits the size of files and then becomes the changer. The second 'sh' fills `$0`,
    // so that "$@" begins with the program.
    const cramped = spawn('sh', [
      '-c',
      'ulimit -f 1; exec "$@"',
      'sh',
      process.execPath,
      changer,
      keyFile,
      ...passwords,
    ]);
    expect(await text(cramped.stdout)).toBe('EFBIG\n');
    // The write that broke off has left the earlier password in force.
    await keys.unlock(passwords[0]);
    expect(await read()).toBe('张三');
  },
);

test('a key file and an object that an earlier version stored still open', async () => {
  const keys = new KeyHierarchy('tests/documents/stored/key-hierarchy.v1.json', TEST_SECRETS);
  const objects = new ProtectedObjectStore(keys);
  const path = 'tests/documents/stored/protected-object.lri';
  // Read through the device slot while locked, then below with the password, so both slots of the
  // stored file are tried.
  expect(String(await objects.readBufferForProtectedWrite(path, 'recent-index'))).toBe('张三');
  await keys.unlock('test-密码');
  expect(String(await objects.readBuffer(path, 'recent-index'))).toBe('张三');
});
