import { PDFName } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { analyzePdfPage } from './analyze-page.ts';
import { askPdf } from './pdf-document.ts';

test.each([1000, 2048])('characters have their width in a font of %d units', async (units) => {
  const pdf = await makePdf(({ document: { context }, page }) => {
    const font = context.obj({
      ...{ Type: 'Font', Subtype: 'Type3', FontBBox: [0, 0, units, units], Resources: {} },
      ...{ FontMatrix: [1 / units, 0, 0, 1 / units, 0, 0], FirstChar: 97, LastChar: 97, Widths: [units / 2] },
      Encoding: { Type: 'Encoding', Differences: [97, 'a'] },
      CharProcs: { a: context.register(context.stream(`${units / 2} 0 d0`)) },
    });
    page.node.setFontDictionary(PDFName.of('F'), context.register(font));
    // What is said between the characters is in thousandths, whatever the font.
    page.node.addContentStream(
      context.register(context.stream('BT /F 12 Tf 50 700 Td [(a) -100 (aa)] TJ ET')),
    );
  });
  const { items } = await askPdf(pdf, async (document) => analyzePdfPage(await document.getPage(1)), {
    encrypted: '',
    damaged: '',
  });
  expect(items[0].advances?.map((advance) => advance.toFixed(1))).toEqual(['7.2', '6.0', '6.0']);
});
