// Before detection every document gets a type: the back end proposes one, the user confirms or changes it.
import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { DetectRouteAnswer } from '#bridge/contract/detection.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { userTextOf } from '#renderer/workbench/documents/failure-texts.ts';
import { confirmRemoval } from '#renderer/workbench/documents/notices.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import { unlockDocument } from '#renderer/workbench/documents/sources.ts';
import { withinTime } from '#renderer/workbench/documents/within-time.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import type { IntakeTask } from '../activity.ts';
import { usePasswordPrompt } from '../passwords/password-prompt.ts';
import { routeKeyFromDetection } from './route-key.ts';

const ROUTE_LIMIT_MS = 30_000;
/** The back end reads documents in threads, so a long one need not hold up the others. */
const LOOKUPS_AT_ONCE = 3;
const LOCKED: DetectRouteAnswer = { success: false, errorCode: 'FILE_ENCRYPTED' };

export interface RouteQuestion {
  items: readonly BatchItem[];
  /** A row for each document, in place of the dialog for one. */
  asTable: boolean;
}

const hasRoute = (item: BatchItem) => kindOf(item).usualRoute !== null;
const isEncryptedFailure = ({ errorCode }: DetectRouteAnswer) => errorCode === 'FILE_ENCRYPTED';

/** Never fails: a failure is an answer too. */
async function detectFileRoute(item: BatchItem): Promise<DetectRouteAnswer> {
  const { sourceRef, name: fileName, needsPassword } = item.file;
  if (needsPassword) return LOCKED;
  if (!hasRoute(item)) return { success: true };
  if (!sourceRef) return { success: false };
  try {
    const answer = await withinTime(
      pelno().desensitization.detectRouteOnly({ sourceRef, fileName }),
      ROUTE_LIMIT_MS,
    );
    return answer ?? { success: false, error: '文档类型判断响应超时，请重试' };
  } catch {
    return { success: false };
  }
}

function applyDetectedRoute(item: BatchItem, answer: DetectRouteAnswer): void {
  const route = answer.success ? answer.route : undefined;
  item.systemRouteKey = route
    ? routeKeyFromDetection(route, item.file.name)
    : (kindOf(item).usualRoute ?? 'general');
  item.selectedRouteKey = item.systemRouteKey;
  item.systemRouteConfidence = route?.confidence ?? null;
  if (route || (answer.success && !hasRoute(item))) item.detectError = '';
  else if (isEncryptedFailure(answer)) item.detectError = '文档解锁后仍无法读取，请检查加密格式';
  else item.detectError = userTextOf(answer.error, '文件预检失败，无法读取文档内容');
}

export const useRouting = defineStore('workbench-routing', () => {
  const passwords = usePasswordPrompt();
  const question = shallowRef<RouteQuestion | null>(null);
  let answerCaller: ((confirmed: readonly BatchItem[] | null) => void) | null = null;
  let dropItem: (item: BatchItem) => void = () => {};

  /** Answers the documents that are locked. */
  async function judge(items: readonly BatchItem[], { signal, report }: IntakeTask): Promise<BatchItem[]> {
    const locked = new Set<BatchItem>();
    const waiting = items.values();
    let done = 0;
    async function work(): Promise<void> {
      for (const item of waiting) {
        report(
          `正在识别文档类型: ${item.file.name}`,
          items.length > 1 ? (done / items.length) * 100 : undefined,
        );
        let answer = await detectFileRoute(item);
        if (signal.aborted) return;
        // Some PDFs are locked only against changes, in a way that the PDF library takes for a password.
        const mayBeOpen = item.fileKind === 'pdf' && isEncryptedFailure(answer);
        if (mayBeOpen && (await unlockDocument(item, '')) === null) answer = await detectFileRoute(item);
        if (signal.aborted) return;
        applyDetectedRoute(item, answer);
        if (isEncryptedFailure(answer)) locked.add(item);
        done++;
      }
    }
    await Promise.all(Array.from({ length: LOOKUPS_AT_ONCE }, work));
    report('');
    return signal.aborted ? [] : items.filter((item) => locked.has(item));
  }

  /**
   * Gives each document a proposed type, or the reason why there is none in `detectError`.
   * False when the user has cancelled a password prompt or given the task up.
   */
  async function detectRoutesForItems(items: readonly BatchItem[], task: IntakeTask): Promise<boolean> {
    const locked = await judge(items, task);
    if (locked.length > 0) {
      const rows = locked.map((item) => ({
        id: item.id,
        name: item.file.name,
        unlock: (password: string) => unlockDocument(item, password),
      }));
      if (!(await passwords.ask(rows))) return false;
      await judge(locked, task);
    }
    return !task.signal.aborted;
  }

  /** Answers the documents whose types the user has confirmed, null after a cancel. Some kinds have no type. */
  function ask(
    asked: RouteQuestion,
    onRemove: (item: BatchItem) => void,
  ): Promise<readonly BatchItem[] | null> {
    settle(null);
    const typed = asked.items.filter(hasRoute);
    if (typed.length === 0) return Promise.resolve(asked.items);
    question.value = { ...asked, items: typed };
    dropItem = onRemove;
    return new Promise((resolve) => {
      answerCaller = (confirmed) => {
        const kept = confirmed && asked.items.filter((item) => !hasRoute(item) || confirmed.includes(item));
        resolve(kept?.length ? kept : null);
      };
    });
  }

  function settle(confirmed: readonly BatchItem[] | null): void {
    const resolve = answerCaller;
    answerCaller = null;
    question.value = null;
    resolve?.(confirmed);
  }

  async function removeBatchDocument(id: string): Promise<void> {
    const item = question.value?.items.find((candidate) => candidate.id === id);
    if (!item) return;
    if (!(await confirmRemoval(item)) || !question.value?.items.includes(item)) return;
    question.value = { ...question.value, items: question.value.items.filter((other) => other !== item) };
    dropItem(item);
    // Before a review has begun the others stay listed, and the user starts it.
    if (question.value?.items.length === 0) settle(useDocuments().reviewing ? [] : null);
  }

  useSession().onReset(() => {
    passwords.abandon();
    settle(null);
  });

  return {
    passwords,
    question,
    detectRoutesForItems,
    ask,
    removeBatchDocument,
    confirm: () => settle(question.value?.items ?? null),
    cancel: () => settle(null),
  };
});
