/*
 * Drives the service controller through its states with steps that finish only when a test says
 * so. The helper logs each step as it begins and keeps its promise open, so a test can halt
 * between check, create and publish, look at the state there, and then let the step succeed or
 * fail. Steps have to be ended in the order the controller begins them, because ending one first
 * waits for it to begin. The log then shows which steps ran, in what order, and which gateway was
 * stopped.
 */
import { expect, test } from 'vitest';
import { messageOf } from '#shared/errors.ts';
import type { GatewayRuntime } from './gateway-runtime.ts';
import { AiCollabServiceController, type ComponentCheck } from './service-controller.ts';

/** Each step waits until the test ends it. */
function controllerWithSteps() {
  const log: string[] = [];
  const ends = new Map<string, (failure?: Error) => void>();
  let failGateway = () => {};
  let created = 0;
  const stepEnds = (name: string) => {
    log.push(name);
    return new Promise<void>((resolve, reject) => {
      ends.set(name, (failure) => (failure ? reject(failure) : resolve()));
    });
  };
  const end = async (name: string, failure?: Error) => {
    // The controller reaches a step only after some promise callbacks, so the step may not have
    // begun yet. One that never begins fails the test here.
    await expect.poll(() => ends.has(name)).toBe(true);
    ends.get(name)?.(failure);
    // Without this, a second round of the same step would find the old, settled entry and end
    // nothing.
    ends.delete(name);
    // Lets the pending promise callbacks run, so that the controller has moved on when `end`
    // returns.
    await new Promise(setImmediate);
  };
  let check: ComponentCheck = { allowed: true };
  const controller = new AiCollabServiceController({
    check: async () => {
      await stepEnds('check');
      return check;
    },
    create: async (onFailure) => {
      const number = ++created;
      // Set before the wait, so a gateway can also break while it is still being created.
      failGateway = onFailure;
      await stepEnds('create');
      return {
        publish: () => stepEnds('publish'),
        stop: async () => void log.push(`stop ${number}`),
      } as GatewayRuntime;
    },
    report: (error) => void log.push(`failed: ${messageOf(error)}`),
  });
  const refuse = (code: string) => {
    check = code ? { allowed: false, code, message: '组件缺失' } : { allowed: true };
  };
  // `fail` looks up `failGateway` when it is called; handing out the variable itself would give
  // the empty function it starts with.
  return { controller, log, end, refuse, fail: () => failGateway() };
}

const stateOf = (controller: AiCollabServiceController) => {
  const { state, code, allowed } = controller.getSnapshot();
  // Checked at every look: the service is allowed, and the gateway handed out, in the ready state
  // and in no other.
  expect(allowed).toBe(state === 'ready');
  expect(controller.getGateway() !== undefined).toBe(allowed);
  return code ? `${state} ${code}` : state;
};

test('the service is ready once it is checked, created and published, and again after a refusal or a break', async () => {
  const { controller, log, end, refuse, fail } = controllerWithSteps();
  expect(stateOf(controller)).toBe('checking MCP_CHECKING');
  refuse('MCP_COMPONENT_MISSING');
  const refused = controller.start();
  await end('check');
  await refused;
  expect(stateOf(controller)).toBe('error MCP_COMPONENT_MISSING');

  refuse('');
  // The second call joins the start under way, so the log gains one check and not two.
  const starts = [controller.start(), controller.start()];
  await end('check');
  expect(stateOf(controller)).toBe('starting MCP_STARTING');
  await end('create');
  expect(stateOf(controller)).toBe('starting MCP_STARTING');
  await end('publish');
  await Promise.all(starts);
  await controller.start();
  expect(stateOf(controller)).toBe('ready');
  expect(log).toEqual(['check', 'check', 'create', 'publish']);

  fail();
  expect(controller.getSnapshot().message).toBe('本机 AI 协作服务已中断，请重试。');
  const retried = controller.start();
  for (const name of ['check', 'create', 'publish']) await end(name);
  await retried;
  expect(stateOf(controller)).toBe('ready');
  // The first four entries belong to the earlier starts. The broken gateway is stopped before the
  // new check begins, because a start waits for a stop under way.
  expect(log.slice(4)).toEqual(['stop 1', 'check', 'create', 'publish']);
});

// A failed create leaves no gateway to stop, while a failed publish leaves one that has to be
// taken down.
test.each([
  ['create', 'error MCP_GATEWAY_FAILED', []],
  ['publish', 'error MCP_DISCOVERY_FAILED', ['stop 1']],
])('a failure to %s is told, and leaves nothing that serves', async (failing, state, stops) => {
  const { controller, log, end } = controllerWithSteps();
  const started = controller.start();
  for (const name of ['check', 'create', 'publish']) {
    await end(name, name === failing ? new Error(name) : undefined);
    if (name === failing) break;
  }
  await started;
  expect(stateOf(controller)).toBe(state);
  expect(log).toContain(`failed: ${failing}`);
  expect(log.filter((entry) => entry.startsWith('stop'))).toEqual(stops);
});

test('a gateway that breaks while it is published gives way to a new one for whoever has asked meanwhile', async () => {
  const { controller, log, end, fail } = controllerWithSteps();
  const first = controller.start();
  await end('check');
  await end('create');
  // Joins the first start at revision 0. `fail` raises the revision to 1, so once the first start
  // is over this call sees the difference and starts anew; the first caller doesn't.
  const second = controller.start();
  fail();
  await end('publish');
  await first;
  for (const name of ['check', 'create', 'publish']) await end(name);
  await second;
  expect(stateOf(controller)).toBe('ready');
  expect(log.at(-1)).toBe('publish');
  expect(log).not.toContain('stop 2');
});

test('a stop waits for no check, takes down what is being created, and is final', async () => {
  const checking = controllerWithSteps();
  const unfinished = checking.controller.start();
  await expect.poll(() => checking.log).toEqual(['check']);
  // During a check `stop` has nothing to wait for. When the check ends later, the start finds
  // itself overtaken and returns before create.
  await checking.controller.stop();
  await checking.end('check');
  await unfinished;
  expect(checking.log).toEqual(['check']);

  const { controller, log, end } = controllerWithSteps();
  void controller.start();
  await end('check');
  // Here a gateway is on its way, so `stop` waits for the start, which stops the new gateway
  // itself instead of publishing it.
  const stopped = controller.stop();
  await end('create');
  await stopped;
  await controller.start();
  expect(stateOf(controller)).toBe('stopped MCP_STOPPED');
  expect(log).toEqual(['check', 'create', 'stop 1']);
});
