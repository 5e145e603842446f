// Saving a review project costs in step with its findings and its documents.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { QavContainerManager } from '#main/storage/workspace/container-manager.ts';
import { WorkspaceArchive } from '#main/storage/workspace/v1/workspace-archive.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import { plainSources, projectOf, scanDocument, streamedSources } from '#tests/helpers/review-files.ts';
import { reportGrowth } from './report.ts';

const GROWTH = { aim: 11 };
/** Only the third layout has indexes; lookups.bench.ts says what they cost. */
const GROWTH_WITH_LOOKUPS = { aim: 32 };

const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'));
const filePath = join(folder, 'project.qav');
// The system's secret storage is no part of what is measured.
const keys = new KeyHierarchy(join(folder, 'keys.json'), {
  isAvailable: async () => true,
  encrypt: async (text) => Buffer.from(text),
  decrypt: async (bytes) => Buffer.from(bytes).toString(),
});
const manager = new QavContainerManager(keys, '1.0.0');

const withFindings = (findings: number) => projectOf([scanDocument('a', { findings })]);

function saving(project: WorkspaceSnapshot, layout: 'v2' | 'v3', isV3?: true) {
  return async () => {
    const written = await manager.saveSnapshot(filePath, project, streamedSources(project), undefined, isV3);
    if (written !== layout) throw new Error(`Measured ${written} in place of ${layout}`);
  };
}

try {
  await reportGrowth('Saving as V1', { ...GROWTH, size: 20_000, unit: 'findings' }, (size) => {
    const snapshot = withFindings(size);
    return () =>
      new WorkspaceArchive(new Map()).write({
        filePath,
        snapshot,
        sources: plainSources(snapshot),
        appVersion: '1.0.0',
      });
  });
  await reportGrowth('Saving as V2', { ...GROWTH, size: 100_000, unit: 'findings' }, (size) =>
    saving(withFindings(size), 'v2'),
  );
  await reportGrowth('Saving as V2', { ...GROWTH, size: 10_000, unit: 'documents' }, (size) =>
    saving(
      projectOf(Array.from({ length: size }, (_, index) => scanDocument(`d${index}`, { pages: 1 }))),
      'v2',
    ),
  );
  await reportGrowth('Saving as V3', { ...GROWTH, size: 50_000, unit: 'findings' }, (size) =>
    saving(withFindings(size), 'v3', true),
  );
  const beyondV2 = 250_000;
  await reportGrowth(
    'Saving across the step from V2 to V3',
    { ...GROWTH_WITH_LOOKUPS, size: beyondV2, unit: 'findings' },
    (size) => saving(withFindings(size), size === beyondV2 ? 'v3' : 'v2'),
  );
} finally {
  await rm(folder, { recursive: true, force: true });
}
