/*
 * Exercises the page analysis end to end: PDFs are built in memory, read back through the
 * fixtures' `analysePages`, and the resulting structure is compared with what a reader of the page
 * would see. `analyse` carries a drawing callback through both steps and `rolesOf` reduces the
 * answer to pairs of text and role. Drawing order matters throughout, since what is painted later
 * covers what came before. Drawings are placed in PDF user space, with y running up from the
 * bottom, while regions and boxes come back in page space with y running down from the top, so
 * expected y values are flipped against a page height of 800.
 */
import {
  degrees,
  popGraphicsState,
  pushGraphicsState,
  rgb,
  setTextRenderingMode,
  TextRenderingMode,
} from '@cantoo/pdf-lib';
import { describe, expect, it } from 'vitest';
import {
  addAnnotation,
  analysePages,
  drawChinese,
  drawHiddenText,
  drawOnLayer,
  drawWatermark,
  makePdf,
  PAGE_HEIGHT,
  PAGE_WIDTH,
  type PdfTools,
  pdfText,
  textAppearance,
} from '#tests/helpers/documents/pdf-fixtures.ts';
import type { PdfPageStructure } from './page-structure.ts';

/**
 * The options go on to `analysePages` unchanged, which is how tests pass `trustFonts` or
 * `watermarkHints`. Just the first structure is kept, so a callback should draw on a single page.
 */
async function analyse(draw: (tools: PdfTools) => void, options = {}): Promise<PdfPageStructure> {
  const [structure] = await analysePages(await makePdf(draw), options);
  return structure;
}

/**
 * Keeps the order of the items, so comparing the pairs also checks the order in which the text was
 * reported.
 */
const rolesOf = (structure: PdfPageStructure): string[][] =>
  structure.items.map((item) => [item.str, item.role]);

// Neither source is ordinary page content: the field has no appearance of its own and counts
// because its type is `Ch`, and the picture is reached through a pattern instead of being painted
// by the page.
it('what only a bare list field or a tile shows is planned for OCR', async () => {
  const list = await analyse((tools) =>
    addAnnotation(tools, {
      Subtype: 'Widget',
      FT: 'Ch',
      Opt: [pdfText('13800000004')],
      Rect: [50, 500, 300, 530],
    }),
  );
  // The top edge of the field is at 530 from below, so y is 800 - 530 = 270; the width is 300 - 50
  // = 250 and the height 530 - 500 = 30.
  expect(list.imagePlan?.regions).toMatchObject([{ x: 50, y: 270, width: 250, height: 30 }]);

  const tiled = await analyse((tools) => {
    const { context } = tools.document;
    drawChinese(tools, '甲方', { x: 50, y: 700 });
    // The cell is as large as the area filled below, 600 by 600, and its step is the same, so one
    // copy of the picture covers that area. The `cm` scales the picture's unit square up to the
    // cell.
    const tile = context.stream('600 0 0 600 0 0 cm /I Do', {
      ...{ PatternType: 1, PaintType: 1, TilingType: 1, BBox: [0, 0, 600, 600], XStep: 600, YStep: 600 },
      Resources: { XObject: { I: tools.picture.ref } },
    });
    tools.page.node.Resources()!.set(context.obj('Pattern'), context.obj({ P: context.register(tile) }));
    // The fill names the pattern as `/P`, so it depends on the entry that was put into the page's
    // resources just before.
    tools.page.node.addContentStream(context.register(context.stream('/Pattern cs /P scn 0 0 600 600 re f')));
  });
  expect(tiled.imagePlan?.mode).toBe('full-page');
});

