/*
 * Runs the visual checks over a document of three pages, with the detectors replaced by spies and
 * the renderer by a generator that yields one byte per page, its number. That byte is how a spy
 * knows which page it is asked about. Each test adjusts the spies after setUp and before run, then
 * compares the matches with what was recorded for each page and, for seals, with the state of the
 * task. Seals go through the model unless MORVEK_SEAL_RULES is set to 1, which brings in the ink
 * look and the search by rules.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { VisualType } from '#bridge/contract/visual-check.ts';
import { createPdfRenderClient } from '#main/pdf/render/pdf-render-client.ts';
import { SealCheckTask } from '#main/visual/checks/seal-check-task.ts';
import { visualCheckId } from '#main/visual/checks/visual-check-matrix.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import { makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { unplannedPage } from '../road-reading.ts';
import { runVisualChecks } from './visual-checks.ts';

// Without this, a test that sets the seal rules would take the later ones off the model's path.
afterEach(() => void vi.unstubAllEnvs());

/**
 * An empty PDF is enough, since pages and pictures are handed in. Its bytes also yield the id
 * under which the results are looked up.
 */
const bytes = await makePdf(() => {});
/** Over the print, at 96 dpi. */
const BOX = { x: 133, y: 133, width: 133, height: 53, confidence: 0.9 };
const SEAL = { ...BOX, subclass: 'seal' as const };
/**
 * Two lines from 100 to 140 points down the page. At 96 dpi that is about 133 to 187 pixels, so
 * the box above lies right on them.
 */
const PRINT = [100, 120].map((y) => ({ text: '正文', x: 100, y, width: 100, height: 20 }));
const pages = [1, 2, 3].map(
  (pageNumber) => ({ pageNumber, pageWidth: 600, pageHeight: 800, textBlocks: PRINT }) as PdfSourcePage,
);

/** The picture of a page is its number. Page 2 is a scan, and has ink. */
function setUp(wanted: VisualType[], undrawablePage = 0, oversizePage = 0) {
  // Fresh services and a fresh seal task for each call, so one test can set up two runs that share
  // no spies.
  const visual = createVisualServices();
  vi.spyOn(visual.signatureDetector, 'isAvailable').mockReturnValue(true);
  const ink = vi
    .spyOn(visual.sealDetector, 'mayContainSealInk')
    .mockImplementation(async ([page]) => page === 2);
  const faces = vi.spyOn(visual.faceDetector, 'detect').mockResolvedValue([]);
  vi.spyOn(visual.qrCodeDetector, 'detect').mockResolvedValue([]);
  // Each page gets the same signature over its print; whether it survives is up to the filters,
  // not to the model.
  const marks = vi
    .spyOn(visual.signatureDetector, 'detectDetailed')
    .mockImplementation(async ([page]) => ({ signatures: [BOX], seals: page === 2 ? [SEAL] : [] }));
  const switches = {
    sealDetectionEnabled: wanted.includes('seal'),
    faceDetectionEnabled: wanted.includes('face'),
    qrCodeDetectionEnabled: false,
    signatureDetectionEnabled: wanted.includes('signature'),
    sealTask: new SealCheckTask(),
  };
  const drawn: string[] = [];
  const messages: string[] = [];
  const run = (textOnlyPages?: ReadonlySet<number>, repeatingPages?: ReadonlyMap<number, number>) =>
    runVisualChecks(
      {
        run: {
          bytes,
          options: {},
          createRenderClient: createPdfRenderClient,
          // Progress is partial, so the message may be missing.
          report: ({ message = '' }) => void messages.push(message),
        },
        switches,
        visual,
        pages,
        plans: [unplannedPage(2)],
        textOnlyPages,
        repeatingPages,
      },
      async function* (_bytes, { pageNumbers, dpi, isNeeded }) {
        // Asks isNeeded only when the next page is pulled, after the checks of the one before have
        // finished. A caller that passes no isNeeded gets no pages at all.
        for (const pageNumber of pageNumbers ?? []) {
          if (!isNeeded?.(pageNumber)) continue;
          // Noted before the page can fail, so an undrawable page is listed too.
          drawn.push(`${pageNumber} at ${dpi}`);
          if (pageNumber === undrawablePage) throw new Error('killed');
          // At 96 dpi a page of 600 points is 800 pixels wide.
          const size = { width: (600 * dpi) / 72, height: (800 * dpi) / 72 };
          const crop = { cropBoxX: 0, cropBoxY: 0, cropBoxWidthPts: 600, cropBoxHeightPts: 800 };
          const isOversize = pageNumber === oversizePage;
          yield { pageNumber, buffer: new Uint8Array([pageNumber]), ...size, ...crop, isOversize };
        }
      },
    );
  // Hits for a page that was checked, the reason for one that wasn't. A 0 therefore means looked
  // at and nothing found.
  const statusOf = (type: VisualType) =>
    Object.values(visual.checks.getVisualCheckMatrix(visualCheckId(bytes))?.types[type]?.pages ?? {}).map(
      (page) => (page.status === 'ok' ? page.hits : page.reasonCode),
    );
  return { run, statusOf, drawn, messages, ink, faces, marks, switches, sealTask: switches.sealTask, visual };
}

