// From the export button to the result. One document and a batch differ in what is asked beforehand; what is
// confirmed is then frozen as a plan, and written in the same way.

import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import type { ExportOptionsSelection } from '#renderer/review/components/export-options.ts';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { warnBeforeClose } from '#renderer/shell/close-guard.ts';
import { formatExportTime } from '#renderer/shell/export-time.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { nextPaint, yieldToPage } from '#renderer/shell/yield-to-page.ts';
import { isAbortError } from '#shared/abort-error.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { KnownName } from '#shared/entities/known-names.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import { withoutNamePart } from '#shared/entities/name-parts.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import { groupBy } from '#shared/group-by.ts';
import { giveAskedNames } from '../detection/asked/asked-names.ts';
import { type BatchItem, isSpreadsheet } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFlags, exportModeFromDraft } from '../documents/export-modes.ts';
import { useNameParts } from '../documents/name-parts.ts';
import { showToast } from '../documents/notices.ts';
import { usePasswordGate } from '../documents/password-gate.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useAiJob } from '../job/ai-job.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { DOCUMENT_KINDS, textKindOf } from '../kinds/document-kinds.ts';
import { buildExportPlan, type TokenCollision, tokenCollisionsOf } from '../kinds/export/export-plan.ts';
import { getItemEntities } from '../kinds/item-facts.ts';
import { useSaving } from '../review-file/saving.ts';
import {
  materializeBatchPseudonyms,
  setExcelOutputFormat,
  setPseudonymTableName,
} from '../unified/document-settings.ts';
import { useMappingSync } from '../unified/mapping-sync.ts';
import { useFormerCopies } from './hand-over/former-copies.ts';
import { type HandOver, prepareHandOver } from './hand-over/hand-over.ts';
import { failAiCollabJob } from './hand-over/job-reports.ts';
import { needsChecking } from './result/export-notices.ts';
import { type BatchExportFailure, MANIFEST_ID } from './result/export-result.ts';
import { useExportResult } from './result/result-step.ts';
import { useBatchSettings } from './settings/batch-settings.ts';
import { settleClashingTokens } from './settings/clashing-tokens.ts';
import {
  confirmChangedOriginals,
  confirmSharedTokens,
  confirmUncheckedParts,
  confirmUncheckedSeals,
  confirmUnlocated,
  confirmUnrecognizedImages,
} from './settings/questions.ts';
import { useReadableTexts } from './settings/readable-texts.ts';
import {
  batchVersionsOf,
  exportStateFromChoice,
  type Version,
  versionsOf,
  wantsPseudonyms,
} from './settings/versions.ts';
import { confirmFormulas, confirmShownFormulas } from './tables/formula-question.ts';
import { sheetNameMarksOf } from './tables/sheet-names.ts';
import { classifyExportFailure } from './write/export-failure.ts';
import { useExportProgress } from './write/export-progress.ts';
import { findNamesInPaths } from './write/names-in-paths.ts';
import { folderOf } from './write/output-names.ts';
import {
  askedLater,
  chooseFolderOutput,
  chooseOutputDir,
  chooseSavePath,
  type OutputTarget,
} from './write/output-target.ts';
import { createPartyFreeNames, type PartyFreeNames } from './write/party-free-names.ts';
import { type Stage, useExportPreparation } from './write/preparation.ts';
import { saveProjectTable, withdrawUnusedTable } from './write/project-table.ts';
import { stopText, takeBack } from './write/stopped-run.ts';
import { useUnconfirmedWrite } from './write/unconfirmed-write.ts';
import { type ConfirmedDocument, type WriteRun, writeDocuments } from './write/write-documents.ts';

const MANIFEST_FAILURE: BatchExportFailure = {
  id: MANIFEST_ID,
  fileName: '脱敏处理清单',
  code: 'MANIFEST_FAILED',
  reason: '处理清单未生成，请检查输出目录后重试；已生成的主文件不受影响',
};

