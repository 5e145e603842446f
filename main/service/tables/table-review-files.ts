// Review files that hold spreadsheets alone.

import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type {
  OpenedTableWorkspace,
  OrCanceled,
  TableWorkspaceOpenRequest,
  TableWorkspaceSaveRequest,
} from '#bridge/contract/excel.ts';
import type { SourceRef } from '#bridge/contract/sources.ts';
import type {
  OpenedWorkspace,
  WorkspaceSaveRequest,
  WorkspaceSaveResult,
} from '#bridge/contract/workspace.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import type { AppPage } from '#platform/types.ts';
import { marksOnPlainNumbers } from '#shared/tables/earlier-marks.ts';
import { excelSourceFormat } from '#shared/tables/table-format.ts';
import { EXCEL_SNAPSHOT_EXPORT_STATE, type WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { ExcelReviewDraft } from '#shared/workspace/drafts.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { askSavePath } from '../save-path.ts';
import type { SourceRegistry } from '../sources/source-registry.ts';
import { openAllOrNone } from './import-tables.ts';
import type { TableTask } from './table-operations.ts';
import { sessionInfoOf, type TableSession, type TableSessions } from './table-sessions.ts';

const filters = [{ name: '脱敏审查进度', extensions: ['qav'] }];

/** What every review file that is saved here says of its project. */
const TABLES_ALONE = {
  schemaVersion: 2 as const,
  projectName: '表格审查',
  contentRevision: 1,
  rulesetSnapshot: null,
  profileSnapshot: null,
  projectModeSnapshot: null,
  reviewDecisionEvents: [],
  workspaceCorrections: [],
};

/** Any other file would lose all but its tables and their marks if it were saved over from here. */
function isSavedHere(snapshot: WorkspaceSnapshotV2): boolean {
  const { projectId, createdAt, updatedAt, activeDocumentId, documents, ...rest } = snapshot;
  return isDeepStrictEqual(rest, TABLES_ALONE);
}

export interface ReviewFiles {
  open(filePath: string): Promise<OpenedWorkspace>;
  save(request: WorkspaceSaveRequest): Promise<WorkspaceSaveResult>;
}

interface Services {
  sessions: TableSessions;
  reviewFiles: ReviewFiles;
  registry: SourceRegistry;
}

function withDelimiter(draft: ExcelReviewDraft, { table }: TableSession): ExcelReviewDraft {
  const { csvDelimiter } = table.book;
  return csvDelimiter ? { ...draft, csvDelimiter } : draft;
}

function documentOf(session: TableSession, draft: ExcelReviewDraft): WorkspaceDocument {
  const { id, fileName } = session;
  return {
    id,
    fileName,
    fileKind: 'excel',
    sourceEntry: `documents/${id}/source.${excelSourceFormat(fileName)}`,
    route: { selectedKey: 'general', systemKey: 'general', systemConfidence: null },
    detection: { entities: [], bboxes: [] },
    review: withDelimiter(draft, session),
    exportState: { ...EXCEL_SNAPSHOT_EXPORT_STATE },
  };
}

export async function saveTableWorkspace(
  page: AppPage,
  request: TableWorkspaceSaveRequest,
  task: TableTask,
  { sessions, reviewFiles }: Services,
): Promise<OrCanceled<WorkspaceSaveResult>> {
  const tables = (request.documents ?? []).map(({ sessionId, draft }) => ({
    session: sessions.require(page, sessionId),
    draft,
  }));
  if (tables.length === 0) throw new Error('没有可保存的表格');
  const defaultPath = request.filePath || '表格审查.qav';
  const plainName = '表格审查.qav';
  const dialog = { title: '保存表格审查进度', defaultPath, plainName, filters, parent: page.window };
  const filePath = await askSavePath(dialog, ['qav']);
  if (!filePath) return { canceled: true };

  const now = new Date().toISOString();
  const snapshot: WorkspaceSnapshotV2 = {
    ...TABLES_ALONE,
    projectId: request.projectId || randomUUID(),
    createdAt: request.createdAt || now,
    updatedAt: now,
    activeDocumentId: request.activeSessionId || tables[0].session.id,
    documents: tables.map(({ session, draft }) => documentOf(session, draft)),
  };
  const sourceRefs: Record<string, SourceRef> = {};
  for (const { session } of tables) sourceRefs[session.id] = await sessions.liveSourceRef(session);
  const saved = await reviewFiles.save({
    projectId: snapshot.projectId,
    filePath,
    revision: 1,
    snapshot,
    sources: {},
    sourceRefs,
    format: 'v2',
  });
  task.committed = true;
  for (const { session } of tables) session.sourceRef = saved.sourceRefs?.[session.id] ?? session.sourceRef;
  return saved;
}

export async function openTableWorkspace(
  page: AppPage,
  request: TableWorkspaceOpenRequest,
  task: TableTask,
  { sessions, reviewFiles, registry }: Services,
): Promise<OrCanceled<OpenedTableWorkspace>> {
  if (request.opened) return openDocuments(page, request.opened, task, sessions);
  const { filePaths } = await showOpenDialog({
    title: '打开以前的表格审查',
    filters,
    parent: page.window,
  });
  if (filePaths.length === 0) return { canceled: true };
  const workspace = await reviewFiles.open(filePaths[0]);
  try {
    return await openDocuments(page, workspace, task, sessions);
  } finally {
    await registry.release(Object.values(workspace.sourceRefs).map(({ id }) => id));
  }
}

async function openDocuments(
  page: AppPage,
  { snapshot, sources, sourceRefs, filePath }: NonNullable<TableWorkspaceOpenRequest['opened']>,
  task: TableTask,
  sessions: TableSessions,
): Promise<OpenedTableWorkspace> {
  const tables = snapshot.documents.filter((document) => document.fileKind === 'excel');
  const drafts: ExcelReviewDraft[] = [];
  const all = await openAllOrNone(sessions, task, async (opened) => {
    for (const { id, fileName, review } of tables) {
      const [sourceRef, fileBuffer] = [sourceRefs?.[id], sources?.[id]];
      if (!sourceRef && !fileBuffer) throw new Error('审查文件中缺少表格原件');
      const options = { csvDelimiter: review.csvDelimiter, task };
      const session = await (sourceRef
        ? sessions.open(page, sourceRef, options)
        : sessions.openFile(page, { fileName, fileBuffer }, options));
      opened.push(session);
      const { table } = session;
      const entities = await marksOnPlainNumbers(review.entities, table.book, (refs) => table.read({ refs }));
      drafts.push({ ...review, entities });
    }
  });
  return {
    documents: all.map((session, index) => ({
      ...sessionInfoOf(session),
      draft: withDelimiter(drafts[index], session),
      sourceDocId: tables[index].id,
    })),
    failures: snapshot.documents
      .filter(({ fileKind }) => fileKind !== 'excel')
      .map(({ fileName }) => ({ fileName, error: '此入口仅打开表格审查进度' })),
    filePath: isSavedHere(snapshot) ? filePath : undefined,
    projectId: snapshot.projectId,
    activeDocumentId: snapshot.activeDocumentId,
  };
}
