/*
 * Runs the MinerU engine through its service with real child processes. Two small Node scripts,
 * written to a temporary home, play the command line and the parse server, and a test describes
 * the faults it wants in a JSON file there. The command-line script reads that file at its start
 * and writes it back with its answer, so the file also carries counts and paths from one call to
 * the next and lets a test check them afterwards. The manager of the parse server is the real one,
 * given short waits and its own way to spawn.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { standInRunner as runner, standInEngineService } from '#tests/helpers/ocr-stand-ins.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { commonMinerUExePaths } from './discovery.ts';
import { DefaultMineruParseServerManager } from './parse-server.ts';
import {
  defaultMineruParseServerProbe,
  defaultMineruParseServerSpawn,
  findFreePort,
  type MineruServerProcess,
} from './server-host.ts';

/** Its state, and the faults that a test asks for, are one file in its home. */
const MINERU = `
const fs = require('node:fs');
const home = process.env.MINERU_HOME;
const state = JSON.parse(fs.readFileSync(home + '/state.json'));
const { version = '4.2.2', tier = 'basic', text = '原告张三，住北京市海淀区', bbox = [0.1, 0.2, 0.5, 0.25] } = state;
const args = process.argv.slice(2);
function answer(value, status = 0) {
  fs.writeFileSync(home + '/state.json', JSON.stringify(state));
  console.log(typeof value === 'string' ? value : JSON.stringify(value));
  process.exitCode = status;
}
if (args[0] === '--version') answer('mineru, version ' + version);
else if (state.refusal) answer(state.refusal, 1);
else if (args[0] === 'config') answer((state[args[2].split('.').pop()] = args[3]));
else if (args[1] === 'start') answer((state.starts = (state.starts ?? 0) + 1));
else if (args[1] === 'status') {
  answer({ parse_server: { local: { mode: state.mode, url: state.self_hosted_url, healthy: !state.deaf } } });
} else if (state.errors?.length) answer({ error: { code: state.errors.shift() } }, 1);
else {
  const folder = home + '/doclib/parsed/ab/abcdef/' + tier;
  const content = [{ content: text }, { type: 'image_body', content: 'x.png' }];
  const blocks = [{ type: 'text', bbox, content }, { type: 'image', bbox, content: 'y.png' }];
  fs.mkdirSync(folder, { recursive: true });
  fs.writeFileSync(folder + '/1.json', JSON.stringify({ schema: 'docvortex.middle', pages: [{ blocks }] }));
  fs.writeFileSync((state.output = args.at(-1)), text);
  answer({ parse: { status: 'done', sha256: 'abcdef', tier } });
}`;

/**
 * The manager passes `--host H --port P`, so after node and the script the host is argv[3] and the
 * port argv[5]. It gives the tier list on whatever path is asked, which is enough for the health
 * probe.
 */
const SERVER = `
const [host, port] = [process.argv[3], process.argv[5]];
if (JSON.parse(require('node:fs').readFileSync(process.env.MINERU_HOME + '/state.json')).crash) process.exit(1);
const tiers = JSON.stringify({ data: [{ id: 'basic', current_model: 'mineru-4' }] });
require('node:http').createServer((_, response) => response.end(tiers)).listen(port, host);`;

/**
 * The faults become the first state.json, so `{}` means a MinerU that works. The readiness limit
 * is long by default to keep a slow machine from failing a test; a test of that limit passes its
 * own.
 */
async function withMineru(faults: object = {}, readinessTimeoutMs = 180_000) {
  const home = await temporaryFolder();
  writeFileSync(join(home, 'state.json'), JSON.stringify(faults));
  writeFileSync(join(home, 'mineru.cjs'), MINERU);
  writeFileSync(join(home, 'server.cjs'), SERVER);
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  // The size matters to the first test: fractions of the page are multiplied by 1000 and 800.
  await sharp({ create: { width: 1000, height: 800, channels: 3, background: 'white', noise } }).toFile(
    join(home, 'page.jpg'),
  );
  const env = { MINERU_HOME: home, MORVEK_MINERU_EXE: join(home, 'mineru.cjs') };
  const servers: MineruServerProcess[] = [];
  // A port chosen by the system keeps the manager from finding a real server on 8000 and reusing
  // it.
  const defaultPort = await findFreePort(0);
  // Managers made here share home and default port but not their handle, so a second one behaves
  // like another program that meets the same server.
  const newManager = () =>
    new DefaultMineruParseServerManager({
      runner,
      env,
      // The manager looks for `mineru-api` beside the given executable. That file isn't in the
      // temporary home, so the check has to be told that it is.
      exists: () => true,
      defaultPort,
      readinessTimeoutMs,
      pollIntervalMs: 20,
      // The command found by the manager is dropped and Node runs the server script instead; host,
      // port and environment are passed on as they came.
      spawn: (_command, args, serverEnv) => {
        const server = defaultMineruParseServerSpawn(
          process.execPath,
          [join(home, 'server.cjs'), ...args],
          serverEnv,
        );
        servers.push(server);
        return server;
      },
    });
  const { service, settings, dispatch } = standInEngineService(home, {
    env,
    mineruParseServer: newManager(),
  });
  // Registered before the test's own expectations run, so that a failing one doesn't leave the
  // server process behind.
  onTestFinished(() => service.stopMineruParseServer());
  settings.persistEngineSetting('mineru');
  return {
    service,
    servers,
    newManager,
    exe: env.MORVEK_MINERU_EXE,
    read: async () => (await dispatch(['page.jpg']))[0],
    state: () => JSON.parse(readFileSync(join(home, 'state.json'), 'utf8')),
  };
}

