// What nobody has examined is said in the result dialog and in all papers, whatever kind of document it is.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ApplyResult } from '#bridge/contract/export.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import { writeReports } from '#main/service/reports/report-channel.ts';
import type { PageReviewDraft } from '#renderer/review/pages/page-review-contract.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfSourceRole } from '#shared/pdf/source-page.ts';
import { TABLE_LIMITS } from '#shared/tables/table-limits.ts';
import { emptySheet, type SheetCell } from '#shared/tables/workbook.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import {
  type BatchItem,
  createBatchItem,
  type ReviewableKind,
  sheetDraftOf,
} from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { NOTHING_READ } from '../documents/page-reading.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { buildRecognitionProgressRecord, storedDetectStatus } from '../review-file/stored-progress.ts';
import { useExport } from './export.ts';
import { useExportResult } from './result/result-step.ts';
import { useBatchSettings } from './settings/batch-settings.ts';
import { useReadableTexts } from './settings/readable-texts.ts';

const TEXT = '张建国，李小明';

interface Gap {
  name: string;
  kind: ReviewableKind;
  point: string;
  item?: Partial<BatchItem>;
  draft?: Partial<PageReviewDraft>;
  isTableOpen?: true;
  foundIn?: PdfSourceRole;
  result?: Partial<ApplyResult>;
}

const NO_NAMES = { item: { hasOnlyRules: true }, point: '人名、机构和地址未完整识别' };
const NO_PACKS = { item: { missingRulePacks: ['甲'] }, point: '部分必遮内容未识别' };
const OPEN_TABLE = { isTableOpen: true, point: '表格未完成自动识别' } as const;
const watermarksOf = (text: string) => ({
  ...({ version: 1, format: 'pdf' } as const),
  pages: [{ pageNumber: 1, operators: [1], texts: [text], textItemKeys: [] }],
});
const GAPS: Gap[] = [
  { name: '1.docx', kind: 'docx', ...NO_NAMES },
  { name: '2.docx', kind: 'docx', ...NO_PACKS },
  { name: '3.docx', kind: 'docx', result: { uncheckedImages: 2 }, point: '2 张图片未经检查' },
  { name: '4.pdf', kind: 'pdf', ...NO_NAMES },
  {
    name: '5.pdf',
    kind: 'pdf',
    item: { pages: { ...NOTHING_READ, totalPages: 2, targetPages: [1, 2], completedPages: [1] } },
    point: '部分页面未完成自动识别',
  },
  {
    name: '6.pdf',
    kind: 'pdf',
    item: { pages: { ...NOTHING_READ, uncheckedVisualTypes: ['signature'] } },
    point: '手写签名自动检查未完成',
  },
  {
    name: '7.png',
    kind: 'image',
    item: { pages: { ...NOTHING_READ, totalPages: 1, targetPages: [1] } },
    point: '文字未能可靠识别',
  },
  { name: '8.png', kind: 'image', ...NO_NAMES },
  {
    name: '13.pdf',
    kind: 'pdf',
    draft: { manualOnlyRotationPages: [1], deletedPageNumbers: [2] },
    point: '旋转的页面未重新识别',
  },
  {
    name: '14.pdf',
    kind: 'pdf',
    item: {
      canonicalDocument: {
        units: [{}],
        text: TEXT,
        warnings: ['page-1:native_visual_text_conflict'],
      } as never,
    },
    foundIn: 'uncertain_ocr',
    point: '部分页面的文字识别存在差异',
  },
  {
    name: '15.pdf',
    kind: 'pdf',
    item: {
      pages: { ...NOTHING_READ, watermarks: watermarksOf('韦立群 13788001122') },
      retainSourceWatermarks: true,
    },
    point: '保留的原水印未经检查，也未脱敏',
  },
  { name: '9.xlsx', kind: 'excel', ...OPEN_TABLE },
  { name: '10.csv', kind: 'excel', ...OPEN_TABLE },
  { name: '11.xlsx', kind: 'excel', ...NO_PACKS },
];
const CLEAN: Gap = { name: '12.docx', kind: 'docx', point: '' };

