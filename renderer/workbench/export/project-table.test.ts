import { expect, test, vi } from 'vitest';
import type { ApplySuccess } from '#bridge/contract/export.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { manualMark } from '#renderer/views/sheet-review/draft/marks.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { type BatchItem, createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useNumbering } from '../unified/numbering.ts';
import { useExport } from './export.ts';
import { useExportResult } from './result/result-step.ts';
import { useBatchSettings } from './settings/batch-settings.ts';

const SAVED = { success: true as const, filePath: '/t/1.zir', tableName: '华砺案', mappingCount: 2 };
const NAMES = '张建国，李小明';

const WRITTEN: ApplySuccess = {
  success: true,
  outputPath: '/out/已脱敏/a',
  result: {
    textLayerNotDeleted: false,
    _formatPreserved: true,
    _formatPreserveError: null,
    _formatPreserveErrorType: null,
  },
};

const found = (text: string, original: string): PIIMatch => {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type: 'name_cn', original, masked: '', confidence: 0.9, position, meta: {} };
};

function add(
  name: string,
  fileKind: 'docx' | 'markdown' | 'excel',
  text = NAMES,
  people = ['张建国', '李小明'],
): BatchItem {
  const path = `/${useDocuments().batchItems.length}/${name}`;
  const file = { name, path, size: 1, type: '', sourceRef: { id: path, fileName: name } };
  const { sidecar } = new MarkdownInputAdapter().parse('笔录.md', Buffer.from(text));
  const item = Object.assign(createBatchItem(file, fileKind), {
    documentText: text,
    markdownSource: text,
    markdownSourceSidecar: sidecar,
    selectedRouteKey: 'pleading',
    detectStatus: 'ready',
  });
  useDocuments().add([item]);
  if (fileKind !== 'excel') {
    const findings = people.map((each) => found(text, each));
    useActiveReview().takeFindings(item, findings, { isFinal: true });
    return item;
  }
  const book = {
    sourceFingerprint: '',
    sheets: [emptySheet('1', '李小明往来', '')],
    warnings: [],
    cellCount: 1,
  };
  item.excelDocument = { sessionId: 's', fileName: name, sourceRef: file.sourceRef, book };
  const place = { sheetId: '1', cellRef: 'B2', target: 'value', type: 'name_cn', text: '张建国' } as const;
  useActiveReview().editSheet(item, (draft) => ({
    ...draft,
    entities: [manualMark(draft, { ...place, start: 0, end: 3 })],
  }));
  return item;
}

const addMatter = () => [add('合同.docx', 'docx'), add('笔录.md', 'markdown'), add('台账.csv', 'excel')];

async function startUnified(backEnd: BackEnd = {}, addDocuments = addMatter) {
  const page = startPage({
    'auth:has-password': () => ({ hasPassword: true }) as never,
    'workspace:save-recovery': () => ({ success: true, data: {} }) as never,
    'desensitization:select-output-dir': () => ({ canceled: false, outputDir: '/out' }),
    'desensitization:apply': () => WRITTEN,
    ...backEnd,
  });
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const items = addDocuments();
  await useNumbering().setPseudonymNumberingMode('unified');
  await useExport().requestExport();
  return { page, items };
}

test('in unified mode one table, saved first, holds the pseudonyms of every document', async () => {
  const { page, items } = await startUnified();
  expect(useBatchSettings().unifiedPseudonymTableName).toBe('合同等3份文档批量脱敏_统一假名表');
  useProjectModeStore().split('name_cn:张建国', [items[1].id]);
  useBatchSettings().unifiedPseudonymTableName = ' 华砺案 ';
  const exported = useExport().runBatchExport();
  const saving = await page.next('pseudonym:save-mapping');
  expect(page.calls('desensitization:apply')).toEqual([]);

  const { matches, texts, ...table } = saving.request;
  expect(Object.keys(texts ?? {})).toEqual(table.sourceFiles);
  expect(table).toEqual({
    sourceFiles: ['合同.docx', '笔录.md', '台账.csv'],
    tableName: '华砺案',
    scope: 'project',
  });
  const tokens = matches.map(({ original, masked, meta }) => [original, masked, meta.sourceFile]);
  const [[, zhang], [, li], [, split]] = tokens;
  expect(split).not.toBe(zhang);
  expect(tokens).toEqual([
    ['张建国', zhang, '合同.docx'],
    ['李小明', li, '合同.docx'],
    ['张建国', split, '笔录.md'],
    ['李小明', li, '笔录.md'],
    ['张建国', zhang, '台账.csv:1:B2:value'],
  ]);

  saving.answer(SAVED);
  const sheet = await page.next('excel:export');
  sheet.answer({ success: true, outputPath: '/out/台账.csv', mappingCount: 1, replaced: 1, leftovers: [] });
  await exported;
  // Only the other documents mask him.
  const sheetNameMarks = { 李小明往来: [{ start: 0, end: 3, replacement: li }] };
  expect(sheet.request).toMatchObject({ tableName: '华砺案', sheetNameMarks });
  // The Word file joins the table; the others have nothing to add.
  expect(page.calls('desensitization:apply')).toMatchObject([
    { pseudonymTableName: '华砺案', pseudonymTableScope: 'project' },
    { skipInternalPseudonymMappingSave: true },
  ]);
  expect(page.calls('desensitization:apply')[0].skipInternalPseudonymMappingSave).toBeUndefined();
  expect(useExportResult().result).toMatchObject({ items: [{}, {}, {}], failedItems: [] });
  expect(page.calls('pseudonym:withdraw-mapping')).toEqual([]);
});

