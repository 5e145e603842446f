import type { Envelope } from '#bridge/contract/envelope.ts';
import type { WorkspaceSaveRequest, WorkspaceSaveResult } from '#bridge/contract/workspace.ts';
import { encodeAhead } from '#shared/encoded-json.ts';
import { CodedError } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';
import { dataOf, pelno } from '../back-end.ts';
import { doInSlices } from '../yield-to-page.ts';
import { type Project, pickDocuments, type SourceRefs } from './open-project.ts';
import type { PasswordGate } from './password-gate.ts';
import { buildWorkspacePayload, checkAhead } from './workspace-payload.ts';

const POLL_COUNT = 6;
const POLL_PAUSE_MS = 500;
const SENDING_ATTEMPTS = 2;

type SaveAnswer = Envelope<WorkspaceSaveResult>;

/**
 * Saves to a review file, one at a time. A save whose answer was lost is asked after, and sent again only when it never
 * reached the back end.
 */
export function createFormalSave(
  project: Project,
  gate: PasswordGate,
  recoveryWrites: () => Promise<unknown>,
) {
  const { snapshot, sources, sourceRefs, format, filePath, lastError, lastSaveCanceled, pendingSave } =
    project;
  let running: { key: string; result: Promise<boolean> } | null = null;

  async function runExclusiveSave(key: string, work: () => Promise<boolean>): Promise<boolean> {
    while (running && running.key !== key) await running.result;
    running ??= {
      key,
      result: project
        .attempt(async () => {
          lastSaveCanceled.value = false;
          const pending = pendingSave.value;
          const answer = pending && (await storedAnswerOf(pending.requestId));
          pendingSave.value = null;
          return answer ? applySaveReceipt(await dataOf(answer), pending.sentRefs) : work();
        })
        .finally(() => {
          running = null;
        }),
    };
    return running.result;
  }

  /** A save that is already on its way may hold less than the caller wants kept. */
  async function save(): Promise<boolean> {
    const wanted = snapshot.value?.contentRevision ?? 0;
    if (!(await saveOrJoin())) return false;
    return (project.lastSavedRevision.value ?? 0) >= wanted || saveOrJoin();
  }

  const saveOrJoin = () =>
    runExclusiveSave('save', async () => {
      const path = filePath.value;
      if (!path || format.value === 'v1') return saveToChosenPath();
      if (await saveToPath(async () => path)) return true;
      return lastError.value?.code === 'WORKSPACE_V3_SAVE_AS_REQUIRED' && saveToChosenPath();
    });

  const saveAs = () => runExclusiveSave('saveAs', saveToChosenPath);

  async function saveTo(path: string): Promise<boolean> {
    if (/\.qav$/i.test(path.trim()))
      return runExclusiveSave(`saveTo:${path}`, () => saveToPath(async () => path));
    lastError.value = { code: 'WORKSPACE_SAVE_PATH_INVALID', message: '审查工程保存路径必须是 .qav 文件' };
    return false;
  }

  function saveToChosenPath(): Promise<boolean> {
    return saveToPath(async () => {
      const suggestedName = snapshot.value?.projectName;
      return (await dataOf(pelno().workspace.selectSavePath({ suggestedName })))?.filePath;
    });
  }

  async function saveToPath(choosePath: () => Promise<string | undefined>): Promise<boolean> {
    const projectId = snapshot.value?.projectId;
    if (!projectId) return false;
    await recoveryWrites();
    return project.whileBusy(async () => {
      lastError.value = null;
      const path = await choosePath();
      lastSaveCanceled.value = !path;
      if (!path || !(await gate.ensureFormalSavePassword())) return false;
      // Another review, opened while the dialogs stood, must not be written over this one's file.
      if (snapshot.value?.projectId !== projectId) return false;

      const sourceFilePath = filePath.value;
      await doInSlices(checkAhead(snapshot.value));
      const payload = buildWorkspacePayload(snapshot.value, sources.value, sourceRefs.value);
      await doInSlices(encodeAhead(payload.snapshot));
      const requestId = crypto.randomUUID();
      pendingSave.value = { requestId, sentRefs: payload.sourceRefs };
      const answer = await send({ ...payload, requestId, filePath: path, sourceFilePath });
      pendingSave.value = null;
      if (!answer) throw new CodedError('WORKSPACE_SAVE_NOT_SENT', '保存请求未能送达，审查文件尚未保存');
      return applySaveReceipt(await dataOf(answer), payload.sourceRefs);
    });
  }

  function applySaveReceipt(receipt: WorkspaceSaveResult, sentRefs: SourceRefs): true {
    if (snapshot.value?.projectId !== receipt.projectId) {
      throw new CodedError(
        'WORKSPACE_SAVE_PROJECT_CHANGED',
        '原审查文件已保存，但当前页面已切换，未将旧结果写入新审查',
      );
    }
    filePath.value = receipt.filePath;
    format.value = receipt.format;
    project.lastSavedRevision.value = receipt.savedRevision;
    lastError.value = null;
    if (!receipt.sourceRefs) return true;

    // The back end has released the references that were sent; only those that came since are still good.
    const newer = pickDocuments(sourceRefs.value, (id) => sourceRefs.value[id]?.id !== sentRefs[id]?.id);
    sourceRefs.value = pickDocuments({ ...receipt.sourceRefs, ...newer }, project.inDocuments());
    if (snapshot.value.contentRevision === receipt.savedRevision) sources.value = {};
    return true;
  }

  return { save, saveAs, saveTo };
}

/** Null when the request never reached the back end. Should it still be on its way, its id keeps it from running twice. */
async function send(request: WorkspaceSaveRequest & { requestId: string }): Promise<SaveAnswer | null> {
  for (let attempt = 1; attempt <= SENDING_ATTEMPTS; attempt++) {
    try {
      return await pelno().workspace.save(request);
    } catch {
      const answer = await storedAnswerOf(request.requestId);
      if (answer) return answer;
    }
  }
  return null;
}

/** Null when the back end knows nothing of the request; fails while it may still be writing. */
async function storedAnswerOf(requestId: string): Promise<SaveAnswer | null> {
  for (let count = 1; ; count++) {
    const result = await pelno()
      .workspace.getSaveResult({ requestId })
      .catch(() => {
        throw new CodedError('WORKSPACE_SAVE_UNCONFIRMED', '暂时无法核对保存结果，请勿重复保存或退出审查');
      });
    if (result.state === 'completed') return result.receipt;
    if (count === POLL_COUNT) {
      if (result.state === 'missing') return null;
      throw new CodedError('WORKSPACE_SAVE_UNCONFIRMED', '保存结果尚未确认，请勿重复保存；请稍后再次核对');
    }
    await sleep(POLL_PAUSE_MS);
  }
}
