import { describe, expect, test, vi } from 'vitest';
import { watch } from 'vue';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { newPseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { type MarkPlace, manualMark } from '#renderer/views/sheet-review/draft/marks.ts';
import { syncExcelPseudonymEntries } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import {
  type BatchItem,
  createBatchItem,
  type ReviewableKind,
  sheetDraftOf,
} from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFromDraft } from '../documents/export-modes.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { draftDefaultsFor } from '../hosting/default-draft.ts';
import { setItemExportMode } from './document-settings.ts';
import { useMappingSync } from './mapping-sync.ts';
import { useNumbering } from './numbering.ts';
import { useProjectNotice } from './project-notice.ts';
import { createSyncCoordinator } from './sync-coordinator.ts';
import { useTokenEdits } from './token-edits.ts';

const OTHER_PHONE = '13987654321';
const NAMES: Record<string, string> = {
  张建国: 'name_cn',
  李小明: 'name_cn',
  '13812345678': 'phone',
  [OTHER_PHONE]: 'phone',
  北京晨曦科技有限公司: 'org_name',
  晨曦公司: 'org_name',
};

function found(text: string, original: string): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type: NAMES[original], original, masked: '', confidence: 0.9, position, meta: {} };
}

/** A document whose text is the names that it holds. */
function add(name: string, fileKind: ReviewableKind, ...names: string[]): BatchItem {
  const file = { name, path: name, size: 1, type: '', sourceRef: { id: name, fileName: name } };
  const item = createBatchItem(file, fileKind);
  const documentText = names.join('，');
  Object.assign(item, { documentText, markdownSource: documentText, detectStatus: 'ready' });
  useDocuments().add([item]);
  const review = useActiveReview();
  if (fileKind === 'excel') {
    const place = (text: string, row: number): MarkPlace => ({
      ...{ sheetId: 's', cellRef: `A${row + 1}`, target: 'value', type: NAMES[text], text },
      ...{ start: 0, end: text.length },
    });
    review.editSheet(item, (draft) => ({
      ...draft,
      entities: names.map((text, row) => manualMark(draft, place(text, row))),
    }));
  } else {
    const matches = names.map((each) => found(documentText, each));
    review.takeFindings(item, matches, { isFinal: true });
  }
  return item;
}

const tokenIn = ({ reviewDraft }: BatchItem, name: string) =>
  reviewDraft?.pseudonymEntries.find(({ key }) => key === `${NAMES[name]}:${name}`)?.currentValue;

function start() {
  const page = startPage();
  const items = [
    add('a.docx', 'docx', '张建国', '13812345678'),
    add('b.md', 'markdown', '李小明', '张建国'),
    add('c.xlsx', 'excel', '李小明', '张建国'),
    add('d.pdf', 'pdf', '13812345678'),
  ];
  return { page, items, numbering: useNumbering(), project: useProjectModeStore(), edits: useTokenEdits() };
}

const answers = async (title: string, answer: 'confirm' | 'cancel' | 'extra') => {
  await expect.poll(() => useConfirmStore().active?.title).toBe(title);
  useConfirmStore()[answer]();
};

test('a party has one token in every document, whatever its kind, and keeps the one that the user chose', async () => {
  const { items, numbering, project } = start();
  const [word, markdown, sheet, pdf] = items;
  useActiveReview().editFindings(markdown, (draft) => ({
    ...draft,
    pseudonymEntries: [{ ...newPseudonymEntry('name_cn:李小明', '【姓名001】', 1), currentValue: '乙方' }],
  }));
  const progress: string[] = [];
  const sync = useMappingSync();
  const unwatch = watch(
    () => sync.progressText,
    (text) => progress.push(text),
    { flush: 'sync' },
  );
  await numbering.setPseudonymNumberingMode('unified');
  unwatch();
  expect(progress).toContain('正在统一各文档假名 4/4');
  expect(progress.at(-1)).toBe('');
  expect(items.map(({ reviewDraft }) => exportModeFromDraft(reviewDraft))).toEqual(
    items.map(() => 'custom_pseudonym'),
  );
  expect([tokenIn(markdown, '李小明'), tokenIn(sheet, '李小明')]).toEqual(['乙方', '乙方']);
  const zhang = tokenIn(word, '张建国');
  expect(zhang).toMatch(/^【.+】$/);
  expect([tokenIn(markdown, '张建国'), tokenIn(sheet, '张建国')]).toEqual([zhang, zhang]);
  expect(sheet.reviewDraft?.entities.map((mark) => 'replacement' in mark && mark.replacement)).toEqual([
    '乙方',
    zhang,
  ]);
  expect(tokenIn(pdf, '13812345678')).toBe(tokenIn(word, '13812345678'));

  // A document that comes later joins by itself, and then nothing is left to rewrite.
  const late = add('e.docx', 'docx', '李小明');
  await expect.poll(() => tokenIn(late, '李小明')).toBe('乙方');
  const drafts = [...items, late].map(({ reviewDraft }) => reviewDraft);
  await useMappingSync().rebuildUnifiedMapping();
  expect([...items, late].every(({ reviewDraft }, at) => reviewDraft === drafts[at])).toBe(true);

  await useSession().removeDocuments([late, pdf]);
  expect(project.getFileOccurrencesForKey('name_cn:李小明')).toHaveLength(2);
  await useSession().removeDocuments([markdown, sheet]);
  expect([project.isUnifiedMode, tokenIn(word, '张建国')]).toEqual([false, zhang]);
});

