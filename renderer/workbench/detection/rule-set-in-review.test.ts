import { expect, test, vi } from 'vitest';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { asRejected } from '#renderer/review/screen/review-state.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { emptySheet, type SheetCell } from '#shared/tables/workbook.ts';
import type { RuleEntryV1, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { type BatchItem, createBatchItem, type ReviewableKind } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useReviewRules } from '../documents/review-rules.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { getItemEntities } from '../kinds/item-facts.ts';
import { marksToCheck } from '../kinds/readers/detection-reader.ts';
import { useSnapshot } from '../review-file/snapshot.ts';
import { useProjectNotice } from '../unified/project-notice.ts';
import { useEntityScope } from './entity-scope.ts';
import { useFurtherRecognition } from './further-recognition.ts';
import { useDetectionRequests } from './requests.ts';
import { useRuleSetInReview } from './rule-set-in-review.ts';

function ruleSet(...entries: [kind: RuleEntryV1['kind'], entityType: string, pattern: string][]): RuleSetV1 {
  const list = entries.map(([kind, entityType, pattern], index) => ({
    ...{ id: `${index}`, kind, entityType, pattern, normalizedPattern: pattern },
    ...{ matchMode: 'exact', enabled: true, source: 'manual', createdAt: '', updatedAt: '' },
  }));
  const applicability = { mode: 'all', materialRouteKeys: [] };
  return { id: 'list', name: '名单', applicability, entries: list, updatedAt: '1' } as unknown as RuleSetV1;
}

function found(text: string, original: string, type = 'org_name'): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '*', confidence: 0.9, position, meta: {} };
}

function add(name: string, kind: ReviewableKind, fields: Partial<BatchItem>, matches: PIIMatch[] = []) {
  const file = { name, path: name, size: 1, type: '', sourceRef: { id: name, fileName: name } };
  const item = createBatchItem(file, kind);
  Object.assign(item, { detectStatus: 'ready' }, fields);
  useDocuments().add([item]);
  useDocuments().reviewing = true;
  if (kind === 'excel') useActiveReview().editSheet(item, (draft) => ({ ...draft }));
  else useActiveReview().takeFindings(item, matches, { isFinal: true });
  return item;
}

const cell = (ref: string, row: number, text: string) =>
  ({ ref, row, col: 0, text, display: text, type: 's', styleId: 0, literals: [] }) as unknown as SheetCell;

const mark = (cellRef: string, text: string, start: number, type: string, selected = true) => ({
  ...{
    id: cellRef + start + type,
    sheetId: '1',
    cellRef,
    text,
    type,
    start,
    end: start + text.length,
    selected,
  },
  ...({ target: 'value', replacement: '', action: 'pseudonym', deleted: false, manual: false } as const),
});

const findings = ({ reviewDraft }: BatchItem, wanted = false) =>
  (reviewDraft?.entities ?? [])
    .flatMap(({ type, text, deleted }) => (!!deleted === wanted ? `${type} ${text}` : []))
    .sort();
const live = (item: BatchItem) => findings(item);

