/*
 * Runs the real SoftwareUpdater against a local HTTP server and a temporary folder; the channels,
 * the application and the start of programs are replaced. beforeEach serves a signed release and
 * its installer from files, and a test swaps entries there to play a forged release or a broken
 * download. start() builds an updater on the folder, so a second start() within a test acts as the
 * next launch and finds what the first one stored. The server's handler uses the shared variable
 * updater, which is why start() must set it before anything is requested.
 */
import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { SoftwareUpdateState } from '#bridge/contract/software-update.ts';
import { networkStats } from '#main/base/network-stats.ts';
import { checkFeed } from './feed.ts';
import { toRelease } from './release.ts';
import { SoftwareUpdater, type SoftwareUpdaterOptions } from './software-updater.ts';

/**
 * Each state that the updater sends to the pages, in order. Hoisted like quit, because the mock
 * factories below run before the module's other code.
 */
const pushed = vi.hoisted(() => [] as SoftwareUpdateState[]);
const quit = vi.hoisted(() => vi.fn());
vi.mock('#main/base/channels.ts', () => ({
  handle: vi.fn(),
  sendToAllPages: (_channel: string, state: SoftwareUpdateState) => pushed.push(state),
}));
vi.mock('#platform/app.ts', () => ({ app: { quit, version: '0.6.1', isPackaged: false } }));

const publisher = generateKeyPairSync('ed25519');
/**
 * The form that the feed's configuration carries: SPKI in DER, as base64.
 */
const publicKey = publisher.publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
/**
 * The ten bytes of the text repeated 30,000 times.
 */
const installer = Buffer.alloc(300_000, 'installer ');
const NAME = 'Tavrin-0.7.0.exe';

let folder: string;
let server: Server;
let address: string;
/**
 * By the path after /feed/. A buffer is answered with 200, a missing entry with 404, and a
 * function writes its response itself.
 */
let files: Record<string, Buffer | ((response: ServerResponse) => void)>;
let updater: SoftwareUpdater;
/**
 * Stands in for the start of the installer and records file and arguments.
 */
const started = vi.fn(async (_file: string, _args: string[]) => undefined);

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'updater-'));
  files = { 'release.json': signed(releaseOf('0.7.0')), [NAME]: installer };
  server = createServer((request, response) => {
    // What runs now is what offline mode lets through.
    expect(updater.allowsNetworkRequest(`${address}/${request.url}`)).toBe(true);
    const file = files[request.url!.replace('/feed/', '')];
    if (typeof file === 'function') file(response);
    else response.writeHead(file ? 200 : 404).end(file);
  });
  // Port 0 lets the system pick a free one; the address can be built only after that.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed`;
  pushed.length = 0;
  quit.mockClear();
  started.mockClear();
});

