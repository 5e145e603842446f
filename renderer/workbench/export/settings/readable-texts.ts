// What is masked in one place leaves readable in another only with the user's consent, in one document as in all of a
// batch, however their pseudonyms are numbered.

import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import { CUT_SHORT } from '#renderer/workbench/kinds/audit/sheets.ts';
import {
  addReadableTexts,
  leaveReadable,
  type ReadableText,
} from '#renderer/workbench/unified/audit/add-matches.ts';
import { findReadableTexts } from '#renderer/workbench/unified/audit/readable-texts.ts';
import { useEntityPanel } from '#renderer/workbench/unified/entity-panel.ts';
import { groupBy } from '#shared/group-by.ts';
import type { Stage } from '../write/preparation.ts';

/** The texts to mask; null: back to the review. */
type Answer = readonly ReadableText[] | null;

/** Each place is asked about once, also after the review has been opened again. */
function isKept({ text, places }: Pick<ReadableText, 'text' | 'places'>): boolean {
  const { findItemById } = useDocuments();
  return places.every(({ fileId, id }) => findItemById(fileId)?.keptReadable.has(`${id} ${text}`));
}

function keep(texts: readonly ReadableText[]): void {
  const { findItemById, markChanged, unasked } = useDocuments();
  const kept = texts.flatMap(({ text, places }) => places.map(({ fileId, id }) => [fileId, `${id} ${text}`]));
  for (const [fileId, places] of groupBy(kept, ([fileId]) => fileId)) {
    const item = findItemById(fileId);
    if (!item) continue;
    item.keptReadable = new Set([...item.keptReadable, ...places.map(([, place]) => place)]);
    unasked(() => markChanged(item));
  }
}

const placeKeys = ({ text, places }: Pick<ReadableText, 'text' | 'places'>) =>
  places.map(({ fileId, id }) => `${fileId} ${id} ${text}`);

export const useReadableTexts = defineStore('export-readable-texts', () => {
  const question = shallowRef<readonly ReadableText[] | null>(null);
  let lastFound: readonly ReadableText[] = [];
  const gaps = new Map<string, readonly string[]>();
  let settle: ((answer: Answer) => void) | null = null;

  function answer(chosen: Answer): void {
    const waiting = settle;
    settle = null;
    question.value = null;
    waiting?.(chosen);
  }

  function ask(texts: readonly ReadableText[]): Promise<Answer> {
    answer(null);
    question.value = texts;
    return new Promise((resolve) => {
      settle = resolve;
    });
  }

  /** Back in the review, at the first of the places in this document. */
  function show({ text, type }: ReadableText, fileId: string): Promise<void> {
    answer(null);
    return useEntityPanel().jumpToAuditMatch({ text, type, fileId });
  }

  async function findOpen(items: readonly BatchItem[]): Promise<ReadableText[]> {
    gaps.clear();
    const found = await findReadableTexts(items, (fileId, own) => gaps.set(fileId, own));
    lastFound = found;
    return found.filter((text) => !isKept(text));
  }

  /** In a table, where no deleted mark tells of them. */
  const countConsented = (fileId: string): number =>
    lastFound
      .filter(({ isDeleted }) => !isDeleted)
      .flatMap(({ text, places }) =>
        places.filter((place) => place.fileId === fileId && isKept({ text, places: [place] })),
      ).length;

  /** Why the last search could not find all places of a document. */
  const gapsOf = (fileId: string): readonly string[] => gaps.get(fileId) ?? [];

  /**
   * False when the user goes back to the review. Where nobody is there to answer, everything is masked but the sums that
   * tables keep: a word too many comes back with the restore, and a name too few never does.
   */
  async function settleReadableTexts(
    stage: Stage,
    items: readonly BatchItem[],
    isAttended: boolean,
  ): Promise<boolean> {
    const search = () => stage('核对是否有遗漏', 'work', () => findOpen(items));
    let open = await search();
    let count = 0;
    while (open.length > 0) {
      const asked = open;
      const chosen = isAttended
        ? await stage('等待遗漏确认', 'user', () => ask(asked))
        : open.filter(({ isTableSum }) => !isTableSum);
      if (!chosen) return false;
      const kept = open.filter((text) => !chosen.includes(text));
      await leaveReadable(kept);
      keep(kept);
      const cutShort = items.filter(({ id }) => gapsOf(id).includes(CUT_SHORT)).map(({ id }) => id);
      if (chosen.length > 0) count += await stage('补录遗漏', 'work', () => addReadableTexts(chosen));
      else if (cutShort.length === 0) break;
      // Some places of a document can't be marked, and one that can't be read any more takes no marks.
      const wanted = new Set(chosen.flatMap(placeKeys));
      const stillOpen = await search();
      const left = stillOpen.filter((text) => placeKeys(text).some((key) => wanted.has(key)));
      if (left.length > 0) {
        const names = left.map(({ text }) => `「${text}」`).join('、');
        throw new Error(`${names}未能全部补录。请返回审查手动处理，或在再次导出时取消勾选以保留原文`);
      }
      // Only now has the search come to the rest of them.
      open = stillOpen.filter(({ places }) => places.some(({ fileId }) => cutShort.includes(fileId)));
    }
    if (count > 0) showToast(`已补录 ${count} 处`, 'success');
    return true;
  }

  useSession().onReset(() => {
    lastFound = [];
    gaps.clear();
    answer(null);
  });

  return { question, answer, show, settleReadableTexts, countConsented, gapsOf };
});
