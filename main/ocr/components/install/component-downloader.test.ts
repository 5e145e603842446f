/*
 * Runs the component downloader against a local file server and real folders, and checks its
 * answers, the recorded state and the files left on disk. Each test starts with a setup of its
 * own, in which one manifest entry points to that server and carries the digest of the served
 * package. Tests queue moods that make the server misbehave, then read its list of requests to see
 * how the downloader reacted. The same package also lies on disk, so that a download and an
 * offline import can be held against each other.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { OcrComponentProgress } from '#bridge/contract/ocr-components.ts';
import { sha256 } from '#main/base/sha256.ts';
import { componentPackage, PACKAGE_FILES, startFileServer } from '#tests/helpers/ocr-components.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { OCR_COMPONENT_MANIFEST } from '../download-manifest.ts';
import { OcrResourceService } from '../resource-service.ts';
import { OcrComponentDownloader, type OcrComponentDownloaderOptions } from './component-downloader.ts';

/**
 * The entry that the setup publishes. The others keep the address and digest of the built-in
 * manifest.
 */
const ID = 'high-accuracy-ocr';
/**
 * Relative to the component root and in sorted order, since the tests compare it with the sorted
 * list from files(). Index 1 has to remain the weights, whose content the first test reads.
 */
const INSTALLED_FILES = ['manifest.json', ...Object.keys(PACKAGE_FILES)].map((name) =>
  join(ID, '1.3.0', name),
);

/**
 * The options come last in the constructor call and can replace any default, such as the platform
 * or the free space.
 */
async function setUp(bytes = componentPackage(), options: Partial<OcrComponentDownloaderOptions> = {}) {
  const folder = await temporaryFolder();
  const root = join(folder, 'components');
  const packagePath = join(folder, '离线包.zip');
  writeFileSync(packagePath, bytes);
  // An object around the bytes, because the server looks them up at every request: a test can swap
  // them after the digest has been published.
  const served = { bytes };
  const server = await startFileServer(() => served.bytes);
  // In upper case, so that every successful download also shows that the spelling of the digest
  // doesn't matter.
  const published = { url: `${server.origin}/a.zip`, sha256: sha256(bytes).toUpperCase() };
  const progress: OcrComponentProgress[] = [];
  const stateStore = new OcrResourceService(folder);
  const downloader = new OcrComponentDownloader({
    componentRoot: () => root,
    stateStore,
    manifestEntries: OCR_COMPONENT_MANIFEST.map((entry) =>
      entry.id === ID ? { ...entry, ...published } : entry,
    ),
    platform: 'win32',
    arch: 'x64',
    onProgress: (_id, record) => progress.push(record),
    // Undefined stands for space that can't be determined, which must not stop an installation.
    freeSpace: () => undefined,
    ...options,
  });
  // A function, since state changes during a test and has to be read afresh.
  const view = () => downloader.listComponents().find(({ id }) => id === ID)!;
  // Searches the whole temporary folder and not just the component root. Partial downloads in
  // ".staging" or files unpacked outside the root would therefore show up, and an empty list means
  // that nothing was left. Empty folders don't count.
  const files = () =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((item) => item.isFile() && !/离线包|settings/.test(item.name))
      .map((item) => join(item.parentPath, item.name).slice(root.length + 1))
      .sort();
  return { downloader, stateStore, server, served, progress, root, packagePath, view, files };
}