test('a list that is picked in a review counts at once in all its documents, and only there', async () => {
  startPage();
  const text = '天蓝公司与青藤-橙禾，星河集团付款给王五和李四。';
  const word = add('合同.docx', 'docx', { documentText: text }, [
    found(text, '天蓝公司'),
    found(text, '星河集团'),
    found(text, '王五', 'name_cn'),
    found(text, '李四', 'name_cn'),
  ]);
  const sheet = {
    ...emptySheet('1', '表', ''),
    cells: [cell('A1', 0, '付给青藤—橙禾'), cell('A2', 1, '无')],
  };
  const table = add('名单.xlsx', 'excel', {
    excelDocument: { sessionId: 's', book: { sheets: [sheet] } } as unknown as BatchItem['excelDocument'],
  });
  const { sidecar, scanText } = new MarkdownInputAdapter().parse('笔录.md', Buffer.from(`# 记录\n\n${text}`));
  const markdown = add('笔录.md', 'markdown', {
    markdownSource: `# 记录\n\n${text}`,
    markdownSourceSidecar: sidecar,
    documentText: scanText,
  });
  const later = add('稍后.docx', 'docx', { detectStatus: 'detecting', documentText: text });
  const reject = (name: string) =>
    useActiveReview().editFindings(word, (draft) => ({
      ...draft,
      entities: draft.entities.map((entity) =>
        entity.text === name ? { ...entity, deleted: true } : entity,
      ),
    }));
  reject('王五');
  reject('李四');
  await useSnapshot().buildActiveWorkspaceSnapshot();
  const before = live(word);

  const list = ruleSet(
    ['forceDetect', 'other', '青藤—橙禾'],
    ['forceDetect', 'name_cn', '王五'],
    ['forceSkip', 'org_name', '天蓝公司'],
  );
  const report = await useRuleSetInReview().use(list);
  expect(report).toBe('新增脱敏 5 处，其中 1 处此前被删除，按白名单保留 1 处');
  expect(live(word)).toEqual(['name_cn 王五', 'org_name 星河集团', 'other 青藤-橙禾']);
  expect(live(table)).toEqual(['other 青藤—橙禾']);
  expect(useEntityScope().inForceText).toContain('；黑白名单：名单');
  expect(live(markdown)).toEqual(['name_cn 王五', 'other 青藤-橙禾']);

  // The one that was being read under the old list, those to come, and the review file.
  const told = vi.spyOn(useProjectNotice(), 'show');
  later.detectStatus = 'ready';
  await expect.poll(() => told).toHaveBeenLastCalledWith(expect.stringContaining('已按黑白名单核对'));
  expect(live(later)).toContain('other 青藤-橙禾');
  expect(useDetectionRequests().requestFor(word, '', ['name']).ruleSetSnapshot).toMatchObject({ id: 'list' });
  await useSnapshot().buildActiveWorkspaceSnapshot();
  const { snapshot } = useWorkspaceStore();
  expect(snapshot?.rulesetSnapshot).toMatchObject({ id: 'list' });
  // Nobody has decided about these texts.
  expect(snapshot?.documents[0].review).toMatchObject({
    entities: expect.arrayContaining([expect.objectContaining({ text: '青藤-橙禾', userAdded: false })]),
  });

  expect(await useRuleSetInReview().use(null)).toBe('新增脱敏 1 处，7 处不再按黑名单脱敏');
  expect(live(word)).toEqual(before);
  expect(findings(word, true)).toEqual(['name_cn 李四', 'name_cn 王五']);
  expect([table, markdown].flatMap(live)).toEqual([]);
  await useRuleSetInReview().use(list);
  void useSession().resetToHome();
  expect(useReviewRules().inForce).toBeNull();
});

test('names within the texts of a list are masked in a table whenever the list leaves those', async () => {
  startPage();
  const cells = [cell('A1', 0, '王五与李四的协议'), cell('A2', 1, '李四商行')];
  const book = { sheets: [{ ...emptySheet('1', '表', ''), cells }] };
  const table = add('名单.xlsx', 'excel', {
    excelDocument: { sessionId: 's', book } as unknown as BatchItem['excelDocument'],
  });
  const names = [mark('A1', '王五', 0, 'name_cn'), mark('A1', '李四', 3, 'name_cn')];
  const shop = [mark('A2', '李四商行', 0, 'org_name'), mark('A2', '李四', 0, 'name_cn', false)];
  useActiveReview().editSheet(table, (draft) => ({ ...draft, entities: [...names, ...shop] }));
  const masked = () =>
    getItemEntities(table)
      .map(({ text }) => text)
      .sort();
  expect(masked()).toEqual(['李四', '李四商行', '王五']);

  await useRuleSetInReview().use(
    ruleSet(['forceDetect', 'other', '王五与李四的协议'], ['forceSkip', 'org_name', '李四商行']),
  );
  expect(masked()).toEqual(['李四', '王五与李四的协议']);
  await useRuleSetInReview().use(null);
  expect(masked()).toEqual(['李四', '李四商行', '王五']);
});

test('a list names dates and sums as their cells show them', async () => {
  startPage();
  const shown = (ref: string, row: number, text: string, display: string) =>
    Object.assign(cell(ref, row, text), { type: 'n', display });
  const cells = [
    shown('A1', 0, '88888', '88,888'),
    shown('A2', 1, '45369', '2024-03-18'),
    shown('A3', 2, '66666', '66,666'),
  ];
  const book = { sheets: [{ ...emptySheet('1', '表', ''), cells }] };
  const table = add('名单.xlsx', 'excel', {
    excelDocument: { sessionId: 's', book } as unknown as BatchItem['excelDocument'],
  });
  const entities = [mark('A3', '66666', 0, 'contract_amount')];
  useActiveReview().editSheet(table, (draft) => ({ ...draft, entities }));
  const list = ruleSet(
    ['forceDetect', 'other', '88,888'],
    ['forceDetect', 'other', '2024-03-18'],
    ['forceSkip', 'contract_amount', '66,666'],
  );
  expect(await useRuleSetInReview().use(list)).toBe('新增脱敏 2 处，按白名单保留 1 处');
  expect(live(table)).toEqual(['other 2024-03-18', 'other 88888']);
  expect(await useRuleSetInReview().use(null)).toBe('新增脱敏 1 处，2 处不再按黑名单脱敏');
});

