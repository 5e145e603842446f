/*
 * Runs the name-model client against scripted processes, and in two tests against the real one. A
 * test gives startClient one script per process in order of launch; the launch callback builds a
 * FakeWorker from it, and the requests it received, its kill flag and the policy file on disk show
 * how work moved from DirectML to the CPU. Each test has a temporary folder of its own as the user
 * data path, and the client in the shared variable is disposed afterwards. The device policy is
 * also checked alone, without a process.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getUserDataPath, setUserDataPath } from '#main/base/paths.ts';
import { Emitter } from '#platform/emitter.ts';
import type { UtilityProcess, UtilityProcessEvents } from '#platform/types.ts';
import { NerRuntimePolicy } from './device-policy.ts';
import { NerProcessClient, type NerProcessClientOptions } from './ner-process-client.ts';
import { getSharedNerService, setNerService } from './ner-service.ts';
import type { NerProvider, NerRequest } from './protocol.ts';

const usual = getUserDataPath();
let folder: string;
let client: NerProcessClient | undefined;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ner-'));
  setUserDataPath(folder);
});
// The client goes first: its disposal still clears the attempt noted in the policy file, which
// lies in the folder that is deleted last. A client that a test has already disposed returns at
// once.
afterEach(() => {
  vi.unstubAllEnvs();
  client?.dispose();
  client = undefined;
  setUserDataPath(usual);
  rmSync(folder, { recursive: true });
});

/** Answers, or does to the process what a script says. */
type Script = (request: NerRequest, worker: FakeWorker) => unknown;

/**
 * Plays the process: it announces itself or exits, records what it is sent and answers as its
 * script says. A script's undefined means no answer, an Error means a refusal, and another value
 * is the result.
 */
class FakeWorker extends Emitter<UtilityProcessEvents> implements UtilityProcess {
  readonly pid = 1;
  readonly stdout = null;
  readonly stderr = null;
  readonly requests: NerRequest[] = [];
  killed = false;
  readonly provider: NerProvider;
  private readonly script: Script;
  private ready = false;

  constructor(provider: NerProvider, script: Script, starts: boolean) {
    super();
    this.provider = provider;
    this.script = script;
    // The constructor has to return before the client can listen, so the first event waits for a
    // microtask; emitted at once it would reach nobody.
    queueMicrotask(() => {
      if (starts) this.emit('message', { type: 'worker-ready', provider });
      else this.emit('exit', 3);
    });
  }

  postMessage(message: unknown): void {
    const request = message as NerRequest;
    this.requests.push(request);
    const { id, method } = request;
    queueMicrotask(() => {
      const result = this.script(request, this);
      if (result === undefined) return;
      const ok = !(result instanceof Error);
      // Readiness comes only with a successful init, and goes out in that same response.
      if (method === 'init' && ok) this.ready = true;
      this.emit('message', {
        type: 'response',
        id,
        ok,
        ...(ok ? { result } : { error: { message: result.message } }),
        readiness: { ready: this.ready, provider: this.provider },
      });
    });
  }

  /**
   * Only notes the call and emits no exit, so the client must settle what is pending by itself.
   */
  kill(): boolean {
    this.killed = true;
    return true;
  }
}

/** Processes that follow the scripts in the order in which they start; 'dead' ends before it is ready. */
function startClient(scripts: (Script | 'dead')[], options: NerProcessClientOptions = {}) {
  const workers: FakeWorker[] = [];
  client = new NerProcessClient({
    userDataPath: folder,
    directMlAvailable: true,
    launch: (_entry, { env }) => {
      // The number of processes launched so far picks the script: with two scripts given, a third
      // launch finds scripts[2] undefined and gets one that answers normally.
      const script = scripts[workers.length] ?? answering;
      const provider = env?.ONNX_FORCE_CPU === '1' ? 'cpu' : 'dml';
      const worker = new FakeWorker(provider, script === 'dead' ? answering : script, script !== 'dead');
      workers.push(worker);
      return worker;
    },
    ...options,
  });
  return { client, workers };
}

const answering: Script = ({ method }) => (method === 'init' ? true : []);
/**
 * Initialises, then leaves later requests open, so that a test can crash, time out or dispose with
 * work pending.
 */
const silent: Script = ({ method }) => (method === 'init' ? true : undefined);
const methodsOf = (worker: FakeWorker) => worker.requests.map(({ method }) => method);
const readPolicy = () => JSON.parse(readFileSync(join(folder, 'ner-runtime-policy.json'), 'utf8'));