// Only page 2 is a scan, so the signatures on pages 1 and 3 fall to the print below them, and the
// one that is left is number 001. The seal comes back in points: 133 * 72 / 96 = 99.75.
test('seals are searched on every page; a signature over print counts only on a scan', async () => {
  const { run, statusOf, sealTask } = setUp(['seal', 'signature']);
  expect(await run()).toMatchObject([
    { original: '签名001', pageNumber: 2, meta: { ocrImageWidth: 800 } },
    { type: 'seal', pageNumber: 2, meta: { bbox: { x: expect.closeTo(99.75) } } },
  ]);
  expect([statusOf('seal'), statusOf('signature')]).toEqual([
    [0, 1, 0],
    [0, 1, 0],
  ]);
  expect(sealTask.snapshot(true).status).toBe('complete');
});

test.each<VisualType[]>([['seal'], ['seal', 'signature']])(
  'a seal that the model is sure of counts on a page without coloured ink too (%#)',
  async (...wanted) => {
    const { run, statusOf, marks } = setUp(wanted);
    marks.mockResolvedValue({ signatures: [], seals: [SEAL] });
    expect((await run()).map(({ pageNumber }) => pageNumber).sort()).toEqual([1, 2, 3]);
    expect(statusOf('seal')).toEqual([1, 1, 1]);
    // When both checks are on, each asks for the marks of page 1, yet the model runs once.
    expect(marks.mock.calls.filter(([[page]]) => page === 1)).toHaveLength(1);
  },
);

// Text-only pages count as checked with zero hits although they are never drawn. Progress counts
// only the pages to be drawn, so page 2 is reported as 1 of 1.
test('a page is drawn once for all checks, and one with nothing but text not at all', async () => {
  const { run, statusOf, drawn, messages, sealTask } = setUp(['seal', 'face', 'signature']);
  expect((await run(new Set([1, 3]))).map(({ type }) => type)).toEqual(['signature', 'seal']);
  expect(drawn).toEqual(['2 at 96']);
  expect(messages).toContainEqual(expect.stringMatching(/^正在检查.*：第 1 \/ 1 页$/));
  expect([statusOf('seal'), statusOf('face'), statusOf('signature')]).toEqual([
    [0, 1, 0],
    [0, 0, 0],
    [0, 1, 0],
  ]);
  expect(sealTask.snapshot(true).status).toBe('complete');
});

test.each<[string, number, string[], number[]]>([
  ['has no mark', 1, ['1 at 96', '2 at 96'], [0, 1, 0]],
  ['has a seal', 2, ['1 at 96', '2 at 96', '3 at 96'], [0, 1, 1]],
])('a page with the pictures of one that %s', async (_case, repeated, drawnPages, sealHits) => {
  const { run, statusOf, drawn, marks, sealTask } = setUp(['seal', 'face', 'signature']);
  // Page 3 would show a seal if looked at. Its 0 in the first case proves that it took over the
  // result of page 1; in the second, page 2 has a seal, so page 3 needs its own look.
  marks.mockImplementation(async ([page]) => ({ signatures: [], seals: page >= 2 ? [SEAL] : [] }));
  await run(undefined, new Map([[3, repeated]]));
  expect(drawn).toEqual(drawnPages);
  expect([statusOf('seal'), statusOf('face'), statusOf('signature')]).toEqual([
    sealHits,
    [0, 0, 0],
    [0, 0, 0],
  ]);
  expect(sealTask.snapshot(true).status).toBe('complete');
});

test('a page that is drawn before its letterhead is known to be clean is not looked at', async () => {
  const { run, faces, marks, statusOf } = setUp(['seal', 'face', 'signature']);
  marks.mockResolvedValue({ signatures: [], seals: [] });
  const repeatingPages = new Map([2, 3].map((pageNumber) => [pageNumber, 1]));
  expect(await run(undefined, repeatingPages)).toEqual([]);
  // Each detector was called once, for page 1; pages 2 and 3 took over its result.
  expect([faces, marks].map(({ mock }) => mock.calls.map(([[page]]) => page))).toEqual([[1], [1]]);
  expect(statusOf('seal')).toEqual([0, 0, 0]);
});

test('a failed seal check pauses the seals, and the other checks go on', async () => {
  vi.stubEnv('MORVEK_SEAL_RULES', '1');
  const { run, statusOf, ink, sealTask } = setUp(['seal', 'face']);
  // Page 1 has no ink and is complete, page 2 fails. Page 3 never reaches the spy, because the
  // check is disabled by then.
  ink.mockResolvedValueOnce(false).mockRejectedValueOnce(new Error('broken'));
  await run();
  expect(statusOf('seal')).toEqual([0, 'detect-error', 'check-disabled']);
  expect(statusOf('face')).toEqual([0, 0, 0]);
  expect(sealTask.snapshot(true)).toEqual({ status: 'deferred', completedPageNumbers: [1] });
});

