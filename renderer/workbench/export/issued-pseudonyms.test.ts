import { expect, test, vi } from 'vitest';
import { openingSelection } from '#renderer/review/components/export-options.ts';
import { newPseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { manualMark } from '#renderer/views/sheet-review/draft/marks.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem, sheetDraftOf } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { DOCUMENT_KINDS } from '../kinds/document-kinds.ts';
import { useOpening } from '../review-file/opening.ts';
import { useSnapshot } from '../review-file/snapshot.ts';
import { materializeBatchPseudonyms, setItemExportMode } from '../unified/document-settings.ts';
import { useExport } from './export.ts';
import { settleClashingTokens } from './settings/clashing-tokens.ts';

const TEXT = '原告张建国诉称，李小明未付款，电话13812345678。原告请求付款。';

const found = (type: string, original: string): PIIMatch => {
  const start = TEXT.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '', confidence: 0.9, position, meta: {} };
};

function start() {
  const page = startPage({
    'auth:has-password': () => ({ hasPassword: true }) as never,
    'workspace:save-recovery': () => ({ success: true, data: {} }) as never,
    'desensitization:select-save-path': () => ({ canceled: false, filePath: '/out/a.docx' }),
  });
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const file = { name: 'a.docx', path: 'a.docx', size: 1, type: '.docx' };
  const item = createBatchItem({ ...file, sourceRef: { id: 'a', fileName: 'a.docx' } }, 'docx');
  Object.assign(item, { documentText: TEXT, detectStatus: 'ready' });
  useDocuments().add([item]);
  useDocuments().reviewing = true;
  const findings = [found('name_cn', '张建国'), found('name_cn', '李小明'), found('phone', '13812345678')];
  useActiveReview().takeFindings(item, findings, { isFinal: true });
  setItemExportMode(item, 'custom_pseudonym');
  materializeBatchPseudonyms([item]);
  useDocuments().activeBatchDocId = item.id;
  return { page, item };
}

function exportDocument(): Promise<void> {
  useExport().onReviewComplete();
  return useExport().confirmExportOptions(openingSelection({ mode: 'docx', shownMode: 'custom_pseudonym' }));
}

const WRITTEN = { success: true, outputPath: '/out/a.docx', result: {} } as never;

test('a document remembers with which pseudonyms it has left, also in its review file', async () => {
  const { page, item } = start();
  const done = exportDocument();
  const write = await page.next('desensitization:apply');
  const left = write.request.matches.map(({ type, original, masked }) => [`${type}:${original}`, masked]);
  expect(item.issuedPseudonyms).toEqual([]);
  write.answer(WRITTEN);
  await done;
  expect(left).toHaveLength(3);
  expect(item.issuedPseudonyms).toEqual(left);

  await useSnapshot().buildActiveWorkspaceSnapshot();
  const snapshot = structuredClone(useWorkspaceStore().snapshot!);
  page.reload();
  const sourceRefs = { [item.id]: { id: 'a', fileName: 'a.docx' } };
  useWorkspaceStore().applyReceivedWorkspace({ snapshot, sources: {}, sourceRefs, format: 'v3' });
  expect(await useOpening().openReceivedWorkspace()).toBe('');
  expect(useDocuments().batchItems[0].issuedPseudonyms).toEqual(left);
});

test('a spreadsheet that holds pseudonyms already gets others, also where nobody is there to answer', async () => {
  startPage();
  const cell = (row: number, text: string) => ({
    ...{ ref: `A${row + 1}`, row, col: 0, text, display: text, type: 's', styleId: 0 },
    ...{ literals: [], css: {} },
  });
  const cells = ['【联系001】', '13812345678'].map((text, row) => cell(row, text));
  const sheets = [{ ...emptySheet('s', '名单', ''), rows: 2, cols: 1, cells }];
  const sourceRef = { id: 'x', fileName: 'a.xlsx' };
  const item = createBatchItem({ name: 'a.xlsx', size: 1, type: '.xlsx', sourceRef }, 'excel');
  const book = { sourceFingerprint: '', sheets, warnings: [], cellCount: 2 };
  const excelDocument = { sessionId: 's', fileName: 'a.xlsx', sourceRef, book };
  Object.assign(item, { detectStatus: 'ready', excelDocument });
  useDocuments().add([item]);
  const place = { sheetId: 's', cellRef: 'A2', target: 'value', type: 'phone', text: '13812345678' } as const;
  useActiveReview().editSheet(item, (draft) =>
    DOCUMENT_KINDS.excel.withExportMode(
      { ...draft, entities: [manualMark(draft, { ...place, start: 0, end: 11 })] },
      { profile: null, mode: 'custom_pseudonym' },
    ),
  );
  const replacements = () => sheetDraftOf(item)?.entities.map(({ replacement }) => replacement);
  expect(replacements()).toEqual(['【联系001】']);
  expect(await settleClashingTokens([item], false)).toBe(true);
  expect(replacements()).toEqual(['【联系002】']);
});

test.each(['原告', '甲'])(
  'a pseudonym that is a word, as %s is, is named before the export, with another in its place',
  async (token) => {
    const { page, item } = start();
    useActiveReview().editFindings(item, (draft) => ({
      ...draft,
      pseudonymEntries: draft.pseudonymEntries.map((entry) =>
        entry.key === 'name_cn:张建国'
          ? { ...newPseudonymEntry(entry.key, entry.autoValue, 1), currentValue: token, locked: true }
          : entry,
      ),
    }));
    const answer = async (choice: 'confirm' | 'cancel') => {
      await expect.poll(() => useConfirmStore().active?.title).toBe('部分假名与文中词语相同');
      expect(useConfirmStore().active?.details).toEqual([
        { label: '张建国（a.docx）', value: `${token} → 【${token}】` },
      ]);
      useConfirmStore()[choice]();
    };
    const refused = exportDocument();
    await answer('cancel');
    await refused;
    void exportDocument();
    await answer('confirm');
    const { request } = await page.next('desensitization:apply');
    expect(request.matches[0].masked).toBe(`【${token}】`);
  },
);
