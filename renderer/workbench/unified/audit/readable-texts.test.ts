import { expect, test, vi } from 'vitest';
import { OcrTextDocument } from '#main/canonical/ocr-canonical-text.ts';
import { fromImageCanonicalText } from '#main/canonical/sidecar/from-image.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { OcrDataCache } from '#main/ocr/pages/ocr-data-cache.ts';
import { searchPages } from '#main/service/review/image-review.ts';
import { applyOcrTextCorrection } from '#renderer/review/model/entities/ocr-correction.ts';
import { unmarkedPlacesOf } from '#renderer/views/document-review/findings/unmarked-places.ts';
import { manualMark } from '#renderer/views/sheet-review/draft/marks.ts';
import {
  type BatchItem,
  createBatchItem,
  findingsDraftOf,
  type ReviewableKind,
} from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useReadableTexts } from '#renderer/workbench/export/settings/readable-texts.ts';
import type { Stage } from '#renderer/workbench/export/write/preparation.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import { emptySheet, type SheetCell } from '#shared/tables/workbook.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { findMereWords, findReadableTexts } from './readable-texts.ts';

const COMPLAINT = '青州星河贸易有限公司、宋知礼、大地、高兴、石化到庭，货款350,000元，电话13766554433。';
const FOUND = {
  青州星河贸易有限公司: 'org_name',
  宋知礼: 'name_cn',
  大地: 'org_name',
  高兴: 'name_cn',
  石化: 'name_cn',
  '350,000元': 'contract_amount',
  '13766554433': 'phone',
};
const FINDINGS = Object.entries(FOUND).map(([original, type]): PIIMatch => {
  const start = COMPLAINT.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '*', confidence: 0.9, position, meta: {} };
});
/** Detection has missed all of them. */
const LINES = [
  '大地',
  '经办：高兴',
  '知礼先生说好了',
  '星河贸易',
  '共35万元',
  '欠款35万待收',
  '350000',
  '137 6655 4433',
  '春回大地，万物生长',
  '我们很高兴',
  '宋知礼镇',
  '石化行业',
  '石化',
];
const TEXT = LINES.join('\n');
const stage: Stage = async (_text, _waitsFor, step) => step();
const SIZE = { width: 600, height: 800 };

/** Where a page has a text: its line is its height. */
const placesOf = (wanted: string) =>
  LINES.flatMap((text, line) => {
    const start = text.replaceAll(' ', '').indexOf(wanted.replaceAll(' ', ''));
    const box = { x: 9, y: 20 * line, width: 60, height: 12, pageNumber: 1 };
    const within = { text: text.replaceAll(' ', ''), start, end: start + wanted.replaceAll(' ', '').length };
    return start < 0 ? [] : { pageNumber: 1, boxes: [box], within };
  });

// The PDF library and the decoding of pictures need a browser.
vi.mock('#renderer/workbench/kinds/audit/page-texts.ts', () => ({
  openPdfTextLayer: async () => ({
    search: async (text: string) => ({
      ...{ metrics: { 1: SIZE }, failedPages: 0, garbledPages: [] },
      places: placesOf(text),
    }),
    close: () => {},
  }),
  measurePicture: async () => ({ 1: SIZE }),
}));

function add(name: string, fileKind: ReviewableKind, fields: Partial<BatchItem>, matches: PIIMatch[] = []) {
  const file = { name, path: name, size: 1, type: '', sourceRef: { id: name, fileName: name } };
  const item = createBatchItem(file, fileKind);
  Object.assign(item, { detectStatus: 'ready' }, fields);
  useDocuments().add([item]);
  if (fileKind === 'excel') useActiveReview().editSheet(item, (draft) => ({ ...draft }));
  else useActiveReview().takeFindings(item, matches, { isFinal: true });
  return item;
}

const cellsOf = (texts: readonly string[]) =>
  texts.map(
    (text, row) =>
      ({
        ...{ ref: `A${row + 1}`, row, col: 0, text, display: text },
        ...{ type: 's', styleId: 0, literals: [] },
      }) as unknown as SheetCell,
  );
const sheets = [{ ...emptySheet('1', '名单', ''), cells: cellsOf(LINES) }];

function markdown(): Partial<BatchItem> {
  const markdownSource = LINES.join('\n\n');
  const { sidecar, scanText } = new MarkdownInputAdapter().parse('a.md', Buffer.from(markdownSource));
  return { markdownSource, markdownSourceSidecar: sidecar, documentText: scanText };
}

const workbook = (isPaged: boolean): Partial<BatchItem> => ({
  excelDocument: {
    sessionId: 's',
    // Of a large one the page has the first cells only.
    book: { sheets: isPaged ? [{ ...sheets[0], cells: [] }] : sheets, paged: isPaged },
  } as never,
});