test('a page that the seal rules could only skim is not recorded as checked', async () => {
  vi.stubEnv('MORVEK_SEAL_RULES', '1');
  const { run, statusOf, ink, visual, sealTask } = setUp(['seal']);
  // Ink everywhere makes all three pages candidates for the close look.
  ink.mockResolvedValue(true);
  const found = { type: 'seal', pageNumber: 2, meta: {} } as PIIMatch;
  vi.spyOn(visual.sealDetector, 'detectSealsBatch').mockImplementation(async (_pages, _dpi, options) => {
    options?.onPageComplete?.(1, [], true);
    // The third argument says whether the page was searched to the end. With false its match is
    // kept, but the page stays open and the task is paused.
    options?.onPageComplete?.(2, [found], false);
    options?.onPageComplete?.(3, [], true);
    return [];
  });
  expect(await run()).toEqual([found]);
  expect(statusOf('seal')).toEqual([0, 'detect-error', 0]);
  expect(sealTask.snapshot(true)).toEqual({ status: 'deferred', completedPageNumbers: [1, 3] });
});

test('pages that could not be drawn, or that the model could not look at, are not clean', async () => {
  // The error on page 2 ends the drawing, so page 3 is never seen either. The run still resolves,
  // and both pages are recorded as failed.
  const undrawn = setUp(['seal', 'signature'], 2);
  await undrawn.run();
  for (const type of ['seal', 'signature'] as const) {
    expect(undrawn.statusOf(type)).toEqual([0, 'detect-error', 'detect-error']);
  }
  const degraded = setUp(['signature']);
  degraded.marks.mockResolvedValue({ signatures: [], seals: [], modelDegraded: true });
  await degraded.run();
  // The first failure disables the only check, the pass stops there, and the remaining pages are
  // recorded with that reason.
  expect(degraded.statusOf('signature')).toEqual(['detect-error', 'check-disabled', 'check-disabled']);
});

test.each(['0', '1'])('an oversize page keeps its findings and stays open (rules %s)', async (rules) => {
  vi.stubEnv('MORVEK_SEAL_RULES', rules);
  const { run, statusOf, visual, sealTask } = setUp(['seal', 'face'], 0, 2);
  const found = { type: 'seal', pageNumber: 2, meta: {} } as PIIMatch;
  vi.spyOn(visual.sealDetector, 'detectSealsBatch').mockImplementation(async (_pages, _dpi, options) => {
    // Even a page reported as searched to the end isn't completed once it is known to be oversize.
    options?.onPageComplete?.(2, [found], true);
    return [];
  });
  expect(await run()).toMatchObject([{ type: 'seal', pageNumber: 2 }]);
  for (const type of ['seal', 'face'] as const) expect(statusOf(type)).toEqual([0, 'detect-error', 0]);
  expect(sealTask.snapshot(true)).toEqual({
    status: 'deferred',
    completedPageNumbers: [1, 3],
    oversizePageNumbers: [2],
  });
});

test('pages that the user spared the seal check are recorded as skipped', async () => {
  vi.stubEnv('MORVEK_SEAL_RULES', '1');
  const paused = setUp(['seal']);
  // The pause falls into the look at page 1. That page becomes a candidate, but the close look
  // doesn't start while paused, so it ends up skipped like the other two.
  paused.ink.mockImplementation(async () => {
    paused.sealTask.pause();
    return true;
  });
  expect(await paused.run()).toEqual([]);
  expect(paused.statusOf('seal')).toEqual(Array(3).fill('seal-paused'));

  const cancelled = setUp(['seal', 'face']);
  // The seals of page 1 are already recorded when the faces of that page cancel them, so its 0
  // stands and only the later pages are skipped.
  cancelled.faces.mockImplementation(async () => {
    cancelled.visual.checks.cancelVisualCheckTypes(visualCheckId(bytes), ['seal']);
    return [];
  });
  await cancelled.run();
  expect(cancelled.statusOf('seal')).toEqual([0, 'type-cancelled', 'type-cancelled']);
  expect(cancelled.statusOf('face')).toEqual([0, 0, 0]);
});

// Unlike a failed seal check, this rejects the whole run. The check must not be left active
// afterwards.
test('a face check that fails ends the run', async () => {
  const { run, faces, visual } = setUp(['face']);
  faces.mockRejectedValue(new Error('no model'));
  await expect(run()).rejects.toThrow('视觉检查未完成，已停止识别，请重试');
  expect(visual.checks.isVisualCheckActive(visualCheckId(bytes))).toBe(false);
});