describe('text of a page', () => {
  it('is body text where a reader sees it, and needs no OCR', async () => {
    const structure = await analyse((tools) => {
      drawChinese(tools, '甲方：张三', { x: 50, y: 700 });
      tools.page.drawText('Contract No. 7', { x: 50, y: 680, size: 12, font: tools.latin });
      tools.page.drawRectangle({ x: 40, y: 600, width: 200, height: 60, borderWidth: 1 });
    });
    expect(rolesOf(structure)).toEqual([
      ['甲方：张三', 'body'],
      ['Contract No. 7', 'body'],
    ]);
    // The transform stays in PDF user space: 12 is the font size as a scale, and 50 and 700 are
    // the point at which the text was drawn, not flipped.
    expect(structure.items[0]).toMatchObject({ textGroup: 0, angle: 0, transform: [12, 0, 0, 12, 50, 700] });
    // The operator index is left open, because it depends on how the fixtures and the PDF library
    // write the page.
    expect(structure.items[0].sourceId).toMatch(/^p1:op\d+:item0$/);
    expect(structure).toMatchObject({ imagePlan: null, warnings: [], hiddenItemCount: 0 });
  });

  it('is told apart when it is hidden, white or covered by a picture', async () => {
    const structure = await analyse((tools) => {
      const { page, latin, picture } = tools;
      drawHiddenText(tools, 'invisible', { x: 50, y: 700 });
      // An opacity this close to zero is treated like invisible text, as `hidden_ocr`, whereas
      // near-white text further down becomes `unknown`.
      page.drawText('transparent', { x: 50, y: 680, size: 12, font: latin, opacity: 0.0005 });
      page.drawText('white', { x: 50, y: 660, size: 12, font: latin, color: rgb(0.98, 0.98, 0.98) });
      // Differs from the line before in blue alone, 0.96 against 0.98, which is enough to make it
      // body text. The pair pins where near-white ends.
      page.drawText('pale', { x: 50, y: 640, size: 12, font: latin, color: rgb(0.98, 0.98, 0.96) });
      // Spans y 560 to 590 and is painted before "above" at 570, which therefore stays readable.
      // The picture at the end spans 490 to 520 and is painted after "below" at 500, which it
      // hides.
      page.drawImage(picture, { x: 40, y: 560, width: 200, height: 30 });
      // In clip mode text paints nothing and merely narrows the clipping area. The state is saved
      // here and restored after "window", or the mode would carry over to the texts that follow.
      page.pushOperators(pushGraphicsState(), setTextRenderingMode(TextRenderingMode.Clip));
      page.drawText('window', { x: 50, y: 620, size: 12, font: latin });
      page.pushOperators(popGraphicsState());
      page.drawText('above', { x: 50, y: 570, size: 12, font: latin });
      page.drawText('below', { x: 50, y: 500, size: 12, font: latin });
      page.drawImage(picture, { x: 40, y: 490, width: 200, height: 30 });
    });
    expect(rolesOf(structure)).toEqual([
      ['invisible', 'hidden_ocr'],
      ['transparent', 'hidden_ocr'],
      ['white', 'unknown'],
      ['pale', 'body'],
      ['window', 'unknown'],
      ['above', 'body'],
      ['below', 'unknown'],
    ]);
    // Counts "invisible" and "transparent"; texts of role `unknown` raise the other warning
    // instead.
    expect(structure.hiddenItemCount).toBe(2);
    expect(structure.warnings).toEqual([
      'unmapped_text_provenance',
      'hidden_text_requires_visual_validation',
    ]);
    // A single text that can't be accounted for is enough to have the whole page read, which
    // replaces the regions that the pictures would have had.
    expect(structure.imagePlan).toMatchObject({ mode: 'full-page', reason: 'corrupt-native-text' });
  });

  // The columns are name, band colour, band width and expected role. Yellow lacks blue entirely
  // and still counts as too close to white, so a difference in one channel does not suffice.
  it.each([
    ['on a dark band', [0.36, 0.61, 0.84], 200, 'body'],
    ['partly beside its band', [0.36, 0.61, 0.84], 50, 'unknown'],
    ['on a pale band', [0.74, 0.84, 0.93], 200, 'unknown'],
    ['on yellow', [1, 1, 0], 200, 'unknown'],
  ])('in white %s is read as what a reader sees', async (_name, [red, green, blue], width, role) => {
    const structure = await analyse(({ page, latin }) => {
      page.drawText('Name', { x: 50, y: 640, size: 12, font: latin });
      // The band starts at x 40, so a width of 50 ends it at 90, while the white text starts at 50
      // and runs on past that edge. "Name" at y 640 lies below the band and is item 0, which is
      // why the assertion looks at item 1.
      page.drawRectangle({ x: 40, y: 650, width, height: 30, color: rgb(red, green, blue) });
      page.drawText('Annual salary', { x: 50, y: 660, size: 12, font: latin, color: rgb(1, 1, 1) });
    });
    expect(rolesOf(structure)[1]).toEqual(['Annual salary', role]);
    // Body text leaves `imagePlan` null, so the optional chain gives undefined.
    expect(structure.imagePlan?.mode).toBe(role === 'body' ? undefined : 'full-page');
  });

  it('is left out where its layer is switched off', async () => {
    const structure = await analyse((tools) => {
      drawChinese(tools, '甲方：张三', { x: 50, y: 700 });
      drawOnLayer(tools, true, () => drawChinese(tools, '乙方：李四', { x: 50, y: 680 }));
      // The hidden text begins with the same characters as the visible ones around it, so matching
      // by text alone could pick the wrong run. The returned layer is handed to the annotation,
      // which is thereby switched off too.
      const OC = drawOnLayer(tools, false, () => drawChinese(tools, '甲方：张三的电话', { x: 50, y: 660 }));
      addAnnotation(tools, {
        ...{ Subtype: 'FreeText', Contents: pdfText('note'), Rect: [50, 500, 150, 520], OC },
        AP: textAppearance(tools, 'note'),
      });
      drawChinese(tools, '甲方：张三', { x: 50, y: 640 });
    });
    expect(rolesOf(structure)).toEqual([
      ['甲方：张三', 'body'],
      ['乙方：李四', 'body'],
      ['甲方：张三', 'body'],
    ]);
    // Shows that the third item is the one drawn at 640, and not the hidden text at 660.
    expect(structure.items[2].transform[5]).toBe(640);
    expect(structure.annotationTexts).toEqual([]);
  });

  // Hidden text without body text asks for the whole page as `corrupt-native-text`, but just where
  // no plan exists yet. Here the picture already has one, so its own reason must survive.
  it('of a scanned page with an OCR layer leaves the plan of its picture as it is', async () => {
    const structure = await analyse((tools) => {
      tools.page.drawImage(tools.picture, { x: 0, y: 0, width: PAGE_WIDTH, height: PAGE_HEIGHT });
      drawHiddenText(tools, 'scanned line', { x: 50, y: 700 });
    });
    expect(structure.imagePlan).toMatchObject({ mode: 'full-page', reason: 'dense-image-layout' });
  });

  it('is not trusted when its font is not', async () => {
    const draw = (tools: PdfTools): void => drawWatermark(tools, 'ABCD', { x: 50, y: 700 });
    const structure = await analyse(draw, { trustFonts: false });
    expect(rolesOf(structure)).toEqual([['ABCD', 'unknown']]);
    expect(structure.imagePlan?.reason).toBe('corrupt-native-text');
  });

  // Distrust is per font: the Chinese run turns `unknown` while the Latin one stays body. The page
  // is still planned as a whole because one unknown run is enough.
  it('is not trusted where a font says what nobody would write', async () => {
    const structure = await analyse((tools) => {
      drawChinese(tools, '厠呋欨阴廻图诊衬呋叹従浪焷', { x: 50, y: 700 });
      tools.page.drawText('Contract No. 7', { x: 50, y: 680, size: 12, font: tools.latin });
    });
    expect(rolesOf(structure).map(([, role]) => role)).toEqual(['unknown', 'body']);
    expect(structure.imagePlan?.reason).toBe('corrupt-native-text');
  });

  it('is matched on a turned page too', async () => {
    const structure = await analyse(({ page, latin }) => {
      page.setRotation(degrees(90));
      page.drawText('turned', { x: 50, y: 700, size: 12, font: latin });
    });
    // A quarter turn swaps width and height. The text is drawn in unturned coordinates, so it has
    // to be matched through the viewport transform.
    expect(structure).toMatchObject({ width: PAGE_HEIGHT, height: PAGE_WIDTH, imagePlan: null });
    expect(rolesOf(structure)).toEqual([['turned', 'body']]);
  });
});

