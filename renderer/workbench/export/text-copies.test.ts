// Documents that leave as Markdown or Word text, beside their own format or in place of it.
import { describe, expect, test, vi } from 'vitest';
import type { ApplyAnswer, ApplyFailure, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { assertReviewCurrent } from '#main/service/export/export-prechecks.ts';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import { type ExportOptionsSelection, openingSelection } from '#renderer/review/components/export-options.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { createExcelReviewDraft } from '#renderer/views/sheet-review/draft/review-draft.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { type BatchItem, createBatchItem, type ReviewableKind } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFromDraft } from '../documents/export-modes.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { leavesWithMarkdown } from '../kinds/export/markdown-copy.ts';
import { excelOutputFormatOf } from '../kinds/tables/output-format.ts';
import { materializeBatchPseudonyms, setItemExportMode } from '../unified/document-settings.ts';
import { useExport } from './export.ts';
import { failureTextOf, headlineOf } from './result/export-result.ts';
import { useExportResult } from './result/result-step.ts';
import { useBatchSettings } from './settings/batch-settings.ts';
import { useUnlocatedGate } from './settings/unlocated-gate.ts';
import { useExportProgress } from './write/export-progress.ts';

const APPLY = 'desensitization:apply';
const TEXT = '张建国向李小明借款。';
const BOX = { x: 10, y: 10, width: 60, height: 20, pageNumber: 1 };

/** The second one was read, but nobody knows where on the page it stands. */
const FINDINGS: PIIMatch[] = ['张建国', '李小明'].map((original, at) => {
  const start = TEXT.indexOf(original);
  return {
    type: 'name_cn',
    original,
    masked: `${original[0]}**`,
    confidence: 0.9,
    position: { start, end: start + 3 },
    pageNumber: 1,
    meta: at === 0 ? { bbox: BOX } : { anchorStatus: 'missing' },
  };
});

const REFUSED: ApplyFailure = {
  success: false,
  error: '',
  errorCode: 'MARKDOWN_EXPORT_BLOCKED',
  markdownReport: {
    status: 'failed',
    issueCode: 'MD-E101',
    diagnosticId: '0A1B-2C3D',
    title: 'Markdown 未导出',
    message: '无法确认替换。',
  },
  markdownReviewTargets: [{ entityId: 'a' }, { entityId: 'b' }],
  markdownDraft: '张建国借款。',
};

function written({ outputPath, outputDir, ...request }: DesensitizationApplyRequest): ApplyAnswer {
  const hasTable =
    request.pseudonymExportMode === 'custom_pseudonym' && !request.skipInternalPseudonymMappingSave;
  return {
    success: true,
    outputPath: outputPath ?? `${outputDir}/已脱敏/${request.fileName}`,
    ...(hasTable && { pseudonymMappingPath: '/表.zir' }),
    result: {
      textLayerNotDeleted: false,
      _formatPreserved: true,
      _formatPreserveError: null,
      _formatPreserveErrorType: null,
    },
  };
}

function start(names: string[], backEnd: BackEnd = {}, findings = FINDINGS) {
  const page = startPage({
    'auth:has-password': () => ({ hasPassword: true }) as never,
    'workspace:save-recovery': () => ({ success: true, data: {} }) as never,
    'desensitization:select-output-dir': () => ({ canceled: false, outputDir: '/out' }),
    'desensitization:select-save-path': () => ({ canceled: false, filePath: '/out/密.docx' }),
    [APPLY]: written,
    ...backEnd,
  });
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const items = useDocuments().add(
    names.map((name) => {
      const type = name.slice(name.lastIndexOf('.'));
      const kind: ReviewableKind = type === '.docx' ? 'docx' : type === '.pdf' ? 'pdf' : 'image';
      const file = { name, size: 1, type, sourceRef: { id: name, fileName: name } };
      const canonicalDocument = { units: [], text: TEXT };
      return Object.assign(createBatchItem(file, kind), {
        documentText: TEXT,
        canonicalDocument,
        detectStatus: 'ready',
      }) as BatchItem;
    }),
  );
  for (const item of items) useActiveReview().takeFindings(item, findings, { isFinal: true });
  return { page, items };
}

function usePseudonyms(item: BatchItem): void {
  setItemExportMode(item, 'custom_pseudonym');
  materializeBatchPseudonyms([item]);
}

async function exportSingle(item: BatchItem, choice: Partial<ExportOptionsSelection>): Promise<void> {
  useDocuments().activeBatchDocId = item.id;
  useExport().onReviewComplete();
  const offer = { mode: item.fileKind, shownMode: exportModeFromDraft(item.reviewDraft) };
  await useExport().confirmExportOptions({ ...openingSelection(offer), ...choice });
}

const result = () => useExportResult().result!;
const failureTexts = () => result().failedItems.map((failure) => failureTextOf(result(), failure));

describe('one document', () => {
  test.each(['合同.pdf', '合同.docx'])(
    'names that are only masked on pages can be restored in the text of %s',
    async (name) => {
      const { page, items } = start([name], {}, [FINDINGS[0]]);
      const matches = [{ masked: '【张某1】', meta: { pseudonym: true } }];
      const restores = { '【张某1】': '张建国' };
      setItemExportMode(items[0], 'selective_pseudonym');
      useActiveReview().editFindings(items[0], (draft) => ({
        ...draft,
        pseudonymTypeActions: { name_cn: 'mask' },
      }));
      materializeBatchPseudonyms(items);
      await exportSingle(items[0], { redact: false, exportMarkdown: true });
      const written = { matches, reviewedPseudonymPlan: { restores } };
      expect(page.calls(APPLY).at(-1)).toMatchObject(written);
    },
  );

  test('what is black on a page is not half readable in its text, beside others that are', async () => {
    const { page, items } = start(['合同.pdf'], {}, [FINDINGS[0]]);
    setItemExportMode(items[0], 'selective_pseudonym');
    materializeBatchPseudonyms(items);
    useActiveReview().editFindings(items[0], (draft) => ({
      ...draft,
      pseudonymTypeActions: { name_cn: 'partial_star' },
      pseudonymEntries: draft.pseudonymEntries.map((entry) => ({ ...entry, action: 'mask' })),
    }));
    await exportSingle(items[0], { redact: false, exportMarkdown: true });
    expect(page.calls(APPLY).at(-1)?.matches).toMatchObject([{ masked: '***' }]);
  });

  test('a PDF and its texts share one table, and the texts also mask what has no place on the page', async () => {
    const { page, items } = start(['合同.pdf']);
    items[0].canonicalDocument!.warnings = ['page-1:notes_left_out'];
    usePseudonyms(items[0]);
    const done = exportSingle(items[0], { redact: true, exportDocx: true, exportMarkdown: true });
    await expect.poll(() => useUnlocatedGate().currentUnlocatedGatePrompt).not.toBeNull();
    useUnlocatedGate().resolveUnlocatedExportGate('export');
    await done;

    const requests = page.calls(APPLY);
    expect(requests.map(({ outputPath }) => outputPath)).toEqual([
      '/out/合同_遮盖.pdf',
      '/out/合同_遮盖假名化.pdf',
      '/out/合同_默认脱敏.docx',
      '/out/合同_假名化文本.md',
    ]);
    expect(requests.map(({ matches }) => matches.length)).toEqual([1, 1, 2, 2]);
    // The second table holds a name that the first lacks; the third would add nothing.
    expect(requests.map((request) => request.skipInternalPseudonymMappingSave)).toEqual([
      true,
      undefined,
      undefined,
      true,
    ]);
    const [, , , markdown] = JSON.parse(JSON.stringify(requests)) as DesensitizationApplyRequest[];
    expect(markdown).toMatchObject({ _exportAsMarkdown: true, reviewSnapshot: { version: 1 } });
    expect(() => assertReviewCurrent(markdown, Uint8Array.of())).not.toThrow();
    const { copyPaths, notices } = result().items.at(-1)!;
    expect(copyPaths).toHaveLength(2);
    expect(notices.filter(({ title }) => title.includes('批注'))).toHaveLength(1);
  });

  test('of two versions of a PDF, the result names the one that failed', async () => {
    const backEnd: BackEnd = {
      [APPLY]: (request) =>
        request.outputPath?.endsWith('_遮盖.pdf')
          ? { success: false, error: '', errorCode: 'ENOSPC' }
          : written(request),
    };
    const { items } = start(['合同.pdf'], backEnd, FINDINGS.slice(0, 1));
    usePseudonyms(items[0]);
    await exportSingle(items[0], { redact: true });
    expect(failureTexts()).toEqual(['仅遮罩脱敏 未完成：输出磁盘空间不足，请释放空间或改存其他磁盘。']);
  });

  test.each([
    [
      '合同.pdf',
      { redact: false, redactPseudo: false },
      '/out/合同_假名化文本.md',
      expect.stringMatching(/^【张/),
    ],
    ['合同.docx', {}, '/out/密.md', expect.stringMatching(/^【张/)],
  ])('Markdown of %s with %o follows the review', async (name, choice, path, masked) => {
    const { page, items } = start([name], {}, FINDINGS.slice(0, 1));
    usePseudonyms(items[0]);
    await exportSingle(items[0], { exportMarkdown: true, ...choice });
    const request = page.calls(APPLY).at(-1);
    expect([request?.outputPath, request?.matches[0].masked]).toEqual([path, masked]);
  });

  test('what is black on a page shows nothing of itself in the texts and in the report, nor does an amount', async () => {
    const amount = { ...FINDINGS[0], type: 'contract_amount', original: '50万元', masked: '约50万元' };
    const { page, items } = start(['合同.pdf'], {}, [FINDINGS[0], amount]);
    // In a batch it may have been given a mode that pages don't have.
    for (const mode of ['full_star', 'default_star'] as const) setItemExportMode(items[0], mode);
    await exportSingle(items[0], { redact: true, exportDocx: true, exportMarkdown: true });
    const [, ...texts] = page.calls(APPLY).map(({ matches }) => matches.map(({ masked }) => masked));
    expect(texts).toEqual(Array(2).fill([expect.stringMatching(/^\*+$/), expect.stringMatching(/^\*+$/)]));
    void useExportResult().writeReport();
    const { request } = await page.next('desensitization:generate-reports');
    expect(request.results[0].matches?.map(({ masked }) => masked)).toEqual(['█', '█']);
  });

  test.each([
    { redact: true, redactPseudo: false },
    { redact: false, redactPseudo: true },
  ])('a PDF that leaves alone, with %o, is proposed under the name of every masked file', async (choice) => {
    const { page, items } = start(['合同.pdf'], {}, FINDINGS.slice(0, 1));
    usePseudonyms(items[0]);
    await exportSingle(items[0], choice);
    expect(page.calls('desensitization:select-save-path')).toEqual([{ defaultFileName: '合同_已脱敏.pdf' }]);
  });

  test('only the file that the user named may replace another, and none is named after a party', async () => {
    const { page, items } = start(['张建国借款合同.docx'], {}, FINDINGS.slice(0, 1));
    await exportSingle(items[0], { exportMarkdown: true });
    expect(page.calls('desensitization:select-save-path')).toEqual([
      { defaultFileName: '张＊＊借款合同_已脱敏.docx' },
    ]);
    const outputName = '张＊＊借款合同.docx';
    const [own, copy] = page.calls(APPLY);
    expect(own).toMatchObject({ outputPath: '/out/密.docx', replaceExisting: true, outputName });
    expect(copy).toMatchObject({ outputPath: '/out/密.md', outputName });
    expect(copy.replaceExisting).toBeUndefined();
  });

  test('the Markdown of a Word file names the places too that the file masks without a mark', async () => {
    const { page, items } = start(['合同.docx'], {}, FINDINGS.slice(0, 1));
    items[0].documentText += '张建国已还款。';
    await exportSingle(items[0], { exportMarkdown: true });
    const starts = page.calls(APPLY).map(({ matches }) => matches.map(({ position }) => position.start));
    expect(starts).toEqual([[0], [0, TEXT.length]]);
  });

  test('stays when only its Markdown was not to be saved', async () => {
    const { page, items } = start(['合同.docx'], {
      [APPLY]: (request) =>
        request._exportAsMarkdown ? { success: false, canceled: true, error: '' } : written(request),
    });
    await exportSingle(items[0], { exportMarkdown: true });
    expect(page.calls('desensitization:cleanup-paths')).toEqual([]);
    expect([headlineOf(result(), false).title, ...failureTexts()]).toEqual([
      '导出完成，Markdown 文档未生成',
      '主文件已导出；Markdown 未完成：已取消保存',
    ]);
  });

  test.each([
    [undefined, '已取消导出，已返回审查'],
    [['/out/密.md'], '已取消导出；部分文件未清理，请核对输出目录'],
  ])('cancelled on its way to Markdown, it leaves nothing behind but %o', async (leftPaths, text) => {
    const { page, items } = start(['合同.docx'], {
      [APPLY]: undefined,
      'desensitization:cleanup-paths': () => ({ success: true, cleaned: 1 }),
    });
    const done = exportSingle(items[0], { exportMarkdown: true });
    const own = await page.next(APPLY);
    own.answer(written(own.request));
    const copy = await page.next(APPLY);
    useExportProgress().cancelExport();
    copy.answer({ success: false, canceled: true, error: '已取消当前任务', leftPaths });
    await done;
    const paths = ['/out/密.docx', ...(leftPaths ?? [])];
    expect(page.calls('desensitization:cleanup-paths')).toEqual([{ paths }]);
    expect([page.toasts(), useExportResult().result]).toEqual([[text], null]);
  });
});

describe('a batch', () => {
  /** Every Markdown copy fails its checks. */
  const refusing: BackEnd = {
    [APPLY]: (request) => (request._exportAsMarkdown ? REFUSED : written(request)),
    'workspace:save': ({ filePath, snapshot }) =>
      ({
        success: true,
        data: {
          filePath,
          projectId: snapshot.projectId,
          savedRevision: snapshot.contentRevision,
          format: 'v2',
        },
      }) as never,
    'workspace:list-recent': () => ({ success: true, data: [] }),
  };

  async function exportBatch(backEnd: BackEnd) {
    const { page, items } = start(['合同.docx', '合同.pdf', '照片.png'], backEnd, FINDINGS.slice(0, 1));
    useDocuments().reviewing = true;
    await useExport().requestExport();
    useBatchSettings().setExportMarkdownForAll(true);
    await useExport().runBatchExport();
    return { page, items };
  }

  test('of many documents says that all get their Markdown copy', async () => {
    const names = Array.from({ length: 20 }, (_, at) => `${at}.docx`);
    const { page } = start(names, {}, FINDINGS.slice(0, 1));
    useDocuments().reviewing = true;
    await useExport().requestExport();
    const batch = useBatchSettings();
    batch.setExportMarkdownForAll(true);
    expect(page.toasts()).toEqual(['已更新 20 份文档，正在后台保存附加 Markdown 设置']);
    batch.removeFromExport(batch.selection[0].id);
    batch.setExportMarkdownForAll(false);
    expect(page.toasts()).toHaveLength(1);
  });

  test('keeps Markdown for all under another profile, also where the first one asked for it already', async () => {
    const { items } = start(['合同.docx'], {}, FINDINGS.slice(0, 1));
    const [sheet] = useDocuments().add([
      Object.assign(createBatchItem({ ...items[0].file, name: '名单.xlsx' }, 'excel'), {
        ...{ detectStatus: 'ready', reviewDraft: createExcelReviewDraft() },
      }),
    ]);
    const under = (docx: boolean, outputFormat: string) => {
      useProfilesStore().ofReview = {
        ...SYSTEM_PROFILE,
        docx: { ...SYSTEM_PROFILE.docx, exportMarkdown: docx },
        excel: { ...SYSTEM_PROFILE.excel, outputFormat },
      } as DesensitizationProfileV1;
    };
    under(true, 'md');
    const batch = useBatchSettings();
    batch.openBatchExportDialog();
    batch.setExportMarkdownForAll(true);
    under(false, 'xlsx');
    expect([leavesWithMarkdown(items[0]), excelOutputFormatOf(sheet)]).toEqual([true, 'md']);
  });

  test('tells namesakes apart, and copies nothing that could not leave itself', async () => {
    const { page } = await exportBatch({
      [APPLY]: (request) =>
        request.fileName === '照片.png'
          ? { success: false, error: '', errorCode: 'ENOSPC' }
          : written(request),
    });
    expect(page.calls(APPLY).map(({ outputPath }) => outputPath)).toEqual([
      undefined,
      '/out/已脱敏/合同_DOCX_已脱敏.md',
      undefined,
      '/out/已脱敏/合同_PDF_已脱敏.md',
      undefined,
    ]);
    expect(result().items).toHaveLength(2);
    expect(failureTexts()).toEqual(['输出磁盘空间不足，请释放空间或改存其他磁盘。']);
  });

  test('whose copies were refused leads to what stopped them, or saves drafts beside the review', async () => {
    let sent = 0;
    const { page } = await exportBatch({
      ...refusing,
      'desensitization:save-markdown-draft': ({ outputPath }) => {
        sent += 1;
        // The first answer is lost on its way, and so is the first question about it.
        if (sent === 1) throw codedError('BRIDGE_CLOSED', '');
        return { success: true, outputPath };
      },
      'desensitization:get-markdown-draft-result': () => null,
    });
    expect(headlineOf(result(), true).title).toBe('批量导出结束，3 项未完成');
    expect(failureTexts()[0]).toBe('主文件已导出；Markdown 未完成：无法确认替换。');

    const saved = useExportResult().exportDrafts();
    const question = useConfirmStore().active;
    expect([question?.title, question?.description]).toEqual([
      '导出 3 份待人工处理稿？',
      expect.stringContaining('仍有 6 处内容无法确认'),
    ]);
    useConfirmStore().confirm();
    await saved;
    expect(page.calls('workspace:save')).toMatchObject([
      { filePath: expect.stringMatching(/^\/out\/已脱敏\/合同_DOCX_已脱敏_审查进度_.{8}\.qav$/) },
    ]);
    expect(page.toasts().at(-1)).toBe('审查文件已保存，部分人工审查稿的保存结果尚未确认');

    await useExportResult().exportDrafts();
    const ids = page.calls('desensitization:save-markdown-draft').map(({ requestId }) => requestId);
    expect([ids.length, new Set(ids).size, ids[3]]).toEqual([4, 3, ids[0]]);
    expect(page.toasts().at(-1)).toBe('人工审查稿和审查文件已保存');
    expect(page.calls('workspace:save')).toHaveLength(1);
    expect(failureTexts()[0]).toBe('脱敏 Markdown 未生成；人工审查稿已保存');

    await useExportResult().returnToReview();
    expect(useDocuments().activeBatchItem?.file.name).toBe('合同.docx');
    expect(page.toasts().at(-1)).toContain('有 2 处审查结果需要重新确认');
  });

  test('saves no draft while the review could not be saved', async () => {
    const { page } = await exportBatch({
      ...refusing,
      'workspace:save': () => ({ success: false, error: { code: 'ENOSPC', message: '' } }),
    });
    const saved = useExportResult().exportDrafts();
    useConfirmStore().confirm();
    await saved;
    expect(page.calls('workspace:save')).toHaveLength(1);
    expect(page.calls('desensitization:save-markdown-draft')).toEqual([]);
    expect(useExportResult().reviewFileActionRequired).toBe(true);
    expect(page.toasts().at(-1)).toBe('本次审查文件未保存，人工审查稿尚未导出');
  });
});
