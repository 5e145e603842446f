import { expect, test } from 'vitest';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { addAnnotation, drawChinese, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import { analyzePdfPage } from './analyze-page.ts';
import { askPdf } from './pdf-document.ts';

const LINE = '原告张三，男';
const NAME = { x: 74, y: 697, width: 24, height: 13 };

async function textUnder(alpha: number, isStamp = false): Promise<string> {
  const background = { r: 200, g: 0, b: 0, alpha };
  const png = await imageLibrary({ create: { width: 4, height: 4, channels: 4, background } })
    .png()
    .toBuffer();
  const draw = async (tools: PdfTools) => {
    const { document, page } = tools;
    drawChinese(tools, LINE, { x: 50, y: 700 });
    const picture = await document.embedPng(png);
    if (!isStamp) return page.drawImage(picture, NAME);
    const look = document.context.stream('24 0 0 13 0 0 cm /I Do', {
      ...{ Type: 'XObject', Subtype: 'Form', BBox: [0, 0, 24, 13] },
      Resources: { XObject: { I: picture.ref } },
    });
    const Rect = [NAME.x, NAME.y, NAME.x + NAME.width, NAME.y + NAME.height];
    addAnnotation(tools, { Subtype: 'Stamp', Rect, AP: { N: document.context.register(look) } });
  };
  const pdf = await makePdf(draw);
  const read = async (document: Parameters<Parameters<typeof askPdf>[1]>[0]) =>
    (await analyzePdfPage(await document.getPage(1))).items.map(({ str }) => str).join();
  return askPdf(pdf, read, { encrypted: '', damaged: '' });
}

test('a picture hides the words under it, on the page and as a stamp, and a seal that shows them does not', async () => {
  expect(await textUnder(1)).toBe('原告  ，男');
  expect(await textUnder(1, true)).toBe('原告  ，男');
  expect(await textUnder(0.5)).toBe(LINE);
  expect(await textUnder(0.5, true)).toBe(LINE);
});

test.each([
  [1, 'unknown'],
  [0.2, 'body'],
])('the text under a picture of %d opacity all over the page is %s', async (alpha, role) => {
  const background = { r: 120, g: 120, b: 120, alpha };
  const png = await imageLibrary({ create: { width: 4, height: 4, channels: 4, background } })
    .png()
    .toBuffer();
  const pdf = await makePdf(async (tools) => {
    drawChinese(tools, LINE, { x: 50, y: 700 });
    tools.page.drawImage(await tools.document.embedPng(png), tools.page.getSize());
  });
  const roles = await askPdf(
    pdf,
    async (document) => (await analyzePdfPage(await document.getPage(1))).items.map((item) => item.role),
    { encrypted: '', damaged: '' },
  );
  expect(roles).toEqual([role]);
});
