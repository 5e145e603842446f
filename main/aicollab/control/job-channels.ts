// What the page does with the jobs of outside assistants. The operations themselves belong to the job service.
import type { AiCollabRequests, AiJobAnswer } from '#bridge/contract/ai-collab.ts';
import { handle } from '#main/base/channels.ts';
import { showMessageBox, showOpenDialog } from '#platform/dialogs.ts';
import type { AppPage, ChannelHandlers } from '#platform/types.ts';
import type { AiAuthorizationFlags, AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import type { AiCollabService } from '../service/ai-collab-service.ts';
import type { MainWindows } from './main-windows.ts';
import type { AiCollabServiceController } from './service-controller.ts';

/** Those that take a request and answer with the job. */
type JobChannel = {
  [Channel in keyof AiCollabRequests]: Parameters<AiCollabRequests[Channel]> extends [infer _Request]
    ? Channel
    : never;
}[keyof AiCollabRequests];

type RequestOf<Channel extends JobChannel> = Parameters<AiCollabRequests[Channel]>[0];
type JobOf<Channel extends JobChannel> = Extract<
  ReturnType<AiCollabRequests[Channel]>,
  { success: true }
>['job'];

const SET_ASIDE = 1;

export function registerJobChannels(
  windows: MainWindows,
  controller: AiCollabServiceController,
  jobsOpened: Promise<AiCollabService>,
): void {
  const answer = async <Result>(
    page: AppPage,
    operate: (service: AiCollabService) => Promise<Result>,
  ): Promise<AiJobAnswer<Result>> => {
    if (!windows.has(page)) return { success: false, error: '仅主窗口可以处理 AI 协作任务' };
    const gateway = controller.getGateway();
    if (!gateway) return { success: false, error: controller.getSnapshot().message };
    try {
      return { success: true, job: await operate(gateway.service) };
    } catch (error) {
      return { success: false, error: messageOf(error, 'AI 协作任务失败'), errorCode: codeOf(error) };
    }
  };
  const serve = <Channel extends JobChannel>(
    channel: Channel,
    operate: (service: AiCollabService, request: RequestOf<Channel>) => Promise<JobOf<Channel>>,
  ) => {
    const handler = (page: AppPage, request: RequestOf<Channel> | undefined) =>
      // The service names what is missing in a request better than a failed access would.
      answer(page, (service) => operate(service, request ?? ({} as RequestOf<Channel>)));
    handle(channel, handler as ChannelHandlers[Channel]);
  };

  handle('ai-collab:consume-open-job', (page) => (windows.has(page) ? windows.takeLastJob() : undefined));
  handle('ai-collab:list-pending', (page) => {
    const gateway = windows.has(page) ? controller.getGateway() : undefined;
    return gateway?.service.listPendingForRenderer() ?? [];
  });
  handle('ai-collab:list-unfinished-restores', async (page) =>
    windows.has(page) ? (await jobsOpened).listUnfinishedRestoresForRenderer() : [],
  );
  handle('ai-collab:repair-task-storage', async (page) => {
    if (!windows.has(page)) return { success: false, error: '仅主窗口可以处理' };
    if (!(await agreesToRepair(page))) return { success: false, canceled: true };
    return answer(page, (service) => service.repairTaskStorageFromRenderer());
  });
  handle('ai-collab:change-restore-directory', async (page, request) => {
    if (!windows.has(page)) return { success: false, error: '仅主窗口可以处理' };
    const { filePaths } = await showOpenDialog({
      title: '为本次失败还原重新选择保存目录',
      select: 'folder',
      parent: page.window,
    });
    const [folder] = filePaths;
    if (!folder) return { success: false, canceled: true };
    return answer(page, (service) => service.changeRestoreDirectoryFromRenderer(request?.jobId, folder));
  });

  serve('ai-collab:authorize', (service, { jobId, authorization }) =>
    authorize(service, jobId, authorization),
  );
  serve('ai-collab:retry-authorization', (service, { jobId }) =>
    service.rollbackAuthorizationAfterImportFailure(jobId),
  );
  serve('ai-collab:attach-source', (service, { jobId, sourcePath }) =>
    service.attachSelectedDocx(jobId, sourcePath),
  );
  serve('ai-collab:attach-sources', (service, { jobId, sourcePaths }) =>
    service.attachSelectedDocxPaths(jobId, sourcePaths),
  );
  serve('ai-collab:open-task', (service, { jobId }) => service.openTaskFromRenderer(jobId));
  serve('ai-collab:cancel', (service, { jobId }) => service.cancelFromRenderer(jobId));
  serve('ai-collab:fail', (service, { jobId, failureCode }) => service.failFromRenderer(jobId, failureCode));
  serve('ai-collab:hold-recognition', (service, { jobId, hold }) =>
    service.holdRecognitionFromRenderer(jobId, hold ?? {}),
  );
  serve('ai-collab:clear-recognition-hold', (service, { jobId }) =>
    service.clearRecognitionHoldFromRenderer(jobId),
  );
  serve('ai-collab:report-statistics', (service, { jobId, statistics }) =>
    service.recordStatisticsFromRenderer(jobId, statistics),
  );
  serve('ai-collab:set-review-intent', (service, { jobId, intent }) =>
    service.setReviewIntentFromRenderer(jobId, intent),
  );
  serve('ai-collab:diagnostic-event', async (service, event) => {
    await service.recordRendererDiagnostic(event.jobId, event);
    return undefined;
  });

  serve('ai-collab:prepare-export', (service, { jobId }) => service.prepareExportFromRenderer(jobId));
  serve('ai-collab:release-export', (service, { jobId, ...release }) =>
    service.releaseExportFromRenderer(jobId, release),
  );
  serve('ai-collab:withdraw-copies', (service, { jobId }) => service.withdrawCopiesFromRenderer(jobId));
  serve('ai-collab:finish-batch-export', (service, { jobId, projectMappingPath }) =>
    service.finishBatchExportFromRenderer(jobId, projectMappingPath),
  );

  serve('ai-collab:restore-saved-task', (service, { jobId }) => service.restoreSavedTaskFromRenderer(jobId));
  serve('ai-collab:restart-preparation', (service, { jobId }) =>
    service.restartPreparationFromRenderer(jobId),
  );
  serve('ai-collab:resume-local-restore', (service, { jobId }) =>
    service.resumeLocalRestoreFromRenderer(jobId),
  );
  serve('ai-collab:retry-restore', (service, { jobId, roundId }) =>
    service.retryRestoreFromRenderer(jobId, roundId),
  );
  serve('ai-collab:retry-confirmation', (service, { jobId, roundId }) =>
    service.retryRestoreConfirmationFromRenderer(jobId, roundId),
  );
  serve('ai-collab:restore-failed', (service, { jobId, roundId }) =>
    service.markRestoreFailedFromRenderer(jobId, roundId),
  );
  serve('ai-collab:restore-completed', (service, { jobId, roundId, ...counts }) =>
    service.markRestoreCompletedFromRenderer(jobId, roundId, counts),
  );
  serve('ai-collab:standalone-restore-completed', (service, { jobId, ...counts }) =>
    service.markStandaloneRestoreCompletedFromRenderer(jobId, counts),
  );
}

/** One step for the user: what he grants, and the documents that the assistant has named. */
async function authorize(
  service: AiCollabService,
  jobId: string,
  authorization: AiAuthorizationFlags,
): Promise<AiCollabJobView> {
  const paths = await service.requestedPathsForLocalAuthorization(jobId);
  const view = await service.authorizeFromRenderer(jobId, authorization, paths.length > 0);
  const granted = view.jobId === jobId && view.workflow === 'secure_review' ? view.sourceRequest?.paths : [];
  if (!granted?.length) return view;
  try {
    return await service.attachSelectedDocxPaths(jobId, granted);
  } catch (error) {
    // Without its documents the grant is worth nothing: the user shall be asked again.
    await service.rollbackAuthorizationAfterImportFailure(jobId);
    throw error;
  }
}

async function agreesToRepair(page: AppPage): Promise<boolean> {
  const choice = await showMessageBox({
    type: 'warning',
    title: '修复协作任务记录',
    message: '隔离故障记录并继续？',
    detail:
      '故障记录将完整保留为本机备份，已有文档不会被删除。无法读取的旧任务暂时不会出现在列表中，可交由支持人员恢复。',
    buttons: ['保留现状', '隔离并继续'],
    defaultId: 0,
    cancelId: 0,
    parent: page.window,
  });
  return choice === SET_ASIDE;
}