test('a party is one subject in every document, also where it had the same token before', async () => {
  startPage();
  const company = '北京晨曦科技有限公司';
  const sheets = [add('a.xlsx', 'excel', company), add('b.xlsx', 'excel', company, '晨曦公司')];
  const text = add('c.docx', 'docx', '晨曦公司');
  const review = useActiveReview();
  for (const sheet of sheets)
    review.editSheet(sheet, (draft) => syncExcelPseudonymEntries(draft, amountDisplayOf(null)));
  review.editSheet(sheets[1], (draft) => ({
    ...draft,
    entities: draft.entities.map((mark) => (mark.text === company ? { ...mark, deleted: true } : mark)),
  }));
  await useNumbering().setPseudonymNumberingMode('unified');
  const marks = sheets.flatMap((sheet) => selectedExcelEntities(sheetDraftOf(sheet)?.entities ?? []));
  const subjects = [...marks, ...(text.reviewDraft?.pseudonymEntries ?? [])].map((one) => one.subjectId);
  expect(subjects).toEqual([subjects[0], subjects[0], subjects[0]]);
});

test.each<ReviewableKind>(['docx', 'markdown', 'excel', 'pdf', 'image'])(
  'a %s document that is added later begins with pseudonyms, whatever the profile says',
  (kind) => {
    const { project } = start();
    const stars = { [kind]: { defaultMode: 'default_star' }, batch: {} };
    useProfilesStore().ofReview = stars as unknown as DesensitizationProfileV1;
    const modeOf = () => draftDefaultsFor(createBatchItem({ name: 'e', size: 1, type: '' }, kind)).mode;
    expect(modeOf()).toBe('default_star');
    project.isUnifiedMode = true;
    expect(modeOf()).toBe('custom_pseudonym');
  },
);

describe('a token typed in one document', () => {
  async function startUnified() {
    const page = start();
    await page.numbering.setPseudonymNumberingMode('unified');
    useDocuments().activeBatchDocId = page.items[0].id;
    return page;
  }

  test('goes to all documents, to this one, or nowhere', async () => {
    const { items, edits } = await startUnified();
    const shown = () => items.slice(0, 3).map((item) => tokenIn(item, '张建国'));
    const [before] = shown();
    for (const [answer, token, expected] of [
      ['cancel', '丙方', [before, before, before]],
      ['extra', '甲方', ['【甲方】', before, before]],
      ['confirm', '证人甲', ['证人甲', '证人甲', '证人甲']],
    ] as const) {
      const done = edits.updateUnifiedToken('name_cn:张建国', token);
      expect(useProjectNotice().notice).toBe('');
      await answers('修改假名范围', answer);
      await done;
      expect([shown(), useProjectNotice().notice]).toEqual([
        expected,
        answer === 'cancel' ? '' : '假名已更新',
      ]);
      useProjectNotice().notice = '';
    }
  });

  test('hides nothing when it holds the name itself, or that of another party', async () => {
    const { items, edits } = await startUnified();
    const before = tokenIn(items[0], '张建国');
    for (const token of ['张建国', '【原告张 建国】', '李小明']) {
      const refused = edits.updateUnifiedToken('name_cn:张建国', token);
      await answers('假名含有原文', 'cancel');
      await refused;
      expect(tokenIn(items[0], '张建国')).toBe(before);
    }
  });

  test('that is a word of some document is offered in a form that can be told apart', async () => {
    const { items, edits } = await startUnified();
    items[0].documentText += '。【原告】请求判令付款。';
    const typed = edits.updateUnifiedToken('name_cn:李小明', '原告');
    await answers('修改假名范围', 'confirm');
    await answers('假名与文中词语相同', 'confirm');
    await typed;
    expect(tokenIn(items[2], '李小明')).toBe('【原告2】');

    items[0].issuedPseudonyms = [['name_cn:王五', '【证人】']];
    const refused = edits.updateUnifiedToken('name_cn:李小明', '证人');
    await answers('该假名已用于导出的文件', 'cancel');
    await refused;
    expect(tokenIn(items[2], '李小明')).toBe('【原告2】');
  });

  test('is shared with another party only when the user says so', async () => {
    const { items, edits, project, numbering } = await startUnified();
    const [, markdown] = items;
    const li = tokenIn(markdown, '李小明') ?? '';
    const before = tokenIn(markdown, '张建国');
    const refused = edits.updateUnifiedToken('name_cn:张建国', li);
    await answers('该假名已被使用', 'cancel');
    await refused;
    expect(tokenIn(markdown, '张建国')).toBe(before);

    const done = edits.updateUnifiedToken('name_cn:张建国', li);
    await answers('该假名已被使用', 'confirm');
    await done;
    expect(tokenIn(markdown, '张建国')).toBe(li);

    // That is a merge, which the user may want to keep.
    const kept = numbering.setPseudonymNumberingMode('independent');
    await answers('关闭统一假名模式', 'cancel');
    await kept;
    expect(project.isUnifiedMode).toBe(true);
    const left = numbering.setPseudonymNumberingMode('independent');
    await answers('关闭统一假名模式', 'confirm');
    await left;
    expect(project.allProjectEntities).toEqual([]);
    expect(items.map(({ reviewDraft }) => reviewDraft?.entities.length)).toEqual([2, 2, 2, 1]);
    const names = ['李小明', '张建国'];
    const shown = () => items.slice(1, 3).flatMap((item) => names.map((name) => tokenIn(item, name)));
    expect(shown()).toEqual([li, li, li, li]);
    await numbering.setPseudonymNumberingMode('unified');
    expect([shown(), project.toSnapshot().mergedInto]).toEqual([
      [li, li, li, li],
      [['name_cn:张建国', 'name_cn:李小明']],
    ]);
  });
});

