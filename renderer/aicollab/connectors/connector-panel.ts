// What the panel of the AI collaboration shows, and what its buttons do.
import { useIntervalFn } from '@vueuse/core';
import { computed, shallowRef } from 'vue';
import type { McpConnectorStatus } from '#bridge/contract/mcp-connectors.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { AI_ADAPTER_IDS, type AiAdapterId } from '#shared/aicollab/adapters.ts';
import { messageOf } from '#shared/errors.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { preferredClient, rememberClient } from './preferred-client.ts';

const POLL_MS = 5000;
const NO_STATUS = '无法读取 AI 协作状态';

export function useConnectorPanel() {
  const { mcpConnectors, aiCollab } = pelno();
  const snapshot = shallowRef<McpConnectorStatus | null>(null);
  const client = shallowRef<AiAdapterId>('qwenwork');
  const loading = shallowRef(true);
  const busy = shallowRef(false);
  const loadError = shallowRef('');
  const notice = shallowRef('');
  const copiedClient = shallowRef<AiAdapterId | null>(null);

  const listed = computed(() =>
    (snapshot.value?.connectors ?? []).filter(({ id }) => isOneOf(id, AI_ADAPTER_IDS)),
  );
  const connector = computed(() => listed.value.find(({ id }) => id === client.value));

  function show(status: McpConnectorStatus): void {
    snapshot.value = status;
    loadError.value = '';
    client.value = preferredClient(listed.value);
  }

  async function loadConnectorSnapshot(): Promise<void> {
    loading.value = true;
    loadError.value = '';
    try {
      const status = await mcpConnectors.getStatus();
      if (!status) throw new Error(NO_STATUS);
      show(status);
    } catch (error) {
      loadError.value = messageOf(error, '读取失败');
    } finally {
      loading.value = false;
    }
  }

  async function poll(): Promise<void> {
    if (loading.value || busy.value) return;
    const before = snapshot.value;
    const status = await mcpConnectors.getStatus().catch(() => undefined);
    // An action that began meanwhile knows better.
    if (!status || loading.value || busy.value || snapshot.value !== before) return;
    if (loadError.value) show(status);
    else snapshot.value = status;
  }

  /** The work answers what to tell the user; so does its failure. */
  async function act(failureText: string, work: () => Promise<string>): Promise<void> {
    busy.value = true;
    notice.value = '';
    try {
      notice.value = await work();
    } catch (error) {
      notice.value = messageOf(error, failureText);
    } finally {
      busy.value = false;
    }
  }

  const restartAiCollabService = () =>
    act('启动失败', async () => {
      const status = await mcpConnectors.retry();
      if (!status) throw new Error(NO_STATUS);
      snapshot.value = status;
      return '';
    });

  const copyConnectorSetup = () =>
    act('复制失败', async () => {
      const id = client.value;
      copiedClient.value = null;
      const answer = await mcpConnectors.copySetup(id);
      if (!answer.success) throw new Error(answer.error);
      snapshot.value = answer.snapshot;
      copiedClient.value = id;
      return id === 'zuv'
        ? '已复制插件目录。安装或更新后，请完全退出并重启 ZUV，再开启新对话。'
        : '已复制配置。';
    });

  const chooseAutomationFolder = (kind: 'sanitized' | 'restored') =>
    act('选择目录失败', async () => {
      const answer = await mcpConnectors.chooseFolder(kind);
      if (!answer.success && 'canceled' in answer) return '';
      if (!answer.success) throw new Error(answer.error);
      await loadConnectorSnapshot();
      return '目录已更新。';
    });

  const repairAiTaskStorage = () =>
    act('', async () => {
      const answer = await aiCollab.repairTaskStorage().catch(() => null);
      if (answer && !answer.success && answer.canceled) return '';
      if (!answer?.success) return '修复未完成，原记录仍保留；请检查磁盘权限后重试。';
      await loadConnectorSnapshot();
      return '原记录已完整备份，协作服务可继续使用。';
    });

  function chooseClient(id: AiAdapterId): void {
    if (id !== client.value) copiedClient.value = null;
    client.value = id;
    notice.value = '';
    rememberClient(id);
  }

  void loadConnectorSnapshot();
  useIntervalFn(poll, POLL_MS);

  return {
    snapshot,
    client,
    loading,
    busy,
    loadError,
    notice,
    copiedClient,
    listed,
    connector,
    copyConnectorSetup,
    chooseAutomationFolder,
    restartAiCollabService,
    repairAiTaskStorage,
    chooseClient,
  };
}
