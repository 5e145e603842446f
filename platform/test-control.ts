// Lets an end-to-end test stand in for the user: it answers dialogs, and sees which links and files would have
// been opened. Answers and requests are files in a folder that the test names, because blocking dialogs need
// them while the event loop stands still. The user's run ignores all of it.
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { sleep } from '#shared/sleep.ts';
import { environment } from './environment.ts';

const ANSWER_TIME_MS = 30_000;
const LOOK_EVERY_MS = 20;

export interface TestControl {
  isHeadless: boolean;
  browserSwitches: string[];
  /** Notes what the user would have seen; answers what the test has put in the queue. */
  ask(kind: string, request: object): Promise<unknown>;
  askBlocking(kind: string, request: object): unknown;
  note(kind: string, request: object): void;
}

let control: TestControl | undefined;

/** Asked at each use: this file is loaded before the kind of run is settled. */
export function getTestControl(): TestControl | undefined {
  const folder = environment.MORVEK_TEST_CONTROL;
  if (!folder) return undefined;
  control ??= createTestControl(folder);
  return control;
}

function createTestControl(folder: string): TestControl {
  const answers = join(folder, 'answers');
  mkdirSync(answers, { recursive: true });

  const note = (kind: string, request: object) => {
    const plain = { ...request, parent: undefined };
    appendFileSync(join(folder, 'asked'), `${JSON.stringify({ kind, ...plain })}\n`);
  };
  const takeAnswer = () => {
    const name = readdirSync(answers)
      .filter((item) => item.endsWith('.json'))
      .sort()[0];
    if (!name) return undefined;
    const answer = readFileSync(join(answers, name), 'utf8');
    rmSync(join(answers, name));
    return { value: JSON.parse(answer) as unknown };
  };
  const tooLate = (kind: string) => new Error(`The test left a ${kind} unanswered.`);

  return {
    isHeadless: !existsSync(join(folder, 'show-windows')),
    browserSwitches: ['--remote-debugging-port=0'],
    note,
    async ask(kind, request) {
      note(kind, request);
      for (const end = Date.now() + ANSWER_TIME_MS; Date.now() < end; ) {
        const answer = takeAnswer();
        if (answer) return answer.value;
        await sleep(LOOK_EVERY_MS);
      }
      throw tooLate(kind);
    },
    askBlocking(kind, request) {
      note(kind, request);
      const clock = new Int32Array(new SharedArrayBuffer(4));
      for (const end = Date.now() + ANSWER_TIME_MS; Date.now() < end; ) {
        const answer = takeAnswer();
        if (answer) return answer.value;
        Atomics.wait(clock, 0, 0, LOOK_EVERY_MS);
      }
      throw tooLate(kind);
    },
  };
}
