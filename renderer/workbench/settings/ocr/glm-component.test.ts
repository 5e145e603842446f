/*
 * Drives the GLM component store against a simulated back end whose channels are answered by name.
 * The download test holds the answer back, sends one progress event in the meantime and then lets
 * the download end in success, cancellation or failure. The import test stops at the confirmation
 * and checks that nothing was sent.
 */
import { expect, test, vi } from 'vitest';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { useOcrEngineSettings } from './engine-settings.ts';
import { useGlmComponent } from './glm-component.ts';

/**
 * A refused component list leaves the store as it was, so the tests needn't supply components.
 */
const REFUSED = () => ({ ok: false, errorCode: 'OCR_PKG_STATE' }) as const;

test.each([
  [{ ok: true, id: 'glm-ocr', version: '1.2', installedAt: '' }, 'GLM-OCR 组件安装完成（v1.2）', '', [true]],
  [{ ok: false, errorCode: 'OCR_DOWNLOAD_CANCELED', message: '' }, '已取消下载', '', []],
  [{ ok: false, errorCode: 'OCR_DISK', message: '磁盘空间不足' }, '', '磁盘空间不足', []],
] as const)(
  'a download shows its progress, runs once and ends in %j',
  async (answer, feedback, failure, detections) => {
    const page = startPage({
      'ocr:component:list': REFUSED,
      'ocr:engine:detect': REFUSED,
      'ocr:engine:get': REFUSED,
      'ocr:engine-override:get': REFUSED,
      'ocr:quality:get': vi.fn().mockReturnValue({ ok: true, status: null }),
    });
    const glm = useGlmComponent();
    // The first call marks the store as running before it waits, so the second returns at once.
    const ended = Promise.all([glm.download(), glm.download()]);
    const download = await page.next('ocr:component:download');
    // Progress counts just while the download is unanswered, so the event has to come before
    // `answer`.
    page.send('ocr:component:progress', {
      id: 'glm-ocr',
      phase: 'bootstrap-weights',
      receivedBytes: 1,
      totalBytes: 4,
      resumedFromBytes: 0,
    });
    expect(glm.phaseText).toBe('正在下载模型权重 25%');
    download.answer(answer);
    await ended;
    expect(glm).toMatchObject({ running: null, phaseText: '', failure });
    expect(useOcrEngineSettings().feedback).toContain(feedback);
    // The engines are detected again after a successful installation, not after a cancellation or
    // a failure.
    expect(page.calls('ocr:engine:detect')).toEqual(detections);
  },
);

test('an offline package, whose programs will run, is imported only after a yes', async () => {
  const page = startPage({ 'ocr:component:list': REFUSED });
  const glm = useGlmComponent();
  const importing = glm.importPackage(new File([], '离线包.zip'));
  expect(useConfirmStore().active?.description).toContain('离线包内含程序');
  useConfirmStore().cancel();
  await importing;
  // After the refusal the store is idle again, ready for another attempt.
  expect([glm.running, page.calls('ocr:component:import-offline')]).toEqual([null, []]);
});