test('starts one server, gives boxes in pixels, and leaves neither output file nor process', async () => {
  const { service, servers, newManager, exe, read, state } = await withMineru();
  const result = await read();
  expect(result.meta).toMatchObject({ effectiveEngine: 'mineru', mineruTier: 'basic', qualityDpi: 300 });
  // The default box 0.1, 0.2, 0.5, 0.25 on 1000×800 pixels gives left 100, top 160, right 500 and
  // bottom 200, written as four corners clockwise from the top left.
  expect(result.texts.map(({ text, bbox }) => [text, bbox.join(' ')])).toEqual([
    ['原告张三，住北京市海淀区', '100,160 500,160 500,200 100,200'],
  ]);
  // The script noted the path given after `-o`. It lay in a work folder that is gone once the
  // parse is over.
  expect(existsSync(state().output)).toBe(false);
  await read();
  // The second read finds the kept handle healthy by its probe, so it doesn't run `server start`
  // again.
  expect(state().starts).toBe(1);

  // Without a handle of its own this manager has to prepare, which runs `server start` a second
  // time. The two calls share that one preparation, hence 2 starts and not 3, and the server on
  // the default port is reused.
  const other = newManager();
  const handles = await Promise.all([other.ensureReady(exe), other.ensureReady(exe)]);
  expect(handles).toMatchObject([{ source: 'reused' }, { source: 'reused' }]);
  expect([servers.length, state().starts]).toEqual([1, 2]);
  other.stop();
  // The other manager didn't spawn the server, so its stop() has no process to kill.
  expect(await defaultMineruParseServerProbe(handles[0].url, 30_000)).toMatchObject({ healthy: true });
  service.stopMineruParseServer();
  await expect.poll(() => servers[0].exited).toBe(true);
});

test('mends a stopped service, and forces a restart only once', async () => {
  // The first parse gets server_not_running and leads to `server start`; the second gets no_engine
  // and leads to the forced preparation; the third succeeds.
  const mended = await withMineru({ errors: ['server_not_running', 'no_engine'] });
  expect((await mended.read()).meta.effectiveEngine).toBe('mineru');
  const broken = await withMineru({ errors: ['no_engine', 'no_engine', 'no_engine'] });
  expect((await broken.read()).engineFallback?.reason).toBe('OTHER');
  expect((await broken.read()).engineFallback?.reason).toBe('OTHER');
  // The first read uses one start to prepare and one for the forced preparation, and takes two of
  // the errors. The second read meets the third error and gives up, because the channel remembers
  // its forced restart.
  expect(broken.state().starts).toBe(2);
});

// A refusal makes the commands other than `--version` exit with status 1, so discovery still
// succeeds and the fault shows in the preparation. The box of 72 and more is in points, which the
// conversion to pixels rejects.
test.each([
  [{ version: '4.2.3' }, /^MINERU_VERSION_UNSUPPORTED/],
  [{ tier: 'flash' }, /^MINERU_TIER_FLASH/],
  [{ text: '原告张三' }, /^MINERU_LOW_QUALITY/],
  [{ bbox: [72, 72, 300, 90] }, /^OTHER$/],
  [{ refusal: { error: { code: 'invalid_doclib_token' } } }, /^MINERU_DOCLIB_TOKEN_MISMATCH: doclib/],
  [{ refusal: 'is owned by another doclib server process (reported PID 47)' }, /HOME_BUSY.*（PID 47）/],
  [{ refusal: 'no' }, /^MINERU_DOCLIB_START_FAILED\(EXIT_NONZERO\)/],
  [{ crash: true }, /^MINERU_PARSE_SERVER_START_FAILED/],
])('falls back on %j', async (faults, reason) => {
  const { read } = await withMineru(faults);
  expect((await read()).engineFallback?.reason).toMatch(reason);
});

test('ends a server that MinerU never takes up', async () => {
  // With a limit of 0 the manager still asks for the status once, gets `healthy: false` and gives
  // up. By then its server is running, so the failed preparation has to end it.
  const { read, servers } = await withMineru({ deaf: true }, 0);
  expect((await read()).engineFallback?.reason).toMatch(/^MINERU_PARSE_SERVER_NOT_READY/);
  await expect.poll(() => servers[0].exited).toBe(true);
});

test('looks in the newest Python first', () => {
  // Python27 doesn't fit the pattern, the lower-case name does, and 312 counts as newer than 39
  // because the digits are compared as numbers.
  const listDir = (folder: string) => (folder === '/p' ? ['Python39', 'Python27', 'python312'] : []);
  expect(commonMinerUExePaths({ ProgramFiles: '/p' }, listDir)).toEqual(
    ['python312', 'Python39'].map((name) => join('/p', name, 'Scripts', 'mineru.exe')),
  );
});