describe('download', () => {
  test('follows a redirect, goes on where the line broke, and installs once', async () => {
    const bytes = componentPackage();
    const { downloader, server, progress, root, view, files } = await setUp(bytes);
    // Used up one per request: the first is redirected, the second breaks off at the mirror, and
    // the third, with no mood left, is served normally.
    server.moods.push('redirect', 'break');
    expect(view()).toMatchObject({ installMode: 'zip', entryPending: false, state: 'not_installed' });
    expect(await downloader.download(ID)).toMatchObject({ ok: true, version: '1.3.0' });
    // The second item of a request is the byte that it starts from. Where the line broke is not
    // fixed, so the value is taken from here and compared with the reported progress below.
    const resumedFromBytes = server.requests[2][1];
    // After the break the downloader returns to the published address and not to the mirror.
    expect(server.requests.map(([path]) => path)).toEqual(['/a.zip', '/mirror/a.zip', '/a.zip']);
    expect(resumedFromBytes).toBeGreaterThan(0);
    // The bytes received count from the start of the file, with those from before the break
    // included.
    expect(progress.at(-1)).toEqual({
      receivedBytes: bytes.length,
      totalBytes: bytes.length,
      resumedFromBytes,
    });
    expect(files()).toEqual(INSTALLED_FILES);
    expect(readFileSync(join(root, INSTALLED_FILES[1]), 'utf8')).toBe(PACKAGE_FILES['models/权重.bin']);
    expect(view()).toMatchObject({ state: 'installed', installed: { sha256: sha256(bytes) } });
    // A component in place is refused, and the refusal must not disturb its state.
    expect(await downloader.download(ID)).toMatchObject({ errorCode: 'OCR_PKG_STATE' });
    expect(view().state).toBe('installed');
  });

  test.each(['ignore-range', 416] as const)(
    'starts anew after the application ended in the middle and the server answers %s',
    async (mood) => {
      const { downloader, stateStore, server, root, view } = await setUp();
      // Leaves the state as a process that ended during an installation would: begun, with nobody
      // at work on it. The view has to show this as failed, or the user could never try again.
      stateStore.transitionExtensionPackage(ID, 'start-install');
      mkdirSync(join(root, '.staging'), { recursive: true });
      writeFileSync(join(root, '.staging', `${ID}-1.3.0.zip.part`), 'old');
      expect(view().state).toBe('failed');
      server.moods.push(mood);
      expect(await downloader.download(ID)).toMatchObject({ ok: true });
      // The three bytes of "old" make the downloader ask from byte 3. If the server sends the
      // whole file regardless, it has to replace them, as appending would spoil the digest; a 416
      // likewise has to lead to a new start.
      expect(server.requests[0][1]).toBe(3);
    },
  );

  test('bars every other operation until it is cancelled, and then leaves nothing', async () => {
    const { downloader, server, progress, packagePath, view, files } = await setUp();
    server.moods.push('stall');
    const running = downloader.download(ID);
    // Waits until bytes have arrived, so that the calls below meet a download that is really under
    // way.
    await expect.poll(() => progress.length).toBeGreaterThan(0);
    expect(view().state).toBe('installing');
    // All three calls start while the array is built, before the first answer is awaited.
    for (const other of [
      downloader.download(ID),
      downloader.importOffline(packagePath),
      downloader.uninstall(ID),
    ]) {
      expect(await other).toMatchObject({ errorCode: 'OCR_PKG_STATE' });
    }
    expect(downloader.cancel(ID).ok).toBe(true);
    // The cancelled download resolves with an error code and doesn't reject.
    expect(await running).toMatchObject({ errorCode: 'OCR_DOWNLOAD_CANCELED' });
    expect([view().state, files()]).toEqual(['failed', []]);
    expect(downloader.cancel(ID)).toMatchObject({ errorCode: 'OCR_DOWNLOAD_NOT_RUNNING' });
  });

  test('points to the offline package when the host fails three times or sends other bytes', async () => {
    const { downloader, server, served, files } = await setUp();
    const offlineGuide = { canImportOffline: true, downloadUrl: `${server.origin}/a.zip` };
    // Three failures of different kinds use up the three attempts. The message must name the last
    // one, the 404.
    server.moods.push(500, 'break', 404);
    expect(await downloader.download(ID)).toMatchObject({
      errorCode: 'OCR_DOWNLOAD_FAILED',
      message: expect.stringContaining('HTTP 404'),
      offlineGuide,
    });
    // A proper package with one file more. Its digest differs from the published one, and this
    // alone must stop it.
    served.bytes = componentPackage({}, { 'evil.py': '' });
    expect(await downloader.download(ID)).toMatchObject({
      errorCode: 'OCR_DOWNLOAD_SHA256_MISMATCH',
      offlineGuide,
    });
    expect(files()).toEqual([]);
  });

  test('is refused before any request where it can’t succeed', async () => {
    const { downloader, server, packagePath, view } = await setUp(undefined, {
      // Answers for existing folders alone. The component root hasn't been made yet, so the
      // downloader has to ask about a folder above it to learn of the 0.3 GB.
      freeSpace: (folder) => (existsSync(folder) ? 0.3 * 1024 ** 3 : undefined),
    });
    // The id is known but has no build for this platform, which is a different answer from an
    // unknown id.
    const onMac = (await setUp(undefined, { platform: 'darwin' })).downloader;
    const answers = await Promise.all([
      downloader.download('other'),
      onMac.download(ID),
      downloader.download('gpu-paddle'),
      downloader.download(ID),
      downloader.importOffline(packagePath),
    ]);
    // In the order of the calls above. gpu-paddle is pending because it still has its unpublished
    // address.
    const codes = ['UNKNOWN', 'NOT_AVAILABLE', 'ENTRY_PENDING', 'SPACE_INSUFFICIENT', 'SPACE_INSUFFICIENT'];
    expect(answers).toMatchObject(codes.map((code) => ({ errorCode: `OCR_COMPONENT_${code}` })));
    // The archive's 220,200,960 bytes are about 0.2 GB and would fit into 0.3 GB. The 0.4 GB asked
    // for thus covers more than the archive itself.
    expect(answers[3]).toMatchObject({ message: expect.stringMatching(/0\.4GB.*0\.3GB/) });
    expect([server.requests, view().state]).toEqual([[], 'not_installed']);
  });
});

/**
 * Changes a 16-bit field in the last record of the ZIP's central directory, which begins with this
 * signature. Offset 8 holds the flags, whose lowest bit marks encryption, and offset 10 the
 * compression method. The setup takes its digest afterwards, so the altered package still matches
 * it.
 */
