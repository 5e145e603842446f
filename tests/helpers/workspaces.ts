/*
 * Builds workspaces on a temporary folder and gives a test the means to feed and inspect them.
 * Sources registered through `register` land in the registry that the workspaces share, and
 * `bytesOf` reads them back from there. The registry is emptied when the test finishes.
 */
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { RegisterSourceRequest } from '#bridge/contract/sources.ts';
import type { OpenedProject, ProjectContent } from '#bridge/contract/workspace.ts';
import { DetectionResultCache } from '#main/ocr/pages/detection-result-cache.ts';
import { registerSourceRef } from '#main/service/sources/source-channels.ts';
import type { SourceOcrServices } from '#main/service/sources/source-ocr-pages.ts';
import { createWorkspaces } from '#main/service/workspace/workspaces.ts';
import { createTestKeys, type TestKeyOptions } from './keys.ts';
import { plainSources, storedProject } from './review-files.ts';
import { serviceStateWith } from './service-state.ts';
import { temporaryFolder } from './temporary-folder.ts';

/** The real services in a temporary folder, under unlocked keys. */
export async function createTestWorkspaces(options?: TestKeyOptions) {
  const { keys } = await createTestKeys(options);
  const folder = await temporaryFolder();
  const ocrPages = new Map<string, unknown>();
  const sources = serviceStateWith({
    ocr: { pages: ocrPages, results: new DetectionResultCache() } as unknown as SourceOcrServices,
  });
  const { registry } = sources;
  onTestFinished(async () => void (await registry.release(registry.values().map(({ id }) => id))));
  // Makes new services over the same folder, keys and registry, so a test can see what survives on
  // the disk. The services spread into the result remain those of the first start.
  const startAgain = () => createWorkspaces({ folder, keys, sources, appVersion: '1.0.0' });
  return {
    ...startAgain(),
    startAgain,
    keys,
    folder,
    registry,
    ocrPages,
    register: (input: RegisterSourceRequest) => registerSourceRef(input, sources),
    pathOf: (...names: string[]) => join(folder, ...names),
    // A project without source references gives an empty record; a reference that does not resolve
    // fails the whole call.
    async bytesOf({ sourceRefs = {} }: Partial<Pick<OpenedProject, 'sourceRefs'>>) {
      const bytes: Record<string, Buffer> = {};
      for (const [id, sourceRef] of Object.entries(sourceRefs))
        bytes[id] = (await registry.resolve({ sourceRef })).buffer;
      return bytes;
    },
  };
}

/**
 * Identifier and revision are taken from the snapshot, so the parts cannot contradict each other.
 */
export function contentOf(snapshot = storedProject()): ProjectContent {
  return {
    projectId: snapshot.projectId,
    revision: snapshot.contentRevision,
    snapshot,
    sources: plainSources(snapshot),
    format: 'v2',
  };
}