test.each([
  ['a Word file', 'docx', () => ({ documentText: TEXT })],
  ['a Markdown file', 'markdown', markdown],
  ['a PDF file', 'pdf', () => ({ documentText: TEXT })],
  ['a picture', 'image', () => ({ documentText: TEXT })],
  ['a workbook', 'excel', () => workbook(false)],
  ['a workbook on the disk', 'excel', () => workbook(true)],
] as const)(
  'what another document masks is asked about in %s, and the answer holds',
  async (_case, kind, fieldsOf) => {
    startPage({
      'image-review:batch-search': ({ searchText }) => ({
        success: true,
        checkedPageNumbers: [1],
        results: placesOf(searchText).map(({ boxes: [box], within: { text, start, end } }) => ({
          ...box,
          ...{ matchedLine: text, matchedLineSearchStart: start, matchedLineSearchEnd: end },
        })),
      }),
      'excel:find-readable': () => ({ success: true, book: { sheets } }),
      'excel:read-cells': () => ({ success: true, book: { sheets } as never }),
    });
    useDocuments().reviewing = true;
    add('起诉状.docx', 'docx', { documentText: COMPLAINT }, FINDINGS);
    const item = add('附件', kind, fieldsOf());

    const gate = useReadableTexts();
    const settled = gate.settleReadableTexts(stage, [item], true);
    await expect.poll(() => gate.question).not.toBeNull();
    const asked = gate.question!;
    const isSure = ({ isDoubtful = false }) => !isDoubtful;
    const countsOf = (texts: typeof asked) =>
      Object.fromEntries(texts.map(({ text, places }) => [text, places.length]));
    expect(countsOf(asked.filter(isSure))).toEqual({
      ...{ 大地: 1, 高兴: 1, 石化: 1, 知礼: 1, 星河贸易: 1, '350,000元': 3, '13766554433': 1, 宋知礼: 1 },
    });
    expect(countsOf(asked.filter((text) => !isSure(text)))).toEqual({ 大地: 1, 高兴: 1, 石化: 1 });

    gate.answer(asked.filter(isSure));
    expect(await settled).toBe(true);
    expect(getItemEntities(item)).toHaveLength(10);
    expect(await gate.settleReadableTexts(stage, [item], true)).toBe(true);
    // What masks by text or by the look of a page is told which places to leave.
    const left = (item.reviewDraft?.entities ?? []).filter(({ deleted }) => deleted);
    expect(left.map(({ text }) => text).sort()).toEqual(kind === 'excel' ? [] : ['大地', '石化', '高兴']);
  },
);

test('a word or a figure that stands alone is asked about, and not ticked, but the short name of a firm is', async () => {
  startPage();
  useDocuments().reviewing = true;
  const text = '青州城镇置业有限公司付息3.5元，青州大地建材有限公司';
  const findings = [
    { type: 'org_name', original: '青州城镇置业有限公司', start: 0 },
    { type: 'contract_amount', original: '3.5', start: 12 },
    { type: 'org_name', original: '青州大地建材有限公司', start: 17 },
  ].map(({ type, original, start }): PIIMatch => {
    const position = { start, end: start + original.length };
    return { type, original, masked: '*', confidence: 0.9, position, meta: {} };
  });
  add('合同.docx', 'docx', { documentText: text }, findings);
  const documentText = '户口\n城镇\n农村\n3.5 乙方按月付息\n利息3.5万元，罚息3.5元\n收款方\n备注\n大地';
  const found = await findReadableTexts([add('名册.docx', 'docx', { documentText })]);
  const asked = found.map((one) => [one.text, one.places.length, one.isDoubtful]);
  expect(asked).toEqual([
    ['3.5', 1, true],
    ['3.5', 2, undefined],
    ['城镇', 1, true],
    ['大地', 1, undefined],
  ]);
});

test("a sum that was deleted in a document isn't ticked there in another writing", async () => {
  startPage();
  useDocuments().reviewing = true;
  const sums = ['64,761.11', '7,164,761.11'];
  const documentText = sums.join('，');
  const matches = sums.map((original): PIIMatch => {
    const position = { start: documentText.indexOf(original), end: 0 };
    position.end = position.start + original.length;
    return { type: 'contract_amount', original, masked: '*', confidence: 0.9, position, meta: {} };
  });
  add('起诉状.docx', 'docx', { documentText }, matches);
  const lines = ['欠64,761.11元未付', '64,761.11', '欠7,164,761.11元未付'];
  const excelDocument = { sessionId: 's', book: { sheets: [{ ...sheets[0], cells: cellsOf(lines) }] } };
  const item = add('对账单.xlsx', 'excel', { excelDocument: excelDocument as never });
  const place = { sheetId: '1', cellRef: 'A1', target: 'value', start: 1, end: 11 } as const;
  useActiveReview().editSheet(item, (draft) => ({
    ...draft,
    enabledTypes: ['contract_amount'],
    entities: [
      { ...manualMark(draft, { ...place, type: 'contract_amount', text: '64,761.11元' }), deleted: true },
    ],
  }));
  const found = await findReadableTexts([item]);
  expect(found.map(({ text, context = '', isDeleted = false }) => [text, context, isDeleted])).toEqual([
    ['7,164,761.11', lines[2], false],
    ['64,761.11', lines[0], true],
    ['64,761.11', '', false],
  ]);
});

