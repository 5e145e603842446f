// The engine, the quality tier and the folder of components. They belong to the machine, not to a profile.
import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import type {
  OcrComponentRootView,
  OcrEngineFallback,
  OcrFailure,
  OcrQualityTierStatus,
} from '#bridge/contract/ocr.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { messageOf } from '#shared/errors.ts';
import { OCR_ENGINE_CHOICE_LABELS, type OfferedEngine, tierLabel } from './engine-views.ts';

export const reasonOf = ({ message, errorCode }: OcrFailure): string => message || errorCode || '未知错误';

/** A request that fails outright is answered like one that the back end refused. */
export const answerOf = <Answer>(
  request: Answer | Promise<Answer>,
  errorCode = '',
): Promise<Answer | OcrFailure> =>
  Promise.resolve(request).catch((error) => ({ ok: false, errorCode, message: messageOf(error) }));

export const useOcrEngineSettings = defineStore('ocr-engine-settings', () => {
  /** A page may bring its own. */
  const ocr = shallowRef(pelno().ocr);
  const hasStatus = shallowRef(false);
  const statusError = shallowRef('');
  const quality = shallowRef<OcrQualityTierStatus | null>(null);
  const override = shallowRef('auto');
  const fallbacks = shallowRef<readonly OcrEngineFallback[]>([]);
  const root = shallowRef<OcrComponentRootView | null>(null);
  const feedback = shallowRef('');
  const reading = shallowRef(false);
  const saving = shallowRef(false);
  const detecting = shallowRef(false);
  const rootBusy = shallowRef(false);
  const engine = computed(() => (override.value === 'auto' ? 'cpu_paddle' : override.value));

  async function alone(flag: { value: boolean }, work: () => Promise<unknown>): Promise<void> {
    if (flag.value) return;
    flag.value = true;
    await work().finally(() => {
      flag.value = false;
    });
  }

  async function read(): Promise<void> {
    reading.value = true;
    const status = await answerOf(ocr.value.engineGet());
    statusError.value = status.ok ? '' : `引擎状态读取失败：${reasonOf(status)}`;
    if (status.ok) fallbacks.value = status.recentEngineFallbacks;
    const tier = await answerOf(ocr.value.qualityGet());
    if (tier.ok) quality.value = tier.status;
    else feedback.value = `质量档状态读取失败：${reasonOf(tier)}`;
    const chosen = await answerOf(ocr.value.engineOverrideGet());
    if (chosen.ok) override.value = chosen.value;
    hasStatus.value ||= status.ok;
    reading.value = false;
  }

  async function readRoot(): Promise<void> {
    const answer = await answerOf(ocr.value.componentRootGet());
    if (answer.ok) root.value = answer.view;
  }

  /** The back end remembers what it found on the machine until it is told to look again. */
  async function refresh(): Promise<void> {
    await answerOf(ocr.value.engineDetect(true));
    await read();
  }

  const chooseEngine = (id: OfferedEngine) =>
    alone(saving, async () => {
      if (id === engine.value) return;
      const answer = await answerOf(ocr.value.engineOverrideSet(id));
      if (answer.ok) override.value = id;
      feedback.value = answer.ok
        ? `已切换识别引擎：${OCR_ENGINE_CHOICE_LABELS[id]}。下一份文档起生效。`
        : `引擎切换失败：${reasonOf(answer)}`;
    });

  const chooseTier = (tier: string) =>
    alone(saving, async () => {
      if (tier === quality.value?.effective) return;
      const answer = await answerOf(ocr.value.qualitySet(tier));
      if (answer.ok) quality.value = answer.status;
      feedback.value = answer.ok ? `已保存：${tierLabel(tier)}` : `保存失败：${reasonOf(answer)}`;
    });

  const detect = () =>
    alone(detecting, async () => {
      const answer = await answerOf(ocr.value.engineDetect(true));
      if (answer.ok) await read();
      feedback.value = answer.ok ? '已重新检测本机引擎环境。' : `重新检测失败：${reasonOf(answer)}`;
    });

  function takeRoot(view: OcrComponentRootView, text: string): Promise<void> {
    root.value = view;
    feedback.value = text;
    return refresh();
  }

  const chooseRoot = () =>
    alone(rootBusy, async () => {
      const answer = await answerOf(ocr.value.componentRootChoose());
      if (answer.ok) await takeRoot(answer.view, `组件安装位置已更改为 ${answer.view.root}。`);
      else if (answer.errorCode !== 'OCR_COMPONENT_ROOT_CANCELED')
        feedback.value = `更改失败：${reasonOf(answer)}`;
    });

  const resetRoot = () =>
    alone(rootBusy, async () => {
      const answer = await answerOf(ocr.value.componentRootReset());
      if (answer.ok) await takeRoot(answer.view, `已恢复默认安装位置（${answer.view.root}）。`);
      else feedback.value = `恢复默认失败：${reasonOf(answer)}`;
    });

  return {
    ocr,
    hasStatus,
    statusError,
    quality,
    engine,
    fallbacks,
    root,
    feedback,
    reading,
    saving,
    detecting,
    rootBusy,
    read,
    readRoot,
    refresh,
    chooseEngine,
    chooseTier,
    detect,
    chooseRoot,
    resetRoot,
  };
});