test('what lies under another mark of a table counts neither as masked in whole nor as left readable', async () => {
  startPage();
  const cells = [cell('A1', 0, '李四商行'), cell('A2', 1, '王五商行')];
  const book = { sheets: [{ ...emptySheet('1', '表', ''), cells }] };
  const table = add('名单.xlsx', 'excel', {
    excelDocument: { sessionId: 's', book } as unknown as BatchItem['excelDocument'],
  });
  const entities = [
    { ...mark('A1', '李四', 0, 'name_cn'), manual: true },
    mark('A1', '李四商行', 0, 'org_name', false),
    mark('A2', '王五商行', 0, 'org_name'),
    mark('A2', '王五', 0, 'name_cn', false),
  ];
  useActiveReview().editSheet(table, (draft) => ({ ...draft, entities }));
  const list = ruleSet(['forceDetect', 'org_name', '李四商行'], ['forceSkip', 'name_cn', '王五']);
  expect(await useRuleSetInReview().use(list)).toBe('新增脱敏 1 处');
  expect(getItemEntities(table).map(({ text }) => text)).toEqual(['王五商行', '李四商行']);
});

test('pictures that were being read when a list was picked are held against it too', async () => {
  const page = startPage();
  const word = add('合同.docx', 'docx', { documentText: '见图。' });
  word.docxImageScan = { ...word.docxImageScan, count: 1 };
  const reading = useFurtherRecognition().recognizeDocxImages(word);
  const { answer } = await page.next('desensitization:recognize-docx-images');
  await useRuleSetInReview().use(ruleSet(['forceDetect', 'other', '青藤橙禾']));
  const lines = [{ text: '由青藤橙禾办理', bbox: [] }];
  const picture = { path: 'word/media/1.png', lines, fullText: lines[0].text };
  answer({ success: true, matches: [], ocrImageInfos: [picture], docxImageScan: {} } as never);
  await reading;
  await expect.poll(() => live(word)).toEqual(['other 青藤橙禾']);
});

test('what detection left readable for a white list is masked when the list no longer asks for it', async () => {
  const page = startPage();
  const text = '证人王丽华和李小明到庭，总监理签字。';
  const names = ['王丽华', '李小明'].map((name) => found(text, name, 'name_cn'));
  const white = ruleSet(['forceSkip', 'name_cn', '王丽华'], ['forceSkip', 'org_name', '总监理']);
  useReviewRules().pick(white);
  const word = add('笔录.docx', 'docx', { documentText: text }, [names[1]]);
  const other = add('回执.docx', 'docx', { documentText: '收到。' });
  useActiveReview().editFindings(word, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) => asRejected(entity, '误报')),
  }));

  const stopped = useRuleSetInReview().use({ ...white, entries: white.entries.slice(1) });
  const { request, answer } = await page.next('desensitization:detect-only');
  expect([request.sourceRef?.id, request.ruleSetSnapshot?.entries.length]).toEqual(['笔录.docx', 1]);
  answer({
    success: true,
    fileName: '',
    originalText: text,
    matches: names,
    ocrImageInfos: [],
    markdownBlockers: [],
  });
  expect(await stopped).toBe('新增脱敏 1 处');
  expect([live(word), live(other)]).toEqual([['name_cn 王丽华'], []]);
});

test('a black list masks a short text within longer ones, also where another writing of it stands alone', async () => {
  startPage();
  const word = add('合同.docx', 'docx', { documentText: 'ACME2031号合同，由Acme签收' });
  await useRuleSetInReview().use(ruleSet(['forceDetect', 'other', 'ACME']));
  expect(live(word)).toEqual(['other ACME', 'other Acme']);
});

