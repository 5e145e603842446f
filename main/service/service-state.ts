// The tables that the desensitization channels share. They live in memory only and end with the process.

import { randomBytes } from 'node:crypto';
import type { RequestAnswer } from '#bridge/contract.ts';
import type { CapabilityRegistry } from '#main/engine/user-rules/capability-registry.ts';
import type { RuleSetStore } from '#main/engine/user-rules/rule-set-store.ts';
import type { MarkdownExportWorkerClient } from '#main/markdown/copy/worker/markdown-export-worker-client.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import type { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import type { FolderScan } from './folders/folder-scan.ts';
import type { SourceServices } from './sources/source-channels.ts';
import type { RequestRegistry } from './tasks/long-tasks.ts';

const KEPT_RECEIPTS = 100;
export const RECEIPT_LIFETIME_MS = 15 * 60_000;
const FOLDER_SESSION_LIFETIME_MS = 12 * 60 * 60_000;

interface ApplyReceiptBase {
  /** The id of the page that started the export; no other page may read the receipt. */
  senderId: number;
  updatedAt: number;
}

interface RunningApplyReceipt extends ApplyReceiptBase {
  state: 'running';
}

export interface CompletedApplyReceipt extends ApplyReceiptBase {
  state: 'completed';
  /** Exactly what the export answered, so that a page that missed the answer can fetch it. */
  receipt: RequestAnswer<'desensitization:apply'>;
  /** Set once the page had the output deleted. */
  cleanupUsed?: boolean;
}

export type ApplyReceipt = RunningApplyReceipt | CompletedApplyReceipt;

interface FolderScanSession {
  result: FolderScan;
  createdAt: number;
}

interface FolderExportSession {
  /** The result folder. */
  outputRoot: string;
  createdAt: number;
}

interface RegionAmountTask {
  requestId: string;
  controller: AbortController;
}

/** What start-up builds for the channels. */
export interface ServiceParts extends Pick<SourceServices, 'registry' | 'ocr'> {
  engines: EngineFactory;
  legacyOffice: LegacyOfficeService;
  markdownExport: MarkdownExportWorkerClient;
  /** Running requests that can be cancelled, by request id. */
  requests: RequestRegistry;
  ruleSets: Pick<RuleSetStore, 'getActive'>;
  capabilities: CapabilityRegistry;
}

export interface ServiceState extends Omit<SourceServices, keyof ServiceParts>, ServiceParts {
  /** By request id, in the order in which the exports started. */
  applyReceipts: Map<string, ApplyReceipt>;
  folderScanSessions: Map<string, FolderScanSession>;
  folderExportSessions: Map<string, FolderExportSession>;
  /** How many confirmed findings still stand in a file that this run wrote, by its resolved path. */
  unmaskedByOutput: Map<string, number>;
  /** One for each window, by the id of its page. */
  regionAmountTasks: Map<number, RegionAmountTask>;
}

/** The state of a start: empty tables around the services that the channels use. */
export function createServiceState(parts: ServiceParts): ServiceState {
  return {
    ...parts,
    legacyOfficeBySource: new Map(),
    unlockedSourcePaths: new Map(),
    canonicalDocumentsBySource: new Map(),
    applyReceipts: new Map(),
    folderScanSessions: new Map(),
    folderExportSessions: new Map(),
    unmaskedByOutput: new Map(),
    regionAmountTasks: new Map(),
    ocrLoads: new Map(),
  };
}

/** The id that the page gave, or one made for a page that wants none. */
export function resolveRequestId(
  requestId: unknown,
  prefix: 'detect_only_' | 'docx_image_ocr_' | 'apply_',
): string {
  const given = trimmedTextOf(requestId);
  return given || `${prefix}${Date.now()}_${randomBytes(6).toString('hex')}`;
}

export function recordApplyReceipt(
  { applyReceipts }: Pick<ServiceState, 'applyReceipts'>,
  requestId: string,
  entry: ApplyReceipt,
): void {
  applyReceipts.set(requestId, entry);
  const oldest = Date.now() - RECEIPT_LIFETIME_MS;
  for (const [id, { state, updatedAt }] of applyReceipts) {
    // Without its running entry an export could be started a second time.
    if (state !== 'completed') continue;
    if (updatedAt < oldest || applyReceipts.size > KEPT_RECEIPTS) applyReceipts.delete(id);
  }
}

/** Notes a file that has to go when the request ends aborted. */
export function addCleanupPath(requests: RequestRegistry, requestId: string, path: string): void {
  const trimmed = path.trim();
  if (trimmed) requests.get(requestId)?.cleanupPaths.add(trimmed);
}

/** Called first by every channel that works with a folder session. */
export function expireFolderSessions({
  folderScanSessions,
  folderExportSessions,
}: Pick<ServiceState, 'folderScanSessions' | 'folderExportSessions'>): void {
  const oldest = Date.now() - FOLDER_SESSION_LIFETIME_MS;
  for (const sessions of [folderScanSessions, folderExportSessions]) {
    for (const [id, { createdAt }] of sessions) if (createdAt < oldest) sessions.delete(id);
  }
}
