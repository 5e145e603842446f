import { fieldsOf } from '#shared/unknown-values.ts';
import { isFilledText, projectCollectionKey } from '../collection-keys.ts';
import { demand, listOf, type ProjectMode, type QavV3Manifest, withinLimit } from '../layout.ts';
import { type ProjectCollection, V3_PROJECT_MODE_COLLECTIONS } from '../primitives/fields.ts';
import type { RecordStream } from '../primitives/records.ts';
import { planArraySegments, type SegmentDescriptor, spoolStreamSegments } from '../primitives/segments.ts';
import type { ArchivePlan } from './plan.ts';
import { hasOverlayEdits, isUnloaded } from './project-ownership.ts';

const MAX_OVERLAY_ITEMS = 2_000_000;

type PlannedCollections = QavV3Manifest['global']['projectModeCollections'];

export async function planProjectCollections(
  plan: ArchivePlan,
  mode: ProjectMode,
): Promise<PlannedCollections> {
  const planned: PlannedCollections = {};
  for (const collection of V3_PROJECT_MODE_COLLECTIONS) {
    const segments = await planCollection(plan, mode, collection);
    if (segments.length > 0) planned[collection] = segments;
  }
  return planned;
}

async function planCollection(
  plan: ArchivePlan,
  mode: ProjectMode,
  collection: ProjectCollection,
): Promise<SegmentDescriptor[]> {
  const { projectCollectionSources, fallbackReader: previous, snapshot } = plan.request;
  const [prefix, label] = [`project/project-mode/${collection}`, `项目模式 ${collection}`];
  const fromStream = async (items: RecordStream<unknown>) =>
    plan.addSegments(await spoolStreamSegments(items, prefix, label, plan.spool));

  const source = projectCollectionSources?.[collection];
  if (source) return fromStream(source);
  if (!isUnloaded(mode, collection))
    return plan.addSegments(await planArraySegments(listOf(mode[collection]), prefix, label));

  const stored = previous?.manifest.global.projectModeCollections[collection];
  demand(
    stored || mode.__qavV3Lazy?.collectionCounts?.[collection] === 0,
    'QAV_V3_LAZY_PROJECT_SOURCE_MISSING',
    `${label} 的磁盘状态已经失效，不能安全保存`,
  );
  demand(
    previous && previous.manifest.projectId === snapshot.projectId,
    'QAV_V3_LAZY_PROJECT_SOURCE_MISMATCH',
    '项目模式磁盘状态与当前项目不一致',
  );
  const items = previous.iterateProjectCollection(collection);
  const isOverrides = collection === 'fileOverrides' || collection === 'fileOverrideEntries';
  const removedDocuments = new Set<unknown>(isOverrides ? mode.removedFileOverrideDocumentIds : []);
  if (removedDocuments.size === 0 && !hasOverlayEdits(mode, collection))
    return plan.copySegments(previous, stored);

  const { upserts, deletes } = overlayOf(mode, collection, label);
  async function* overlaid(): AsyncGenerator<unknown> {
    for await (const item of items) {
      const key = projectCollectionKey(collection, item);
      if (upserts.has(key)) yield upserts.get(key);
      else if (!deletes.has(key) && !removedDocuments.has(fieldsOf(item).documentId)) yield item;
      upserts.delete(key);
    }
    yield* upserts.values();
  }
  return fromStream(overlaid());
}

/** A key that is both set and deleted is deleted. */
function overlayOf(mode: ProjectMode, collection: ProjectCollection, label: string) {
  const overlay = mode.__qavV3Lazy?.overlays?.[collection];
  const [items, keys] = [overlay?.upserts ?? [], overlay?.deletes ?? []];
  withinLimit(Math.max(items.length, keys.length), MAX_OVERLAY_ITEMS, `${label} 的增量覆盖超过安全上限`);
  const upserts = new Map(items.map((item) => [projectCollectionKey(collection, item), item]));
  demand(upserts.size === items.length, 'QAV_V3_INDEX_DUPLICATE', `${label} 的增量覆盖包含重复键`);
  demand(keys.every(isFilledText), 'QAV_V3_INDEX_RECORD', `${label} 的删除键无效`);
  for (const key of keys) upserts.delete(key);
  return { upserts, deletes: new Set(keys) };
}
