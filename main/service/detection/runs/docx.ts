import { prepareMasking } from '#main/office/masking/script-bridge.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { type DetectionRunResult, type DetectionTask, documentOptions } from './detection-run.ts';

/** Old Word and WPS files come as the DOCX into which they were converted. */
export async function detectDocx(task: DetectionTask): Promise<DetectionRunResult> {
  const { engine, rules, events, fileName, bytes, request, cancelSignal } = task;
  events.progress({ fileName, type: 'start', stage: 'read', percent: 0, message: '正在获取全部文字信息' });
  const result = await engine.processDocx(bytes, fileName, {
    ...documentOptions(task),
    mode: 'detect-only',
    // Reading the pictures takes far longer than the text; the page asks for it separately.
    skipImageOcr: request.recognizeDocxImages !== true,
    onProgress: (progress) => events.progress({ ...progress, fileName }),
    onPageProcessed: (page) => {
      try {
        events.page({ ...page, fileName, matches: rules.applyToStreamed(page.matches) });
      } catch {
        // The findings come with the answer as well.
      }
    },
  });
  // The pipeline answers a cancellation as a failed result.
  throwIfAborted(cancelSignal);
  // Once the answer is on its way.
  setImmediate(prepareMasking);
  events.progress({
    fileName,
    type: 'done',
    stage: 'finalize',
    percent: 100,
    message: '已完成辅助识别，您可以开启人工核查',
  });
  return { result };
}
