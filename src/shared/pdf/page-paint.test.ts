import { PDFName } from '@cantoo/pdf-lib';
import { expect, it } from 'vitest';
import {
  addAnnotation,
  analysePages,
  drawHiddenText,
  makePdf,
  PAGE_HEIGHT,
  PAGE_WIDTH,
  type PdfTools,
  pdfText,
  textAppearance,
} from '#tests/helpers/documents/pdf-fixtures.ts';

const NAME = '74 697 24 13 re';
const LINE = '原告张三，男';
const HIGHLIGHT = { Subtype: 'Highlight', QuadPoints: [70, 715, 102, 715, 70, 690, 102, 690] };

interface Page {
  before?: string;
  after?: string;
  annotation?: Record<string, unknown>;
}

/** A line with a name, and what is painted before and after it. */
function drawLine(tools: PdfTools, { before = '', after = '', annotation }: Page): void {
  const { document, page, chinese } = tools;
  const { context } = document;
  const font = page.node.newFontDictionary('Song', chinese).asString();
  const code = Buffer.from(LINE, 'utf16le').swap16().toString('hex');
  const resources: Record<string, object> = {
    ExtGState: { Faint: { ca: 0.4 }, Marker: { BM: 'Multiply' } },
    Properties: { Layer: context.register(context.obj({ Type: 'OCG' })) },
  };
  for (const [kind, value] of Object.entries(resources))
    page.node.Resources()!.set(PDFName.of(kind), context.obj(value as never));
  const operators = `q ${before} Q BT ${font} 12 Tf 50 700 Td <${code}> Tj ET q ${after} Q`;
  page.node.addContentStream(context.register(context.stream(operators)));
  if (annotation) addAnnotation(tools, { Rect: [70, 690, 102, 715], C: [0, 0, 0], ...annotation });
}

async function textOf(draw: (tools: PdfTools) => void) {
  const [{ items, warnings, imagePlan }] = await analysePages(await makePdf(draw));
  return { text: items.map(({ str }) => str).join('|'), warnings, mode: imagePlan?.mode };
}

it.each<[string, Page]>([
  ['a black bar', { after: `${NAME} f` }],
  ['a white bar', { after: `1 g ${NAME} f` }],
  ['a round bar', { after: '70 696 m 74 696 98 696 102 696 c 102 712 l 98 712 74 712 70 712 c f' }],
  ['two bars side by side', { after: '74 697 16 13 re f 0.5 g 90 697 8 13 re f' }],
  ['a thick line', { after: '13 w 73 704 m 99 704 l S' }],
  ['a mask of one pixel', { after: '24 0 0 13 74 697 cm BI /W 1 /H 1 /IM true /BPC 1 ID \0 EI' }],
  ['a rectangle of the commenting tool', { annotation: { Subtype: 'Square', IC: [0, 0, 0] } }],
  ['a black marker', { after: `/Marker gs 0 g ${NAME} f` }],
  ['a black highlight', { annotation: HIGHLIGHT }],
  ['a pen', { annotation: { Subtype: 'Ink', InkList: [[73, 704, 99, 704]], BS: { W: 12 } } }],
])(
  'what lies under %s is no text of the page, and needs no recognition of all of it',
  async (_name, page) => {
    const { text, warnings, mode } = await textOf((tools) => drawLine(tools, page));
    expect(text).toBe('原告  ，男');
    expect(warnings).toEqual([]);
    expect(mode).toBeUndefined();
  },
);

it('text on a ground of its own colour is no text of the page', async () => {
  expect((await textOf((tools) => drawLine(tools, { before: `${NAME} f` }))).text).toBe('原告  ，男');
  const all = await textOf((tools) => drawLine(tools, { before: '0 600 600 200 re f' }));
  expect(all.text).toBe('');
});

it.each<[string, Page]>([
  ['on a shaded cell', { before: `0.8 g ${NAME} f` }],
  ['on a white ground over a black one', { before: `${NAME} f 1 g ${NAME} f` }],
  ['on a tint over its own colour', { before: `${NAME} f /Faint gs 1 g ${NAME} f` }],
  ['under a tint', { after: `/Faint gs 1 1 0 rg ${NAME} f` }],
  ['under a marker', { after: `/Marker gs 1 1 0 rg ${NAME} f` }],
  ['under a highlight', { annotation: { ...HIGHLIGHT, C: [1, 1, 0] } }],
  ['in a frame, struck through', { after: `1.5 w ${NAME} S 74 704 m 98 704 l S` }],
  ['beside what a clip leaves of a shape', { after: `0 0 49 800 re W n 0 0 600 800 re f` }],
  ['in the hole of a shape', { after: `0 0 600 800 re 40 690 100 30 re f*` }],
  ['under a layer that may be switched off', { after: `/OC /Layer BDC ${NAME} f EMC` }],
  ['over the edge of the row below', { after: '0.8 g 0 600 600 102 re f' }],
])('text %s is text of the page', async (_name, page) => {
  expect((await textOf((tools) => drawLine(tools, page))).text).toBe(LINE);
});

it('the text layer of a scan goes with the print under a bar, and not with a ground below the scan', async () => {
  const scan = (bar: string) => async (tools: PdfTools) => {
    const { document, page, picture } = tools;
    const add = (operators: string) =>
      page.node.addContentStream(document.context.register(document.context.stream(operators)));
    drawHiddenText(tools, 'Call 13800000004', { x: 50, y: 700 });
    const name = page.node.newXObject('Scan', picture.ref).asString();
    add(`q 1 g 0 0 600 800 re f ${PAGE_WIDTH} 0 0 ${PAGE_HEIGHT} 0 0 cm ${name} Do Q ${bar}`);
  };
  expect((await textOf(scan(''))).text).toBe('Call 13800000004');
  expect((await textOf(scan('73 695 200 20 re f'))).text.trim()).toBe('Call');
});

it('what is written in a field goes with it under a bar', async () => {
  const fill = (tools: PdfTools, bar?: [number, number, number, number]) => {
    addAnnotation(tools, {
      ...{ Subtype: 'FreeText', Contents: pdfText('13800000004'), Rect: [100, 500, 200, 520] },
      AP: textAppearance(tools, '13800000004'),
    });
    if (bar) addAnnotation(tools, { Subtype: 'Square', Rect: bar, C: [0, 0, 0], IC: [0, 0, 0] });
  };
  const texts = async (bar?: [number, number, number, number]) => {
    const [page] = await analysePages(await makePdf((tools) => fill(tools, bar)));
    return page.annotationTexts.map(({ text }) => text);
  };
  expect(await texts()).toEqual(['13800000004']);
  expect(await texts([95, 495, 205, 525])).toEqual([]);
  // Each digit is 5.56 points wide.
  expect(await texts([118, 495, 205, 525])).toEqual(['138']);
});
