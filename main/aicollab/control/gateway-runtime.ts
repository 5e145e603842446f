// One life of the service: the stored jobs, the service over them, and the gateway through which assistants reach it.
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { OcrDaemonStatus } from '#bridge/contract/ocr.ts';
import { hashFile } from '#main/base/sha256.ts';
import { outputReceipts } from '#main/service/export/output/output-receipts.ts';
import type { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { codeOf } from '#shared/errors.ts';
import { needsPassword } from '#shared/password-codes.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import type { McpConnectorRegistry } from '../connectors/connector-registry.ts';
import { AiCollabDiagnostics } from '../diagnostics/ai-collab-diagnostics.ts';
import { discoveryPath, removeDiscovery, writeDiscovery } from '../gateway/discovery-file.ts';
import type { GatewayOperations } from '../gateway/dispatch.ts';
import { LocalAiGateway } from '../gateway/local-ai-gateway.ts';
import { newPipePath } from '../gateway/pipe-path.ts';
import { AiJobIndexStore } from '../jobs/job-index-store.ts';
import { AiCollabService } from '../service/ai-collab-service.ts';
import type { JobServiceDependencies } from '../service/job-desk.ts';
import { createJobAccess } from './locked-jobs.ts';

/** What the service needs of the rest of the application. */
export interface AiCollabSources
  extends Pick<
    JobServiceDependencies,
    'readApprovedTokens' | 'readOriginals' | 'captureSourceSnapshot' | 'getConfigurationCatalog'
  > {
  keys: KeyHierarchy;
  ocrStatus(): OcrDaemonStatus;
}

export interface RuntimeSetup extends AiCollabSources {
  userDataPath: string;
  appVersion: string;
  isInstalled: boolean;
  registry: McpConnectorRegistry;
  onJobChanged(view: AiCollabJobView): void;
  askPassword(): void;
  /** What earlier runs have left can be read. */
  onJobsOpened(service: AiCollabService): void;
}

export interface GatewayRuntime {
  service: AiCollabService;
  /** Lets the assistants find it. */
  publish(): Promise<void>;
  stop(): Promise<void>;
}

export async function createGatewayRuntime(
  setup: RuntimeSetup,
  onFailure: () => void,
): Promise<GatewayRuntime> {
  const { userDataPath, registry } = setup;
  const root = join(userDataPath, 'ai-collab');
  const diagnostics = new AiCollabDiagnostics(userDataPath, {
    side: 'morvek',
    appVersion: setup.appVersion,
    development: !setup.isInstalled,
    buildId: await hashFile(process.argv[1] ?? '').catch(() => undefined),
  });
  const service = new AiCollabService({
    store: new AiJobIndexStore(join(root, 'jobs-v1.zid'), new ProtectedObjectStore(setup.keys)),
    root,
    onJobChanged: setup.onJobChanged,
    dependencies: {
      diagnostics,
      readApprovedTokens: setup.readApprovedTokens,
      readOriginals: setup.readOriginals,
      getAutomationSettings: () => registry.getAutomationSettings(),
      captureSourceSnapshot: setup.captureSourceSnapshot,
      getConfigurationCatalog: setup.getConfigurationCatalog,
      verifyExportReceipt: (path, source, bytes) => outputReceipts.verify(path, source, bytes),
    },
  });
  const jobs = createJobAccess(setup, async () => {
    await service.recoverInterruptedRestores();
    setup.onJobsOpened(service);
  });
  await jobs.open().catch((error: unknown) => {
    // The first request asks for it.
    if (!needsPassword(codeOf(error))) throw error;
  });

  const pipe = await newPipePath();
  const address = { pipeName: pipe.path, sessionSecret: randomBytes(32).toString('hex') };
  const discovery = discoveryPath(root);
  let isPublished = false;
  const gateway = new LocalAiGateway({
    pipePath: pipe.path,
    sessionSecret: address.sessionSecret,
    operations: jobs.askingFirst(operationsOf(service)),
    isUiReady: () => isPublished,
    isConfigured: async ({ adapterId }) => (await registry.getConfiguredConnectors()).includes(adapterId),
    onVerifiedCall: ({ adapterId }) => registry.markVerified(adapterId),
    onFailure,
    ocrStatus: setup.ocrStatus,
    diagnostics,
  });
  const stop = async () => {
    isPublished = false;
    await gateway.stop();
    await pipe.release();
    await removeDiscovery(discovery, address);
    await diagnostics.flush();
  };
  try {
    await gateway.start();
  } catch (error) {
    await stop();
    throw error;
  }
  return {
    service,
    async publish() {
      isPublished = true;
      await writeDiscovery(discovery, address);
    },
    stop,
  };
}

/** What an assistant may ask for, and nothing else of the service. */
function operationsOf(service: AiCollabService): GatewayOperations {
  return {
    get_configuration_catalog: (caller) => service.getConfigurationCatalog(caller),
    start_secure_review: (caller, params) => service.startSecureReview(caller, params),
    resume_secure_review: (caller, params) => service.requestSessionResume(caller, params),
    start_local_restore: (caller, params) => service.startLocalRestore(caller, params),
    get_review_status: (caller, params) => service.getReviewStatus(caller, fieldsOf(params).jobId),
    wait_review_delivery: (caller, params) => service.waitForReviewDelivery(caller, params),
    get_sanitized_artifact: (caller, params) => service.getArtifact(caller, params),
    allocate_result_slot: (caller, params) => service.allocateSlot(caller, params),
    submit_pseudonymized_result: (caller, params) => service.submitResult(caller, params),
    request_local_restore: (caller, params) => service.requestRestore(caller, params),
    continue_review: (caller, params) => service.continueReview(caller, params),
    get_completion_status: (caller, params) => service.completion(caller, params),
    wait_restore_completion: (caller, params) => service.waitForRestoreCompletion(caller, params),
  };
}
