import { expect, test } from 'vitest';
import type { AnalyzedPdfPage } from '#main/pdf/render/render-protocol.ts';
import { DoubtfulFonts } from './doubtful-fonts.ts';

const BODY = '原告张三与被告李四因房屋租赁合同纠纷诉至本院。';

function page(pageNumber: number, texts: Record<string, string>): AnalyzedPdfPage {
  const items = Object.entries(texts).map(([fontName, str]) => ({ fontName, str, role: 'body' }));
  return {
    pageNumber,
    items,
    imagePlan: null,
    embeddedFontIds: ['song', 'false'],
  } as unknown as AnalyzedPdfPage;
}

test('each font of a document is read once, and pages with a false one are read as pictures', async () => {
  const fonts = new DoubtfulFonts();
  const read: string[][] = [];
  const pictures = {
    compareTypefaces: async (_page: unknown, typefaces: Readonly<Record<string, string>>) => {
      read.push(Object.keys(typefaces));
      return new Map(Object.keys(typefaces).map((font) => [font, font !== 'false']));
    },
  };
  const pages = [
    page(1, { song: '租赁合同', named: BODY }),
    page(2, { song: BODY }),
    page(3, { song: BODY, false: BODY }),
    page(4, { song: BODY }),
    page(5, { false: '13812345678' }),
  ];
  const plans = [];
  for (const each of pages) plans.push((await fonts.check({ options: {} }, each, pictures)).imagePlan?.mode);
  // The title alone says little about a font.
  expect(read).toEqual([['song'], ['song'], ['false']]);
  expect(plans).toEqual([undefined, undefined, 'full-page', undefined, 'full-page']);
});
