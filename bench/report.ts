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
  times.sort((a, b) => a - b);
  return times[Math.floor(times.length / 2)];
}
