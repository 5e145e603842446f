import { expect, onTestFinished, test, vi } from 'vitest';
import type { OcrDaemonStatus } from '#bridge/contract/ocr.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useAiJob } from '../job/ai-job.ts';
import { recognitionFailureCodeOf } from './ocr-wait.ts';
import { useDetectionQueue } from './queue.ts';

const DETECT = 'desensitization:detect-only';
const HOLD = 'ai-collab:hold-recognition';
const PATH = '/案件/照片.png';

function start(fileKind: 'image' | 'pdf', isForAssistant = true, backEnd: BackEnd = {}) {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const engine: { state: OcrDaemonStatus['state'] } = { state: 'initializing' };
  const page = startPage({
    'ocr:daemon-status': () => ({ ...engine }),
    [HOLD]: () => ({ success: false }),
    'ai-collab:clear-recognition-hold': () => ({ success: false }),
    ...backEnd,
  });
  const documents = useDocuments();
  documents.reviewing = true;
  if (isForAssistant) {
    documents.aiJobId = 'j';
    const sourceRequest = { kind: 'file', count: 1, paths: [PATH], autoEnterReview: true };
    const job = { jobId: 'j', workflow: 'secure_review', status: 'waiting_for_human_review', sourceRequest };
    useAiJob().aiCollabJob = job as AiCollabJobView;
  }
  const file = { name: '照片.png', path: PATH, size: 1, type: '.png', sourceRef: { id: 's', fileName: '' } };
  const [item] = documents.add([createBatchItem(file, fileKind)]);
  return { page, item, engine, done: useDetectionQueue().enqueue([item]) };
}

test('a scan for an assistant waits for the engine, and the assistant hears of it now and then', async () => {
  const { page, item, engine } = start('image');
  await vi.advanceTimersByTimeAsync(11_000);
  expect(item.streamMessage).toBe('识别引擎尚未就绪（已等待约 10 秒），就绪后自动继续');
  expect(page.calls(DETECT)).toEqual([]);
  expect(page.calls(HOLD).map(({ hold }) => hold)).toEqual([
    { ocrBackendState: 'initializing', waitedMs: 0, imageLike: true, retryCount: 0 },
    { ocrBackendState: 'initializing', waitedMs: 10_000, imageLike: true, retryCount: 0 },
  ]);
  engine.state = 'ready';
  await vi.advanceTimersByTimeAsync(2000);
  expect(page.calls(DETECT)).toHaveLength(1);
});

test('an engine that never comes is given up, and is what the assistant is told', async () => {
  const { item, done } = start('image');
  await vi.advanceTimersByTimeAsync(122_000);
  await done;
  expect([item.detectStatus, recognitionFailureCodeOf(item)]).toEqual([
    'error',
    'RECOGNITION_BACKEND_NOT_READY',
  ]);
});

test('a run that the engine broke off is repeated when it is back', async () => {
  const { page, item, engine } = start('pdf', true, {
    [DETECT]: () => ({ success: false, error: 'OCR识别失败', errorCode: 'OCR_PAGE_FAILED' }),
  });
  await vi.advanceTimersByTimeAsync(3000);
  expect([item.detectStatus, page.calls(DETECT).length]).toEqual(['detecting', 1]);
  engine.state = 'ready';
  await vi.advanceTimersByTimeAsync(2000);
  expect([item.detectStatus, page.calls(DETECT).length]).toEqual(['error', 2]);
});

test('the user’s own work does not wait', async () => {
  const { page } = start('image', false);
  await vi.advanceTimersByTimeAsync(0);
  expect(page.calls(DETECT)).toHaveLength(1);
});
