// Writes a Word file as Markdown. The result is one JSON record on standard output; why there is none stands on
// standard error.
//
//   convert_markitdown --input FILE --max-output-bytes NUMBER --max-memory-bytes NUMBER
//
// The document decides how much memory the conversion takes, so it runs in a thread, and the process looks on.
import { readFile } from 'node:fs/promises';
import { exit, memoryUsage, resourceUsage, stderr, stdout } from 'node:process';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads';
import { codeOf, messageOf } from '#shared/errors.ts';

const FAILED = 1;
/** As the system reports a program that it ended for its memory. */
const OUT_OF_MEMORY = 137;
const WATCH_MS = 50;
const MIB = 1024 * 1024;
/** What the process takes beside the heap of the thread. */
const OWN_MEMORY_MIB = 100;
const LEAST_HEAP_MIB = 16;

function readCommandLine() {
  const { values } = parseArgs({
    options: {
      input: { type: 'string' },
      'max-output-bytes': { type: 'string' },
      'max-memory-bytes': { type: 'string' },
    },
  });
  const { input } = values;
  const outputBytes = Number(values['max-output-bytes']);
  const memoryBytes = Number(values['max-memory-bytes']);
  if (!input || !(outputBytes > 0) || !(memoryBytes > 0)) {
    throw new Error('--input, --max-output-bytes and --max-memory-bytes are required');
  }
  return { input, outputBytes, memoryBytes };
}

function convertInThread(input: string, memoryBytes: number): Promise<string> {
  const heapMib = Math.max(LEAST_HEAP_MIB, Math.floor(memoryBytes / MIB) - OWN_MEMORY_MIB);
  const thread = new Worker(fileURLToPath(import.meta.url), {
    workerData: input,
    resourceLimits: { maxOldGenerationSizeMb: heapMib },
  });
  return new Promise((resolve, reject) => {
    thread.once('message', resolve);
    thread.once('error', reject);
  });
}

async function run(): Promise<void> {
  const started = performance.now();
  const { input, outputBytes, memoryBytes } = readCommandLine();
  const watch = setInterval(() => {
    if (memoryUsage.rss() > memoryBytes) exit(OUT_OF_MEMORY);
  }, WATCH_MS);
  const markdown = await convertInThread(input, memoryBytes);
  clearInterval(watch);
  if (Buffer.byteLength(markdown) > outputBytes) throw new Error('The Markdown is longer than allowed');
  const durationMs = Math.round(performance.now() - started);
  const peakRssBytes = resourceUsage().maxRSS * 1024;
  stdout.write(JSON.stringify({ markdown, durationMs, peakRssBytes }), () => exit());
}

if (isMainThread) {
  try {
    await run();
  } catch (error) {
    const isOutOfMemory = codeOf(error) === 'ERR_WORKER_OUT_OF_MEMORY';
    stderr.write(`${messageOf(error)}\n`, () => exit(isOutOfMemory ? OUT_OF_MEMORY : FAILED));
  }
} else {
  const { convertWordFile } = await import('./lib/convert-word-file.ts');
  parentPort?.postMessage(convertWordFile(await readFile(workerData)));
}
