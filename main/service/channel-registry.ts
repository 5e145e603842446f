// Puts the desensitization side of the back end on the bridge. Each family of channels registers itself; the small
// ones that only hand a request on stand here.
import type { ResourceDiagnostics } from '../../bridge/contract/detection.ts';
import { app } from '../../platform/app.ts';
import type { AppPage } from '../../platform/types.ts';
import { DesensitizationEngine } from '../engine/desensitization-engine.ts';
import { getFeedbackStore } from '../engine/feedback-store.ts';
import { handle } from '../shell/base/channels.ts';
import { registerApplyChannels } from './apply-request.ts';
import { registerDetectionChannel } from './detect-request.ts';
import { registerUnlockChannel } from './document-unlock.ts';
import { registerDocxImageChannel } from './docx-images.ts';
import { answerFailure } from './failure-answer.ts';
import { registerFileChannels } from './file-dialogs.ts';
import { registerFolderChannels } from './folder-batch.ts';
import { registerImageReviewChannels } from './image-review.ts';
import { cancelRequests, type RequestRegistry, registerCancelChannel } from './long-tasks.ts';
import { registerMarkdownDraftChannels } from './markdown-draft.ts';
import { registerOneShotFileChannel } from './one-shot-file.ts';
import { registerCleanupChannel } from './output-cleanup.ts';
import { registerRegionAmountChannels } from './pdf-region-amounts.ts';
import { registerReportChannels } from './reports/report-channel.ts';
import { registerRouteChannel } from './route-only.ts';
import { registerRuntimeRuleChannel } from './runtime-rules.ts';
import { createServiceState, type ServiceParts, type ServiceState } from './service-state.ts';
import { registerSourceChannels } from './source-channels.ts';
import { getSourceRegistry } from './source-registry.ts';
import { backgroundTaskCancellers } from './task-cancellation.ts';
import { registerVisualCheckChannels } from './visual-check-channels.ts';

/** Called once, at start-up; the channels live as long as the process. */
export function registerDesensitizationIpc(parts: Omit<ServiceParts, 'registry'> = {}): void {
  const state = createServiceState({ ...parts, registry: getSourceRegistry() });
  backgroundTaskCancellers.add((page, reason) => cancelRequests(state.requests, page, reason));

  registerSourceChannels(state);
  registerUnlockChannel(state);
  registerFileChannels();
  registerFolderChannels(state);
  registerDetectionChannel(state);
  registerRouteChannel(state);
  registerDocxImageChannel(state);
  registerOneShotFileChannel();
  registerCancelChannel(state.requests);
  registerRuntimeRuleChannel(state.requests);
  handle('desensitization:pause-seals', (page, request) =>
    pauseSeals(state.requests, page, request?.requestId),
  );
  registerApplyChannels(state);
  registerMarkdownDraftChannels();
  registerCleanupChannel(state);
  registerReportChannels();
  registerVisualCheckChannels(state);
  registerRegionAmountChannels(state);
  registerImageReviewChannels(state);
  handle('feedback:add-batch', (_page, feedbacks) =>
    answerFailure(() => ({ success: true, count: getFeedbackStore().addFeedbackBatch(feedbacks) })),
  );
  // For the developers: what the process still holds after documents were closed.
  if (!app.isPackaged) {
    handle('desensitization:get-resource-diagnostics', () => describeResources(state));
  }
}

export function pauseSeals(
  requests: RequestRegistry,
  page: AppPage,
  requestId: unknown,
): { success: true } | { success: false; error: string } {
  const request = typeof requestId === 'string' ? requests.get(requestId) : undefined;
  if (request?.kind !== 'detect-only' || request.sender !== page || !request.engine?.pauseSealDetection) {
    return { success: false, error: '当前检测已结束或不属于此窗口' };
  }
  request.engine.pauseSealDetection();
  return { success: true };
}

function describeResources({ registry, canonicalDocumentsBySource, ocr }: ServiceState): ResourceDiagnostics {
  return {
    sourceRefs: registry.size,
    canonicalDocuments: canonicalDocumentsBySource.size,
    managedSourcePaths: registry.managedPaths(),
    engineOcrCache: DesensitizationEngine.getOcrCacheStats(),
    ocrDataCache: ocr?.pages.stats(),
  };
}