test('each cell of a workbook is asked about for itself', async () => {
  startPage();
  useDocuments().reviewing = true;
  add('起诉状.docx', 'docx', { documentText: COMPLAINT }, FINDINGS);
  const cells = cellsOf(['青州', '星河贸易有限公司', '宋', '知礼']);
  const excelDocument = { sessionId: 's', book: { sheets: [{ ...sheets[0], cells }] } } as never;
  const found = await findReadableTexts([add('名单.xlsx', 'excel', { excelDocument })]);
  expect(found.map(({ text }) => text)).toEqual(['星河贸易', '知礼']);
});

test.each([
  ['公积', 'name_cn', '缴纳公积金', true],
  ['锦帆', 'org_name', '锦帆卷筒纸', true],
  ['白露醇', 'name_cn', '白露醇陈酿', true, 60],
  ['王伟', 'name_cn', '王伟', undefined],
  ['王伟', 'name_cn', '经办：王伟。', undefined, 60],
  ['正常', 'name_cn', '正常', true],
  ['宋知礼', 'name_cn', '付宋知礼货款', undefined],
  ['星河贸易有限公司', 'org_name', '付星河贸易有限公司货款', undefined],
  // A cell of its own names the firm, whether somebody has marked it alone or not.
  ['星河', 'org_name', '星河', undefined, 8, '青州星河贸易有限公司'],
  ['青禾特云', 'org_name', '青禾特云', undefined, 2000],
  // Whatever marks a part of it has seen a name there.
  ['星河天下', 'org_name', '星河天下账户', undefined, 8, '星河天下', '星河'],
] as const)(
  'of %s (%s), which was found once, "%s" is doubtful: %s',
  async (text, type, cellText, isDoubtful, count = 8, marked: string = text, part: string = '') => {
    startPage();
    useDocuments().reviewing = true;
    const texts = [marked, ...Array(count).fill(cellText)];
    const cells = texts.map((own, row) => ({
      ...{ ref: `A${row + 1}`, row, col: 0, text: own, display: own },
      ...{ type: 's', styleId: 0, literals: [] },
    }));
    const book = { sheets: [{ ...emptySheet('1', '台账', ''), cells }] };
    const item = add('台账.xlsx', 'excel', { excelDocument: { sessionId: 's', book } as never });
    const markAs = (manual: boolean) =>
      useActiveReview().editSheet(item, (draft) => {
        const marks = [marked, ...(part ? Array(count).fill(part) : [])];
        const entities = marks.map((own, row) => {
          const place = { sheetId: '1', cellRef: `A${row + 1}`, target: 'value', start: 0 } as const;
          return { ...manualMark(draft, { ...place, end: own.length, type, text: own }), manual };
        });
        return { ...draft, entities };
      });
    const asked = async () =>
      (await findReadableTexts([item])).map((one) => [one.text, one.places.length, one.isDoubtful]);
    markAs(false);
    expect(await asked()).toEqual([[text, count, isDoubtful]]);
    markAs(true);
    expect(await asked()).toEqual([[text, count, undefined]]);
  },
);

test.each([
  ['found', false],
  ['added by hand', true],
])(
  'a Word file is masked by text, but a mere word stays readable beside a name that was %s',
  async (_case, isUserAdded) => {
    startPage();
    useDocuments().reviewing = true;
    const documentText = '经办：高兴\n我们很高兴与贵司合作';
    const start = documentText.indexOf('高兴');
    const finding: PIIMatch = {
      ...{ type: 'name_cn', original: '高兴', masked: '*', confidence: 0.9 },
      position: { start, end: start + 2 },
      meta: { documentOccurrenceReconciled: true, isUserAdded },
    };
    const item = add('函.docx', 'docx', { documentText }, [finding]);
    const word = documentText.lastIndexOf('高兴');
    expect(await findMereWords(item)).toMatchObject([{ start: word, end: word + 2 }]);
    const gate = useReadableTexts();
    const settled = gate.settleReadableTexts(stage, [item], true);
    await expect.poll(() => gate.question).toMatchObject([{ text: '高兴', isDoubtful: true }]);
    gate.answer([]);
    expect(await settled).toBe(true);
    const draft = findingsDraftOf(item)!;
    const { kept, echoes } = unmarkedPlacesOf(
      draft.entities.filter(({ deleted }) => !deleted) as never,
      draft.entities as never,
      documentText,
    );
    expect({ kept, echoes }).toEqual({ kept: [{ start: word, end: word + 2 }], echoes: [] });
    // Once is enough.
    const count = draft.entities.length;
    expect(await gate.settleReadableTexts(stage, [item], true)).toBe(true);
    expect(findingsDraftOf(item)?.entities).toHaveLength(count);
  },
);

