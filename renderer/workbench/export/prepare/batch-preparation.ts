// What is asked before a batch is written, by the user or for an outside assistant.

import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { useFurtherRecognition } from '#renderer/workbench/detection/further-recognition.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { usePasswordGate } from '#renderer/workbench/documents/password-gate.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { tokenCollisionsOf } from '#renderer/workbench/kinds/export/export-plan.ts';
import { type HandOver, prepareHandOver } from '../hand-over/hand-over.ts';
import { useBatchSettings } from '../settings/batch-settings.ts';
import { settleClashingTokens } from '../settings/clashing-tokens.ts';
import {
  confirmSharedTokens,
  confirmUnexaminedDocuments,
  confirmUnlocated,
  confirmUnrecognizedImages,
} from '../settings/questions.ts';
import { useReadableTexts } from '../settings/readable-texts.ts';
import { confirmFormulas } from '../tables/formula-question.ts';
import { partyFreeNamesOf } from '../write/hidden-parties.ts';
import { findNamesInPaths } from '../write/names-in-paths.ts';
import { chooseFolderOutput, chooseOutputDir, type OutputTarget } from '../write/output-target.ts';
import type { Stage } from '../write/preparation.ts';
import type { ConfirmedDocument } from '../write/write-documents.ts';
import {
  confirmedOf,
  leavesAsMarkdown,
  planDocuments,
  sharedTokensOf,
  usesPseudonyms,
} from './confirmed-documents.ts';

interface PreparedBatch {
  target: OutputTarget;
  confirmed: readonly ConfirmedDocument[];
  /** For an outside assistant. */
  release?: HandOver['release'];
}

async function confirmPlans(stage: Stage, confirmed: readonly ConfirmedDocument[]): Promise<boolean> {
  if (
    !(await stage('等待未定位实体确认', 'user', () => confirmUnlocated(confirmed, useBatchSettings().close)))
  )
    return false;
  // One table for all documents is also one in which each token should lead to one person.
  const sharedTokens = useProjectModeStore().isUnifiedMode
    ? tokenCollisionsOf(confirmed.flatMap(({ plan }) => plan.matches))
    : sharedTokensOf(confirmed);
  if (!(await stage('等待假名共用确认', 'user', () => confirmSharedTokens(sharedTokens)))) return false;
  const hasPassword = () => !confirmed.some(usesPseudonyms) || usePasswordGate().requireProtectionPassword();
  return stage('等待设置加密密码', 'user', hasPassword);
}

/** False also when something was found in them: the user looks at it first. */
async function settlePictures(stage: Stage, items: readonly BatchItem[]): Promise<boolean> {
  const ask = () => confirmUnrecognizedImages(items, true);
  const answer = await stage('等待图片识别提示确认', 'user', ask);
  if (answer !== 'read') return answer;
  for (const item of items.filter((one) => kindOf(one).unreadPictures(one) > 0))
    await stage('正在识别图片文字', 'work', () => useFurtherRecognition().recognizeDocxImages(item));
  // Some may still be unread.
  return (await settlePictures(stage, items)) && useBatchSettings().checkSelection();
}

export async function prepareBatch(stage: Stage): Promise<PreparedBatch | null> {
  const batch = useBatchSettings();
  const items = batch.selection;
  if (!(await stage('检查审查结果', 'work', batch.checkSelection))) return null;
  if (!(await settlePictures(stage, items))) return null;
  const isSettled =
    (await useReadableTexts().settleReadableTexts(stage, items, true)) &&
    (await stage('等待遗漏确认', 'user', () => confirmUnexaminedDocuments(items, true)));
  if (!isSettled) {
    batch.close();
    return null;
  }
  if (!(await stage('等待表格公式确认', 'user', () => confirmFormulas(items, batch.close)))) return null;
  if (!(await stage('等待假名核对', 'user', () => settleClashingTokens(items, true)))) return null;
  const confirmed = await planDocuments(stage, items);
  if (!(await confirmPlans(stage, confirmed))) return null;
  const { folderBatch, batchItems } = useDocuments();
  const inPaths = await stage('检查文件名', 'work', () =>
    findNamesInPaths(batchItems, folderBatch?.sourceRootName),
  );
  const names = partyFreeNamesOf(confirmed, batchItems, inPaths);
  const asMarkdown = confirmed.filter(leavesAsMarkdown).map(({ item }) => item);
  const target = await stage('等待输出目录确认', 'user', () =>
    folderBatch
      ? chooseFolderOutput(folderBatch, batch.folderOrganization, names, asMarkdown)
      : chooseOutputDir(names, asMarkdown),
  );
  return target && { target, confirmed };
}

/** The assistant has said how and where; only who has reviewed the documents is asked what else a batch asks. */
export async function prepareForAssistant(stage: Stage): Promise<PreparedBatch | null> {
  const handOver = await stage('检查审查结果', 'user', () => prepareHandOver(confirmedOf));
  if (!handOver) return null;
  const { items, isAttended, target, release } = handOver;
  if (!(await useReadableTexts().settleReadableTexts(stage, items, isAttended))) return null;
  if (!(await stage('等待表格公式确认', 'user', () => confirmFormulas(items, () => {})))) return null;
  const mayKeepTokens = () => settleClashingTokens(items, isAttended);
  if (!(await stage('等待假名核对', 'user', mayKeepTokens))) return null;
  const planned = await planDocuments(stage, items, handOver.versionsOf);
  if (isAttended && !(await confirmPlans(stage, planned))) return null;
  // The review is saved by itself too.
  const isUnlocked = () => isAttended || usePasswordGate().ensureProtectionPassword();
  if (!(await stage('等待设置加密密码', 'user', isUnlocked))) {
    showToast('请先设置或解锁加密密码，再开始自动协作导出', 'warning');
    return null;
  }
  const confirmed = await stage('准备假名映射', 'work', () => handOver.settle(planned));
  return { target, confirmed, release };
}
