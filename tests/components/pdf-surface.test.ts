/*
 * Checks the PDF surface, and the review container around it, against small PDFs drawn for each
 * test. Places in the fixtures are given in PDF units from the bottom left, while findings and
 * emitted boxes count from the top left of the upright page, so most expected numbers follow from
 * turning one into the other. Zoom, rotation and tool come in as props, and the surface reports
 * back through events. Drawing is asynchronous, so pictures and text layers are polled or waited
 * for before they are measured.
 */
import { degrees, rgb } from '@cantoo/pdf-lib';
import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type { Point, Rect } from '#shared/geometry/boxes.ts';
import { drawChinese, drawWatermark, makePdf, type PdfTools } from '../helpers/documents/pdf-fixtures.ts';
import { mount } from '../helpers/mount.ts';

const finding = (id: string, bbox: Rect, pageNumber = 1) => ({
  id,
  type: 'name_cn',
  text: '张三',
  pageNumber,
  meta: { bbox },
});
/**
 * A precision of -0.5 allows a deviation of 10^0.5 / 2, about 1.6 units, which absorbs rounding to
 * pixels and glyph edges.
 */
const near = (x: number, y: number, width: number, height: number) =>
  Object.fromEntries(
    Object.entries({ x, y, width, height }).map(([name, value]) => [name, expect.closeTo(value, -0.5)]),
  );

async function show(bytes: Uint8Array, props = {}, answers = {}) {
  // Props of the caller come last and replace the defaults.
  const mounted = await mount('views/pdf-review/surface/PdfSurface.vue', {
    props: { bytes, entities: [], ocrSource: { fileName: 'a.pdf' }, zoom: 1, ...props },
    answers,
  });
  // The surface needs a limited height, or there would be nothing to scroll.
  await mounted.page.addStyleTag({ content: '#app { height: 100vh }' });
  return mounted;
}

async function drag(page: Page, from: Point, to: Point): Promise<void> {
  // Both points count from the top left corner of the first page container, in screen pixels and
  // not page units. The corner is measured anew for each drag because zoom and rotation move it.
  const { x, y } = await page.$eval('.pdf-page-container', (frame) => frame.getBoundingClientRect().toJSON());
  await page.mouse.move(x + from[0], y + from[1]);
  await page.mouse.down();
  await page.mouse.move(x + to[0], y + to[1], { steps: 4 });
  await page.mouse.up();
}

/** How many dark pixels the first page has inside and outside the box of its finding; null until it is drawn anew. */
function inkOf(page: Page) {
  return page.evaluate(() => {
    const canvas = document.querySelector('canvas');
    const sheet = canvas?.getBoundingClientRect();
    // After a zoom the sheet can have its new size while the canvas still holds the old picture.
    // Null keeps the poll waiting until the two widths agree, to a pixel.
    if (!canvas || !sheet || Math.abs(canvas.width - sheet.width) > 1) return null;
    const box = document.querySelector('.entity-bbox')!.getBoundingClientRect();
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
    const ink = { inside: 0, outside: 0 };
    for (let at = 0; at < data.length / 4; at++) {
      // Turns the running number of a pixel into its place on the screen: in a canvas 600 wide,
      // pixel 1205 is column 5 of row 2.
      const [x, y] = [sheet.left + (at % canvas.width), sheet.top + Math.floor(at / canvas.width)];
      const isInside = x >= box.left - 1 && x <= box.right && y >= box.top - 1 && y <= box.bottom;
      // Four bytes make a pixel, and the red one alone decides: below 200 counts as ink.
      if (data[at * 4] < 200) ink[isInside ? 'inside' : 'outside']++;
    }
    return { hasInk: ink.inside > 30, outside: ink.outside };
  });
}