function withDirectoryField(offset: number, value: number): Buffer {
  const bytes = componentPackage();
  bytes.writeUInt16LE(value, bytes.lastIndexOf('PK\x01\x02') + offset);
  return bytes;
}

// The published digest is taken from these very bytes, so it can't be what refuses them: each
// package has to fail on its content. Patterns with "|" allow for different wording between the
// two ways.
test.each([
  ['no archive', Buffer.from('text'), /无法解压|非 zip/],
  ['a broken manifest', componentPackage({}, { 'manifest.json': '{' }), /不是合法 JSON/],
  ['no files', componentPackage({ files: [] }), /清单不符/],
  ['a file without digest', componentPackage({ files: [{ path: 'run.py' }] }), /清单不符/],
  ['a command of this machine', componentPackage({ entry: { command: '/bin/sh' } }), /清单不符/],
  [
    'a script outside',
    componentPackage({ entry: { command: 'python', args: ['../../run.py'] } }),
    /清单不符/,
  ],
  ['an unknown id', componentPackage({ id: 'other' }), /不匹配|来路不明/],
  ['another version', componentPackage({ version: '../..' }), /版本不匹配.*1\.3\.0/],
  ['another platform', componentPackage({ platform: 'darwin' }), /平台不符/],
  [
    'a missing file',
    componentPackage({ files: [{ path: 'gone', sha256: 'ab' }] }),
    /缺文件 gone|gone 不在包内/,
  ],
  ['a changed file', componentPackage({}, { 'run.py': 'evil' }), /run\.py sha256 不符/],
  ['a second spelling of a checked file', componentPackage({}, { './run.py': 'evil' }), /EEXIST/],
  ['a name that climbs out', componentPackage({}, { '../../evil': '' }), /非法路径条目：\.\.\/\.\.\/evil/],
  ['an encrypted entry', withDirectoryField(8, 1), /加密条目（不支持）：run\.py/],
  ['another compression', withDirectoryField(10, 12), /method=12/],
])('a package with %s installs nothing, by either way', async (_what, bytes, text) => {
  const { downloader, root, packagePath, view, files } = await setUp(bytes);
  const refusal = { ok: false, message: expect.stringMatching(text) };
  // The import has to come first. It must leave the state untouched and not even create the root,
  // which couldn't be seen any more after the download.
  expect(await downloader.importOffline(packagePath)).toMatchObject(refusal);
  expect([view().state, existsSync(root)]).toEqual(['not_installed', false]);
  expect(await downloader.download(ID)).toMatchObject(refusal);
  // A download is recorded before its package can be examined, and so ends as failed where the
  // import left no trace.
  expect([view().state, files()]).toEqual(['failed', []]);
});

test('an imported component stays as it is until it is uninstalled with all its versions', async () => {
  // Both the "./" and the digest in upper case must be accepted. Only this file is listed, yet the
  // others are installed as well.
  const listed = [{ path: './run.py', sha256: sha256('print()').toUpperCase() }];
  const { downloader, root, packagePath, view, files } = await setUp(componentPackage({ files: listed }));
  expect(await downloader.importOffline(join(root, 'a.zip'))).toMatchObject({
    message: '离线包不存在：a.zip',
  });
  expect(await downloader.importOffline(packagePath)).toMatchObject({ ok: true, id: ID });
  expect(await downloader.importOffline(packagePath)).toMatchObject({ errorCode: 'OCR_PKG_STATE' });
  expect([view().state, files()]).toEqual(['installed', INSTALLED_FILES]);

  // A second version without any files, to show that uninstalling goes by the folders found and
  // not just by the installed version.
  mkdirSync(join(root, ID, '1.0.0'));
  const removed = { ok: true, id: ID, removedVersions: ['1.0.0', '1.3.0'], registryCorrected: false };
  expect(await downloader.uninstall(ID)).toEqual(removed);
  expect([view().state, view().installed, files()]).toEqual(['not_installed', null, []]);
  expect(await downloader.uninstall(ID)).toMatchObject({ errorCode: 'OCR_PKG_STATE' });
  // Must be refused as unknown before it becomes part of a path: joined to the root, it would mean
  // the folder above.
  expect(await downloader.uninstall('..')).toMatchObject({ errorCode: 'OCR_COMPONENT_UNKNOWN' });
});

test('an installed component is replaced only when it is damaged or gone', async () => {
  const { downloader, root, packagePath } = await setUp(componentPackage({ entry: { command: 'run.py' } }));
  const installs = async () => (await downloader.importOffline(packagePath)).ok;
  // The elements are awaited one after the other, so the second import finds the result of the
  // first.
  expect([await installs(), await installs()]).toEqual([true, false]);
  writeFileSync(join(root, ID, '1.3.0', 'run.py'), 'damaged');
  expect([await installs(), await installs()]).toEqual([true, false]);
  // Removes the files behind the downloader's back. The recorded state still says installed, and
  // that alone must not block a new import.
  rmSync(join(root, ID), { recursive: true });
  expect(await installs()).toBe(true);
});