describe('watermarks', () => {
  const places = [100, 300, 500].map((y) => ({ x: 100, y }));

  it('are texts that repeat on the page', async () => {
    const structure = await analyse((tools) => {
      // Three sets, each repeated at the same places, show that repetition alone is not enough:
      // "OPAQUE" is ruled out by its 0.6 and "ABC" although it is as faint as "INTERNAL".
      for (const place of places) drawWatermark(tools, 'INTERNAL', place);
      for (const place of places) drawWatermark(tools, 'OPAQUE', place, 0.6);
      for (const place of places) drawWatermark(tools, 'ABC', place);
    });
    expect(rolesOf(structure).map(([, role]) => role)).toEqual([
      ...Array(3).fill('watermark'),
      ...Array(6).fill('body'),
    ]);
    expect(structure.watermarkOperators).toHaveLength(3);
    expect(structure.watermarkEvidence.map((evidence) => evidence.groups)).toEqual([1, 1, 1]);
  });

  it.each([5, 15, 20, 70])('may be tilted by %i° and run over the edges of the page', async (angle) => {
    const structure = await analyse((tools) => {
      for (const place of [...places, { x: -60, y: 300 }, { x: 560, y: 500 }])
        drawWatermark(tools, 'INTERNAL', place, 0.3, angle);
    });
    // Operators are listed when the text items cover the characters that lie on the page. Those
    // beyond the edges aren't counted, otherwise the two marks that cross an edge would be missing
    // here.
    expect(structure.watermarkOperators).toHaveLength(places.length + 2);
  });

  it('can be two characters long, and faint by the group that they stand in', async () => {
    const structure = await analyse(({ document, page, chinese }) => {
      // The matrix turns the text by 45 degrees, at about 0.99 of its size. The string holds two
      // codes of two bytes each, expected back as 机密.
      const draw = '0.7 0.7 -0.7 0.7 100 100 Tm <673A5BC6> Tj';
      const form = document.context.stream(`BT /F1 30 Tf ${draw} ET`, {
        Type: 'XObject',
        Subtype: 'Form',
        BBox: [0, 0, PAGE_WIDTH, PAGE_HEIGHT],
        Group: { S: 'Transparency' },
        Resources: { Font: { F1: chinese } },
      });
      const name = page.node.newXObject('Mark', document.context.register(form)).asString();
      // The form sets no opacity itself. It is a transparency group, so 0.2 applies to the group
      // as a whole and the text inside looks opaque unless the group's state is taken into
      // account.
      const faint = page.node.newExtGState('Faint', document.context.obj({ ca: 0.2 }) as never).asString();
      // Shifts the form's own y of 100 to 100, 300 and 500. The `q` and `Q` around each use keep
      // the shifts from adding up.
      for (const y of [0, 200, 400]) {
        page.node.addContentStream(
          document.context.register(document.context.stream(`q ${faint} gs 1 0 0 1 0 ${y} cm ${name} Do Q`)),
        );
      }
    });
    expect(rolesOf(structure)).toEqual(Array(3).fill(['机密', 'watermark']));
  });

  it('are confirmed by hints from other pages when they stand alone', async () => {
    const draw = (tools: PdfTools): void => drawWatermark(tools, 'ABCD', { x: 300, y: 400 });
    const alone = await analyse(draw);
    expect(alone.items[0].role).toBe('body');
    expect(alone.watermarkOperators).toEqual([]);
    const [{ fingerprint }] = alone.watermarkEvidence;
    // The exact string is pinned because hints are compared as plain strings: what one page yields
    // is passed to the analysis of another as it is.
    expect(fingerprint).toBe('["[\\"ABCD\\",45]","50,50"]');

    const hinted = await analyse(draw, { watermarkHints: [fingerprint] });
    expect(hinted.items[0].role).toBe('watermark');
    expect(hinted.watermarkOperators).toHaveLength(1);
  });
});