function findingOf(original: string, pdfSourceRole?: PdfSourceRole): PIIMatch {
  const start = TEXT.indexOf(original);
  const bbox = { x: 10, y: 10 + start * 20, width: 60, height: 12, pageNumber: 1 };
  return {
    type: 'name_cn',
    original,
    masked: '*',
    confidence: 0.9,
    position: { start, end: start + original.length },
    pageNumber: 1,
    meta: { bbox, bboxCoordinateSpace: 'pdf-page-top', pdfSourceRole },
  };
}

function add({ name, kind, item: changes, draft: decided, isTableOpen, foundIn }: Gap): BatchItem {
  const sourceRef = { id: name, fileName: name };
  const file = { name, path: `/案件/${name}`, size: 1, type: name.slice(name.indexOf('.')), sourceRef };
  const item = createBatchItem(file, kind);
  const canonicalDocument = { units: [{}], text: TEXT };
  const read = { documentText: TEXT, canonicalDocument, detectStatus: 'ready', recognitionMs: 2000 };
  Object.assign(item, read, changes);
  useDocuments().add([item]);
  const review = useActiveReview();
  if (kind === 'excel') {
    const book = { sourceFingerprint: '', sheets: [emptySheet('1', '名单', '')], warnings: [], cellCount: 1 };
    item.excelDocument = { sessionId: name, fileName: name, sourceRef, book };
    review.editSheet(item, (draft) => ({ ...draft, automaticDetectionIncomplete: isTableOpen === true }));
    return item;
  }
  const findings = ['张建国', '李小明'].map((text) => findingOf(text, foundIn));
  review.takeFindings(item, findings, { isFinal: true });
  if (decided) review.editReview(item, (draft) => ({ ...draft, ...decided }) as never);
  return item;
}

test.each([NO_NAMES, NO_PACKS])('a review file doesn’t forget: $point', ({ item: changes }) => {
  startPage();
  const item = add({ name: 'a.docx', kind: 'docx', item: changes, point: '' });
  const recognitionProgress = buildRecognitionProgressRecord(item, '');
  expect(storedDetectStatus({ detection: { recognitionProgress } } as WorkspaceDocument)).toBe('queued');
});

test('the dialog, the report and the proof name the same gaps, and only what was left readable as a number', async () => {
  const folder = await temporaryFolder();
  setUserDataPath(join(folder, 'data'));
  const documents = [...GAPS, CLEAN];
  const page = startPage({
    'auth:has-password': () => ({ hasPassword: true }) as never,
    'workspace:save-recovery': () => ({ success: true, data: {} }) as never,
    'desensitization:select-output-dir': () => ({ canceled: false, outputDir: folder }),
    // The pages needn't be opened to look for texts that were missed.
    'desensitization:read-source': () => ({ success: false, error: '' }) as never,
    'image-review:batch-search': () => ({ success: true, results: [], checkedPageNumbers: [1, 2] }),
    'excel:formula-plan': () => ({ success: true, plan: { affected: [], blockers: [] } }) as never,
    'excel:export': ({ sessionId }) =>
      ({ success: true, outputPath: `${folder}/${sessionId}`, replaced: 0, leftovers: [] }) as never,
    'desensitization:apply': ({ fileName = '' }) => ({
      success: true,
      outputPath: `${folder}/${fileName}`,
      result: {
        textLayerNotDeleted: false,
        _formatPreserved: true,
        _formatPreserveError: null,
        _formatPreserveErrorType: null,
        ...documents.find(({ name }) => name === fileName)?.result,
      },
    }),
  });
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const items = documents.map(add);
  useActiveReview().editFindings(items.at(-1)!, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) =>
      entity.text === '李小明' ? { ...entity, deleted: true } : entity,
    ),
  }));

  const answering = setInterval(() => {
    if (useConfirmStore().active) useConfirmStore().confirm();
    // What is readable stays so.
    if (useReadableTexts().question) useReadableTexts().answer([]);
  }, 5);
  await useExport().requestExport();
  await useExport().runBatchExport();
  clearInterval(answering);
  const rows = useExportResult().result!.items;
  const warningsOf = (id: string) =>
    rows
      .find((row) => row.id === id)
      ?.notices.flatMap(({ tone, title }) => (tone === 'warning' ? title : []));
  expect(items.map(({ id }) => warningsOf(id)?.join())).toEqual(documents.map(({ point }) => point));

  void useExportResult().writeReport();
  const { request } = await page.next('desensitization:generate-reports');
  await writeReports(request.results, folder);
  const html = await readFile(join(folder, '脱敏报告.html'), 'utf8');
  const proof = await readFile(join(folder, '本地处理证明.md'), 'utf8');
  for (const { name, point } of documents) {
    const row = html.split('<tr>').find((text) => text.includes(`<td>${name}</td>`));
    expect(row).toContain(point ? `需人工核查</span><ul><li>${point}</li>` : '✓ 成功');
    expect(proof).toContain(point);
  }
  expect(proof).toContain('**成功处理**: 1\n- **需人工核查**: 14');
  expect(html).toContain('1 处按用户选择保留原文');
  expect(html + proof).not.toMatch(/张建国|李小明|韦立群/);
});