test('a Word file masks no short text over two cells, and so asks about it', async () => {
  startPage();
  useDocuments().reviewing = true;
  const documentText =
    '车辆浙E7R295，电话13766554433，李明\n\n浙E\n\n7R295\n\n137665\n\n54433\n\n赏桃李\n\n明日到场';
  const types = { 浙E7R295: 'plate_cn', 13766554433: 'phone', 李明: 'name_cn' };
  const findings = Object.entries(types).map(([original, type]) => {
    const start = documentText.indexOf(original);
    const position = { start, end: start + original.length };
    const meta = { documentOccurrenceReconciled: true };
    return { type, original, masked: '*', confidence: 0.9, position, meta };
  });
  const item = add('合同.docx', 'docx', { documentText }, findings);
  const asked = (await findReadableTexts([item])).map(({ text, isDoubtful }) => [text, isDoubtful ?? false]);
  expect(asked).toEqual([
    ['浙E7R295', false],
    ['李明', true],
  ]);
});

test('a picture is searched also when the back end has lost its text, and one without any is named', async () => {
  const ocr = { pages: new OcrDataCache() };
  startPage({ 'image-review:batch-search': (request) => searchPages({ ocr } as never, request) });
  useDocuments().reviewing = true;
  const text = '经办宋知礼';
  const texts = [{ text, confidence: 1, bbox: cornersOf({ x: 10, y: 10, width: 100, height: 20 }) }];
  const canonicalText = OcrTextDocument.fromOCR([{ success: true, texts }], 'a');
  const canonicalDocument = fromImageCanonicalText({ fileName: 'a.png', canonicalText });
  const position = { start: 0, end: 3 };
  const finding = { type: 'name_cn', original: '宋知礼', masked: '*', confidence: 0.9, position, meta: {} };
  add('起诉状.docx', 'docx', { documentText: '宋知礼到庭' }, [finding]);
  const kept = add('a.png', 'image', { documentText: text, canonicalDocument });
  const lost = add('b.png', 'image', { documentText: text });
  const gaps: string[] = [];
  const found = await findReadableTexts([kept, lost], (fileId) => gaps.push(fileId));
  expect(found).toMatchObject([{ text: '宋知礼', places: [{ fileId: kept.id }] }]);
  expect(gaps).toEqual([lost.id]);
});

test('a place of a PDF file counts once, however its text is written elsewhere', async () => {
  startPage();
  useDocuments().reviewing = true;
  const text = '13766554433';
  const finding = { type: 'phone', original: text, masked: '*', confidence: 0.9, meta: {} };
  add('起诉状.docx', 'docx', { documentText: text }, [{ ...finding, position: { start: 0, end: 11 } }]);
  const item = add('附件.pdf', 'pdf', { documentText: `${text}\n137 6655 4433` });
  const found = await findReadableTexts([item]);
  expect(found.map(({ places }) => places.length)).toEqual([1]);
});

test('a place stays covered when the user corrects what was read there', async () => {
  startPage();
  useDocuments().reviewing = true;
  const finding = { type: 'name_cn', original: '宋知礼', masked: '*', confidence: 0.9, meta: {} };
  add('起诉状.docx', 'docx', { documentText: '宋知礼' }, [{ ...finding, position: { start: 0, end: 3 } }]);
  const start = TEXT.indexOf('宋知礼');
  const [{ boxes }] = placesOf('宋知礼');
  const meta = { bbox: boxes[0], bboxCoordinateSpace: 'pdf-page-top' };
  const placed = { ...finding, position: { start, end: start + 3 }, pageNumber: 1, meta };
  const item = add('附件.pdf', 'pdf', { documentText: TEXT }, [placed]);
  const findOpen = async () => (await findReadableTexts([item])).map(({ text }) => text);
  const before = await findOpen();
  expect(before).not.toContain('宋知礼');
  const correction = { recognizedText: '宋知礼', correctedText: '宋知理', targetType: 'name_cn' };
  useActiveReview().editFindings(item, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) =>
      applyOcrTextCorrection(entity, { ...correction, source: 'highlight-context-menu' }),
    ),
  }));
  expect(await findOpen()).toEqual(before);
});