it('reports annotations apart and has their appearance recognised', async () => {
  const structure = await analyse((tools) => {
    tools.page.drawText('body', { x: 50, y: 700, size: 12, font: tools.latin });
    addAnnotation(tools, {
      Subtype: 'FreeText',
      Rect: [100, 500, 200, 520],
      Contents: pdfText('Call 13800000000'),
      AP: textAppearance(tools, 'Call 13800000000'),
    });
    addAnnotation(tools, {
      Subtype: 'Widget',
      FT: 'Sig',
      T: pdfText('signature'),
      Rect: [100, 400, 200, 420],
    });
    const sealData = pdfText('{"type":"INVOICE","sigvalue":"6Z2S56a+5ZWG6LS4"}');
    // A rectangle of 1 by 1 is under the 2 points that an annotation needs for its text to be
    // reported, so this one counts as an annotation but is absent from `annotationTexts`.
    addAnnotation(tools, { Subtype: 'FreeText', Rect: [0, 0, 1, 1], Contents: sealData });
    for (const [Subtype, ownWords] of [
      ['Link', ''],
      ['Highlight', ''],
      ['Underline', 'Call 13900000000'],
    ])
      addAnnotation(tools, {
        Subtype,
        C: [1, 1, 0],
        Rect: [50, 700, 500, 720],
        QuadPoints: [50, 720, 500, 720, 50, 700, 500, 700],
        Contents: pdfText('body 2'),
        AP: textAppearance(tools, ownWords),
      });
  });
  expect(rolesOf(structure)).toEqual([['body', 'body']]);
  // The six are the two free texts, the signature field and the three from the loop. The warning
  // stems from the notes on the highlight and the underline; a link's contents don't count as a
  // note.
  expect(structure).toMatchObject({
    annotationCount: 6,
    signatureCount: 1,
    warnings: ['notes_left_out'],
  });
  expect(structure.annotationTexts).toEqual([
    {
      text: 'Call 13800000000',
      sourceId: 'p1:annotation0',
      bbox: { x: 100, y: 280, width: 100, height: 20 },
    },
  ]);
  // Annotation regions are added without counting as pictures, hence a count of 0 although there
  // are regions.
  expect(structure.imagePlan).toMatchObject({ mode: 'regions', detectedImageCount: 0 });
  expect(structure.imagePlan?.regions[0]).toMatchObject({ id: 'p1:annotation0', x: 100, y: 280 });
  // The link may show words of its own, the underline does, and the highlight has only those of the page.
  expect(structure.imagePlan?.regions.filter(({ width }) => width === 450)).toHaveLength(2);
});

