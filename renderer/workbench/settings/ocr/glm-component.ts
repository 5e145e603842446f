// Installing and removing the optional engine. A store, since a download of gigabytes outlasts the open settings.
import { defineStore } from 'pinia';
import { computed, shallowRef, watch } from 'vue';
import type { OcrComponentView, OcrInstallAnswer } from '#bridge/contract/ocr-components.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { localPathOf } from '#renderer/workbench/documents/sources.ts';
import { answerOf, reasonOf, useOcrEngineSettings } from './engine-settings.ts';
import { installPhaseText } from './engine-views.ts';

const ID = 'glm-ocr';

export const useGlmComponent = defineStore('ocr-glm-component', () => {
  const settings = useOcrEngineSettings();
  const confirm = useConfirmStore();
  const canInstallOnline = shallowRef(false);
  const running = shallowRef<'download' | 'import' | 'uninstall' | null>(null);
  const failure = shallowRef('');
  const phaseText = shallowRef('');
  const isInstalled = computed(() => !!settings.quality?.capabilities.glm.componentInstalled);

  // Subscribes at once and again whenever `settings.ocr` is replaced. What the subscription
  // returns is handed to `onCleanup`, so the old listener is gone before the new one is added.
  watch(
    () => settings.ocr,
    (ocr, _, onCleanup) =>
      onCleanup(
        ocr.onComponentProgress((progress) => {
          // Progress of another component, or outside a download, is ignored. A late event
          // therefore can't refill the text that `run` has cleared.
          if (progress.id === ID && running.value === 'download')
            phaseText.value = installPhaseText(progress);
        }),
      ),
    { immediate: true },
  );

  // Online installation is offered if this component is listed with the mode 'bootstrap'; an empty
  // list switches it off.
  function take(components: readonly OcrComponentView[]): void {
    canInstallOnline.value = components.some(
      ({ id, installMode }) => id === ID && installMode === 'bootstrap',
    );
  }

  /** @param known Holds until the answer is there. */
  async function list(known?: OcrComponentView): Promise<void> {
    if (known) take([known]);
    // If the question fails, the last known value stays.
    const answer = await answerOf(settings.ocr.componentList());
    if (answer.ok) take(answer.components);
  }

  // One operation at a time. `running` is set before the first await, so a second press finds it
  // taken and is dropped, not queued. The components are listed again before it is released.
  async function run(what: NonNullable<typeof running.value>, work: () => Promise<void>): Promise<void> {
    if (running.value) return;
    running.value = what;
    failure.value = '';
    await work();
    await list();
    running.value = null;
    phaseText.value = '';
  }

  // Sorts the answer three ways: success and cancellation are reported as feedback, anything else
  // goes into `failure`, which the next `run` empties.
  async function install(request: OcrInstallAnswer | Promise<OcrInstallAnswer>): Promise<void> {
    const answer = await answerOf(request, 'OCR_DOWNLOAD_FAILED');
    if (answer.ok) {
      // An offline package says itself which component it holds.
      settings.feedback = `${answer.id === ID ? 'GLM-OCR' : 'OCR'} 组件安装完成（v${answer.version || '未知版本'}），对应质量档下即可自动选用。`;
      // `isInstalled` is computed from the settings' quality record, so it can't change until that
      // record does.
      await settings.refresh();
    } else if (answer.errorCode === 'OCR_DOWNLOAD_CANCELED') {
      // The back end's own message is preferred where online installation is offered; otherwise,
      // or if the message is empty, the fixed text stands in.
      settings.feedback = (canInstallOnline.value && answer.message) || '已取消下载，未安装任何文件。';
    } else failure.value = answer.message || '未知原因';
  }

  const download = () => run('download', () => install(settings.ocr.componentDownload(ID)));

  /** Nobody but the user can judge where a package comes from. */
  const agreesToPrograms = (packageName: string) =>
    confirm.open({
      title: '导入离线包',
      description: '离线包内含程序，导入后会在本机运行，并能读取送去识别的页面。请只导入来源可靠的离线包。',
      details: [{ label: '离线包', value: packageName }],
      confirmText: '信任并导入',
      cancelText: '取消',
      variant: 'warning',
      icon: 'warning',
    });

  const importPackage = (file: File) =>
    run('import', async () => {
      // Any answer but a plain yes ends the import here, before the path is looked up or anything
      // is sent to the back end.
      if ((await agreesToPrograms(file.name)) !== true) return;
      const path = await localPathOf(file);
      if (path) await install(settings.ocr.componentImportOffline(path));
      else settings.feedback = '未能获取所选离线包路径，请重新选择。';
    });

  const uninstall = () =>
    run('uninstall', async () => {
      // The outcome is reported either way, but the settings are read again just after a success.
      const answer = await answerOf(settings.ocr.componentUninstall(ID));
      settings.feedback = answer.ok
        ? 'GLM-OCR 组件已卸载；质量档解析如指向该引擎将自动纠正回可用引擎。'
        : `卸载失败：${reasonOf(answer)}`;
      if (answer.ok) await settings.refresh();
    });

  // Doesn't go through `run`, which would drop it while the download is running. It reports just
  // its own failure; the download ends by its own answer, which `install` handles.
  async function cancel(): Promise<void> {
    const answer = await answerOf(settings.ocr.componentCancel(ID));
    if (!answer.ok) settings.feedback = `取消失败：${reasonOf(answer)}`;
  }

  return {
    canInstallOnline,
    isInstalled,
    running,
    failure,
    phaseText,
    list,
    download,
    importPackage,
    uninstall,
    cancel,
  };
});