test('box and text layer sit on Chinese characters of a turned, cropped page at every zoom and rotation', async () => {
  const bytes = await makePdf((tools) => {
    drawChinese(tools, '张三', { x: 150, y: 200, size: 20 });
    tools.page.setCropBox(50, 100, 400, 300);
    tools.page.setRotation(degrees(90));
  });
  // Within the crop box the text starts at 100, 100. The quarter turn swaps the axes, so its two
  // characters of 20 run downwards from 100 to 140 and their height spreads to the right from
  // about 100. The box encloses that with a little room.
  const { page, setProps } = await show(bytes, {
    entities: [finding('a', { x: 96, y: 99, width: 23, height: 42 })],
  });
  for (const [zoom, turn] of [
    [1, 0],
    [1.5, 90],
    [0.75, 180],
    [2, 270],
  ]) {
    // This turn comes on top of the page's own 90 degrees, and the finding stays in the same units
    // throughout.
    await setProps({ zoom, rotations: { 1: turn } });
    await expect.poll(() => inkOf(page)).toEqual({ hasInk: true, outside: 0 });
    await page.waitForSelector('.textLayer span');
    // The result follows document order, so this relies on the box standing before the text layer.
    const [box, span] = await page.$$eval('.entity-bbox, .textLayer span', (all) =>
      all.map((each) => each.getBoundingClientRect().toJSON()),
    );
    // The tolerance is 4 page units, so it grows with the zoom: 8 pixels at zoom 2.
    for (const side of ['left', 'top', 'right', 'bottom'])
      expect(Math.abs(box[side] - span[side])).toBeLessThan(4 * zoom);
  }
});

test('a watermark is left out of picture and text, and nothing else', async () => {
  const bytes = await makePdf((tools) => {
    drawChinese(tools, '张三', { x: 100, y: 700, size: 20 });
    for (const y of [100, 250, 400]) drawWatermark(tools, 'CONFIDENTIAL', { x: 100, y });
  });
  const { page, setProps } = await show(bytes, {
    entities: [finding('a', { x: 99, y: 80, width: 42, height: 25 })],
  });
  // Without the prop the watermark is drawn. This shows that there is ink outside the box that can
  // vanish in the next step.
  await expect.poll(async () => (await inkOf(page))?.outside).toBeGreaterThan(100);
  await setProps({ watermarks: { version: 1, format: 'pdf', pages: [] } });
  await expect.poll(() => inkOf(page)).toEqual({ hasInk: true, outside: 0 });
  await expect.poll(() => page.$eval('.textLayer', (layer) => layer.textContent)).toBe('张三');
});

test('the mouse selects text from the margin, draws, moves and resizes, all in page units', async () => {
  const bytes = await makePdf((tools) => {
    drawChinese(tools, '原告张三，住上海市', { x: 100, y: 700, size: 20 });
    drawChinese(tools, '浦东新区。被告李四', { x: 100, y: 660, size: 20 });
  });
  const entity = finding('a', { x: 140, y: 82, width: 40, height: 20 });
  const { page, setProps, emitted } = await show(bytes, { entities: [entity] });
  await page.waitForSelector('.textLayer span');
  const sheet = await page.$eval('.pdf-page-container', (frame) => frame.getBoundingClientRect().toJSON());
  // The box ends at 102, so the clicks are 8 and 5 units below it. One event from two clicks means
  // that the box can be hit a little outside its edge, but not at 8.
  for (const y of [110, 107]) await page.mouse.click(sheet.x + 160, sheet.y + y, { button: 'right' });
  expect(await emitted('box-menu')).toEqual([['a', 0]]);
  // Characters are 20 wide from x = 100, so 221 lies at the start of the seventh and 181 just
  // behind the fourth of the second line. The drag ends at 150, below that line, which stops at
  // 142. The text comes back joined, with one box per line.
  await drag(page, [221, 92], [181, 150]);
  expect((await emitted('text-selected'))[0][0]).toMatchObject({
    text: '上海市浦东新区',
    boxes: [near(220, 82, 60, 20), near(100, 122, 80, 20)],
  });
  // Starts in the left margin, 60 units before the text, and ends behind the third character.
  await drag(page, [40, 92], [161, 92]);
  expect((await emitted('text-selected'))[1][0]).toMatchObject({ text: '原告张' });

  await setProps({ tool: 'circle', zoom: 0.5, rotations: { 1: 90 } });
  // At zoom 0.5 the points become 600, 100 and 900, 200 on the turned page, which is 800 wide, so
  // 900 is cut to 800. Turned back, the old vertical place is 800 minus the horizontal one: y from
  // 0 to 200, x from 100 to 200.
  await drag(page, [300, 50], [450, 100]);
  expect((await emitted('box-drawn'))[0][0]).toMatchObject({
    ...near(100, 0, 100, 200),
    shape: 'circle',
    pageNumber: 1,
  });
  expect(await emitted('blank-click')).toEqual([]);

  await setProps({ tool: null, zoom: 1, rotations: {} });
  await page.click('.entity-bbox', { count: 2 });
  // The double click merely asks for adjusting. The owner of the prop has to hand the value back,
  // as the test does here, before a drag moves anything.
  await setProps({ adjusting: (await emitted('update:adjusting'))[0][0] });
  // Moving by -250 would put the box at x = -110; it stops at 0 and keeps its size of 40 by 20.
  await drag(page, [150, 92], [-100, 112]);
  // Takes the lower right corner of the original box, since the entities prop was not changed
  // after the move. 20 and 10 more give 60 by 30.
  await drag(page, [180, 102], [200, 112]);
  expect((await emitted('entity-adjusted')).flat()).toMatchObject([
    { meta: { bbox: near(0, 102, 40, 20) } },
    { meta: { bbox: near(140, 82, 60, 30) } },
  ]);

  // The preview answers too, but its masks don't.
  await page.evaluate(() => {
    // Built inside the page because a Map does not survive being serialised as an argument of
    // evaluate.
    const preview = { maskStyle: 'black', pseudonyms: new Map(), shortPseudonyms: new Map() };
    return window.stage.setPageProps({ preview, conflicts: [{ entityIds: ['a'], longEntityId: 'a' }] });
  });
  await page.click('.conflict-warning');
  // The event carries one plain id and not the list from the conflict.
  expect(await emitted('conflict-click')).toEqual([['a']]);
});