// An undefined reason means that the page gets no plan. The empty page has neither text nor paths,
// whereas a frame on its own is a path without text and sends the whole page to OCR.
it.each<[string, (tools: PdfTools) => void, string | undefined]>([
  ['nothing', () => {}, undefined],
  [
    'a frame without text',
    ({ page }) => page.drawRectangle({ x: 10, y: 10, width: 50, height: 50, borderWidth: 1 }),
    'corrupt-native-text',
  ],
  ['nothing but outlines', (tools) => drawOutlines(tools, [50]), 'corrupt-native-text'],
  [
    'text, a dashed line and the grounds of a row',
    (tools) => {
      drawChinese(tools, '本院认为', { x: 50, y: 700 });
      // Nine bars of 3 by 1, six units apart, in one path: small separate shapes in a row, much
      // like outlined letters, that must not be taken for them.
      const dashes = Array.from({ length: 9 }, (_, at) => `M ${6 * at} 0 h 3 v 1 h -3 Z`).join(' ');
      tools.page.drawSvgPath(dashes, { x: 50, y: 650, color: rgb(0, 0, 0) });
      tools.page.drawSvgPath('M 0 0 h 80 v 20 h -80 Z M 80 0 h 50 v 20 h -50 Z', { x: 50, y: 640 });
    },
    undefined,
  ],
  [
    'text, a bullet and the ring of a logo',
    (tools) => {
      drawChinese(tools, '本院认为', { x: 50, y: 700 });
      // The bullet spans x 38 to 42, just before the text at 50, and the ring is 40 across.
      // Neither may cause a region beside real text.
      tools.page.drawCircle({ x: 40, y: 704, size: 2 });
      tools.page.drawCircle({ x: 300, y: 750, size: 20, borderWidth: 3 });
    },
    undefined,
  ],
])('plans the recognition of a page with %s', async (_name, draw, reason) => {
  expect((await analyse(draw)).imagePlan?.reason).toBe(reason);
});

