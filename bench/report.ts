import { readFileSync } from 'node:fs';
import { median } from '#shared/numbers.ts';

// One line per measurement, always as a ratio against something measured in the same run: a bare figure
// in milliseconds says more about the machine than about the code.
export function reportRatio(name: string, value: number, aim: number): void {
  const verdict = value <= aim ? 'ok' : 'ABOVE THE AIM';
  console.log(`${name}: ${value.toFixed(2)} (aim: at most ${aim}) ${verdict}`);
}

/** The median time in milliseconds of several runs of a task, after one run to warm up. */
export async function medianTime(runs: number, task: () => unknown): Promise<number> {
  await task();
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const start = performance.now();
    await task();
    times.push(performance.now() - start);
  }
  return median(times);
}

/** Processor time in milliseconds: other programs on a busy machine don't count. */
async function processorTime(task: () => unknown): Promise<number> {
  globalThis.gc?.();
  const start = process.cpuUsage();
  await task();
  const { user, system } = process.cpuUsage(start);
  return (user + system) / 1000;
}

/** With the time of the programs that the task starts. Only Linux counts them. */
export async function totalProcessorTime(task: () => unknown): Promise<number> {
  const start = programTime();
  const own = await processorTime(task);
  return own + programTime() - start;
}

/** Of all programs that we started and that have ended, in milliseconds. */
function programTime(): number {
  // 4711 (node) S 4710 4711 ...: the name may hold blanks, and what is wanted stands in the fields 16 and 17.
  const fields = readFileSync('/proc/self/stat', 'utf8').split(') ')[1].split(' ');
  return 10 * (Number(fields[13]) + Number(fields[14]));
}

/** Says what a task costs on its whole input against a tenth of it; ten when the cost grows in step. */
export async function reportGrowth(
  name: string,
  { size, unit, aim, rounds }: { size: number; unit: string; aim: number; rounds: number },
  prepare: (size: number) => () => unknown,
): Promise<void> {
  const [short, long] = [prepare(size / 10), prepare(size)];
  // Ten times in a row, so that the short input bears its share of garbage collection.
  const tenTimesShort = async () => {
    const results: unknown[] = [];
    while (results.length < 10) results.push(await short());
  };
  await tenTimesShort();
  const ratios: number[] = [];
  for (let round = 0; round < rounds; round++) {
    ratios.push((10 * (await processorTime(long))) / (await processorTime(tenTimesShort)));
  }
  reportRatio(`${name}, ${size} ${unit} against ${size / 10}`, median(ratios), aim);
}