test('a list reaches the pages that are left out, which may come back', async () => {
  const hitOn = (pageNumber: number) => ({
    ...{ pageNumber, x: 10, y: 10, width: 40, height: 10, matchedLine: '青藤橙禾' },
    ...{ matchedLineSearchStart: 0, matchedLineSearchEnd: 4, ocrImageWidth: 100, ocrImageHeight: 100 },
  });
  startPage({
    'desensitization:read-source': () => ({ success: false, error: '' }) as never,
    'image-review:batch-search': () =>
      ({ success: true, results: [hitOn(1), hitOn(2)], checkedPageNumbers: [1, 2] }) as never,
  });
  const pages = [1, 2].map((pageNumber) => ({ pageNumber, width: 100, height: 100 }));
  const scan = add('扫描.pdf', 'pdf', {
    documentText: '青藤橙禾\n青藤橙禾',
    canonicalDocument: { pages, units: [] } as unknown as BatchItem['canonicalDocument'],
  });
  scan.pages = { ...scan.pages, pdfType: 'scanned', totalPages: 2 };
  const remove = (deletedPageNumbers: number[]) =>
    useActiveReview().editReview(scan, (draft) => ({ ...draft, deletedPageNumbers }) as typeof draft);
  remove([2]);
  await useRuleSetInReview().use(ruleSet(['forceDetect', 'other', '青藤橙禾']));
  expect([scan.reviewDraft, getItemEntities(scan)]).toMatchObject([
    { deletedPageNumbers: [2] },
    [{ pageNumber: 1 }],
  ]);
  remove([]);
  expect(getItemEntities(scan)).toMatchObject([{ pageNumber: 1 }, { pageNumber: 2 }]);
});

test('what a black list masked before its review was opened again stays masked only where detection finds it too', async () => {
  const page = startPage();
  const text = '王建国与李秀英的协议已归档，经办：青藤-橙禾';
  const names = ['王建国', '李秀英'].map((name) => found(text, name, 'name_cn'));
  const listed = ['王建国与李秀英的协议', '青藤-橙禾'];
  const black = ruleSet(['forceDetect', 'other', listed[0]], ['forceDetect', 'other', listed[1]]);
  useReviewRules().pick(black);
  const byList = listed.map((pattern): PIIMatch => {
    const meta = { ruleTrace: [{ ruleId: '0', action: 'forceDetect' }] };
    return { ...found(text, pattern, 'other'), meta: meta as unknown as PIIMatch['meta'] };
  });
  const word = add('归档.docx', 'docx', { documentText: text }, byList);
  word.docxImageScan = { ...word.docxImageScan, count: 1 };
  const search = async (answered: boolean) => {
    const stopped = useRuleSetInReview().use(null);
    const { request, answer } = await page.next('desensitization:detect-only');
    // Nobody would look at what a search of its pictures finds, and they would count as searched.
    expect(marksToCheck(request.enabledRules)).toEqual([]);
    const result = { fileName: '', originalText: text, ocrImageInfos: [], markdownBlockers: [] };
    const failure = { success: false, error: '无法读取', fileName: '' };
    answer((answered ? { success: true, matches: names, ...result } : failure) as never);
    return stopped;
  };
  await search(false);
  expect(live(word)).toEqual(listed.map((pattern) => `other ${pattern}`).sort());
  await search(true);
  expect(live(word)).toEqual(['name_cn 李秀英', 'name_cn 王建国']);
});

