/*
 * Drives online installs through `OcrComponentDownloader`, with a scripted Python and a local file
 * server in place of the real interpreter and model hub. `setUp` builds a fresh folder, server and
 * downloader for each test, and tests steer failures through the mutable `python` object and the
 * server's `moods`. The stored state, progress records, requests and files on disk are then
 * compared with what the install should leave. The last tests call the environment and readiness
 * helpers directly.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { OcrComponentProgress } from '#bridge/contract/ocr-components.ts';
import { hashFile, sha256 } from '#main/base/sha256.ts';
import { detectComponentSnapshot } from '#main/ocr/engines/torch/component-snapshot.ts';
import { startFileServer } from '#tests/helpers/ocr-components.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { COMPONENT_SOURCES } from '../component-sources.ts';
import { OCR_COMPONENT_MANIFEST, type OcrComponentManifestEntry } from '../download-manifest.ts';
import { OcrResourceService } from '../resource-service.ts';
import { OcrComponentDownloader } from './component-downloader.ts';
import { isEntryBootstrapReady, isEntryDownloadReady } from './entry-readiness.ts';
import { childEnv, type ProgramRunner, runProgram, VENV_PYTHON } from './python-environment.ts';
import { openDownloadStream } from './resumable-fetch.ts';

const ID = 'glm-ocr';
const SHIPPED = OCR_COMPONENT_MANIFEST.find(({ id }) => id === ID)!;
const HUB = `https://${COMPONENT_SOURCES.modelHubHost}/owner/model/resolve`;
/**
 * The last character of the path, 100,000 times over. The pinned address ends in the same
 * character, so the server can rebuild the content from the address alone.
 */
const contentOf = (path: string) => Buffer.alloc(100_000, path.at(-1));
const pinned = (path: string) => ({
  path,
  url: `${HUB}/${'0'.repeat(40)}/${path.at(-1)}`,
  sha256: sha256(contentOf(path)),
  sizeBytes: 100_000,
});
/**
 * Two files share one folder and the third has its own, so the downloads fall into two groups of
 * 200,000 and 100,000 bytes.
 */
const FILES = ['models/GLM-OCR/a', 'models/GLM-OCR/b', 'models/PP-DocLayoutV3/c'].map(pinned);

function touch(path: string, content: string | Buffer = ''): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

async function setUp(files = FILES) {
  const folder = await temporaryFolder();
  for (const name of ['ocr_runtime/python/python.exe', 'ocr_runtime/python/bin/python'])
    touch(join(folder, name));
  touch(join(folder, 'scripts/ocr/glmocr_torch.py'), 'print()');
  const server = await startFileServer(contentOf);
  // Changed by the tests after `setUp`. A call fails when `failsAt` equals one of its arguments,
  // and no call has the argument "nothing".
  const python = { calls: [] as string[], failsAt: 'nothing', output: '' };
  const runPython: ProgramRunner = async (_command, args) => {
    python.calls.push(args.join(' '));
    if (args.includes(python.failsAt)) return { code: 1, stdout: '', stderr: python.output };
    // Making the environment leaves an interpreter file behind, as the real command does, so that
    // a second download can find it.
    if (args[1] === 'venv') touch(join(dirname(args[2]), VENV_PYTHON));
    return { code: 0, stdout: '24.0\n', stderr: '' };
  };
  const progress: OcrComponentProgress[] = [];
  const downloader = new OcrComponentDownloader({
    componentRoot: () => folder,
    stateStore: new OcrResourceService(folder),
    manifestEntries: [{ ...SHIPPED, files }],
    platform: 'win32',
    arch: 'x64',
    // Free space that can't be told lets the check pass, whatever the disk of the test machine
    // holds.
    freeSpace: () => undefined,
    onProgress: (_id, record) => progress.push(record),
    bootstrapOptions: {
      resourcesPath: folder,
      runProgram: runPython,
      // Only the connection is redirected, by the last character of the path. The entry keeps its
      // pinned hub addresses, which it needs to count as ready.
      openStream: (url, ...rest) =>
        openDownloadStream(new URL(`/${url.pathname.at(-1)}`, server.origin), ...rest),
    },
  });
  const view = () => downloader.listComponents()[0];
  return { downloader, folder, componentDir: join(folder, ID, '1.0.0'), server, python, progress, view };
}