test('a device that fails its health check hands the same request to the CPU', async () => {
  const { client, workers } = startClient([() => new Error('NER dml worker initialization failed')]);
  await expect(client.init()).resolves.toBe(true);
  expect(workers.map(({ provider, killed }) => [provider, killed])).toEqual([
    ['dml', true],
    ['cpu', false],
  ]);
  // Equal down to the id: the question itself is sent on, not a new one. As only an init has to
  // move, no additional init precedes it.
  expect(workers[1].requests).toEqual(workers[0].requests);
  expect(readPolicy()).toMatchObject({ directmlCircuitOpen: true, reason: 'worker_error_init' });
  expect(client.isReady()).toBe(true);
});

test('what was pending when the device crashed is asked once more, and fails when the CPU fails too', async () => {
  const { client, workers } = startClient([silent, silent]);
  await client.init();
  const answers = Promise.allSettled([client.predictFull('甲'), client.predictFull('乙')]);
  await expect.poll(() => workers[0].requests).toHaveLength(3);
  workers[0].emit('exit', 9);
  await expect.poll(() => workers[1]?.requests).toHaveLength(3);
  expect(methodsOf(workers[1])).toEqual(['init', 'predictFull', 'predictFull']);
  expect(readPolicy()).toMatchObject({ reason: 'directml_worker_exit_9' });
  // Both predictions are retries now, so this crash fails them instead of starting a third
  // process; that comes only with the next init.
  workers[1].emit('exit', 1);
  expect((await answers).map((answer) => answer.status === 'rejected' && answer.reason.message)).toEqual([
    'NER cpu worker exited with code 1',
    'NER cpu worker exited with code 1',
  ]);
  await expect(client.init()).resolves.toBe(true);
  expect(workers).toHaveLength(3);
});

test('a request that takes too long is tried on the CPU, once', async () => {
  const { client, workers } = startClient([silent, silent], { requestTimeoutMs: 30 });
  await client.init();
  await expect(client.predictFull('甲')).rejects.toThrow('NER CPU worker failed: timeout_predictFull');
  expect(workers.map(({ killed }) => killed)).toEqual([true, true]);
  expect(readPolicy().reason).toBe('timeout_predictFull');
});

test('a CPU process that quits quietly is replaced once, and never waits for itself', async () => {
  const quitting: Script = (_request, worker) => void worker.emit('exit', 0);
  const { client, workers } = startClient(
    [(request, worker) => (request.method === 'init' ? true : quitting(request, worker)), quitting],
    { directMlAvailable: false },
  );
  await client.init();
  // The first exit with code 0 earns the prediction a retry. The second process quits during the
  // init of that move, which counts as a retry itself, so the error reaches the caller and no
  // third start follows.
  await expect(client.predictFull('甲')).rejects.toThrow('NER cpu worker exited with code 0');
  expect(workers).toHaveLength(2);
  await expect(client.init()).resolves.toBe(true);
});

test('a device that does not even start leaves the work to the CPU', async () => {
  const { client, workers } = startClient(['dead']);
  await expect(client.init()).resolves.toBe(true);
  expect(workers.map(({ provider }) => provider)).toEqual(['dml', 'cpu']);
  expect(readPolicy().reason).toBe('directml_worker_start_failed');
});

test('a day after a failure the device gets another chance', async () => {
  // 25 hours lies just past the 24 after which a probe is due. The policy still names the CPU
  // then, but the client tries DirectML first.
  const failedAt = new Date(Date.now() - 25 * 3_600_000).toISOString();
  const state = { version: 1, mode: 'auto', directmlCircuitOpen: true, lastFailureAt: failedAt };
  writeFileSync(join(folder, 'ner-runtime-policy.json'), JSON.stringify(state));
  const { client, workers } = startClient([]);
  await client.init();
  expect(workers[0].provider).toBe('dml');
  expect(readPolicy()).toMatchObject({
    directmlCircuitOpen: false,
    reason: 'recovered-by-successful-directml-response',
  });
});

test('disposal ends everything, and a quit is no crash', async () => {
  const { client, workers } = startClient([silent]);
  const starting = client.init();
  // Comes while the process is still starting: init has launched it synchronously, but its ready
  // message waits in a microtask.
  client.dispose();
  await expect(starting).rejects.toMatchObject({ code: 'NER_CLIENT_DISPOSED' });
  expect(workers[0].killed).toBe(true);
  await expect(client.predict('甲')).rejects.toMatchObject({ code: 'NER_CLIENT_DISPOSED' });

  const second = startClient([silent]);
  await second.client.init();
  const pending = second.client.predict('甲');
  // Waits until the attempt is on disk; otherwise the check below that disposal removes it would
  // prove nothing.
  await expect.poll(() => readPolicy().activeAttempt?.stage).toBe('predict');
  second.client.dispose();
  await expect(pending).rejects.toThrow('disposed');
  expect(readPolicy()).not.toHaveProperty('activeAttempt');
  expect(readPolicy().directmlCircuitOpen).toBe(false);
});

