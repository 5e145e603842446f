import type { OpenedProject, WorkspaceSaveRequest } from '#bridge/contract/workspace.ts';
import { handle } from '#main/base/channels.ts';
import { packUnits } from '#main/canonical/sidecar/pack-units.ts';
import type { WorkspaceRecoveryStore } from '#main/storage/workspace/recovery/recovery-store.ts';
import type { QavTransferService } from '#main/storage/workspace/transfer-service.ts';
import type { WorkspaceService } from '#main/storage/workspace/workspace-service.ts';
import { revealFile } from '#platform/shell-actions.ts';
import type { AppPage } from '#platform/types.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { withAllUnits } from '#shared/pdf/packed-units.ts';
import { type Fields, isOneOf, textOf, trimmedTextOf } from '#shared/unknown-values.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import { isSameFile } from '../export/output/output-file.ts';
import { answerInEnvelope } from '../failures/envelope.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import {
  chooseFile,
  chooseMigrationTarget,
  chooseSavePath,
  chooseTransferTarget,
  confirmMigration,
  TRANSFER_COPIES,
} from './dialogs.ts';
import { SaveReceipts } from './save-receipts.ts';

/** A plain file that is too large to be opened whole can still be converted piece by piece. */
const TOO_LARGE_CODES = ['WORKSPACE_ENTRY_LIMIT', 'WORKSPACE_ENTRY_TOO_LARGE', 'WORKSPACE_TOTAL_SIZE_LIMIT'];

function answer<Data>(run: () => Promise<Data>) {
  return answerInEnvelope('WORKSPACE_OPERATION_FAILED', run);
}

function answerNull(run: () => Promise<void>) {
  return answer(() => run().then(() => null));
}

async function withPath<Data>(
  choice: Promise<string | null>,
  use: (filePath: string) => Data | Promise<Data>,
): Promise<Data | null> {
  const filePath = await choice;
  return filePath === null ? null : use(filePath);
}

/** Files hold the units of their PDFs as they are, and recovery points as the page carries them. */
async function changePdfs(
  snapshot: WorkspaceSnapshot | undefined,
  change: typeof withAllUnits | typeof packUnits,
): Promise<void> {
  for (const { fileKind, detection } of snapshot?.documents ?? []) {
    const stored = detection.canonicalDocument;
    if (fileKind !== 'pdf' || !stored) continue;
    stored.data = (await change(stored.data as unknown as CanonicalDocumentSidecar)) as unknown as Fields;
  }
}

async function forPage<Project extends OpenedProject>(project: Project): Promise<Project> {
  await changePdfs(project.snapshot, packUnits);
  return project;
}

export interface WorkspaceSaving {
  runningWorkspaceWrites(): number;
  /** A save that counts among them, so that the window waits for it. */
  save: WorkspaceService['save'];
}

export function registerWorkspaceIpc(
  service: WorkspaceService,
  recovery: WorkspaceRecoveryStore,
  transfer: QavTransferService,
): WorkspaceSaving {
  registerOpening(service);
  registerRecovery(recovery);
  registerTransfer(service, transfer);
  return registerSaving(service, recovery);
}

function registerOpening(service: WorkspaceService): void {
  async function offeringMigration<Data>(
    page: AppPage,
    filePath: string,
    read: (filePath: string) => Promise<Data>,
  ): Promise<Data> {
    try {
      return await read(filePath);
    } catch (error) {
      if (!isOneOf(codeOf(error), TOO_LARGE_CODES)) throw error;
    }
    const target = (await confirmMigration(page)) && (await chooseMigrationTarget(page, filePath));
    if (!target) throw codedError('QAV_V2_MIGRATION_CANCELED', '已取消旧版审查文件升级');
    await service.migrateV1ToV2(filePath, target);
    return read(target);
  }
  const open = (page: AppPage, filePath: string) =>
    offeringMigration(page, filePath, async (path) => forPage(await service.open(path)));

  handle('workspace:list-recent', () => answer(() => service.listRecent()));
  handle('workspace:forget-recent', (_page, request) =>
    answerNull(() => service.forgetRecent(request.filePath)),
  );
  handle('workspace:reveal', (_page, request) => answerNull(() => revealFile(request.filePath)));
  handle('workspace:open', (page, request) => answer(() => open(page, request.filePath)));
  handle('workspace:open-dialog', (page) =>
    answer(() => withPath(chooseFile(page, '打开以前的审查'), (path) => open(page, path))),
  );
  handle('workspace:select-review-profile', (page) =>
    answer(() => withPath(chooseFile(page, '选择沿用的审查记录'), (filePath) => ({ filePath }))),
  );
  handle('workspace:read-review-profile', (page, request) =>
    answer(() => offeringMigration(page, request.filePath, (path) => service.readReviewProfile(path))),
  );
  handle('workspace:migrate-v1-to-v2', (page, request) =>
    answer(() => {
      const source = trimmedTextOf(request?.sourceFilePath);
      if (!source) throw codedError('QAV_V2_MIGRATION_SOURCE_REQUIRED', '请选择需要迁移的 QAV V1 文件');
      return withPath(chooseMigrationTarget(page, source), (target) => service.migrateV1ToV2(source, target));
    }),
  );
}