// Its source is gone, so that nothing can be sought in it.
const UNREADABLE: Gap = { name: '笔录.md', kind: 'markdown', point: '' };
const askedAbout = () => useConfirmStore().active?.details?.map(({ value }) => value.split('：')[0]);
const openQuestion = () => expect.poll(() => useConfirmStore().active?.title);

test('the first export already asks about what its search for missed texts could not reach', async () => {
  startPage();
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const item = add(UNREADABLE);
  useDocuments().activeBatchDocId = item.id;
  const exporting = useExport();
  const view = { getReviewDraft: () => item.reviewDraft, triggerConfirm: exporting.completeReview };
  useActiveReview().attachView(item, view as never);
  const single = exporting.requestExport();
  await openQuestion().toBe('未能完整核对是否有遗漏');
  useConfirmStore().cancel();
  await single;
  expect(exporting.optionsItem).toBeNull();

  add({ name: '甲.docx', kind: 'docx', item: NO_NAMES.item, point: '' });
  for (const _time of ['first', 'second']) {
    const asked = exporting.requestExport();
    await openQuestion().toBe('部分文档未完整识别');
    expect(askedAbout()).toEqual(['甲.docx']);
    useConfirmStore().confirm();
    await asked;
    const batch = exporting.runBatchExport();
    await openQuestion().toBe('部分文档未完整识别');
    expect(askedAbout()).toEqual(['笔录.md']);
    useConfirmStore().cancel();
    await batch;
    expect(useBatchSettings().open).toBe(false);
  }
});

test('a search that a large table cuts short goes on once its first places are settled', async () => {
  const names = ['张建国', '李小明', '张建国'];
  const cells = names.map((text, row) => {
    const place = { ref: `A${row + 1}`, row, col: 0 };
    return { ...place, text, display: text, type: 's', styleId: 0, literals: [] } as unknown as SheetCell;
  });
  const others = Array.from({ length: TABLE_LIMITS.readCells }, () => ({
    ...cells[0],
    text: '',
    display: '',
  }));
  startPage({
    'excel:find-readable': ({ masked }) => {
      const settled = new Set(masked.values['1']?.map(([ref]) => ref));
      const [first, ...rest] = cells.filter(({ ref }) => !settled.has(ref));
      const found = first ? [first, ...(rest.length > 0 ? others : [])] : [];
      return { success: true, book: { sheets: [{ id: '1', name: '', cells: found }] } };
    },
    'excel:read-cells': () =>
      ({ success: true, book: { sheets: [{ ...emptySheet('1', '名单', ''), cells }] } }) as never,
  });
  useDocuments().reviewing = true;
  add(CLEAN);
  const table = add({ name: '流水.xlsx', kind: 'excel', point: '' });
  table.excelDocument!.book = { ...table.excelDocument!.book, paged: true };
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const texts = useReadableTexts();
  const settled = texts.settleReadableTexts(async (_text, _waitsFor, step) => step(), [table], true);
  for (const [at, text] of names.entries()) {
    await expect.poll(() => texts.question?.map((one) => [one.text, one.places.length])).toEqual([[text, 1]]);
    expect(texts.question?.[0].places[0].id).toBe(`1:A${at + 1}:value:0:3`);
    // Both those that are masked and those that stay readable make way for the next.
    texts.answer(at % 2 ? [] : texts.question);
  }
  expect(await settled).toBe(true);
  expect([texts.gapsOf(table.id), sheetDraftOf(table)?.entities.length]).toEqual([[], 2]);
});
