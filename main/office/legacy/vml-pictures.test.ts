/*
 * Runs the conversion on a document that holds one modern picture and one VML picture. The first
 * table expects the VML picture to come out as an inline drawing with exact sizes, crops and
 * turns; the second expects the document back untouched.
 */
import { expect, test } from 'vitest';
import { readXml } from '#main/base/xml/xml-reader.ts';
import { makeDocx, PICTURE, paragraph, picture, readDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { convertVmlPicturesToDrawing } from './vml-pictures.ts';

const vml = (shape: string, image = '', more = '') =>
  `<w:r><w:pict><v:shape ${shape}><v:imagedata r:id="image:media/a.png" ${image}/>${more}</v:shape></w:pict></w:r>`;
/**
 * The picture already there gets the id 7, so the converted one must become 8: one more than the
 * largest, not the number of pictures.
 */
const documentWith = (run: string) =>
  makeDocx({
    body: [paragraph(picture('media/a.png').replace('id="1"', 'id="7"'), run)],
    parts: { 'word/media/a.png': PICTURE },
  });

// 3in is 216 points, times 12700 is 2743200. A crop of 6554f is 6554 / 65536 = 0.100006, hence
// 10001, while the unreadable "x" leaves its side out.
test.each([
  [vml('style="width:3in; height : 2cm"'), ['cx="2743200" cy="720000"', '<wp:docPr id="8" name="图片 8"/>']],
  [vml('id="a&amp;b" flip="y"'), ['cx="5486400" cy="3086100"', 'name="a&amp;b"', '<a:xfrm flipV="1">']],
  [
    vml('', 'cropleft="0.1" croptop="6554f" cropright="10%" cropbottom="x"'),
    ['<a:srcRect l="10000" t="10001" r="10000"/>'],
  ],
  [vml('style="rotation:90;flip:x y"'), ['<a:xfrm rot="5400000" flipH="1" flipV="1">']],
])('%s becomes an inline picture', async (run, expected) => {
  const { buffer, convertedInlineImages } = await convertVmlPicturesToDrawing(documentWith(run));
  const { text, bytes } = readDocx(buffer);
  const xml = text('word/document.xml');
  expect(convertedInlineImages).toBe(1);
  for (const piece of [...expected, 'r:embed="rId3"']) expect(xml).toContain(piece);
  expect(xml).not.toContain('w:pict');
  readXml(xml, {});
  expect(bytes('word/media/a.png')).toEqual(PICTURE);
});

test.each([
  vml('style="position:absolute"'),
  vml('', 'cropleft="-1f"'),
  vml('', '', '<v:textbox/>'),
  vml('').replace('image:media/a.png', 'rId1'),
])('%s stays as it is', async (run) => {
  const docx = documentWith(run);
  // toBe compares identity: an equal but repacked archive would fail.
  expect((await convertVmlPicturesToDrawing(docx)).buffer).toBe(docx);
});