test('callers that ask for the shared client meanwhile share its one initialisation', async () => {
  const failing: Script = () => new Error('no model');
  const { client, workers } = startClient([failing, answering], { directMlAvailable: false });
  setNerService(client);
  try {
    const answers = await Promise.all([getSharedNerService(), getSharedNerService(), getSharedNerService()]);
    expect(answers).toEqual([null, null, null]);
    // Three callers cause one init request; its failure gives each of them null, and the next call
    // tries again with the second script.
    expect(workers[0].requests).toHaveLength(1);
    await expect(getSharedNerService()).resolves.toBe(client);
    await expect(client.waitForReady(0)).resolves.toBe(true);
  } finally {
    setNerService(undefined);
  }
});

test('the policy chooses the device', () => {
  const file = join(folder, 'policy.json');
  const policyWith = (state: object) => {
    writeFileSync(file, JSON.stringify(state));
    return new NerRuntimePolicy(file);
  };
  const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();
  // State, chosen device, and whether a recovery probe is due. An unknown mode leaves DirectML
  // chosen, only the boolean true counts as an open circuit, the mode 'gpu' overrules an open one,
  // and a date that cannot be parsed makes the probe due at once.
  const cases: [object, NerProvider, boolean][] = [
    [{}, 'dml', false],
    [{ mode: 'something' }, 'dml', false],
    [{ mode: 'cpu' }, 'cpu', false],
    [{ mode: 'gpu', directmlCircuitOpen: true }, 'dml', false],
    [{ directmlCircuitOpen: 'true' }, 'dml', false],
    [{ directmlCircuitOpen: true, lastFailureAt: hoursAgo(23) }, 'cpu', false],
    [{ directmlCircuitOpen: true, lastFailureAt: hoursAgo(24) }, 'cpu', true],
    [{ directmlCircuitOpen: true, lastFailureAt: 'yesterday' }, 'cpu', true],
  ];
  for (const [state, provider, probes] of cases) {
    const policy = policyWith(state);
    expect([policy.resolveProvider(), policy.shouldProbeRecovery()], JSON.stringify(state)).toEqual([
      provider,
      probes,
    ]);
  }
  // An attempt still noted in the file means that the application ended during it, so it counts as
  // a DirectML failure.
  const interrupted = policyWith({ activeAttempt: { id: '1', stage: 'predictFull', startedAt: '' } });
  expect(interrupted.getState().reason).toBe('previous_directml_predictFull_incomplete');
  expect(interrupted.resolveProvider()).toBe('cpu');
  vi.stubEnv('ONNX_FORCE_CPU', '1');
  expect(policyWith({ mode: 'gpu' }).resolveProvider()).toBe('cpu');
});

test('the real process finds people, organisations and addresses, and comes back after a crash', async () => {
  client = new NerProcessClient({ userDataPath: folder });
  await expect(client.init()).resolves.toBe(true);
  const text = '原告李志强，住所地北京市海淀区中关村大街1号。被告北京华信科技有限公司。';
  const { entities, version } = await client.predict(text);
  expect(version).toBe('ner:cn-v3-int8');
  expect(entities.map(({ type, start, end }) => [type, text.slice(start, end)])).toEqual([
    ['name_cn', '李志强'],
    ['address', '北京市海淀区中关村大街1号'],
    ['org_name', '北京华信科技有限公司'],
  ]);
  const log = readFileSync(join(folder, 'ner-runtime.log'), 'utf8');
  // The pid is taken from the first log record that has one. SIGKILL leaves the process no chance
  // to quit in order.
  process.kill(Number(/"pid":(\d+)/.exec(log)![1]), 'SIGKILL');
  await expect.poll(() => client!.isReady()).toBe(false);
  await client.init();
  expect(await client.predictFull(text)).toHaveLength(3);
});

test('the model runtime keeps no record of this machine to report', async () => {
  const home = join(folder, 'home');
  mkdirSync(home);
  vi.stubEnv('HOME', home);
  // Without this variable, programs that follow the XDG convention put their cache under HOME,
  // where the listing below would show it.
  vi.stubEnv('XDG_CACHE_HOME', undefined);
  client = new NerProcessClient({ userDataPath: folder });
  await expect(client.init()).resolves.toBe(true);
  expect(readdirSync(home)).toEqual([]);
});
