// The page's line to the back end against a bare WebSocket between the same two programs.
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { WebSocketServer } from 'ws';
import type { BrowserWindow } from '#platform/browser-window.ts';
import { Browser } from '#platform/host/browser.ts';
import { findBrowser } from '#platform/host/find-browser.ts';
import { reportRatio } from './report.ts';

const AIM = 1.5;

interface Times {
  roundTrip: number;
  bytes: number;
  records: number;
}

/** Runs in the page. `echo` sends a value and resolves to the same value from the other side. */
async function measure(echo: (value: unknown) => Promise<unknown>): Promise<Times> {
  const median = async (runs: number, task: () => Promise<unknown>) => {
    const times: number[] = [];
    for (let run = 0; run < runs; run++) {
      const start = performance.now();
      await task();
      times.push(performance.now() - start);
    }
    return times.sort((a, b) => a - b)[Math.floor(runs / 2)];
  };
  const bytes = new Uint8Array(20 * 1024 * 1024);
  const records = Array.from({ length: 30_000 }, (_, index) => ({
    id: `match-${index}`,
    text: '北京市朝阳区人民法院',
    start: index * 12,
    end: index * 12 + 10,
    boxes: [{ x: index / 7, y: 1.5, width: 20, height: 9 }],
  }));
  // The first messages find both programs cold.
  for (let call = 0; call < 200; call++) await echo(1);
  return {
    roundTrip: await median(20, async () => {
      for (let call = 0; call < 50; call++) await echo({ number: 1, text: 'small' });
    }),
    bytes: await median(7, () => echo(bytes)),
    records: await median(7, () => echo(records)),
  };
}

/** The least that any such line has to do: one request at a time, records as JSON. */
function bareEcho(address: string): Promise<(value: unknown) => Promise<unknown>> {
  const socket = new WebSocket(address);
  socket.binaryType = 'arraybuffer';
  return new Promise((ready) => {
    const echo = (value: unknown) =>
      new Promise((resolve) => {
        socket.onmessage = ({ data }) =>
          resolve(typeof data === 'string' ? JSON.parse(data) : new Uint8Array(data));
        socket.send(value instanceof Uint8Array ? (value as Uint8Array<ArrayBuffer>) : JSON.stringify(value));
      });
    socket.onopen = () => ready(echo);
  });
}

async function measureBare(): Promise<Times> {
  const server = createServer((_request, response) => response.end('<title>bare</title>'));
  const sockets = new WebSocketServer({ server, perMessageDeflate: false });
  sockets.on('connection', (socket) => {
    // The back end has to read records in order to use them.
    socket.on('message', (data: Buffer, isBinary) =>
      socket.send(isBinary ? data : JSON.stringify(JSON.parse(data.toString()))),
    );
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  // The same browser with the same switches, without the layer's window around the page.
  const profile = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  const firstAddress = `http://127.0.0.1:${port}/`;
  const ignore = () => undefined;
  const browser = await Browser.start(
    {
      program: findBrowser()!,
      profile,
      firstAddress,
      hostRules: '',
      cookies: [],
      switches: [],
      isHeadless: true,
    },
    { onEnd: ignore, onGpuGone: ignore, onStrayPage: ignore },
  );
  const session = await browser.openWindow(firstAddress);
  const loaded = new Promise<void>((resolve) =>
    session.listen(({ method }) => method === 'Page.loadEventFired' && resolve()),
  );
  await Promise.all([session.send('Page.enable'), session.send('Runtime.runIfWaitingForDebugger'), loaded]);
  const expression = `(async () => (${measure})(await (${bareEcho})('ws://127.0.0.1:${port}')))()`;
  const answer = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  await browser.close();
  server.close();
  rmSync(profile, { recursive: true, force: true, maxRetries: 10 });
  return answer.result.value as Times;
}

declare module '#bridge/contract.ts' {
  interface RequestMap {
    'bench:echo'(value: unknown): unknown;
  }
}

async function measureBridge(): Promise<Times> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  process.env.MORVEK_TEST_CONTROL = join(folder, 'control');
  // Only now: the layer looks at its surroundings when it is loaded.
  const { app } = await import('#platform/app.ts');
  const { handle } = await import('#platform/channels.ts');
  const { createWindow } = await import('#platform/windows.ts');
  app.setUserDataPath(folder);
  handle('bench:echo', (_page, value) => value);
  await app.whenReady();
  const window = createWindow({ title: 'bench', width: 1280, height: 800, bridge: true });
  await window.loadFile('index.html');
  const script = `(${measure})((value) => window.ipc.invoke('bench:echo', value))`;
  const times = (await (window as BrowserWindow).evaluate(script)) as Times;
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  return times;
}

const bare = await measureBare();
const bridge = await measureBridge();
reportRatio('Bridge round trip / bare WebSocket', bridge.roundTrip / bare.roundTrip, AIM);
reportRatio('Bridge with 20 MB of bytes / bare WebSocket', bridge.bytes / bare.bytes, AIM);
reportRatio('Bridge with 30,000 records / bare WebSocket', bridge.records / bare.records, AIM);
console.log(
  Object.entries(bridge)
    .map(([name, time]) => `${name} ${time.toFixed(1)} ms`)
    .join(', '),
);
const { app } = await import('#platform/app.ts');
app.quit();
