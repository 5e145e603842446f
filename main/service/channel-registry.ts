// Puts the desensitization side of the back end on the bridge. Each family of channels registers itself; the small
// ones that only hand a request on stand here.

import type { ResourceDiagnostics } from '#bridge/contract/detection.ts';
import { handle } from '#main/base/channels.ts';
import { doInTurns } from '#main/base/long-work.ts';
import { findKnownNames } from '#main/engine/names/known/known-names.ts';
import { getFeedbackStore } from '#main/engine/user-rules/feedback-store.ts';
import { DetectionResultCache } from '#main/ocr/pages/detection-result-cache.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import { app } from '#platform/app.ts';
import type { AppPage } from '#platform/types.ts';
import { DETECTION_RUNS, registerDetectionChannel } from './detection/detect-request.ts';
import { registerDocxImageChannel } from './detection/docx-images.ts';
import { ONE_SHOT_RUNS, registerOneShotFileChannel } from './detection/one-shot-file.ts';
import { registerRouteChannel } from './detection/route-only.ts';
import { registerRuntimeRuleChannel } from './detection/runtime-rules.ts';
import { registerApplyChannels } from './export/apply-request.ts';
import { exportRoads } from './export/export-roads.ts';
import { registerMarkdownDraftChannels } from './export/markdown-draft.ts';
import { findNamesInFileNames } from './export/output/names-in-file-names.ts';
import { registerCleanupChannel } from './export/output/output-cleanup.ts';
import { answerFailure } from './failures/failure-answer.ts';
import { registerFolderChannels } from './folders/folder-batch.ts';
import { registerReportChannels } from './reports/report-channel.ts';
import { createServiceState, type ServiceParts, type ServiceState } from './service-state.ts';
import { registerUnlockChannel } from './sources/document-unlock.ts';
import { registerFileChannels } from './sources/file-dialogs.ts';
import { registerSourceChannels } from './sources/source-channels.ts';
import { type RequestRegistry, registerCancelChannel } from './tasks/long-tasks.ts';

/** Called once, at start-up; the channels live as long as the process. */
export function registerDesensitizationIpc(
  parts: ServiceParts,
  pseudonymTables: PseudonymMappingStore,
): ServiceState {
  const state = createServiceState(parts);

  registerSourceChannels(state);
  registerUnlockChannel(state);
  registerFileChannels();
  registerFolderChannels(state);
  registerDetectionChannel(state, DETECTION_RUNS);
  registerRouteChannel(state);
  registerDocxImageChannel(state);
  registerOneShotFileChannel(ONE_SHOT_RUNS, state.engines);
  registerCancelChannel(state.requests);
  registerRuntimeRuleChannel(state.requests);
  handle('desensitization:pause-seals', (page, request) =>
    pauseSeals(state.requests, page, request?.requestId),
  );
  handle('desensitization:find-known-names', (_page, { texts, known }) =>
    doInTurns(findKnownNames(texts, known), () => {}),
  );
  handle('desensitization:find-names-in-file-names', (_page, request) =>
    findNamesInFileNames(state, request),
  );
  registerApplyChannels(state, exportRoads(parts, pseudonymTables));
  registerMarkdownDraftChannels();
  registerCleanupChannel(state);
  registerReportChannels();
  handle('feedback:add-batch', (_page, feedbacks) =>
    answerFailure(() => ({ success: true, count: getFeedbackStore().addFeedbackBatch(feedbacks) })),
  );
  // For the developers: what the process still holds after documents were closed.
  if (!app.isPackaged) {
    handle('desensitization:get-resource-diagnostics', () => describeResources(state));
  }
  return state;
}

function pauseSeals(
  requests: RequestRegistry,
  page: AppPage,
  requestId: unknown,
): { success: true } | { success: false; error: string } {
  const request = typeof requestId === 'string' ? requests.get(requestId) : undefined;
  if (request?.kind !== 'detect-only' || request.sender !== page || !request.pauseSealDetection) {
    return { success: false, error: '当前检测已结束或不属于此窗口' };
  }
  request.pauseSealDetection();
  return { success: true };
}

function describeResources({ registry, canonicalDocumentsBySource, ocr }: ServiceState): ResourceDiagnostics {
  return {
    sourceRefs: registry.size,
    canonicalDocuments: canonicalDocumentsBySource.size,
    managedSourcePaths: registry.managedPaths(),
    engineOcrCache: DetectionResultCache.shared().stats(),
    ocrDataCache: ocr?.pages.stats(),
  };
}
