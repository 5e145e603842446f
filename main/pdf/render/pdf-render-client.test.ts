/*
 * Runs PDFs built in memory through real render processes, then checks the client's own
 * bookkeeping with a fake process and fake clients. `opened` starts a process and sends the `open`
 * that has to come before other requests; the drawing tests then analyse or render pages and
 * compare fields of the reply or pixels cut out of the picture. Later tests end a process in
 * different ways and follow what happens to the waiting request and to the one after it. The last
 * test follows which requests of a task's stages reach which client.
 */
import { EventEmitter } from 'node:events';
import { degrees, PDFName } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { afterEach, describe, expect, type Mock, test, vi } from 'vitest';
import type { PixelRect } from '#shared/geometry/boxes.ts';
import { drawChinese, drawWatermark, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import {
  disposeAllPdfRenderClients,
  PdfRenderClient,
  type PdfRenderer,
  type PdfRenderProcess,
  SharedPdfRenderer,
} from './pdf-render-client.ts';
import type { PdfPageImage } from './render-protocol.ts';

// Ends the processes that a test leaves running, also when it fails halfway.
afterEach(disposeAllPdfRenderClients);

const line = (tools: PdfTools) => drawChinese(tools, '张三李四', { x: 100, y: 700, size: 40 });

async function opened(buffer: Uint8Array, signal?: AbortSignal): Promise<PdfRenderClient> {
  const client = new PdfRenderClient(signal);
  await client.request({ method: 'open', buffer });
  return client;
}

const pixels = ({ buffer }: PdfPageImage, box: PixelRect) =>
  sharp(buffer).extract(box).greyscale().raw().toBuffer();
/**
 * White is 255 in the grey bytes; the margin down to 240 keeps faint shades from counting as ink.
 */
const hasInk = (grey: Buffer) => grey.some((value) => value < 240);

/**
 * Signal 0 delivers nothing and only asks whether the process exists; `kill` throws when it
 * doesn't.
 */
function isRunning(processId: number | undefined): boolean {
  try {
    return process.kill(processId!, 0);
  } catch {
    return false;
  }
}

describe('a render process', () => {
  test('reads and draws Chinese text in a font that is not embedded', async () => {
    const client = await opened(await makePdf(line));
    const { items } = await client.request({ method: 'analyze', pageNumber: 1 });
    expect(items).toMatchObject([{ str: '张三李四', role: 'body' }]);
    const image = await client.request({ method: 'render', pageNumber: 1, dpi: 72 });
    // At 72 dpi a pixel is a point, so the four characters of size 40 that start at x 100 fall
    // into columns 40 pixels wide.
    const glyphs = await Promise.all(
      [100, 140, 180, 220].map((left) => pixels(image, { left, top: 60, width: 40, height: 48 })),
    );
    expect(glyphs.every(hasInk)).toBe(true);
    // Missing glyphs would be four equal boxes.
    expect(new Set(glyphs.map((glyph) => glyph.toString('hex'))).size).toBe(4);
  });

  // The first glyph program starts with `d1` and gives a bare shape; the second starts with `d0`
  // and sets its own red. Being told to trust drawn fonts changes the result for the first alone.
  test.each([
    ['outlines', '1000 0 0 0 999 999 d1 0 0 m 800 0 l 400 800 l h f', ['body', true]],
    ['pictures', '1000 0 d0 1 0 0 rg 0 0 m 800 0 l 400 800 l h f', ['unknown', false]],
  ])('trusts a font of %s only where it is told to', async (_kind, glyph, trusted) => {
    const drawn = ({ document: { context }, page }: PdfTools) => {
      const font = context.obj({
        ...{
          Type: 'Font',
          Subtype: 'Type3',
          FontBBox: [0, 0, 999, 999],
          FontMatrix: [0.001, 0, 0, 0.001, 0, 0],
        },
        ...{ FirstChar: 97, LastChar: 97, Widths: [1000], Resources: {} },
        Encoding: { Type: 'Encoding', Differences: [97, 'a'] },
        CharProcs: { a: context.register(context.stream(glyph)) },
      });
      page.node.setFontDictionary(PDFName.of('T3'), context.register(font));
      // Code 97 leads through `Differences` to the glyph `a`. Its width of 1000, scaled by 0.001
      // and the size 12, moves the pen 12 points.
      page.node.addContentStream(context.register(context.stream('BT /T3 12 Tf 50 700 Td (aaa) Tj ET')));
    };
    const client = await opened(await makePdf(drawn));
    const read = async (trustsDrawnFonts: boolean) => {
      const page = await client.request({ method: 'analyze', pageNumber: 1, trustsDrawnFonts });
      return [page.items[0].role, page.showsOnlyText];
    };
    expect([await read(false), await read(true)]).toEqual([['unknown', false], trusted]);
  });

  test('reads the compressed text of a page as far as it goes', async () => {
    // Cuts `shorter` bytes off the end of the compressed data. Five take the four bytes of the
    // zlib checksum and one byte before them, so the stream has no proper end.
    const write = (shorter: number) => (tools: PdfTools) => {
      const { context } = tools.document;
      const { contents, dict } = context.flateStream('BT /F 12 Tf 50 700 Td (Zhang San) Tj ET');
      tools.page.node.setFontDictionary(PDFName.of('F'), tools.latin.ref);
      const stream = context.stream(contents.subarray(0, contents.length - shorter));
      // The bytes are compressed already, so the new stream has to name the same filter or they
      // would be read as plain operators.
      stream.dict.set(PDFName.of('Filter'), dict.get(PDFName.of('Filter'))!);
      tools.page.node.addContentStream(context.register(stream));
    };
    const client = await opened(await makePdf(write(0), write(5)));
    for (const pageNumber of [1, 2]) {
      const { items } = await client.request({ method: 'analyze', pageNumber });
      expect(items).toMatchObject([{ str: 'Zhang San' }]);
    }
  });

  test('tells when a picture of the page cannot be decoded', async () => {
    const broken = ({ document: { context }, page }: PdfTools) => {
      const fields = {
        Subtype: 'Image',
        Width: 99,
        Height: 99,
        BitsPerComponent: 8,
        ColorSpace: 'DeviceGray',
      };
      const picture = context.stream('no JPEG', { ...fields, Filter: 'DCTDecode' });
      page.node.setXObject(context.obj('I'), context.register(picture));
      page.node.addContentStream(context.register(context.stream('600 0 0 800 0 0 cm /I Do')));
    };
    // The second page draws a picture that decodes, which shows that the mark belongs to a page
    // and not to the whole document.
    const client = await opened(await makePdf(broken, ({ page, picture }) => page.drawImage(picture)));
    const render = (pageNumber: number) => client.request({ method: 'render', pageNumber, dpi: 20 });
    expect([(await render(1)).lacksPicture, (await render(2)).lacksPicture]).toEqual([true, false]);
  });

  test('draws the visible box of a turned page', async () => {
    const client = await opened(
      await makePdf(({ page }) => {
        page.setCropBox(50, 20, 300, 400);
        page.setRotation(degrees(90));
      }),
    );
    // 144 dpi makes two pixels of a point: the box of 300 by 400 points gives 600 by 800 pixels,
    // and the quarter turn swaps them. The box itself is reported unturned.
    expect(await client.request({ method: 'render', pageNumber: 1, dpi: 144 })).toMatchObject({
      width: 800,
      height: 600,
      cropBoxX: 50,
      cropBoxY: 20,
      cropBoxWidthPts: 300,
      cropBoxHeightPts: 400,
    });
  });

  test('draws a large photo with its own pixels, and tells when a page is a sheet too large to search', async () => {
    const covered = (share: number) => (tools: PdfTools) => {
      const { page, document } = tools;
      const size = { Width: 1800, Height: 1200, BitsPerComponent: 8, ColorSpace: 'DeviceGray' };
      // One byte for each grey pixel; zeros are black.
      const picture = document.context.stream(new Uint8Array(1800 * 1200), { Subtype: 'Image', ...size });
      page.setSize(3600, 2400);
      page.node.setXObject(document.context.obj('I'), document.context.register(picture));
      const content = `q ${3600 * share} 0 0 ${2400 * share} 0 0 cm /I Do Q`;
      page.node.addContentStream(document.context.register(document.context.stream(content)));
    };
    const client = await opened(
      await makePdf(covered(1), covered(0.5), ({ page }) => page.setSize(14_400, 14_400)),
    );
    const render = (pageNumber: number) =>
      client.request({ method: 'render', pageNumber, dpi: 96, mayShrink: true });
    // At 96 dpi the sheet of 3600 by 2400 points would be 4800 by 3200 pixels. A photo over the
    // whole page brings that down to its own 1800 by 1200; over half the width and height it
    // doesn't. The third page would be 19,200 pixels wide and is shrunk.
    expect(await render(1)).toMatchObject({ width: 1800, height: 1200, isOversize: false });
    expect(await render(2)).toMatchObject({ width: 4800, height: 3200, isOversize: true });
    expect(await render(3)).toMatchObject({ width: 7993, isOversize: true });
  });

  test('leaves out the watermark of the page analysed last, and nothing else', async () => {
    const text = (tools: PdfTools) => {
      // Moved shapes, each of which the library would fold into one operator for drawing.
      const { context } = tools.document;
      // `q` and `Q` enclose each shift by 5 points, so the shifts don't add up or move the text
      // that follows.
      const shapes = context.stream('q 1 0 0 1 5 5 cm 0 0 9 9 re f Q '.repeat(3));
      tools.page.node.addContentStream(context.register(shapes));
      line(tools);
    };
    const marked = (tools: PdfTools) => {
      text(tools);
      for (const x of [100, 250, 400]) drawWatermark(tools, 'CONFIDENTIAL', { x, y: 100 });
    };
    const client = await opened(await makePdf(marked, text));
    const draw = async (pageNumber: number) => {
      const image = await client.request({ method: 'render', pageNumber, dpi: 72, omitWatermarks: true });
      return pixels(image, { left: 0, top: 0, width: 600, height: 800 });
    };
    const clean = await draw(2);
    // Nothing has been analysed yet, so `omitWatermarks` finds nothing to leave out and the marks
    // are still drawn. After the analysis the picture must match the unmarked page byte for byte.
    expect((await draw(1)).equals(clean)).toBe(false);
    await client.request({ method: 'analyze', pageNumber: 1 });
    expect((await draw(1)).equals(clean)).toBe(true);
  });

  test('refuses what it cannot do and serves the next request', async () => {
    const buffer = await makePdf(line, ({ page }) => page.setSize(14_400, 14_400));
    const locked = await makePdf(({ document }) => document.encrypt({ userPassword: 'secret' }));
    const client = new PdfRenderClient();
    const notLoaded = { code: 'PDF_LOAD_FAILED', message: '无法加载 PDF，请确认文件未损坏' };
    const notDrawn = { code: 'PDF_RENDER_FAILED' };
    await expect(client.request({ method: 'analyze', pageNumber: 1 })).rejects.toMatchObject(notDrawn);
    // A failed `open` leaves the process usable, so another may follow. Once one has succeeded, a
    // further `open` is refused.
    for (const bad of [new Uint8Array(), buffer.slice(0, 200), locked]) {
      await expect(client.request({ method: 'open', buffer: bad })).rejects.toMatchObject(notLoaded);
    }
    expect(await client.request({ method: 'open', buffer })).toBe(2);
    await expect(client.request({ method: 'open', buffer })).rejects.toMatchObject(notLoaded);
    // Page numbers outside the two pages or not whole, then unusable resolutions. The last is a
    // page of 14,400 by 14,400 pixels, which is refused because `mayShrink` isn't set.
    const refused = [
      ...[0, 1.5, 3].map((pageNumber) => ({ pageNumber, dpi: 72 })),
      ...[0, 600.5, Number.NaN].map((dpi) => ({ pageNumber: 1, dpi })),
      { pageNumber: 2, dpi: 72 },
    ];
    for (const request of refused) {
      await expect(client.request({ method: 'render', ...request })).rejects.toMatchObject(notDrawn);
    }
    // Not awaited on purpose: the request is pending as soon as the call returns, so the next one
    // meets a busy client. The refusal must not disturb the first, which gives 14,400 × 2 / 72 =
    // 400 pixels.
    const next = client.request({ method: 'render', pageNumber: 2, dpi: 2 });
    await expect(client.request({ method: 'analyze', pageNumber: 1 })).rejects.toThrow('不能同时准备两页');
    expect((await next).width).toBe(400);
  });

  test.each<[string, (client: PdfRenderClient, task: AbortController) => void, string]>([
    ['killed', ({ processId }) => process.kill(processId!, 'SIGKILL'), 'PDF 后台渲染进程提前结束'],
    ['cancelled', (_client, task) => task.abort(), '任务已取消'],
    ['ended with the application', disposeAllPdfRenderClients, 'PDF 渲染任务已结束'],
  ])('%s in the middle of a page fails it and is gone', async (_name, end, text) => {
    const task = new AbortController();
    const client = await opened(await makePdf(line), task.signal);
    const page = client.request({ method: 'render', pageNumber: 1, dpi: 600 });
    // Runs in the same turn as the request, so no reply can have been received before the end.
    end(client, task);
    await expect(page).rejects.toThrow(text);
    // The client keeps its first failure, so a later request fails with the same text instead of
    // waiting for a process that is gone.
    await expect(client.request({ method: 'analyze', pageNumber: 1 })).rejects.toThrow(text);
    // The process ends some time after the signal, hence the polling.
    await expect.poll(() => isRunning(client.processId)).toBe(false);
  });
});

test('a process that never answers is ended', async () => {
  let kills = 0;
  // It never sends `ready`, so the request isn't even posted; the time limit covers the wait for
  // the start as well.
  const silent = Object.assign(new EventEmitter(), { kill: () => ++kills }) as unknown as PdfRenderProcess;
  const client = new PdfRenderClient(undefined, { timeoutMs: 5, launch: () => silent });
  await expect(client.request({ method: 'analyze', pageNumber: 1 })).rejects.toThrow('PDF 图片准备超时');
  // The waiting request gets the timeout error, but the client is then disposed of with the
  // default one, which later requests see.
  await expect(client.request({ method: 'analyze', pageNumber: 1 })).rejects.toThrow('PDF 渲染任务已结束');
  expect(kills).toBe(1);
});

test('the stages of a task share a process, and one after a failure gets a new one', async () => {
  const clients: { dispose: Mock<() => void>; methods: string[] }[] = [];
  const shared = new SharedPdfRenderer(undefined, () => {
    // The spread below copies references, so the list and the mock kept in `clients` are the ones
    // that the returned client uses.
    const client = { dispose: vi.fn(), methods: [] as string[] };
    clients.push(client);
    const request = async ({ method }: { method: string }) => {
      client.methods.push(method);
      if (method === 'render') throw new Error('killed');
      return 7;
    };
    return { ...client, request } as unknown as PdfRenderer;
  });
  const buffer = new Uint8Array(1);
  // The second stage gets the kept page count without a new `open`, and its `dispose` leaves the
  // shared process alone.
  for (let stage = 0; stage < 2; stage++) {
    const client = shared.createClient();
    expect(await client.request({ method: 'open', buffer })).toBe(7);
    client.dispose();
  }
  const failing = shared.createClient();
  await expect(failing.request({ method: 'render', pageNumber: 1, dpi: 72 })).rejects.toThrow('killed');
  // A stage keeps its client after a failure. The change comes with the next `createClient`, which
  // disposes of the old one and forgets the page count, so `open` is sent again.
  await failing.request({ method: 'analyze', pageNumber: 2 });
  expect(clients[0].dispose).not.toHaveBeenCalled();
  await shared.createClient().request({ method: 'open', buffer });
  expect(clients.map(({ methods }) => methods)).toEqual([['open', 'render', 'analyze'], ['open']]);
  expect(clients[0].dispose).toHaveBeenCalled();
  shared.dispose();
  expect(clients[1].dispose).toHaveBeenCalled();
});
