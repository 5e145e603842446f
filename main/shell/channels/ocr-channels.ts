// The page's way to the text recognition: its health, its settings, and where its optional components lie.
import type { OcrFailure } from '#bridge/contract/ocr.ts';
import { handle } from '#main/base/channels.ts';
import { registerOcrResourceTierSetting } from '#main/ocr/engines/resource-tiers.ts';
import type { OcrServices } from '#main/ocr/ocr-services.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import { environment } from '#platform/environment.ts';
import { allWindows, focusedWindow } from '#platform/windows.ts';
import { messageOf } from '#shared/errors.ts';
import { textOf } from '#shared/unknown-values.ts';
import { registerOcrComponentChannels } from './ocr-component-channels.ts';

const ROOT_CANCELED: OcrFailure = {
  ok: false,
  errorCode: 'OCR_COMPONENT_ROOT_CANCELED',
  message: '已取消选择组件安装位置',
};

export function registerOcrChannels(services: OcrServices): void {
  registerRunnerChannels(services);
  registerResourceChannels(services);
  registerEngineChannels(services);
  registerOcrComponentChannels(services);
  registerComponentRootChannels(services);
}

function registerRunnerChannels({ runner }: OcrServices): void {
  handle('ocr:health-check', () =>
    runner
      .checkAvailabilityWithDiagnostic()
      .catch((error) => ({ available: false, diagnosticSummary: `健康检查异常: ${messageOf(error)}` })),
  );
  handle('ocr:collect-diagnostic', async (_page, reason) => {
    try {
      return { success: true, ...(await runner.collectDiagnosticInfo(textOf(reason) || 'user_requested')) };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  });
  handle('ocr:daemon-status', () => runner.getDaemonStatus());
  handle('ocr:daemon-warmup', async () => {
    await runner.startDaemon();
    return runner.getDaemonStatus();
  });
}

function registerResourceChannels({ resources }: OcrServices): void {
  handle('ocr:resource-status', () => ({ ok: true, status: resources.getStatus() }));
  handle('ocr:set-resource-tier', (_page, tier) => {
    const answer = resources.setTierSetting(tier);
    if (answer.ok) registerOcrResourceTierSetting(answer.status.setting);
    return answer;
  });
  handle('ocr:extension-package-transition', (_page, packageId, event) =>
    resources.transitionExtensionPackage(packageId, event),
  );
}

function registerEngineChannels({ engine }: OcrServices): void {
  handle('ocr:engine:get', async () => ({
    ok: true,
    status: await engine.getEngineStatus(),
    recentEngineFallbacks: engine.recentEngineFallbacks(),
  }));
  handle('ocr:engine:set', (_page, id) => engine.setEngine(id));
  handle('ocr:engine:detect', async (_page, force) => ({
    ok: true,
    capabilities: await engine.detect(force === true),
  }));
  handle('ocr:quality:get', async () => ({ ok: true, status: await engine.getQualityTierStatus() }));
  handle('ocr:quality:set', (_page, tier) => engine.setQualityTier(tier));
  handle('ocr:engine-override:get', () => ({ ok: true, value: engine.getEngineOverrideSettingValue() }));
  handle('ocr:engine-override:set', (_page, value) => engine.setEngineOverride(value));
}

function registerComponentRootChannels(services: OcrServices): void {
  const { resources, engine, defaultComponentRoot } = services;
  const answerView = () => ({
    ok: true as const,
    view: resources.getComponentRootView(defaultComponentRoot, environment),
  });
  /** What is installed in another folder may be another engine. */
  const setRoot = (folder?: string) => {
    resources.persistComponentRootSetting(folder);
    engine.detect(true).catch(() => undefined);
    return answerView();
  };

  handle('ocr:component:root:get', answerView);
  handle('ocr:component:root:reset', () => setRoot());
  handle('ocr:component:root:choose', async () => {
    const { canceled, filePaths } = await showOpenDialog({
      title: '选择组件安装位置',
      select: 'folder',
      defaultPath: services.componentRoot(),
      parent: focusedWindow() ?? allWindows()[0],
    });
    const [folder] = filePaths;
    if (canceled || !folder) return ROOT_CANCELED;
    const verdict = resources.validateComponentRootCandidate(folder);
    return verdict.ok ? setRoot(folder) : verdict;
  });
}
