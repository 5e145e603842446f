import { median } from '#shared/numbers.ts';

// One line per measurement, always as a ratio against something measured in the same run: a bare figure
// in milliseconds says more about the machine than about the code.
export function reportRatio(name: string, value: number, aim: number): void {
  const verdict = value <= aim ? 'ok' : 'ABOVE THE AIM';
  console.log(`${name}: ${value.toFixed(2)} (aim: at most ${aim}) ${verdict}`);
}

/** In milliseconds. */
export async function timeOf(task: () => unknown): Promise<number> {
  const start = performance.now();
  await task();
  return performance.now() - start;
}

/** The median time in milliseconds of several runs of a task, after one run to warm up. */
export async function medianTime(runs: number, task: () => unknown): Promise<number> {
  await task();
  const times: number[] = [];
  for (let run = 0; run < runs; run++) times.push(await timeOf(task));
  return median(times);
}

/** Processor time in milliseconds: other programs on a busy machine don't count. */
export async function processorTime(task: () => unknown): Promise<number> {
  globalThis.gc?.();
  return processorTimeAsItIs(task);
}

/**
 * For tasks that take turns and leave as much garbage each. A forced collection takes the compiled code away with the objects
 * that it was made for, and what compiling it anew costs depends on how the work is cut up.
 */
async function processorTimeAsItIs(task: () => unknown): Promise<number> {
  const start = process.cpuUsage();
  await task();
  const { user, system } = process.cpuUsage(start);
  return (user + system) / 1000;
}

/** Says what a task costs against a plain way to do the same. They take turns, since a machine changes its pace. */
export async function reportAgainst(
  name: string,
  { rounds, aim }: { rounds: number; aim: number },
  task: () => unknown,
  plainly: () => unknown,
): Promise<void> {
  await plainly();
  await task();
  const ratios: number[] = [];
  while (ratios.length < rounds) ratios.push((await processorTime(task)) / (await processorTime(plainly)));
  reportRatio(name, median(ratios), aim);
}

const MOST_ROUNDS = 30;
const FEWEST_ROUNDS = 3;
const SHORTEST_TURN_MS = 100;
const MEASURED_MS = 20_000;
/** Beside other programs, the same work costs half as much again from one turn to the next. */
const DOUBTFUL_MS = 60_000;

const repeated = (task: () => unknown, times: number) => async () => {
  for (let run = 0; run < times; run++) await task();
};

/**
 * Says what a task costs on its whole input against a tenth of it; ten when the cost grows in step. Garbage is collected
 * now in the turn of the one, now in that of the other: single rounds lie a third apart, and the sum of thirty settles.
 */
export async function reportGrowth(
  name: string,
  { size, unit, aim }: { size: number; unit: string; aim: number },
  prepare: (size: number) => () => unknown,
): Promise<void> {
  const [short, long] = [prepare(size / 10), prepare(size)];
  /** It holds as much in the end as the long input: memory that is in use costs the collector time. */
  const tenTimesShort = async () => {
    const results: unknown[] = [];
    while (results.length < 10) results.push(await short());
  };
  // Both, or the long input alone would pay for code that is still being compiled.
  await long();
  await tenTimesShort();
  const times = Math.ceil(SHORTEST_TURN_MS / (await timeOf(long)));
  const [longTurn, shortTurn] = [repeated(long, times), repeated(tenTimesShort, times)];
  let [ofLong, ofShort] = [0, 0];
  const growth = () => (10 * ofLong) / ofShort;
  let enoughMs = MEASURED_MS;
  for (let round = 0; round < MOST_ROUNDS; round++) {
    if (round >= FEWEST_ROUNDS && ofLong + ofShort > enoughMs) {
      if (growth() <= aim || enoughMs === DOUBTFUL_MS) break;
      enoughMs = DOUBTFUL_MS;
    }
    ofLong += await processorTimeAsItIs(longTurn);
    ofShort += await processorTimeAsItIs(shortTurn);
  }
  reportRatio(`${name}, ${size} ${unit} against ${size / 10}`, growth(), aim);
}
