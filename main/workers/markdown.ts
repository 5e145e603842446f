// Reads and writes Markdown documents beside the application, which a long one would hold up.
import { parentPort, workerData } from 'node:worker_threads';
import { runMarkdownTask } from '#main/markdown/markdown-thread.ts';

parentPort?.postMessage(runMarkdownTask(workerData));
