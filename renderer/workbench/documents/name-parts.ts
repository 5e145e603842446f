// 宋知礼 may stand in one document and 知礼 in another: what the masks of the one hide, those of the other must not show.

import { defineStore } from 'pinia';
import { computed } from 'vue';
import { type NamePartTest, partsOfNames } from '#shared/entities/name-parts.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { isLiveReviewEntity } from '#shared/workspace/finding-origin.ts';
import { type BatchItem, findingsDraftOf, isBeingDetected, sheetDraftOf } from './batch-item.ts';
import { useDocuments } from './documents.ts';

interface PartsOfItem {
  /** The findings that have them. A list is replaced, never changed. */
  list: readonly object[];
  parts: ReadonlySet<string>;
}

function partsOf(item: BatchItem): ReadonlySet<string> {
  const found = findingsDraftOf(item)?.entities.filter(isLiveReviewEntity);
  return partsOfNames(found ?? selectedExcelEntities(sheetDraftOf(item)?.entities ?? []));
}

export const useNameParts = defineStore('workbench-name-parts', () => {
  const documents = useDocuments();
  const known = new Map<BatchItem, PartsOfItem>();
  /** In how many documents. */
  const counts = new Map<string, number>();
  let changes = 0;

  function put(item: BatchItem, next?: PartsOfItem): void {
    for (const part of known.get(item)?.parts ?? []) {
      const left = counts.get(part)! - 1;
      if (left > 0) counts.set(part, left);
      else counts.delete(part);
    }
    for (const part of next?.parts ?? []) counts.set(part, (counts.get(part) ?? 0) + 1);
    if (next) known.set(item, next);
    else known.delete(item);
    changes++;
  }

  /** Reads only the documents that have changed. */
  function follow(): number {
    const items = new Set(documents.batchItems);
    for (const item of [...known.keys()]) if (!items.has(item)) put(item);
    for (const item of items) {
      const list = item.reviewDraft?.entities;
      if (!list || list === known.get(item)?.list || isBeingDetected(item)) continue;
      put(item, { list, parts: partsOf(item) });
    }
    return changes;
  }

  const followed = computed(() => {
    void documents.revision;
    return follow();
  });

  /** For the view of a document, which knows its own names better than the draft that it will hand out. */
  function besides(item: BatchItem): NamePartTest {
    void followed.value;
    return (part) => (counts.get(part) ?? 0) > (known.get(item)?.parts.has(part) ? 1 : 0);
  }

  function inAll(): NamePartTest {
    follow();
    return (part) => counts.has(part);
  }

  return { besides, inAll };
});
