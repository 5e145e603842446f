import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import type { AppEnvironmentInfo } from '#bridge/contract/app.ts';
import type {} from '#bridge/globals.d.ts';
import { pageId } from './page-id.ts';
import { type CaseRecord, SAMPLE_CASE_RECORD } from './sample-case.ts';

export type AppEnvironment = Pick<AppEnvironmentInfo, 'mode' | 'versions'> & Partial<AppEnvironmentInfo>;

export interface ProcessingTask {
  id: string;
  fileName: string;
  filePath: string;
  status: string;
  /** 0 to 100. */
  progress: number;
  startTime: string;
  endTime?: string;
  result?: ProcessingResult;
  error?: string;
}

export interface ProcessingResult {
  suggestedEvidenceType?: string;
  confidence?: number;
  ocrText?: string;
}

export interface ProcessingLogEntry {
  id: string;
  timestamp: string;
  level: string;
  message: string;
  details?: Record<string, unknown>;
}

const LOG_LIMIT = 100;
const OCR_EXCERPT_LENGTH = 50;

const now = () => new Date().toISOString();
const isFinished = (status: string) => status === 'completed' || status === 'failed';

/** What the page knows beyond the open document: where it runs, the case at hand, the tasks. */
export const useCaseStore = defineStore('case', () => {
  const caseData = ref<CaseRecord>(structuredClone(SAMPLE_CASE_RECORD));
  const environment = ref<AppEnvironment>({ mode: 'development', versions: {} });
  const isOnline = ref(globalThis.navigator?.onLine ?? true);
  const processingTasks = ref<ProcessingTask[]>([]);
  const processingLogs = ref<ProcessingLogEntry[]>([]);
  const isProcessing = ref(false);

  const plaintiffDisplay = computed(
    () => caseData.value.plaintiff.nameMasked || caseData.value.plaintiff.name,
  );
  const defendantDisplay = computed(
    () => caseData.value.defendant.addressMasked || caseData.value.defendant.address || '-',
  );
  const evidenceByType = computed(
    () => (type: string) => caseData.value.evidence.filter((item) => item.type === type),
  );
  const completedTasks = computed(() => processingTasks.value.filter((task) => task.status === 'completed'));
  const failedTasks = computed(() => processingTasks.value.filter((task) => task.status === 'failed'));
  const processingProgress = computed(() => {
    const tasks = processingTasks.value;
    if (tasks.length === 0) return 0;
    return Math.round(tasks.reduce((sum, task) => sum + task.progress, 0) / tasks.length);
  });

  /** Without an answer the page keeps the environment that it has. */
  async function fetchEnvironment(): Promise<void> {
    try {
      const answer = await window.pelno?.getEnv?.();
      if (!answer) return;
      environment.value = { ...answer, mode: answer.mode === 'production' ? 'production' : 'development' };
    } catch (error) {
      console.warn(error);
    }
  }

  function updateOnlineStatus(online: boolean): void {
    isOnline.value = online;
  }

  const findTask = (id: string) => processingTasks.value.find((task) => task.id === id);

  function addProcessingTask(fileName: string, filePath: string): string {
    const id = pageId('task', 9);
    processingTasks.value.push({ id, fileName, filePath, status: 'pending', progress: 0, startTime: now() });
    addLog('info', `开始处理文件: ${fileName}`);
    return id;
  }

  function updateTaskProgress(id: string, progress: number, status?: string): void {
    const task = findTask(id);
    if (!task) return;
    task.progress = progress;
    if (!status) return;
    task.status = status;
    if (isFinished(status)) task.endTime = now();
  }

  function completeTask(id: string, result: ProcessingResult): void {
    const task = findTask(id);
    if (!task) return;
    updateTaskProgress(id, 100, 'completed');
    task.result = result;
    const details: Record<string, unknown> = {
      evidenceType: result.suggestedEvidenceType,
      confidence: result.confidence,
    };
    if (result.ocrText) details.ocrText = `${result.ocrText.slice(0, OCR_EXCERPT_LENGTH)}...`;
    addLog('info', `文件处理完成: ${task.fileName}`, details);
  }

  function failTask(id: string, error: string): void {
    const task = findTask(id);
    if (!task) return;
    updateTaskProgress(id, task.progress, 'failed');
    task.error = error;
    addLog('error', `文件处理失败: ${task.fileName}`, { error });
  }

  function addLog(level: string, message: string, details?: Record<string, unknown>): void {
    const entry: ProcessingLogEntry = { id: pageId('log', 9), timestamp: now(), level, message };
    if (details) entry.details = details;
    processingLogs.value = [entry, ...processingLogs.value].slice(0, LOG_LIMIT);
  }

  function clearCompletedTasks(): void {
    processingTasks.value = processingTasks.value.filter((task) => task.status !== 'completed');
    addLog('info', '已清理完成的任务');
  }

  function clearLogs(): void {
    processingLogs.value = [];
    addLog('info', '日志已清空');
  }

  return {
    caseData,
    environment,
    isOnline,
    processingTasks,
    processingLogs,
    isProcessing,
    plaintiffDisplay,
    defendantDisplay,
    evidenceByType,
    completedTasks,
    failedTasks,
    processingProgress,
    fetchEnvironment,
    updateOnlineStatus,
    addProcessingTask,
    updateTaskProgress,
    completeTask,
    failTask,
    addLog,
    clearCompletedTasks,
    clearLogs,
  };
});