/** "1", and 一 at the end: a plain bar, as table rules are. */
function drawOutlines({ page }: PdfTools, places: number[]): void {
  // SVG paths run downwards from their origin, so the figure fills y 588 to 600. The bar that
  // follows begins 15 after the last place and is 11 wide.
  for (const x of places)
    page.drawSvgPath('M 0 3 L 4 0 L 6 0 L 6 12 L 4 12 L 4 3 Z', { x, y: 600, color: rgb(0, 0, 0) });
  page.drawRectangle({ x: Math.max(...places) + 15, y: 593, width: 11, height: 1 });
}

it('text that is drawn as outlines is read where it stands, however far apart its characters are', async () => {
  const structure = await analyse((tools) => {
    drawChinese(tools, '本院认为', { x: 50, y: 700 });
    drawOutlines(tools, [100, 106, 130, 154]);
  });
  // The last place is 154, so the bar runs from 169 to 180. With a margin of 3 the region spans 97
  // to 183, a width of 86, and its height is 12 + 6 = 18. The right edge shows that the plain bar
  // is read as a character.
  expect(structure.imagePlan?.regions).toMatchObject([{ x: 97, y: 197, width: 86, height: 18 }]);
  expect(structure.warnings).toEqual(['vector_content_requires_visual_check']);
});

it('outlines are read with the text that they stand in, and large letters as one word', async () => {
  const regionsOf = async (draw: (tools: PdfTools) => void) => (await analyse(draw)).imagePlan?.regions;
  const number = await regionsOf((tools) => {
    drawChinese(tools, '电话138123', { x: 30, y: 595 });
    drawOutlines(tools, [100, 106]);
    drawChinese(tools, '另一栏', { x: 400, y: 595 });
    drawChinese(tools, '下一行', { x: 30, y: 575 });
  });
  // The outlines end at 106 + 15 + 11 = 132. The region reaches back to the text at 30 and with
  // its margins spans 27 to 135, so the other column at 400 stays out.
  expect(number).toMatchObject([{ x: 27, width: 108 }]);
  const logo = await regionsOf((tools) => {
    drawChinese(tools, '本院认为', { x: 50, y: 700 });
    for (const x of [50, 110])
      tools.page.drawSvgPath('M 0 0 L 22 45 L 45 0 L 38 0 L 22 35 L 7 0 Z', { x, y: 600 });
  });
  // Two letters 45 wide at 50 and 110 end at 155; with margins that is 47 to 158. The gap of 15
  // between them doesn't split the word.
  expect(logo).toMatchObject([{ x: 47, width: 111 }]);
});
