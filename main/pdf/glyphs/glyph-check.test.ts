import { expect, test } from 'vitest';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { PdfPage } from '../library/pdf-library.ts';
import { GlyphCheck } from './glyph-check.ts';

const OPS = { setFont: 1, showText: 2 };
const FONTS = { textFontIds: ['f'], embeddedFontIds: ['f'], drawnFontIds: [] } as unknown as PdfPageStructure;

/** Each pair is what a glyph draws, and what the file says of it. */
function pageOf(pairs: readonly string[]): PdfPage {
  const glyphs = pairs.map((pair) => ({ fontChar: pair[0], unicode: pair.slice(1) }));
  return {
    getOperatorList: async () => ({ fnArray: [OPS.setFont, OPS.showText], argsArray: [['f', 12], [glyphs]] }),
    commonObjs: { get: () => ({ loadedName: 'a font that the canvas has' }) },
  } as unknown as PdfPage;
}

const same = (text: string) => [...text].map((character) => character + character);

test.each([
  ['a sound font', same('原告张伟，电话138，Zhang'), ''],
  ['one character for another', [...same('原告张'), '伟传'], '传'],
  ['the next character in the order of the codes', [...same('原告张'), '伟伝'], '伝'],
  ['one digit for another', [...same('电话1'), '83'], '3'],
  ['a place that no character has', [...same('原告张'), '伟\ue000'], '\ue000'],
  ['a blank', [...same('原告张'), '伟 '], ' '],
  ['a character that looks much like the drawn one', [...same('原告张三诉李四一案'), '王工'], '工'],
  ['a digit that is said to be a sign', [...same('电话1'), '3$'], '$'],
  ['a digit without a character', [...same('电话1'), '3\ue001'], '\ue001'],
  ['a bullet without a character', [...same('原告'), '●\uf0b7'], ''],
])('leaves in doubt what a font says wrongly: %s', async (_case, pairs, doubted) => {
  const { sheet, inDoubt } = await new GlyphCheck().check(pageOf(pairs), OPS, FONTS);
  expect([(sheet?.rows.flat() ?? []).map(({ text }) => text).join(''), inDoubt.length]).toEqual([
    doubted,
    doubted.length,
  ]);
});

test('a font that was set before a part of the page goes on behind it', async () => {
  const ops = { ...OPS, save: 3, restore: 4 };
  const page = pageOf([...same('原告张'), '伟传']);
  const { argsArray } = await page.getOperatorList();
  const fnArray = [ops.setFont, ops.save, ops.setFont, ops.restore, ops.showText];
  page.getOperatorList = async () =>
    ({ fnArray, argsArray: [argsArray[0], [], ['other', 12], [], argsArray[1]] }) as never;
  expect((await new GlyphCheck().check(page, ops, FONTS)).inDoubt).toHaveLength(1);
});

test('a page with thousands of different glyphs is read instead', async () => {
  const many = Array.from({ length: 2000 }, (_, index) => String.fromCodePoint(0x4e00 + index));
  const report = await new GlyphCheck().check(pageOf(same(many.join(''))), OPS, FONTS);
  expect(report).toEqual({ inDoubt: [], hasTooMany: true });
});

test('a glyph is drawn for reading once in a document, and compared with what was read', async () => {
  const check = new GlyphCheck();
  const page = pageOf([...same('原告张'), '伟传']);
  const { sheet } = await check.check(page, OPS, FONTS);
  const [glyph] = sheet!.rows[0];
  expect(await check.check(page, OPS, FONTS)).toEqual({ inDoubt: [glyph.id] });
  expect(['伟', '专'].map((read) => check.confirmsReading({ ...glyph, read }))).toEqual([true, false]);
});

test('a line is as high as its letters are drawn, whatever its font says', async () => {
  const page = pageOf(same('原告张伟，A'));
  const structure = { ...FONTS, items: ['张', '，', 'A'].map((str) => ({ str, fontName: 'f' })) };
  const items = await new GlyphCheck().measure(page, OPS, structure as PdfPageStructure);
  const [character, comma, letter] = items.map(({ ink }) => ink);
  expect(comma).toBeUndefined();
  expect(character!.above).toBeGreaterThan(0.75);
  expect(character!.below).toBeGreaterThan(0);
  expect(letter!.above).toBeLessThan(character!.above);
});
