// The process that runs the name model, and the threads inside it: both start here.
import { isMainThread, parentPort as threadPort, workerData } from 'node:worker_threads';
import { openModelThreads, serveModelThread } from '#main/engine/ner/model-threads.ts';
import { startNerWorker } from '#main/engine/ner/ner-worker.ts';
import { loadOnnxRuntime } from '#main/engine/ner/onnx-session.ts';
import { parentPort } from '#platform/utility-process.ts';

if (isMainThread) {
  const program = new URL(import.meta.url);
  startNerWorker(process.connected ? parentPort : undefined, {
    runtime: await loadOnnxRuntime(),
    openSession: (recipe) => openModelThreads(program, recipe),
  });
} else {
  await serveModelThread(threadPort!, workerData);
}