function registerSaving(service: WorkspaceService, recovery: WorkspaceRecoveryStore): WorkspaceSaving {
  const receipts = new SaveReceipts();
  let running = 0;
  async function trackWorkspaceWrite(request: WorkspaceSaveRequest) {
    running += 1;
    try {
      await changePdfs(request.snapshot, withAllUnits);
      const saved = await service.save(request);
      // A plain file leaves the page its references, which may lead into the recovery point.
      if (saved.sourceRefs)
        await recovery.discardSaved(saved.projectId, saved.savedRevision).catch(() => undefined);
      return saved;
    } finally {
      running -= 1;
    }
  }

  handle('workspace:select-save-path', (page, request) =>
    answer(() => withPath(chooseSavePath(page, request?.suggestedName), (filePath) => ({ filePath }))),
  );
  handleLongTask('workspace:save', (page, request) =>
    receipts.once(page.id, textOf(request?.requestId), () => answer(() => trackWorkspaceWrite(request))),
  );
  handle('workspace:save-result', (page, request) => receipts.stateOf(page.id, textOf(request?.requestId)));
  handleLongTask('workspace:save-as', (page, request) =>
    answer(() =>
      withPath(chooseSavePath(page, request?.suggestedName), (filePath) =>
        trackWorkspaceWrite({ ...request, filePath }),
      ),
    ),
  );
  return { runningWorkspaceWrites: () => running, save: trackWorkspaceWrite };
}

function registerRecovery(recovery: WorkspaceRecoveryStore): void {
  handle('workspace:list-recoveries', () => answer(() => recovery.list()));
  handle('workspace:list-recovery-prompts', () => answer(() => recovery.listPromptCandidates()));
  handle('workspace:open-recovery', (_page, request) =>
    answer(async () => forPage(await recovery.open(request?.projectId))),
  );
  handle('workspace:send-recovery-parts', (_page, request) =>
    answerNull(async () => recovery.takeParts(request)),
  );
  handleLongTask('workspace:save-recovery', (_page, request) => answer(() => recovery.save(request)));
  handle('workspace:discard-recovery', (_page, request) =>
    answerNull(() => recovery.discard(request?.projectId)),
  );
}

function registerTransfer(service: WorkspaceService, transfer: QavTransferService): void {
  handle('workspace:create-transfer', (page, request) =>
    answer(() => {
      const source = textOf(request?.filePath);
      if (!source) throw codedError('QAV_TRANSFER_SOURCE_REQUIRED', '请先保存当前审查文件');
      return withPath(chooseTransferTarget(page, source), async (target) => {
        if (await isSameFile(source, target))
          throw codedError('QAV_TRANSFER_TARGET_CONFLICT', '传输副本不能覆盖本地审查文件');
        return transfer.createTransferCopy(source, target);
      });
    }),
  );
  handle('workspace:receive-transfer', (page, request) =>
    answer(() => {
      const password = trimmedTextOf(request?.transferPassword);
      if (!password) throw codedError('QAV_TRANSFER_PASSWORD_REQUIRED', '请输入传输密码');
      return withPath(chooseFile(page, '选择 QAV 传输副本', TRANSFER_COPIES), async (path) =>
        forPage(await service.openTransientV2Reader(await transfer.openTransferCopy(path, password))),
      );
    }),
  );
}