describe('switching between the modes', () => {
  const type = (item: BatchItem, name: string, currentValue: string) =>
    useActiveReview().editFindings(item, (draft) => ({
      ...draft,
      pseudonymEntries: [
        ...draft.pseudonymEntries,
        { ...newPseudonymEntry(`${NAMES[name]}:${name}`, '【姓名001】', 1), currentValue, locked: true },
      ],
    }));

  test('keeps what was typed, asks about a token of two people, and can be called off', async () => {
    const { items, numbering, project } = start();
    const [word, markdown] = items;
    type(word, '张建国', '甲方');
    type(markdown, '李小明', '甲方');
    type(markdown, '张建国', '乙方');
    setItemExportMode(word, 'full_star');
    const before = items.map(({ reviewDraft }) => reviewDraft);
    const shown = () => [
      tokenIn(word, '张建国'),
      tokenIn(markdown, '张建国'),
      tokenIn(markdown, '李小明'),
      exportModeFromDraft(word.reviewDraft),
    ];

    const refused = numbering.setPseudonymNumberingMode('unified');
    await expect.poll(() => useConfirmStore().active?.title).toBe('部分假名需要更改');
    expect(useConfirmStore().active?.details).toEqual([
      { label: '李小明（b.md）', value: expect.stringMatching(/^甲方 → 【.+】$/) },
    ]);
    useConfirmStore().cancel();
    await refused;
    expect(project.isUnifiedMode).toBe(false);
    expect(items.every(({ reviewDraft }, at) => reviewDraft === before[at])).toBe(true);

    const done = numbering.setPseudonymNumberingMode('unified');
    await answers('部分假名需要更改', 'confirm');
    await done;
    const unified = shown();
    expect(unified).toEqual(['甲方', '乙方', expect.stringMatching(/^【.+】$/), 'full_star']);

    const left = numbering.setPseudonymNumberingMode('independent');
    await answers('关闭统一假名模式', 'confirm');
    await left;
    expect(shown()).toEqual(unified);
    await numbering.setPseudonymNumberingMode('unified');
    expect(shown()).toEqual(unified);
  });

  test('gives each document its way of masking back, unless the pseudonyms were used', async () => {
    const { page, items, numbering, project } = start();
    const [word, ...others] = items;
    setItemExportMode(word, 'full_star');
    const modes = () => items.map(({ reviewDraft }) => exportModeFromDraft(reviewDraft));
    const before = modes();
    const unified = ['full_star', ...others.map(() => 'custom_pseudonym')];
    expect(before).not.toEqual(unified);
    for (const _ of ['once', 'again']) {
      await numbering.setPseudonymNumberingMode('unified');
      expect(modes()).toEqual(unified);
      expect(page.toasts().at(-1)).toMatch(/^“a”仍按原来的方式脱敏/);
      await numbering.setPseudonymNumberingMode('independent');
      expect(modes()).toEqual(before);
    }

    await numbering.setPseudonymNumberingMode('unified');
    project.updateToken('name_cn:李小明', '乙方');
    await numbering.setPseudonymNumberingMode('independent');
    expect(modes()).toEqual(unified);

    // Out of a review file, which doesn't tell how they were masked before.
    project.isUnifiedMode = true;
    await numbering.setPseudonymNumberingMode('independent');
    expect(modes()).toEqual(unified);
  });

  test('gives each document its own numbers again, except for what was typed or has left', async () => {
    const { items, numbering, project } = start();
    const late = ['e.docx', 'f.xlsx', 'g.pdf'].map((name, at) =>
      add(name, (['docx', 'excel', 'pdf'] as const)[at], OTHER_PHONE, '李小明'),
    );
    await numbering.setPseudonymNumberingMode('unified');
    project.updateToken('name_cn:李小明', '乙方');
    await useMappingSync().rebuildUnifiedMapping();
    const shown = () => late.map((item) => [tokenIn(item, OTHER_PHONE), tokenIn(item, '李小明')]);
    expect(shown()).toEqual(late.map(() => ['【联系002】', '乙方']));
    late[2].issuedPseudonyms = [[`phone:${OTHER_PHONE}`, '【联系002】']];

    await numbering.setPseudonymNumberingMode('independent');
    expect(shown()).toEqual([
      ['【联系001】', '乙方'],
      ['【联系001】', '乙方'],
      ['【联系002】', '乙方'],
    ]);
    expect(tokenIn(items[0], '13812345678')).toBe('【联系001】');
  });

  test('tells who keeps several pseudonyms, since copies with them have left', async () => {
    const { page, items, numbering } = start();
    const [word, markdown] = items;
    const leftAs = (item: BatchItem, token: string) => {
      type(item, '张建国', token);
      item.issuedPseudonyms = [['name_cn:张建国', token]];
    };
    leftAs(word, '【姓名001】');
    leftAs(markdown, '【姓名002】');
    await numbering.setPseudonymNumberingMode('unified');
    expect([word, markdown].map((item) => tokenIn(item, '张建国'))).toEqual(['【姓名001】', '【姓名002】']);
    expect(page.toasts()).toEqual([expect.stringMatching(/^“张建国”在不同文档中的假名仍不一致/)]);
  });

  test('a document that takes the place of another joins the project again', async () => {
    const { items, numbering, project } = start();
    const [word, ...others] = items;
    type(word, '张建国', '甲方');
    await numbering.setPseudonymNumberingMode('unified');
    await useSession().removeDocuments(others);
    expect([project.isUnifiedMode, tokenIn(word, '张建国')]).toEqual([false, '甲方']);
    const next = add('b2.docx', 'docx', '李小明', '张建国');
    await expect.poll(() => tokenIn(next, '张建国')).toBe('甲方');
    expect(exportModeFromDraft(next.reviewDraft)).toBe('custom_pseudonym');
  });
});