afterEach(async () => {
  updater?.setPreferences({});
  // Closing the server waits for open connections, so they are cut first.
  server.closeAllConnections();
  await new Promise((resolve) => server.close(resolve));
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Size and hash are those of the sound installer, whatever files serves under its name. changes
 * applies to the installer's entry and not to the release around it.
 */
function releaseOf(version: string, changes: object = {}) {
  const sha512 = createHash('sha512').update(installer).digest('hex');
  return {
    version,
    releaseNotes: '- 一\n\n* 二\n• 三',
    installer: { name: NAME, size: installer.length, sha512, ...changes },
  };
}

/**
 * The release travels as a string inside the outer JSON, so that the signature covers exactly
 * these characters and no second serialization can alter them. Ed25519 takes no separate digest,
 * hence the null.
 */
function signed(release: object, key: KeyObject = publisher.privateKey): Buffer {
  const text = JSON.stringify(release);
  return Buffer.from(
    JSON.stringify({ release: text, signature: sign(null, Buffer.from(text), key).toString('base64') }),
  );
}

function start(options: Partial<SoftwareUpdaterOptions> = {}): SoftwareUpdater {
  updater = new SoftwareUpdater({
    platform: 'win32',
    currentVersion: '0.6.1',
    folder,
    // With allowsLocalHost the local address is enough, and no publisher's name is needed.
    readFeed: () => checkFeed({ url: address, publicKey }, { allowsLocalHost: true }),
    startProgram: started,
    ...options,
  });
  updater.initialize();
  return updater;
}

const stored = () => JSON.parse(readFileSync(join(folder, 'software-update-state.json'), 'utf8'));
/**
 * A folder that was never created counts as empty.
 */
const downloads = () => (existsSync(join(folder, 'updates')) ? readdirSync(join(folder, 'updates')) : []);

test('a new version is found, downloaded, installed, and introduced after the restart', async () => {
  const before = networkStats.requests;
  start();
  expect(updater.snapshot()).toMatchObject({ phase: 'idle', configured: true });
  const [check, same] = await Promise.all([updater.checkForUpdates(), updater.checkForUpdates()]);
  // Two checks at the same time share one run and get the very same answer object.
  expect(same).toBe(check);
  expect(check).toMatchObject({
    success: true,
    state: { phase: 'available', availableRelease: { version: '0.7.0', releaseNotes: ['一', '二', '三'] } },
  });
  // Found is not yet downloaded, so there is nothing to install.
  expect(await updater.quitAndInstall()).toMatchObject({ error: { code: 'UPDATE_NOT_READY' } });

  await updater.checkForUpdates();
  expect(await updater.downloadUpdate()).toMatchObject({ success: true, state: { phase: 'ready' } });
  const percents = pushed
    .map(({ progressPercent }) => progressPercent)
    .filter((value) => value !== undefined);
  // Equal to its sorted copy means that the progress shown to the user doesn't go back.
  expect(percents).toEqual([...percents].sort((a, b) => a - b));
  expect(percents.at(-1)).toBe(100);
  // Two checks and one download; the pair of simultaneous checks counts once.
  expect(networkStats.requests).toBe(before + 3);
  // The address is let through only while the updater itself is using it.
  expect(updater.allowsNetworkRequest(`${address}/release.json`)).toBe(false);
  // Found again, it is still ready.
  expect(await updater.checkForUpdates()).toMatchObject({ state: { phase: 'ready' } });

  expect(await updater.quitAndInstall()).toMatchObject({ success: true });
  expect(started).toHaveBeenCalledWith(join(folder, 'updates', NAME), ['/S', '/RESTART']);
  expect(quit).toHaveBeenCalledOnce();
  // The installer is already running, so the quit that follows must not start it a second time.
  updater.installAtQuit();
  expect(started).toHaveBeenCalledOnce();

  // The launch after the installation: the version now matches the pending update, which is
  // introduced and then forgotten.
  start({ currentVersion: '0.7.0' });
  expect(updater.snapshot().whatsNewRelease).toMatchObject({ version: '0.7.0' });
  expect(stored().pendingUpdate).toBeUndefined();
  expect(updater.acknowledgeWhatsNew().state.whatsNewRelease).toBeUndefined();
  // Polled, as the old installer is removed in the background.
  await expect.poll(() => downloads()).toEqual([]);
  // The acknowledgement was stored, so the notes don't come back at the next launch.
  start({ currentVersion: '0.7.0' });
  expect(updater.snapshot().whatsNewRelease).toBeUndefined();
});

test('what the user left to the application happens by itself, at the latest when he quits', async () => {
  start();
  updater.setPreferences({
    checkAutomatically: true,
    downloadAutomatically: true,
    installAutomatically: true,
  });
  // The test calls neither a check nor a download; the preferences alone bring the updater this
  // far.
  await expect.poll(() => updater.isReadyToInstall()).toBe(true);
  expect(updater.installsAtQuit()).toBe(true);

  // The next start remembers the version, and doesn't load what lies there already.
  start();
  expect(updater.snapshot()).toMatchObject({ phase: 'idle', availableRelease: { version: '0.7.0' } });
  // Would fail the check of size and hash if it were loaded. Becoming ready therefore proves that
  // the file on the disk was used again.
  files[NAME] = Buffer.from('not asked for');
  await expect.poll(() => updater.isReadyToInstall()).toBe(true);
  updater.installAtQuit();
  // Without /RESTART, unlike quitAndInstall: the user wanted to quit.
  expect(started).toHaveBeenCalledWith(join(folder, 'updates', NAME), ['/S']);
});

const other = generateKeyPairSync('ed25519').privateKey;
/**
 * Changes the version inside the signed text and keeps the old signature. The result is well
 * formed and newer than 0.6.1, so the signature alone gives it away.
 */
const forged = () => {
  const { release, signature } = JSON.parse(String(signed(releaseOf('0.7.0'))));
  return Buffer.from(JSON.stringify({ release: release.replace('0.7.0', '0.9.0'), signature }));
};

describe('nothing unchecked is kept or started', () => {
  test.each<[string, () => Buffer | ((response: ServerResponse) => void)]>([
    ['signed by somebody else', () => signed(releaseOf('0.7.0'), other)],
    ['changed after it was signed', forged],
    ['not signed', () => Buffer.from(JSON.stringify(releaseOf('0.7.0')))],
    ['leading out of the folder', () => signed(releaseOf('0.7.0', { name: '../x.exe' }))],
    ['endless', () => Buffer.alloc(300 * 1024, ' ')],
    ['elsewhere', () => (response) => response.writeHead(302, { location: '/feed/moved' }).end()],
  ])('a release that is %s', async (_, release) => {
    files['release.json'] = release();
    // A sound release at the redirect's target. If the updater followed the redirect, the check
    // would succeed and the test would fail.
    files.moved = signed(releaseOf('0.7.0'));
    start();
    expect(await updater.checkForUpdates()).toMatchObject({
      success: false,
      state: { phase: 'error' },
      error: { code: 'UPDATE_CHECK_FAILED', message: '检查更新失败，请稍后重试。' },
    });
  });

  // The damaged installer differs in its first byte and keeps its length, so only the hash can
  // tell. The others miss the size of 300,000 bytes: 299,999 for the short one and 600,000 for the
  // long one.
  test.each<[string, Buffer | ((response: ServerResponse) => void)]>([
    ['damaged', Buffer.from(installer).fill('x', 0, 1)],
    ['too short', installer.subarray(1)],
    ['too long', Buffer.concat([installer, installer])],
    [
      'broken off',
      (response) => {
        // Announces 300,000 bytes, sends 299,000 and drops the connection.
        response.writeHead(200, { 'content-length': installer.length });
        response.write(installer.subarray(1000), () => response.destroy());
      },
    ],
  ])('an installer that is %s', async (_, file) => {
    files[NAME] = file;
    start();
    await updater.checkForUpdates();
    expect(await updater.downloadUpdate()).toMatchObject({ error: { code: 'UPDATE_DOWNLOAD_FAILED' } });
    // No partial file may stay behind, or a later launch could come across it.
    expect(downloads()).toEqual([]);
    // The next try is a new one.
    files[NAME] = installer;
    await updater.checkForUpdates();
    expect(await updater.downloadUpdate()).toMatchObject({ success: true });
  });

  test('an installer that was changed after its download', async () => {
    start();
    updater.setPreferences({ installAutomatically: true });
    // Both ways to the installer have to check the file again just before the start. The first
    // round deletes the changed file, so each round finds and downloads the release anew.
    for (const install of [() => updater.quitAndInstall(), () => updater.installAtQuit()]) {
      await updater.checkForUpdates();
      await updater.downloadUpdate();
      writeFileSync(join(folder, 'updates', NAME), Buffer.from(installer).fill('x', 0, 1));
      await install();
      expect(downloads()).toEqual([]);
    }
    expect(started).not.toHaveBeenCalled();
    // The application must not quit for an installer that it refused to start.
    expect(quit).not.toHaveBeenCalled();
  });
});

test('without a network the user is told so, and the log says why', async () => {
  // Points away from the test's server to a port where no answer is expected, so the request
  // itself fails.
  start({ readFeed: () => checkFeed({ url: 'http://127.0.0.1:9', publicKey }, { allowsLocalHost: true }) });
  expect(await updater.checkForUpdates()).toMatchObject({ error: { code: 'UPDATE_CHECK_FAILED' } });
  expect(readFileSync(join(folder, 'logs', 'software-updater.log'), 'utf8')).toContain(
    '] [ERROR] 检查更新失败',
  );
});

// The same version, an older one, and a pre-release. The last ranks above 0.6.1 in semver and is
// still not offered.
test.each(['0.6.1', '0.6.0', '0.8.0-beta.1'])('%s is no update for 0.6.1', async (version) => {
  files['release.json'] = signed(releaseOf(version));
  start();
  expect(await updater.checkForUpdates()).toMatchObject({
    success: true,
    state: { phase: 'idle', lastCheckFoundUpdate: false },
  });
  expect(await updater.downloadUpdate()).toMatchObject({ error: { code: 'UPDATE_NOT_AVAILABLE' } });
});

test('where there are no updates, the service says so and asks nobody', async () => {
  start({ platform: 'linux' });
  expect(updater.snapshot()).toMatchObject({ supported: false, phase: 'unavailable' });
  // Preferences can be set even here. They are stored, which the last line of this test reads back
  // after another start on the same folder.
  expect(updater.setPreferences({ checkAutomatically: true }).success).toBe(true);
  const error = { message: '当前系统暂不支持应用内更新。' };
  expect(await updater.checkForUpdates()).toMatchObject({ success: false, error });
  expect(await updater.downloadUpdate()).toMatchObject({ success: false, error });
  start({ readFeed: () => undefined });
  expect(updater.snapshot()).toMatchObject({ supported: true, configured: false, phase: 'unconfigured' });
  expect(stored().preferences.checkAutomatically).toBe(true);
});

test('only the official feed counts, and only with the key that checks it', () => {
  const official = 'https://update.tavrin.example/main/win/stable';
  const accepts = (url: string, changes: object = {}) =>
    checkFeed({ url, publisherName: ['Tavrin'], publicKey, ...changes }, { allowsLocalHost: false }) !==
    undefined;
  // The stable and the pilot channel count, and a slash at the end doesn't matter.
  expect([official, `${official}/`, official.replace('stable', 'pilot')].map((url) => accepts(url))).toEqual([
    true,
    true,
    true,
  ]);
  // Each differs from the official address in one respect. The pattern is applied to the text as
  // given: st%61ble is refused although it decodes to stable, and /../pilot although it would
  // resolve to an accepted channel. The X tests that the dots of the host are taken literally. The
  // last one is the local server, which doesn't count without allowsLocalHost.
  const refused = [
    official.replace('https', 'http'),
    official.replace('example', 'example:444'),
    official.replace('update.', 'user@update.'),
    official.replace('update.tavrin', 'updateXtavrin'),
    `${official}?x`,
    `${official}/../pilot`,
    official.replace('stable', 'nightly'),
    official.replace('stable', 'st%61ble'),
    address,
  ];
  // Compared as a list, so that a failure names the address that got through.
  expect(refused.filter((url) => accepts(url))).toEqual([]);
  // A well-formed SPKI key, so it is turned down for its type and not because it can't be read.
  const rsa = generateKeyPairSync('rsa', { modulusLength: 1024 }).publicKey;
  for (const changes of [
    { provider: 'other' },
    { publisherName: 'Somebody' },
    { publicKey: undefined },
    { publicKey: rsa.export({ format: 'der', type: 'spki' }).toString('base64') },
  ]) {
    expect(accepts(official, changes)).toBe(false);
  }
});

test('a version that the user installed himself is introduced, but not to a new user', () => {
  start();
  // The folder is empty, which marks a new user.
  expect(updater.snapshot().whatsNewRelease).toBeUndefined();
  writeFileSync(join(folder, 'software-update-state.json'), '{"lastIntroducedVersion":"0.6.0"}');
  start();
  expect(updater.snapshot().whatsNewRelease).toMatchObject({ version: '0.6.1' });
  // The first versions had no updater, and so left no state.
  rmSync(join(folder, 'software-update-state.json'));
  // A folder from earlier use is enough to tell an existing user from a new one.
  mkdirSync(join(folder, 'workspaces'));
  start();
  expect(updater.snapshot().whatsNewRelease).toMatchObject({ version: '0.6.1' });
});

test('a remembered release keeps what is sound', () => {
  // The v is dropped from the version, and a date that can't be parsed is left out. The name is
  // trimmed and cut from 300 characters to 200. Of the 31 notes the number 7 is filtered out, and
  // 20 of the 30 trimmed lines remain. RELEASE_NOTES has no entry for 0.7.0, so the given notes
  // are used.
  expect(
    toRelease({
      version: 'v0.7.0',
      releaseDate: 'soon',
      releaseName: ` ${'长'.repeat(300)}`,
      releaseNotes: [...Array(30).fill(' 行 '), 7],
    }),
  ).toEqual({ version: '0.7.0', releaseName: '长'.repeat(200), releaseNotes: Array(20).fill('行') });
  // Without a valid version nothing of the release is kept.
  expect(toRelease({ version: 'new' })).toBeUndefined();
});
