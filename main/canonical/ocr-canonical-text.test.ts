import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { OcrTextDocument, type OcrTextItem } from './ocr-canonical-text.ts';

function line(text: string, x: number, y: number, height = 20): OcrTextItem {
  return {
    text,
    confidence: 0.9,
    bbox: [
      [x, y],
      [x + 100, y],
      [x + 100, y + height],
      [x, y + height],
    ],
  };
}

const read = (...texts: OcrTextItem[]): OcrTextDocument =>
  OcrTextDocument.fromOCR([{ success: true, texts }], 'file');

it.each<[string, OcrTextItem[], string]>([
  ['items of one row', [line('右', 200, 2), line('左', 0, 0)], '左\n右'],
  ['a line that goes on', [line('前半', 0, 0), line('后半', 0, 24)], '前半 后半'],
  ['a line far below', [line('前', 0, 0), line('后', 0, 40)], '前\n后'],
  ['a field label', [line('甲方', 0, 0), line('地址：北京', 0, 24)], '甲方\n地址：北京'],
  ['a numbered heading', [line('正文', 0, 0), line('3 违约责任', 0, 24)], '正文\n3 违约责任'],
  ['a clause', [line('甲方名称：', 0, 0), line('第三条 违约责任', 0, 24)], '甲方名称：\n第三条 违约责任'],
  ['a label printed wide apart', [line('类', 0, 0), line('型个体工商户', 130, 0)], '类型个体工商户'],
  ['a licence field', [line('青禾商行', 0, 0), line('类型个体工商户', 0, 24)], '青禾商行\n类型个体工商户'],
  [
    'the head of a message',
    [line('收到', 0, 0), line('山外听雨', 0, 24), line('2031年5月2日09:12', 0, 48), line('好的', 0, 72)],
    '收到\n山外听雨\n2031年5月2日09:12\n好的',
  ],
  ['a line under another column', [line('右栏', 400, 0), line('正文', 0, 24)], '右栏\n正文'],
  ['a row read in pieces', [line('前', 0, 0), line('半', 110, 0), line('后半', 0, 24)], '前\n半 后半'],
  ['an item without a box', [{ text: '无框', confidence: 1, bbox: [] }, line('有框', 0, 0)], '有框\n无框'],
])('joins %s as a reader would', (_case, items, expected) => {
  expect(read(...items).pages[0].fullText).toBe(expected);
});

it.each([
  ['北京 有限公司', '北京有限公司'],
  ['A 公司', 'A公司'],
  ['John Smith', 'John Smith'],
  [' 甲 乙', ' 甲 乙'],
  ['有\t限\n公 司', '有\t限\n公司'],
  ['单 价\n联 系 人：李 明 王 芳', '单价\n联系人：李 明 王 芳'],
])('reads %j without the spaces that OCR put in', (raw, expected) => {
  const { text, offsetMap } = OcrTextDocument.normalizeOcrDetectionText(raw);
  expect(text).toBe(expected);
  expect(offsetMap.map((offset) => raw[offset]).join('')).toBe(expected);
});

it('keeps the blank between two cells, which ends the address in the first', () => {
  const cell = (text: string, colIndex: number): OcrTextItem => ({
    ...line(text, 120 * colIndex, 0),
    cell: { tableId: 0, rowIndex: 0, colIndex, rowSpan: 1, colSpan: 1 },
  });
  const [page] = read(cell('大学路1204房', 0), cell('13862745698', 1)).pages;
  expect(page.normalizedText).toBe('大学路1204房 13862745698');
});

it('keeps the place of pages whose neighbours failed, and finds lines by offset', () => {
  const texts = [line('第一行', 0, 0), line('第二行  ', 0, 60)];
  const document = OcrTextDocument.fromOCR([{ success: false }, { success: true, texts }], 'file');
  expect(document.pages).toMatchObject([{ pageIndex: 1, fullText: '第一行\n第二行', bbox: { width: 100 } }]);
  expect(document.meta).toMatchObject({ totalPages: 1, totalChars: 8 });
  expect(document.pages[0].lines[1].charOffsets).toEqual([4, 9]);
  expect(OcrTextDocument.findLineByCharOffset(document, 0, 2)?.lineIndex).toBe(0);
  expect(OcrTextDocument.findLineByCharOffset(document, 0, 3)).toBeUndefined();
  expect(OcrTextDocument.getTextRange(document, 5, 0, 1)).toBe('');
});

it('stores the record and reads back only its own version', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'ocr-text-'));
  const path = join(folder, 'file', 'canonical-text.json');
  const document = read(line('甲', 0, 0));
  await OcrTextDocument.save(document, path);
  expect(await OcrTextDocument.load(path)).toEqual(document);
  await writeFile(path, JSON.stringify({ ...document, version: '0.9.0' }));
  expect(await OcrTextDocument.load(path)).toBeNull();
  expect(await OcrTextDocument.load(join(folder, 'none.json'))).toBeNull();
  await rm(folder, { recursive: true });
});