test('only pages near the view exist, and the reader keeps the place when zoom and pages change', async () => {
  const sheet = ({ page }: PdfTools) =>
    page.drawRectangle({ x: 9, y: 9, width: 9, height: 9, color: rgb(0, 0, 0) });
  const { page, setProps, emitted } = await show(await makePdf(...Array(40).fill(sheet)), {
    initialViewport: { pageNumber: 20 },
  });
  const current = async () => (await emitted('page-change')).at(-1);
  await page.waitForSelector('[data-page="20"] canvas');
  // Both changes shift page 20 within the scroll area: the pages double in size and three before
  // it go. Pages keep their numbers when others are deleted.
  await setProps({ zoom: 2, deletedPages: [1, 2, 3] });
  await page.waitForSelector('[data-page="20"] canvas[width="1200"]');
  expect(await current()).toEqual([20]);
  expect((await page.$$('.pdf-page-container')).length).toBeLessThanOrEqual(3);
  // With the current page itself gone, the next one takes its place.
  await setProps({ deletedPages: [20] });
  await expect.poll(current).toEqual([21]);
});

test('a garbled page is selectable by its recognised text once that has arrived', async () => {
  const bytes = await makePdf(({ page, latin }) =>
    page.drawText('{a}|'.repeat(12), { x: 50, y: 700, size: 10, font: latin }),
  );
  const lines = [{ text: '原告张三', bbox: { x: 100, y: 180, width: 160, height: 40 } }];
  // The handler reads this variable at the time of the call, so a later assignment changes the
  // next answer.
  let answer: object = { success: false, page: null };
  const { page, setProps, calls } = await show(bytes, {}, { 'image-review:get-ocr-page': () => answer });
  // Waits until both requests have failed. Otherwise one of them could fetch the new answer, and
  // the text would appear without the raised ocrRevision having done anything.
  await expect.poll(() => calls('image-review:get-ocr-page').length).toBe(2);
  answer = { success: true, page: { pageNumber: 1, pageWidth: 1200, pageHeight: 1600, lines } };
  await setProps({ ocrRevision: 1 });
  await expect.poll(() => page.$eval('.textLayer', (layer) => layer.textContent)).toBe('原告张三');
});

