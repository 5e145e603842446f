import { expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { useReviewHistory } from '#renderer/review/screen/review-history.ts';
import { asRejected } from '#renderer/review/screen/review-state.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { type BatchItem, createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { getItemEntities } from '../kinds/item-facts.ts';
import { useSnapshot } from '../review-file/snapshot.ts';
import { useProjectEdits } from '../unified/audit/project-edits.ts';
import { findReadableTexts } from '../unified/audit/readable-texts.ts';
import { followDeletions } from './project-deletions.ts';
import { useDetectionQueue } from './queue.ts';
import { useReuse } from './reuse/reuse.ts';

const DETECT = 'desensitization:detect-only';
const NAMES = ['张建国', '李小明', '王大海'];

/** Each document holds all names. */
function result(names = NAMES, type = 'name_cn'): DetectOnlyResult {
  const matches = names.map((original, at) => ({
    type,
    original,
    masked: '*',
    confidence: 0.9,
    position: { start: at * 4, end: at * 4 + 3 },
    meta: {},
  }));
  const empty = { ocrImageInfos: [], markdownBlockers: [] };
  return { success: true, fileName: '', originalText: names.join('，'), matches, ...empty };
}

const listed = (names: string[]) =>
  useDocuments().add(
    names.map((name) => {
      const file = { name, size: 1, type: '.docx', sourceRef: { id: name, fileName: name } };
      return createBatchItem(file, 'docx');
    }),
  );

const textsIn = (item: BatchItem) => getItemEntities(item).map(({ text }) => text);

async function deleteEverywhere(text: string): Promise<void> {
  const deleting = useProjectEdits().deleteEntityAcrossProject({ text, type: 'name_cn' });
  await expect.poll(() => useConfirmStore().active).toBeTruthy();
  useConfirmStore().confirm();
  await deleting;
}

test('a deletion stays in its document; one for all documents reaches those that are read later, whenever they began', async () => {
  const page = startPage();
  const documents = useDocuments();
  documents.reviewing = true;
  const [first, running, later] = listed(['甲.docx', '乙.docx', '丙.docx']);
  const done = useDetectionQueue().enqueue([first, running, later]);
  (await page.next(DETECT)).answer(result());
  const second = await page.next(DETECT);

  useActiveReview().editFindings(first, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) =>
      entity.text === '李小明' ? asRejected(entity, '误报') : entity,
    ),
  }));
  useProjectModeStore().isUnifiedMode = true;
  await deleteEverywhere('张建国');
  await deleteEverywhere('王大海');
  expect(await useSnapshot().buildActiveWorkspaceSnapshot()).toBe(true);
  second.answer(result());

  const third = await page.next(DETECT);
  expect(third.request.workspaceCorrections?.filter(({ kind }) => kind === 'forceSkip')).toEqual([]);
  const workspace = useWorkspaceStore();
  const blackList = {
    applicability: { mode: 'all', materialRouteKeys: [] },
    entries: [{ kind: 'forceDetect', enabled: true, entityType: 'name_cn', pattern: '大海' }],
  };
  workspace.replaceSnapshot({ ...workspace.snapshot!, rulesetSnapshot: blackList as never });
  third.answer(result());
  await done;
  expect([first, running, later].map(textsIn)).toEqual([[], ['李小明'], ['李小明', '王大海']]);

  // What is taken back comes back in those documents too.
  for (const count of [2, 3])
    expect(await useReviewHistory().takeLast(first.id)?.takeBack?.()).toContain(`${count} 处`);
  expect([first, running, later].map((item) => textsIn(item).toSorted())).toEqual([
    ['张建国', '王大海'],
    NAMES.toSorted(),
    NAMES.toSorted(),
  ]);
});

test('a text that was deleted in a whole document stays readable in those that are added afterwards, until it is masked again', async () => {
  const page = startPage();
  useDocuments().reviewing = true;
  const [first] = listed(['甲.docx']);
  const done = useDetectionQueue().enqueue([first]);
  (await page.next(DETECT)).answer(result());
  await done;
  const before = first.reviewDraft;
  useActiveReview().editFindings(first, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) => {
      if (entity.text === '王大海') return entity;
      return asRejected(entity, '误报', entity.text === '李小明' ? 'document' : undefined);
    }),
  }));

  const [later] = listed(['乙.docx']);
  followDeletions([later]);
  const added = useDetectionQueue().enqueue([later]);
  (await page.next(DETECT)).answer(result());
  await added;
  expect(textsIn(later)).toEqual(['张建国', '王大海']);
  expect(page.toasts()).toEqual(['《乙.docx》有 1 处与此前删除的内容相同，将保留原文：李小明']);

  // Nobody has looked at that place, so the export asks.
  const readable = async () => (await findReadableTexts([later])).map(({ text }) => text);
  expect(await readable()).toEqual([]);
  useActiveReview().editReview(first, () => before!);
  expect(await readable()).toEqual(['李小明']);
});

test('what an earlier review left readable stays so in a review that takes over its record, and is told as well', async () => {
  const page = startPage();
  const left = {
    kind: 'forceSkip',
    pattern: '李小明',
    entityType: 'name_cn',
    origin: 'imported',
    enabled: true,
  };
  useReuse().record = { corrections: [{ ...left, sourceDecisionIds: [] }] } as never;
  useReuse().reuseCorrections = true;
  useDocuments().reviewing = true;
  const items = listed(['甲.docx', '乙.docx']);
  const done = useDetectionQueue().enqueue(items);
  for (const _item of items) (await page.next(DETECT)).answer(result());
  await done;
  expect(items.map(textsIn)).toEqual([
    ['张建国', '王大海'],
    ['张建国', '王大海'],
  ]);
  expect(page.toasts()).toEqual(['2 份文档有 2 处与此前删除的内容相同，将保留原文：李小明']);
});

test.each([
  ['stays readable', ['阿里·木'], []],
  ['is masked like the one that the user has left masked', ['阿里·木', '阿里‧木'], ['阿里•木']],
])('a deleted name that another document writes otherwise %s', async (_case, names, masked) => {
  const page = startPage();
  useDocuments().reviewing = true;
  const read = async (fileName: string, found: string[]) => {
    const [item] = listed([fileName]);
    followDeletions([item]);
    const done = useDetectionQueue().enqueue([item]);
    (await page.next(DETECT)).answer(result(found));
    await done;
    return item;
  };
  const first = await read('甲.docx', names);
  useActiveReview().editFindings(first, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) =>
      entity.text === '阿里·木' ? asRejected(entity, '误报', 'document') : entity,
    ),
  }));
  expect(textsIn(await read('乙.docx', ['阿里•木']))).toEqual(masked);
});

test.each([
  ['seal', '印章'],
  ['signature', '签名001'],
])('a deleted %s, which has only a label, uncovers none of another document', async (type, label) => {
  const page = startPage();
  useDocuments().reviewing = true;
  const [first, later] = listed(['甲.docx', '乙.docx']);
  const done = useDetectionQueue().enqueue([first, later]);
  (await page.next(DETECT)).answer(result([label], type));
  const second = await page.next(DETECT);
  useActiveReview().editFindings(first, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) => asRejected(entity, '误报', 'document')),
  }));
  followDeletions([later]);
  second.answer(result([label], type));
  await done;
  expect([first, later].map(textsIn)).toEqual([[], [label]]);
});