const NO_PROJECT_TABLE = 'PROJECT_TABLE_NOT_SAVED';
const PREVIEW_NOTICE_MS = 8000;
const RESULT_UNCLEAR = '批量导出结果尚未全部确认，请核对输出目录和结果列表；已生成的文件保留。';

interface PreparedBatch {
  target: OutputTarget;
  confirmed: readonly ConfirmedDocument[];
  /** For an outside assistant. */
  release?: HandOver['release'];
}

/** For the few questions about one document, which need no list of stages. */
const withoutDisplay: Stage = async (_text, _waitsFor, step) => step();

const usesPseudonyms = ({ plan }: ConfirmedDocument) => exportModeFlags(plan.mode).pseudonym;

export const useExport = defineStore('workbench-export', () => {
  const documents = useDocuments();
  const session = useSession();
  const activeReview = useActiveReview();
  const passwordGate = usePasswordGate();
  const batch = useBatchSettings();
  const readableTexts = useReadableTexts();
  const preparation = useExportPreparation();
  const progress = useExportProgress();
  const unconfirmed = useUnconfirmedWrite();
  const resultStep = useExportResult();
  const nameParts = useNameParts();
  const project = useProjectModeStore();
  const mappingSync = useMappingSync();
  const aiJob = useAiJob();

  /** The document whose export options are on screen. */
  const optionsItem = shallowRef<BatchItem | null>(null);
  /** Confirmed already when the preview of the pseudonyms came in between. */
  const earlierChoice = shallowRef<ExportOptionsSelection | null>(null);
  const asking = ref(false);
  const savingSingle = ref(false);
  const running = computed(() => savingSingle.value || preparation.stageText !== '' || progress.exportBusy);

  function mayBegin(): boolean {
    if (running.value || optionsItem.value || batch.open || resultStep.result) return false;
    if (!unconfirmed.unconfirmedApply) return true;
    showToast('上一笔文件写入结果尚未确认，请先核对，勿重复导出', 'warning');
    return false;
  }

  async function mayLeaveAsIs(): Promise<boolean> {
    // Nobody is there to answer.
    if (aiJob.aiAutomationRunning) return true;
    asking.value = true;
    try {
      const items = documents.batchItems;
      return (await confirmUncheckedSeals(items)) && (await confirmChangedOriginals(items));
    } finally {
      asking.value = false;
    }
  }

  async function beginBatch(): Promise<void> {
    if (!(await mayLeaveAsIs())) return;
    // What an outside assistant asked for leaves as it was asked for.
    if (aiJob.aiHandOffPending) await runBatchExport();
    else batch.openBatchExportDialog();
  }

  async function requestExport(): Promise<void> {
    await activeReview.settled();
    if (asking.value || !mayBegin()) return;
    if (documents.isBatch) return beginBatch();
    const item = documents.activeBatchItem;
    if (!item || !activeReview.view) return showToast('审查界面尚未就绪，请稍后再导出', 'warning');
    if (item.detectStatus !== 'ready') return showToast('识别检查仍在进行，请完成后再导出', 'info');
    asking.value = true;
    try {
      activeReview.syncActiveReviewIntoItem();
      const mayGoOn =
        (await confirmChangedOriginals([item])) &&
        (await confirmUnrecognizedImages([item])) &&
        (await confirmUncheckedParts(item)) &&
        (await readableTexts.settleReadableTexts(withoutDisplay, [item], true));
      if (mayGoOn) await activeReview.view?.triggerConfirm();
    } catch (error) {
      showToast(preparationFailureText(error), 'error');
    } finally {
      asking.value = false;
    }
  }

  /** The view has done its own checks. What it reports is in its draft too, and the draft is what is exported. */
  function onReviewComplete(): void {
    if (!mayBegin()) return;
    activeReview.syncActiveReviewIntoItem();
    if (documents.isBatch) void beginBatch();
    else optionsItem.value = documents.activeBatchItem;
  }

  function confirmedOf(item: BatchItem, { draft, suffix, copy }: Version): ConfirmedDocument {
    if (isSpreadsheet(item)) return { item, plan: DOCUMENT_KINDS.excel.plan(item, nameParts.inAll()) };
    const settings = {
      profile: resolveItemProfile(item),
      orgOverrides: useOrgExemptions().inForce,
      isUnified: project.isUnifiedMode || inheritedPseudonymRegistry.enabled,
      isNamePart: nameParts.inAll(),
    };
    const kind = textKindOf(item);
    const plan = buildExportPlan(item, (copy && kind.copies[copy]) ?? kind.export, settings, draft, copy);
    return { item, suffix, copy, plan };
  }

  async function confirmExportOptions(choice: ExportOptionsSelection): Promise<void> {
    const item = optionsItem.value;
    if (!item) return;
    optionsItem.value = null;
    const hasPseudonyms = wantsPseudonyms(item, choice);
    if (hasPseudonyms && !exportModeFlags(exportModeFromDraft(item.reviewDraft)).pseudonym) {
      earlierChoice.value = choice;
      setPseudonymTableName(item, choice.pseudonymTableName);
      activeReview.view?.preparePseudonymPreview();
      // Whoever misses it takes the preview for the end of the export.
      return showToast('已生成假名预览，请核对后再次导出', 'info', undefined, PREVIEW_NOTICE_MS);
    }
    earlierChoice.value = null;
    savingSingle.value = true;
    try {
      await nextPaint();
      if (hasPseudonyms) setPseudonymTableName(item, choice.pseudonymTableName);
      if (isSpreadsheet(item)) {
        setExcelOutputFormat(item, choice.tableOutput);
        if (!(await confirmShownFormulas(item))) return;
      }
      if (hasPseudonyms && !(await settleClashingTokens([item], true))) return;
      const confirmed = versionsOf(item, choice).map((version) => confirmedOf(item, version));
      // All versions of a page lack the same places, and a text lacks none.
      if (!(await confirmUnlocated(confirmed.slice(0, 1)))) return;
      if (!(await confirmSharedTokens(sharedTokensOf(confirmed)))) return;
      if (hasPseudonyms && !(await passwordGate.requireProtectionPassword())) return;
      const target = await chooseSingleTarget(confirmed);
      // The system's dialog does not keep another review from being opened.
      if (!target || !documents.batchItems.includes(item)) return;
      const { items } = await exportTo(target, confirmed);
      if (items.length > 0 && item.fileKind !== 'markdown' && item.fileKind !== 'excel') {
        // Only a default for the next export depends on it.
        useProfilesStore()
          .recordSuccessfulExport(item.fileKind, exportStateFromChoice(item, choice))
          .catch(() => {});
      }
    } catch (error) {
      showToast(preparationFailureText(error), 'error');
    } finally {
      savingSingle.value = false;
    }
  }

  async function planDocuments(
    stage: Stage,
    items: readonly BatchItem[],
    versionsFor = batchVersionsOf,
  ): Promise<ConfirmedDocument[]> {
    const confirmed: ConfirmedDocument[] = [];
    await stage('准备假名映射', 'work', async () => {
      documents.unasked(() => materializeBatchPseudonyms(items));
      await mappingSync.rebuildUnifiedMapping();
      await documents.unasked(() => giveAskedNames(items));
      for (const item of items) {
        for (const version of versionsFor(item))
          confirmed.push(namingDocument(item, () => confirmedOf(item, version)));
        await stage('准备假名映射', 'work', yieldToPage);
      }
    });
    return confirmed;
  }

  async function confirmPlans(stage: Stage, confirmed: readonly ConfirmedDocument[]): Promise<boolean> {
    if (!(await stage('等待未定位实体确认', 'user', () => confirmUnlocated(confirmed, batch.close))))
      return false;
    // One table for all documents is also one in which each token should lead to one person.
    const sharedTokens = project.isUnifiedMode
      ? tokenCollisionsOf(confirmed.flatMap(({ plan }) => plan.matches))
      : sharedTokensOf(confirmed);
    if (!(await stage('等待假名共用确认', 'user', () => confirmSharedTokens(sharedTokens)))) return false;
    const hasPassword = () => !confirmed.some(usesPseudonyms) || passwordGate.requireProtectionPassword();
    return stage('等待设置加密密码', 'user', hasPassword);
  }

  async function prepareBatch(stage: Stage): Promise<PreparedBatch | null> {
    const items = batch.selection;
    if (!(await stage('检查审查结果', 'work', batch.checkSelection))) return null;
    if (!(await stage('等待图片识别提示确认', 'user', () => confirmUnrecognizedImages(items)))) return null;
    if (!(await readableTexts.settleReadableTexts(stage, items, true))) {
      batch.close();
      return null;
    }
    if (!(await stage('等待表格公式确认', 'user', () => confirmFormulas(items, batch.close)))) return null;
    if (!(await stage('等待假名核对', 'user', () => settleClashingTokens(items, true)))) return null;
    const confirmed = await planDocuments(stage, items);
    if (!(await confirmPlans(stage, confirmed))) return null;
    const { folderBatch } = documents;
    const inPaths = await stage('检查文件名', 'work', () =>
      findNamesInPaths(documents.batchItems, folderBatch?.sourceRootName),
    );
    const names = partyFreeNamesOf(confirmed, documents.batchItems, inPaths);
    const asMarkdown = confirmed.filter(leavesAsMarkdown).map(({ item }) => item);
    const target = await stage('等待输出目录确认', 'user', () =>
      folderBatch
        ? chooseFolderOutput(folderBatch, batch.folderOrganization, names, asMarkdown)
        : chooseOutputDir(names, asMarkdown),
    );
    return target && { target, confirmed };
  }

  /** The assistant has said how and where; only who has reviewed the documents is asked what else a batch asks. */
  async function prepareForAssistant(stage: Stage): Promise<PreparedBatch | null> {
    const handOver = await stage('检查审查结果', 'user', () => prepareHandOver(confirmedOf));
    if (!handOver) return null;
    const { items, isAttended, target, release } = handOver;
    const mayLeaveAsRead = () => !isAttended || confirmUnrecognizedImages(items);
    if (!(await stage('等待图片识别提示确认', 'user', mayLeaveAsRead))) return null;
    if (!(await readableTexts.settleReadableTexts(stage, items, isAttended))) return null;
    if (!(await stage('等待表格公式确认', 'user', () => confirmFormulas(items, () => {})))) return null;
    const mayKeepTokens = () => settleClashingTokens(items, isAttended);
    if (!(await stage('等待假名核对', 'user', mayKeepTokens))) return null;
    const planned = await planDocuments(stage, items, handOver.versionsOf);
    if (isAttended && !(await confirmPlans(stage, planned))) return null;
    // The review is saved by itself too.
    const isUnlocked = () => isAttended || passwordGate.ensureProtectionPassword();
    if (!(await stage('等待设置加密密码', 'user', isUnlocked))) {
      showToast('请先设置或解锁加密密码，再开始自动协作导出', 'warning');
      return null;
    }
    const confirmed = await stage('准备假名映射', 'work', () => handOver.settle(planned));
    return { target, confirmed, release };
  }

  async function runBatchExport(): Promise<void> {
    const job = aiJob.aiHandOffPending ? aiJob.aiCollabJob : null;
    if (running.value || (batch.selection.length === 0 && !job)) return;
    await exportBatch(job);
    void useFormerCopies().tellOfTheRest();
  }

  async function exportBatch(job: AiCollabJobView | null): Promise<void> {
    /** The assistant would wait for ever. */
    async function fail(text: string): Promise<void> {
      showToast(text, 'error');
      if (job) await failAiCollabJob(aiJob.aiCollabJob, 'EXPORT_FAILED');
    }
    const prepared = await preparation
      .prepare(job ? prepareForAssistant : prepareBatch)
      .catch(async (error) => {
        if (!isAbortError(error)) await fail(`批量导出准备失败：${preparationFailureText(error)}`);
      });
    if (!prepared) return;
    batch.close();
    await exportTo(prepared.target, prepared.confirmed, prepared.release).catch((error) => {
      const text = codeOf(error) === NO_PROJECT_TABLE ? messageOf(error) : RESULT_UNCLEAR;
      const reason =
        job && codeOf(error) !== NO_PROJECT_TABLE ? ` 原因：${messageOf(error).slice(0, 180)}` : '';
      return fail(`批量导出失败: ${text}${reason}`);
    });
  }

  /** In a batch whose documents share their pseudonyms. */
  async function projectTableOf(confirmed: readonly ConfirmedDocument[], { names }: OutputTarget) {
    if (!documents.isBatch || !project.isUnifiedMode) return null;
    try {
      return await saveProjectTable(confirmed, batch.unifiedPseudonymTableName, names);
    } catch (cause) {
      const text = '项目假名表准备或保存失败，本次尚未导出主文件；请返回审查后重试。';
      throw codedError(NO_PROJECT_TABLE, `${text} 原因：${preparationFailureText(cause)}`, { cause });
    }
  }

  function stopPreparation(): void {
    preparation.endExportPreparation();
    batch.close();
    showToast('已结束导出准备，返回批量审查', 'warning');
  }

  function withNamedSheets(confirmed: readonly ConfirmedDocument[], { names }: OutputTarget) {
    if (!confirmed.some(({ plan }) => 'tableRequest' in plan)) return confirmed;
    const free = names ?? partyFreeNamesOf(confirmed, documents.batchItems);
    return confirmed.map((document) => {
      const { item, plan } = document;
      if (!('tableRequest' in plan)) return document;
      const sheetNameMarks = sheetNameMarksOf(item, plan, free, project.isUnifiedMode);
      return { ...document, plan: { ...plan, tableRequest: { ...plan.tableRequest, sheetNameMarks } } };
    });
  }

  async function exportTo(
    target: OutputTarget,
    confirmed: readonly ConfirmedDocument[],
    release?: HandOver['release'],
  ): Promise<WriteRun> {
    const sessionId = session.id;
    const run = await progress.whileExporting(async () => {
      // An export is when the application is likeliest to run out of memory.
      await useSaving().flushRecoveryPoint();
      const projectTable = await projectTableOf(confirmed, target);
      const route = documents.isBatch ? 'batch' : 'single';
      const named = withNamedSheets(confirmed, target);
      const written = await writeDocuments(named, target, route, projectTable);
      if (sessionId === session.id) await release?.(written, confirmed, projectTable);
      if (written.stoppedBy === 'unconfirmed') return written;
      if (written.items.length === 0) withdrawUnusedTable(projectTable);
      const selected = confirmed.map(({ item }) => item);
      const isListed = await target.writeManifest?.(written, documents.batchItems, selected);
      return isListed === false
        ? { ...written, failedItems: [...written.failedItems, MANIFEST_FAILURE] }
        : written;
    });
    const { items, failedItems, stoppedBy, untried } = run;
    if (sessionId !== session.id) {
      // A result dialog would take the review that is open now for the exported one, and end it.
      const text = items.length > 0 ? '，请核对输出目录中已生成的文件' : '';
      showToast(`上一项审查的导出已中止${text}`, 'warning');
      return run;
    }
    if (stoppedBy === 'cancel' && !documents.isBatch) {
      showToast(await takeBack(run), 'warning');
      return { ...run, items: [] };
    }
    if (stoppedBy) showToast(stopText(run, documents.isBatch), 'warning');
    if (release) return run;
    // Files that were written before a stop stay, and so does what has to be said about them.
    if (stoppedBy && !items.some(({ notices }) => needsChecking(notices))) return run;
    const outputDir = target.root ?? folderOf(items.at(-1)?.outputPath ?? '');
    const written = new Set(items.map(({ id }) => id));
    const stopped = untried
      .filter(({ item, copy }) => !copy || written.has(item.id))
      .map(({ item, copy }) => ({
        id: item.id,
        fileName: item.file.name,
        copy,
        code: 'STOPPED',
        reason: copy ? '导出已停止' : '导出已停止，本文档未完成导出',
      }));
    const exportTime = formatExportTime(new Date());
    await resultStep.show({
      ...{ exportTime, outputDir, items, names: target.names },
      failedItems: [...failedItems, ...stopped],
    });
    return run;
  }

  warnBeforeClose(() => (progress.exportBusy ? '导出尚未完成，现在退出会中断导出。' : ''));

  session.onReset(() => {
    optionsItem.value = null;
    earlierChoice.value = null;
    preparation.endExportPreparation();
    progress.cancelExport();
  });

  return {
    running,
    optionsItem,
    earlierChoice,
    requestExport,
    onReviewComplete,
    confirmExportOptions,
    runBatchExport,
    stopPreparation,
  };
});