test('a cancelled install is taken up where it stopped, and ends in a component that the engine accepts', async () => {
  const { downloader, folder, componentDir, server, python, progress, view } = await setUp();
  // The first file is already complete, so it is never requested, and its 100,000 bytes count
  // towards the progress.
  touch(join(componentDir, FILES[0].path), contentOf('a'));
  server.moods.push('stall');
  const running = downloader.download(ID);
  expect(await downloader.download(ID)).toMatchObject({ errorCode: 'OCR_PKG_STATE' });
  // 100,000 bytes from the file on disk and 50,000 of the next one, where the server stalls.
  await expect.poll(() => progress.at(-1)?.receivedBytes).toBe(150_000);
  downloader.cancel(ID);
  expect(await running).toMatchObject({ errorCode: 'OCR_DOWNLOAD_CANCELED', suggestedAction: 'retry' });
  expect(await detectComponentSnapshot(join(folder, ID), ID)).toEqual({});

  // The right size with the wrong content, so only the digest gives it away. The partial file
  // beside it is one byte longer than the pinned size and can't be continued, so this file is
  // fetched from 0.
  touch(join(componentDir, FILES[2].path), contentOf('wrong'));
  touch(join(componentDir, `${FILES[2].path}.part`), Buffer.alloc(100_001));
  progress.length = 0;
  expect(await downloader.download(ID)).toMatchObject({ ok: true, version: '1.0.0' });
  expect(server.requests.map(String)).toEqual(['/b,0', '/b,50000', '/c,0']);
  expect(python.calls.filter((call) => call.startsWith('-m venv'))).toHaveLength(1);
  expect(python.calls.at(-2)).toMatch(/--index-url https:\S+cu128 --no-deps torch==2\.11\.0\+cu128$/);
  const phases = [...new Set(progress.map(({ phase }) => phase?.replace('bootstrap-', '')))];
  expect(phases).toEqual(['pip', 'weights', 'verify', 'layout', 'manifest']);
  // The second run starts from the same 150,000 bytes. The total covers the first group only; the
  // third file belongs to the "layout" phase.
  expect(progress[1]).toMatchObject({ resumedFromBytes: 150_000, totalBytes: 200_000 });
  expect((await detectComponentSnapshot(join(folder, ID), ID)).installed?.manifest.files).toHaveLength(4);
  expect(view().installed?.sha256).toBe(await hashFile(join(componentDir, 'manifest.json')));
  expect(readdirSync(join(folder, '.staging'))).toEqual([]);
});

// The outputs with two causes fix which one wins: a full disk over a refused connection, and that
// over a missing version. The first row fails before the install begins, so its state stays
// "not_installed".
test.each([
  ['-c', 'No module named venv', 'VENV_UNSUPPORTED', 'not_installed'],
  ['venv', 'Error', 'VENV_FAILED', 'failed'],
  ['--version', '', 'VENV_FAILED', 'failed'],
  ['install', 'Connection refused; NO SPACE left on device', 'DISK_FULL', 'failed'],
  ['install', 'Connection refused\nNo matching distribution found', 'PIP_NETWORK', 'failed'],
  ['install', 'No matching distribution found', 'PIP_VERSION_UNAVAILABLE', 'failed'],
  ['install', 'Killed', 'PIP_FAILED', 'failed'],
])('Python fails at %s with "%s": %s', async (failsAt, output, code, state) => {
  const { downloader, python, server, view } = await setUp();
  Object.assign(python, { failsAt, output });
  expect(await downloader.download(ID)).toMatchObject({ errorCode: `OCR_BOOTSTRAP_${code}` });
  // No request is made, because the model files wait until Python's part has succeeded.
  expect([view().state, server.requests]).toEqual([state, []]);
});

