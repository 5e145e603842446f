import type { McpConnectorStatus, McpSettingsAnswer } from '#bridge/contract/mcp-connectors.ts';
import { handle } from '#main/base/channels.ts';
import { readClipboardText, writeClipboardText } from '#platform/clipboard.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import type { AppPage } from '#platform/types.ts';
import { messageOf } from '#shared/errors.ts';
import type { McpConnectorRegistry } from '../connectors/connector-registry.ts';
import type { MainWindows } from './main-windows.ts';
import type { AiCollabServiceController } from './service-controller.ts';

export interface ConnectorServices {
  windows: MainWindows;
  controller: AiCollabServiceController;
  registry: McpConnectorRegistry;
}

export function registerConnectorChannels({ windows, controller, registry }: ConnectorServices): void {
  const status = async (): Promise<McpConnectorStatus> => ({
    ...(await registry.getSnapshot()),
    taskStorage: controller.getGateway()?.service.getTaskStorageStatus(),
  });
  /** Answers a failure with its text. */
  const answer = async <Answer>(
    page: AppPage,
    action: string,
    fallback: string,
    run: () => Promise<Answer>,
  ) => {
    if (!windows.has(page)) return { success: false, error: `仅主窗口可以${action}` } as const;
    try {
      return await run();
    } catch (error) {
      return { success: false, error: messageOf(error, fallback) } as const;
    }
  };

  handle('mcp-connectors:get-status', (page) => (windows.has(page) ? status() : undefined));
  handle('mcp-connectors:retry', async (page) => {
    if (!windows.has(page)) return undefined;
    await controller.start();
    return status();
  });
  handle('mcp-connectors:update-automation', (page, update) =>
    answer(page, '修改设置', '保存设置失败', async () => ({
      success: true,
      settings: await registry.updateAutomationSettings(update ?? {}),
    })),
  );
  handle('mcp-connectors:choose-folder', (page, request) =>
    windows.has(page)
      ? chooseFolder(registry, page, request?.kind)
      : { success: false, error: '仅主窗口可以选择目录' },
  );
  handle('mcp-connectors:copy-setup', (page, request) =>
    answer(page, '复制配置', '复制失败', async () => {
      const { id } = request;
      await copy(id === 'zuv' ? await registry.prepareZuvPlugin() : await registry.getSetupText(id));
      return { success: true, snapshot: await registry.markSetupPrepared(id) };
    }),
  );
  handle('mcp-connectors:open', (page, request) =>
    answer(page, '打开客户端', '打开客户端失败', async () => {
      await registry.openConnector(request.id);
      return { success: true };
    }),
  );
}

async function chooseFolder(
  registry: McpConnectorRegistry,
  page: AppPage,
  kind: unknown,
): Promise<McpSettingsAnswer> {
  const isRestored = kind === 'restored';
  const field = isRestored ? 'restoredOutputDir' : 'sanitizedOutputDir';
  const { filePaths } = await showOpenDialog({
    title: isRestored ? '选择还原文件目录' : '选择脱敏文件目录',
    defaultPath: (await registry.getAutomationSettings())[field],
    select: 'folder',
    parent: page.window,
  });
  const [folder] = filePaths;
  if (!folder) return { success: false, canceled: true };
  return { success: true, settings: await registry.updateAutomationSettings({ [field]: folder }) };
}

async function copy(text: string): Promise<void> {
  await writeClipboardText(text);
  // Other programs may hold the clipboard without the system saying so. Windows ends lines in its own way.
  const copied = await readClipboardText();
  if (copied.replaceAll('\r\n', '\n') !== text) throw new Error('剪贴板写入失败');
}
