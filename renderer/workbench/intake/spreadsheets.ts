// For callers outside the application: they hand over opened spreadsheets, or a review file, and lead the page to
// "#/spreadsheets". With "?import=1" the user is asked for files.
import type { OrCanceled, TableAnswer, TableImportResult, TableSessionInfo } from '#bridge/contract/excel.ts';
import type { OpenedProject } from '#bridge/contract/workspace.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { isTextType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { pathExtensionOf } from '#shared/file-kinds.ts';
import type { ExcelRecognitionProgress } from '#shared/tables/recognition-progress.ts';
import { useEntityScope } from '../detection/entity-scope.ts';
import { useDetectionQueue } from '../detection/queue.ts';
import { type BatchItem, createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { releaseSpreadsheetSession } from '../kinds/tables/table-session.ts';
import { useReviewFileDialogs } from '../review-file/dialogs.ts';
import { useLeaving } from '../review-file/leaving.ts';
import { useIntakeActivity } from './activity.ts';
import { useImporting } from './files/importing.ts';
import { replaceList } from './files/listing.ts';
import { useIntake } from './intake.ts';

/** The answer of "excel:import". */
type HandedTables = TableAnswer<OrCanceled<TableImportResult>> & {
  /** Missing: what the user has chosen. */
  enabledTypes?: string[];
  /** false: the user marks by hand. */
  detect?: boolean;
};

/** The review offers to begin it. */
const NOT_BEGUN: ExcelRecognitionProgress = {
  schemaVersion: 1,
  status: 'canceled',
  processedCells: 0,
  totalCells: 0,
  ranges: [],
};

declare global {
  interface Window {
    __morvekExcelImport?: HandedTables;
    __morvekExcelWorkspace?: OpenedProject;
  }
}

export async function enterSpreadsheets(asksForFiles: boolean): Promise<void> {
  const { __morvekExcelImport: tables, __morvekExcelWorkspace: project } = window;
  if (tables) {
    delete window.__morvekExcelImport;
    await takeTables(tables);
  } else if (project) {
    delete window.__morvekExcelWorkspace;
    await takeProject(project);
  } else if (asksForFiles && (await makesRoom())) await pickAndStart();
}

async function makesRoom(): Promise<boolean> {
  if (useDocuments().reviewing && !(await useLeaving().exitReview())) return false;
  const isBusy = useIntakeActivity().busy || useReviewFileDialogs().busy;
  if (isBusy) showToast('正在处理中，暂不能调整文件', 'warning');
  return !isBusy;
}

async function pickAndStart(): Promise<void> {
  const documents = useDocuments();
  const intake = useIntake();
  const listed = documents.batchItems;
  await intake.pickFiles(documents.isLeftOver ? 'replace' : 'append');
  if (documents.batchItems.every((item) => listed.includes(item))) return;
  documents.taskEntered = true;
  await intake.startDesensitizationInline();
}

async function takeProject(project: OpenedProject): Promise<void> {
  if (await makesRoom()) {
    useWorkspaceStore().applyReceivedWorkspace(project);
    return useReviewFileDialogs().showReceived();
  }
  const sourceIds = Object.values(project.sourceRefs).map(({ id }) => id);
  await pelno().desensitization.releaseSources({ sourceIds });
}

function itemOf(table: TableSessionInfo): BatchItem {
  const { sessionId, fileName: name, sourceRef } = table;
  const file = { name, size: 0, type: pathExtensionOf(name), sourceRef };
  return Object.assign(createBatchItem(file, 'excel', sessionId), { excelDocument: table });
}

async function takeTables(answer: HandedTables): Promise<void> {
  if (answer.success && answer.canceled) return;
  const items = answer.success ? answer.documents.map(itemOf) : [];
  const failures = answer.success
    ? answer.failures.map(({ fileName, error }) => `${fileName}：${error}`)
    : [answer.error];
  if (items.length > 0 && !(await makesRoom())) {
    await Promise.all(items.map(releaseSpreadsheetSession));
    return;
  }
  const documents = useDocuments();
  if (documents.isLeftOver) replaceList(items);
  else documents.add(items);
  useImporting().reportFailures(failures, items.length);
  if (items.length > 0) await useIntakeActivity().run(({ signal }) => start(items, answer, signal));
}

async function start(
  items: readonly BatchItem[],
  { enabledTypes, detect }: HandedTables,
  signal: AbortSignal,
): Promise<void> {
  const documents = useDocuments();
  const profiles = useProfilesStore();
  const activeReview = useActiveReview();
  const scope = useEntityScope();
  documents.taskEntered = true;
  // What the user had listed for his next review is his to start.
  if (documents.batchItems.length > items.length || !(await useIntake().areSettingsFit()) || signal.aborted)
    return;
  profiles.ofReview = profiles.inUse;
  documents.reviewing = true;
  for (const item of items) {
    const types = enabledTypes?.filter(isTextType) ?? scope.tableTypeIdsFor(item).map(normalizeEntityType);
    documents.unasked(() =>
      activeReview.editSheet(item, (draft) => ({
        ...draft,
        // For the user's own rules.
        enabledTypes: [...new Set([...types, 'other'])],
        automaticDetectionIncomplete: true,
        ...(detect === false && { recognitionProgress: NOT_BEGUN }),
      })),
    );
    if (detect === false) item.detectStatus = 'ready';
  }
  if (detect === false) await activeReview.showDocument(items[0]);
  else void useDetectionQueue().enqueue(items);
}