// The third file's address points to the content of the second, which has the same size, so the
// failure comes from the digest.
test('a file with another digest is dropped, and uninstalling clears what the failed install left', async () => {
  const { downloader, folder, componentDir, view } = await setUp([
    FILES[0],
    { ...FILES[2], url: FILES[1].url },
  ]);
  expect(await downloader.download(ID)).toMatchObject({
    errorCode: 'OCR_DOWNLOAD_SHA256_MISMATCH',
    failedStep: 'layout',
  });
  expect(readdirSync(dirname(join(componentDir, FILES[2].path)))).toEqual([]);
  expect(await downloader.uninstall(ID)).toMatchObject({
    registryCorrected: true,
    removedVersions: ['1.0.0'],
  });
  expect([view().state, existsSync(componentDir)]).toEqual(['not_installed', false]);

  rmSync(join(folder, 'ocr_runtime'), { recursive: true });
  expect(await downloader.download(ID)).toMatchObject({ errorCode: 'OCR_BOOTSTRAP_RUNTIME_MISSING' });
});

test('a path that climbs out stops its group before any request', async () => {
  // Three steps up from a folder two levels deep end outside the component. The sound first file
  // is in the same group and isn't requested either.
  const { downloader, server } = await setUp([FILES[0], pinned('models/GLM-OCR/../../../x')]);
  expect(await downloader.download(ID)).toMatchObject({ errorCode: 'OCR_BOOTSTRAP_WRITE_FAILED' });
  expect(server.requests).toEqual([]);
});

test('the user’s settings of Python and pip don’t reach the installer', async () => {
  // The names differ in case on purpose, since Windows ignores it: `pip_index_url` must be dropped
  // and `Temp` replaced. A real child process reports what it received.
  const env = childEnv(
    { pip_index_url: 'http://evil', PYTHONPATH: '/evil', Temp: '/evil', KEPT: '1' },
    '/own',
  );
  const { stdout } = await runProgram(process.execPath, ['-p', 'JSON.stringify(process.env)'], { env });
  expect(stdout).not.toContain('evil');
  expect(JSON.parse(stdout)).toMatchObject({
    KEPT: '1',
    TEMP: '/own',
    PIP_CONFIG_FILE: expect.stringMatching(/nul/),
  });
});

/**
 * Changes one thing in an otherwise fitting step, so a refusal can only come from that change.
 */
const withStep = (changes: object) => ({
  bootstrap: { ...SHIPPED.bootstrap!, pipSteps: [{ ...SHIPPED.bootstrap!.pipSteps[0], ...changes }] },
});

test.each<[string, Partial<OcrComponentManifestEntry>]>([
  ['a foreign index', withStep({ indexUrl: 'https://index.example/simple' })],
  ['plain transport', withStep({ indexUrl: `http://${COMPONENT_SOURCES.packageIndexHost}/simple` })],
  ['a lower bound', withStep({ requirements: ['torch>=2'] })],
  ['a branch', { files: [{ ...FILES[0], url: `${HUB}/main/a` }] }],
  ['a moving address', { url: 'https://files.example/Latest/a.zip' }],
  ['no digest', { files: [{ ...FILES[0], sha256: '' }] }],
])('an entry with %s is not put together', (_what, changes) => {
  expect(isEntryBootstrapReady({ ...SHIPPED, files: FILES, ...changes })).toBe(false);
});

// "ab" is no real digest, which is enough here: this check asks only that the digest isn't empty.
test.each([
  ['https://files.tavrin.example/a.zip', 'ab', true],
  ['https://files.tavrin.example/a.zip', '', false],
  ['https://files.INVALID/a.zip', 'ab', false],
  ['https://invalid/a.zip', 'ab', false],
  ['https://notinvalid/a.zip', 'ab', true],
  ['a.zip', 'ab', false],
])('a download from %s with digest "%s" is published: %s', (url, digest, isReady) => {
  expect(isEntryDownloadReady({ url, sha256: digest })).toBe(isReady);
});