test('the table of a project of which no document has left is given back', async () => {
  const { page } = await startUnified(
    {
      'pseudonym:save-mapping': () => SAVED,
      'desensitization:apply': () => ({ success: false, error: '写入失败', errorCode: 'ENOSPC' }),
    },
    () => [add('合同.docx', 'docx'), add('笔录.md', 'markdown')],
  );
  await useExport().runBatchExport();
  expect(page.calls('pseudonym:withdraw-mapping')).toEqual([{ filePath: SAVED.filePath }]);
});

test('documents of one name join the table of the project as documents of their own', async () => {
  const table = { outputPath: '/out/台账.csv', mappingCount: 1, replaced: 1, leftovers: [] };
  const { page } = await startUnified(
    { 'pseudonym:save-mapping': () => SAVED, 'excel:export': () => ({ success: true, ...table }) },
    () => [
      add('合同.docx', 'docx'),
      add('合同.docx', 'docx'),
      add('台账.csv', 'excel'),
      add('台账.csv', 'excel'),
    ],
  );
  await useExport().runBatchExport();
  const [{ sourceFiles }] = page.calls('pseudonym:save-mapping');
  expect(sourceFiles).toEqual(['合同.docx', '合同 (2).docx', '台账.csv', '台账 (2).csv']);
  const written = page.calls('desensitization:apply');
  const joining = [...written, ...page.calls('excel:export')];
  expect(joining.map(({ pseudonymSourceName }) => pseudonymSourceName)).toEqual(sourceFiles);
  expect(written.filter((request) => request.skipInternalPseudonymMappingSave)).toEqual([]);
});

test('no document leaves when the table of the project cannot be saved', async () => {
  const { page } = await startUnified({
    'pseudonym:save-mapping': () => ({
      success: false,
      error: '普通假名与模糊金额重合，请更换普通假名后重新导出',
    }),
  });
  await useExport().runBatchExport();
  expect(page.toasts()).toEqual([
    expect.stringMatching(/^批量导出失败: 项目假名表准备或保存失败，本次尚未导出主文件；.*模糊金额重合/),
  ]);
  expect(page.calls('desensitization:apply')).toEqual([]);
});

test('two people of different documents never have one token in the table', async () => {
  // Within one document it would be enough to write 【张某】 behind the role.
  const { page } = await startUnified({}, () => [
    add('起诉状.docx', 'docx', '原告：张建国，男。', ['张建国']),
    add('答辩状.docx', 'docx', '被告：张丽华，女。', ['张丽华']),
  ]);
  void useExport().runBatchExport();
  const { request } = await page.next('pseudonym:save-mapping');
  expect(new Set(request.matches.map(({ masked }) => masked)).size).toBe(2);
});

test.each([
  ['顾明远', '顾总', '顾先生', '老顾'],
  ['戚建国', '戚某', '戚健国', '李小明'],
])('%s and what the user has merged with him leave under one token without a question', async (...names) => {
  const { page } = await startUnified({}, () => [
    add('起诉状.docx', 'docx', `原告：${names[0]}，男。${names[1]}到场。`, names.slice(0, 2)),
    add('笔录.docx', 'docx', `${names[2]}称${names[3]}已付款。`, names.slice(2)),
  ]);
  const keys = names.map((name) => `name_cn:${name}`);
  useProjectModeStore().merge(keys, '【原告】');
  void useExport().runBatchExport();
  const { request } = await page.next('pseudonym:save-mapping');
  expect(new Set(request.matches.map(({ masked }) => masked))).toEqual(new Set(['【原告】']));
});