test('documents of a batch teach each other nothing that a list leaves readable, or only a dropped one masked', async () => {
  const page = startPage();
  const [listed, name, added] = ['青藤橙禾', '王丽华', '白鹭计划'];
  useReviewRules().pick(
    ruleSet(
      ['forceDetect', 'other', listed],
      ['forceDetect', 'other', name],
      ['forceDetect', 'other', added],
    ),
  );
  const tables = ['1.xlsx', '2.xlsx'].map((file) => {
    const book = { sheets: [emptySheet('1', '表', '')] };
    const table = add(file, 'excel', {
      excelDocument: { sessionId: file, book } as unknown as BatchItem['excelDocument'],
    });
    const marks = [listed, name].map((text, at) => mark(`A${at + 1}`, text, 0, 'other'));
    const own = { ...mark('A3', added, 0, 'other'), manual: true };
    useActiveReview().editSheet(table, (draft) => ({ ...draft, entities: [...marks, own] }));
    return table;
  });
  const lessonsFor = (item: BatchItem) =>
    useDetectionRequests()
      .tableRequestFor(item)
      .workspaceCorrections.map(({ pattern }) => pattern)
      .sort();
  await useSnapshot().buildActiveWorkspaceSnapshot();
  expect(lessonsFor(tables[0])).toEqual([name, added, listed].sort());

  await useRuleSetInReview().use(null);
  // What detection has found by itself is learned again.
  for (const [at, table] of tables.entries()) {
    const run = await page.next('excel:detect');
    const lessons = run.request.workspaceCorrections?.map(({ pattern }) => pattern).sort();
    expect(lessons).toEqual([[added], [name, added].sort()][at]);
    const entities = [mark('A2', name, 0, 'other')];
    run.answer({ success: true, entities, automaticDetectionIncomplete: false });
    await expect.poll(() => table.detectStatus).toBe('ready');
  }
  const later = add('3.xlsx', 'excel', {});
  expect(lessonsFor(later)).toEqual([name, added].sort());
  // Nor what a white list leaves readable, except for the user's own addition.
  useReviewRules().pick(ruleSet(['forceSkip', 'other', name], ['forceSkip', 'other', added]));
  expect(lessonsFor(later)).toEqual([added]);
});

test.each<
  [
    now: string,
    list: RuleSetV1 | null,
    told: string[] | undefined,
    answer: 'confirm' | 'cancel',
    masked: string[],
  ]
>([
  ['the same', ruleSet(['forceSkip', 'name_cn', '王丽华']), undefined, 'confirm', []],
  ['deleted', null, undefined, 'confirm', []],
  [
    'a black one',
    ruleSet(['forceDetect', 'name_cn', '王丽华']),
    ['加入黑名单：王丽华', '移出白名单：王丽华'],
    'confirm',
    ['name_cn 王丽华'],
  ],
  [
    'a black one, and refused',
    ruleSet(['forceDetect', 'name_cn', '王丽华']),
    ['加入黑名单：王丽华', '移出白名单：王丽华'],
    'cancel',
    [],
  ],
])('a stored review whose white list is %s by now', async (_now, list, told, answer, masked) => {
  const missing = { success: false as const, error: { code: 'RULESET_NOT_FOUND', message: '' } };
  startPage({
    'ruleset:get': () => (list ? { success: true, data: { ruleSet: list, revision: 2 } } : missing),
  });
  const word = add('笔录.docx', 'docx', { documentText: '证人王丽华到庭。' });
  useReviewRules().pick(ruleSet(['forceSkip', 'name_cn', '王丽华']));
  await useSnapshot().buildActiveWorkspaceSnapshot();
  const offered = useRuleSetInReview().offerChanged();
  const question = useConfirmStore();
  if (told) await expect.poll(() => question.active).toBeTruthy();
  expect(question.active?.details?.map(({ label, value }) => `${label}：${value}`)).toEqual(told);
  question[answer]();
  await offered;
  expect(live(word)).toEqual(masked);
});

test('in a table that only the back end reads, a black list wins over a deletion for as long as it holds', async () => {
  const page = startPage();
  const book = { sheets: [emptySheet('1', '表', '')], paged: true };
  const table = add('流水.xlsx', 'excel', {
    excelDocument: { sessionId: 's', book } as unknown as BatchItem['excelDocument'],
  });
  const deleted = ['王五', '李四'].map((text, index) => ({
    ...mark(`A${index + 1}`, text, 0, 'name_cn'),
    deleted: true,
  }));
  useActiveReview().editSheet(table, (draft) => ({ ...draft, entities: deleted }));
  async function runFinds(): Promise<void> {
    const entities = ['王五', '李四'].map((text, index) => mark(`A${index + 1}`, text, 0, 'name_cn'));
    const run = await page.next('excel:detect');
    run.answer({ success: true, entities, automaticDetectionIncomplete: false });
    await expect.poll(() => table.detectStatus).toBe('ready');
  }
  const list = ruleSet(['forceDetect', 'name_cn', '王五']);
  const report = useRuleSetInReview().use(list);
  await runFinds();
  expect(await report).toBe('新增脱敏 1 处，其中 1 处此前被删除，1 份表格正在重新识别');
  expect([live(table), findings(table, true)]).toEqual([['name_cn 王五'], ['name_cn 李四']]);

  void useRuleSetInReview().use(null);
  await runFinds();
  expect([live(table), findings(table, true)]).toEqual([[], ['name_cn 李四', 'name_cn 王五']]);
});
