// Builds what keeps review projects, over the documents that the back end holds.

import { join } from 'node:path';
import type { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { QavContainerManager } from '#main/storage/workspace/container-manager.ts';
import type { OpenDocuments } from '#main/storage/workspace/document-sources.ts';
import { RecentWorkspaceIndex } from '#main/storage/workspace/recent-index.ts';
import { WorkspaceRecoveryStore } from '#main/storage/workspace/recovery/recovery-store.ts';
import { QavTransferService } from '#main/storage/workspace/transfer-service.ts';
import { WorkspaceArchive } from '#main/storage/workspace/v1/workspace-archive.ts';
import { WorkspaceService } from '#main/storage/workspace/workspace-service.ts';
import { releaseSources, type SourceServices } from '../sources/source-channels.ts';
import { ocrPagesKey } from '../sources/source-ocr-pages.ts';

export interface WorkspacesOptions {
  folder: string;
  keys: KeyHierarchy;
  sources: SourceServices;
  appVersion: string;
}

export interface Workspaces {
  service: WorkspaceService;
  recovery: WorkspaceRecoveryStore;
  transfer: QavTransferService;
}

export function createWorkspaces({ folder, keys, sources, appVersion }: WorkspacesOptions): Workspaces {
  const { registry, ocr, legacyOfficeBySource, unlockedSourcePaths: paths } = sources;
  const documents: OpenDocuments = {
    registerProvider: (input) => registry.registerProvider(input),
    get: (id) => registry.get(id),
    latestId: (id) => registry.latestId(id),
    openReadStream: (id) => registry.openReadStream(id),
    keepCopy: (id, formerId) => registry.keepCopy(id, formerId),
    importedFrom: {
      get: (id) =>
        registry.get(id)?.filePath ?? legacyOfficeBySource.get(id)?.originalSourcePath ?? paths.get(id),
      set: (id, path) => paths.set(id, path),
    },
    // Not the registry's own: what detection keeps of a source has to go with it.
    release: (ids) => releaseSources(ids, sources),
    keepOcrPages: (id, pages) => ocr?.pages.set(ocrPagesKey(id), pages),
  };
  const archive = new WorkspaceArchive({
    get: (key) => ocr?.pages.get(key),
    // Pages under a bare name pass to the next file of that name, whose own text would then never be read.
    // An opened document has its pages under its source.
    set: () => undefined,
  });
  const manager = new QavContainerManager(keys, appVersion);
  const recent = new RecentWorkspaceIndex(join(folder, 'recent.lri'), keys, join(folder, 'recent.json'));
  const recovery = new WorkspaceRecoveryStore(join(folder, 'recovery'), keys, documents);
  return {
    service: new WorkspaceService({ archive, manager, recent, documents, recovery, appVersion }),
    recovery,
    transfer: new QavTransferService(manager, keys),
  };
}
