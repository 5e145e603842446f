import { inflateSync } from 'node:zlib';
import { beginText, endText, PDFHexString, PDFString, setFontAndSize, showText } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { drawPdfPage } from './draw-page.ts';
import { askPdf } from './pdf-document.ts';
import { SoftMaskCanvasFactory } from './soft-mask-canvas.ts';

// Its one character is 十, whose vertical stroke lies at the left, without any width, until the instructions ran.
// The canvas runs them because of the font's name.
const FONT =
  'eNrt3LFLHEEUx/Hf7KyeohiNEeyyilgIgmASLCSYoCGQRIXrbGS9VS/g6kIOMZ2FRUoLi5SBtElh6hSSvyBVakv/gKQLnm/2jkMUbG2+n2XezntvZ2f+gpGT1KdDec3U8rRQf/VEcgtWfVLbbyTuVzQprVhN8VaxnavkGtJysr3zcevdzOgP63+x4vP6ZpptXC6GD37aeFa3QmXN/7H5XxsT9bxxEL8t189Z6N7Zq6V6HPKVzyHP04NCA7I93KjlyW6ab7qprrr1zy0fL/Y+NOycZjUOfYWz2/je8/X3+oP5f/L+Qjdlkj/yic28onbN1vii+cnihfUzf1T+6TpXViL1tNdEnU6vauFV7pR1euFUjyy68h0r7BfbY3n1RbPZit/Obu0DAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAALhHrTv3TLgbL+rcYOdV0Yg7jbX0+rQrhG5noWJh+OnYiBuaHcp88v/cueMsuyzCtP07PQw308W9Nhu0fFGv9Eap3mtaVb1U6/a6O1wBzNpHkg==';

test('a font that places its strokes by instructions is drawn whole', async () => {
  const pdf = await makePdf(({ document: { context }, page }) => {
    const name = 'AAAAAA+Kai';
    const descriptor = {
      Type: 'FontDescriptor',
      FontName: name,
      Flags: 4,
      FontBBox: [0, -120, 1000, 880],
      FontFile2: context.register(context.flateStream(inflateSync(Buffer.from(FONT, 'base64')))),
    };
    const descendant = {
      Type: 'Font',
      Subtype: 'CIDFontType2',
      BaseFont: name,
      CIDSystemInfo: { Registry: PDFString.of('Adobe'), Ordering: PDFString.of('Identity'), Supplement: 0 },
      FontDescriptor: context.register(context.obj(descriptor)),
    };
    const font = {
      Type: 'Font',
      Subtype: 'Type0',
      BaseFont: name,
      Encoding: 'Identity-H',
      DescendantFonts: [context.register(context.obj(descendant))],
    };
    const key = page.node.newFontDictionary('Kai', context.register(context.obj(font)));
    page.pushOperators(beginText(), setFontAndSize(key, 100), showText(PDFHexString.of('0001')), endText());
  });
  const { context } = new SoftMaskCanvasFactory().create(600, 800);
  await askPdf(pdf, async (document) => {
    const page = await document.getPage(1);
    await drawPdfPage(page, context, page.getViewport({ scale: 1 }));
  });
  const darkness = (x: number, y: number) => 255 - context.getImageData(x, 800 - y, 1, 1).data[0];
  expect([darkness(20, 45), darkness(50, 70), darkness(30, 70)]).toEqual([255, 255, 0]);
});
