// A masked PDF is made of pictures of its pages: what that costs beyond drawing them once, and how little a photo adds
// that has far more pixels than its page shows.
import { PDFDocument } from '@cantoo/pdf-lib';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { renderSecure } from '#main/pdf/export/secure-pdf-renderer.ts';
import { drawPdfPage } from '#main/pdf/library/draw-page.ts';
import { askPdf } from '#main/pdf/library/pdf-document.ts';
import { RoundingCanvasFactory } from '#main/pdf/library/soft-mask-canvas.ts';
import { openBrowser } from '#tests/helpers/patient-browser.ts';
import { reportAgainst } from './report.ts';

const PAGES = 10;
const SCALE = 150 / 72;
/** A photo of a good camera, and a scan at 300 dpi. */
const LARGE_SIDES = [6900, 2900];
const SIDE_OF_PAGE = 1100;
const PARAGRAPH =
  '原告张三与被告北京某某科技有限公司买卖合同纠纷一案，本院于2023年5月12日立案后，依法适用普通程序，公开开庭进行了审理。';

async function printText(): Promise<Uint8Array> {
  const browser = await openBrowser();
  try {
    const page = await browser.newPage();
    const sheet = `<section style="break-after: page">${`<p>${PARAGRAPH}</p>`.repeat(12)}</section>`;
    await page.setContent(`<body style="font: 16px/1.8 serif">${sheet.repeat(PAGES)}`);
    return await page.pdf({ format: 'A4' });
  } finally {
    await browser.close();
  }
}

async function photoPage(side: number): Promise<Uint8Array> {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const size = { width: 690, height: 690, channels: 3, background: '#888' } as const;
  const motif = await imageLibrary({ create: { ...size, noise } })
    .blur(3)
    .png()
    .toBuffer();
  const photo = await imageLibrary(motif).resize(side, side).jpeg().toBuffer();
  const document = await PDFDocument.create();
  const picture = await document.embedJpg(new Uint8Array(photo));
  document.addPage([595, 842]).drawImage(picture, { x: 30, y: 150, width: 535, height: 535 });
  return document.save();
}

const drawOnce = (pdf: Uint8Array) =>
  askPdf(pdf, async (document) => {
    const canvases = new RoundingCanvasFactory();
    for (let pageNumber = 1; pageNumber <= document.numPages; pageNumber++) {
      const page = await document.getPage(pageNumber);
      const viewport = page.getViewport({ scale: SCALE });
      const sheet = canvases.create(viewport.width, viewport.height);
      await drawPdfPage(page, sheet.context, viewport);
      // Only now does the canvas paint what it was told.
      sheet.canvas.data();
      canvases.destroy(sheet);
    }
  });

const text = await printText();
await reportAgainst(
  `PDF export of ${PAGES} pages of text against drawing them once`,
  { rounds: 7, aim: 2 },
  () => renderSecure(text, []),
  () => drawOnce(text),
);
const ofPage = await photoPage(SIDE_OF_PAGE);
for (const side of LARGE_SIDES) {
  const large = await photoPage(side);
  await reportAgainst(
    `PDF export of a page with a photo of ${side} × ${side} pixels against one of ${SIDE_OF_PAGE} × ${SIDE_OF_PAGE}`,
    { rounds: 7, aim: 2 },
    () => renderSecure(large, []),
    () => renderSecure(ofPage, []),
  );
}
