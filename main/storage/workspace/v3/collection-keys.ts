// What tells the records of a project's collections apart.

import { codedError } from '#shared/errors.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import { listOf } from './layout.ts';
import type { ProjectCollection } from './primitives/fields.ts';

const firstOfPair = (item: unknown) => listOf(item)[0];

const KEY_OF: Record<ProjectCollection, (item: unknown) => unknown> = {
  sharedMapping: firstOfPair,
  defaultMapping: firstOfPair,
  customMapping: firstOfPair,
  typeCounters: firstOfPair,
  mergedInto: firstOfPair,
  customConsumers: (item) => fieldsOf(item).key,
  entityOccurrences: (item) => fieldsOf(item).key,
  fileOverrides: (item) => fieldsOf(item).documentId,
  fileOverrideEntries(item) {
    const { documentId, key, token } = fieldsOf(item);
    demandRecord(isFilledText(documentId) && isFilledText(key), '文档覆盖成员键无效');
    demandRecord(token === null || typeof token === 'string', '文档覆盖成员值无效');
    return JSON.stringify([documentId, key]);
  },
  mergeSnapshots: (item) => fieldsOf(item).canonicalKey,
  mergeSnapshotEntries(item) {
    const { canonicalKey, key } = fieldsOf(item);
    demandRecord(isFilledText(canonicalKey) && isFilledText(key), '合并撤销成员键无效');
    return JSON.stringify([canonicalKey, key]);
  },
  detachedMergedKeys: (item) => item,
};

export function projectCollectionKey(collection: ProjectCollection, item: unknown): string {
  if (!Object.hasOwn(KEY_OF, collection)) throw codedError('QAV_V3_COLLECTION_INVALID', '项目集合类型无效');
  const key = KEY_OF[collection](item);
  demandRecord(isFilledText(key), '项目索引记录键无效');
  return key;
}

export function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function demandRecord(condition: boolean, message: string): asserts condition {
  if (!condition) throw codedError('QAV_V3_INDEX_RECORD', message);
}