/** Versions of one document go into a folder. The copy of a text goes beside it, under the name chosen for it. */
async function chooseSingleTarget(confirmed: readonly ConfirmedDocument[]): Promise<OutputTarget | null> {
  const [{ item, plan, suffix, copy }] = confirmed;
  const names = partyFreeNamesOf(confirmed, [item], await findNamesInPaths([item]));
  if ('formats' in plan) return plan.formats.length > 1 ? chooseOutputDir(names) : askedLater(names);
  if (copy || (suffix && confirmed.length > 1)) return chooseOutputDir(names);
  return chooseSavePath(item, names, suffix);
}

/** Whoever is hidden in one document of a batch may give another its name, also one that stays behind. */
function partyFreeNamesOf(
  confirmed: readonly ConfirmedDocument[],
  all: readonly BatchItem[],
  inPaths: readonly KnownName[] = [],
): PartyFreeNames {
  const isNamePart = useNameParts().inAll();
  const planned = new Set(confirmed.map(({ item }) => item));
  const unplaced = [
    ...confirmed.flatMap(({ plan }) => plan.unlocated),
    ...all.filter((item) => !planned.has(item)).flatMap(getItemEntities),
  ];
  const asFinding = ({ type, text }: KnownName) => ({
    type,
    original: text,
    masked: withoutNamePart(generateMaskedText(type, text), { type, text }, isNamePart),
    meta: {},
  });
  return createPartyFreeNames(
    [...confirmed.flatMap(({ plan }) => plan.matches), ...unplaced.map(asFinding)],
    inPaths.map(asFinding),
  );
}

const leavesAsMarkdown = ({ item, plan, copy }: ConfirmedDocument): boolean =>
  'formats' in plan ? plan.formats.includes('md') : copy === 'markdown' || item.fileKind === 'markdown';

/** The versions of a document share their pseudonyms, and so count as one. */
function sharedTokensOf(confirmed: readonly ConfirmedDocument[]): TokenCollision[] {
  return [...groupBy(confirmed, ({ item }) => item).values()].flatMap((versions) =>
    tokenCollisionsOf(versions.flatMap(({ plan }) => plan.matches)),
  );
}

/** Among many documents, a failure has to say whose it is. */
function namingDocument<Result>(item: BatchItem, step: (item: BatchItem) => Result): Result {
  try {
    return step(item);
  } catch (error) {
    throw new Error(`${item.file.name}：${preparationFailureText(error)}`, { cause: error });
  }
}

function preparationFailureText(error: unknown): string {
  const text = messageOf(error);
  return !codeOf(error) && /\p{Script=Han}/u.test(text) ? text : classifyExportFailure(error).message;
}