test('a page that fails says so and can be tried again; a broken file says so too', async () => {
  const { page, setProps, emitted, hide, show: showAgain } = await show(await makePdf(() => {}));
  const words = () => page.$eval('.pdf-surface', (surface) => surface.textContent);
  await page.waitForSelector('canvas');
  await page.evaluate(() => {
    const { save } = CanvasRenderingContext2D.prototype;
    // Makes one drawing fail: the first call puts the real method back and then throws, so the
    // retry can succeed.
    CanvasRenderingContext2D.prototype.save = () => {
      CanvasRenderingContext2D.prototype.save = save;
      throw new Error('No memory');
    };
  });
  await setProps({ zoom: 1.25 });
  await expect.poll(words).toContain('第 1 页渲染失败');
  expect(await emitted('page-failed')).toEqual([[1]]);
  await page.click('.notice button');
  await page.waitForSelector('canvas');

  await hide();
  // The bytes are exchanged while the component is hidden, so showing it again starts with the
  // broken file.
  await setProps({ bytes: new Uint8Array([1, 2, 3]) });
  await showAgain();
  await expect.poll(words).toContain('PDF 预览失败：文件已损坏或不是有效的 PDF。人工审查结果未清除。');
});

test('the review tells callers what it has drawn, and its log nothing of the document', async () => {
  const box = { x: 50, y: 50, width: 40, height: 20 };
  const {
    page,
    setProps,
    hide,
    show: showAgain,
  } = await mount('views/pdf-review/PdfReviewContainer.vue', {
    props: {
      fileName: '张三.pdf',
      pdfBuffer: await makePdf(...Array.from({ length: 2 }, () => () => {})),
      detectedEntities: [finding('a', box), finding('b', box, 2), { ...finding('c', box), deleted: true }],
    },
  });
  await page.waitForSelector('[data-page="2"] .entity-bbox');
  const ask = (...names: string[]) =>
    page.$eval(
      '.review-frame',
      (root, asked) => {
        type Handle = Record<string, (on?: boolean) => unknown>;
        type Root = Element & { __vueParentComponent: { parent: { exposed: Handle } } };
        // Reaches the exposed methods through Vue's own link from element to component, one parent
        // up. Another component between the container and this root element would break the path.
        const handle = (root as Root).__vueParentComponent.parent.exposed;
        // Calls by name, in order, with true for each, which is what switches the preview on
        // later. Results travel back serialised, so they have to be plain data.
        return asked.map((name) => handle[name](true));
      },
      names,
    );
  const told = await ask(
    ...['getTotalPages', 'getConflictCount', 'isPseudonymPreviewCurrent', 'getRenderDiagnostics'],
  );
  const drawn = { renderedSegmentCount: 1, hasRenderedHighlight: true };
  expect(told).toMatchObject([
    ...[2, 0, true],
    {
      source: 'pdf-overlay',
      diagnostics: [
        { entityId: 'a', ...drawn, renderedPages: [1] },
        { entityId: 'b', ...drawn, renderedPages: [2] },
      ],
    },
  ]);
  await ask('setPreviewMode');
  await page.waitForSelector('[data-page="2"] .entity-mask');
  expect(await ask('getRenderDiagnostics')).toMatchObject([{ diagnostics: [drawn, drawn] }]);

  const log = () => page.evaluate(() => localStorage.getItem('PDF_REVIEW_LOGS')!.split('\n'));
  // Comparing the whole log, with the timestamps cut off, leaves no room for a line that names the
  // file or its text.
  expect((await log()).map((line) => line.replace(/^\S+Z: /, ''))).toEqual([
    '[PDF-INIT] start getDocument',
    expect.stringMatching(/^\[PDF-INIT\] document loaded, pdfjs=[\d.]+$/),
    '[PDF-MOUNT] init success',
  ]);
  await hide();
  await page.evaluate(() => localStorage.setItem('PDF_REVIEW_LOGS', 'old\n'.repeat(200)));
  await setProps({ pdfBuffer: new Uint8Array([1, 2, 3]) });
  await showAgain();
  await page.waitForSelector('::-p-text(PDF 预览失败)');
  const lines = await log();
  // The log is held to 100 lines and drops the oldest, so the failure is still there as the last
  // one.
  expect([lines.length, lines.at(-1)]).toEqual([100, expect.stringContaining('[PDF-MOUNT] init failed: ')]);
});