test('quick requests share a run, and what a failed run left undone waits for the next', async () => {
  vi.useFakeTimers();
  const runs: string[][] = [];
  const failures: unknown[] = [];
  let failsNext = false;
  const coordinator = createSyncCoordinator(
    async ({ dirtyKeys }) => {
      runs.push([...dirtyKeys]);
      await Promise.resolve();
      if (failsNext) throw new Error('failed');
    },
    (error) => failures.push(error),
  );
  try {
    for (const key of ['a', 'b', ' ', 'a']) coordinator.request({ dirtyKeys: [key] });
    await vi.advanceTimersByTimeAsync(299);
    expect(runs).toEqual([]);
    await vi.advanceTimersByTimeAsync(1);
    expect(runs).toEqual([['a', 'b']]);

    failsNext = true;
    coordinator.request({ dirtyKeys: ['c'] });
    await vi.advanceTimersByTimeAsync(300);
    expect(failures).toHaveLength(1);
    await expect(coordinator.flush({ dirtyKeys: ['d'] })).rejects.toThrow('failed');
    failsNext = false;

    // A request during a run is done before the flush ends.
    const flushed = coordinator.flush({ dirtyKeys: ['e'] });
    coordinator.request({ dirtyKeys: ['f'] });
    await flushed;
    expect(runs.slice(2)).toEqual([['c', 'd'], ['c', 'd', 'e'], ['f']]);
    expect(coordinator.hasPending()).toBe(false);

    coordinator.request({ dirtyKeys: ['g'] });
    coordinator.dispose();
    await vi.advanceTimersByTimeAsync(1000);
    expect(runs).toHaveLength(5);
    await expect(coordinator.flush()).rejects.toThrow('disposed');
  } finally {
    vi.useRealTimers();
  }
});
