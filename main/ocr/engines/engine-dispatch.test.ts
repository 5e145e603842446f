import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import { installStandIn, standInEngineService } from '#tests/helpers/ocr-stand-ins.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { failedOcrResult } from '../ocr-result.ts';
import { createOcrServices } from '../ocr-services.ts';
import { resolveOcrSetup } from '../runner/runner-setup.ts';
import { dispatchOcrEngineSingle } from './engine-dispatch.ts';

async function withEngine(engine: 'rapidocr_torch' | 'glm_ocr') {
  const folder = await temporaryFolder();
  await installStandIn(folder, engine === 'glm_ocr' ? 'glm-ocr' : 'rapidocr-torch');
  const made = standInEngineService(folder);
  await made.service.setEngine(engine);
  return { folder, ...made };
}

test('hands on what the chosen engine read, and no text for a blank page', async () => {
  const { folder, service, dispatch } = await withEngine('rapidocr_torch');
  // All bytes are zero, which counts as blank, so the ink ratio is 0, below 0.015. Only because of
  // that is an empty reading believed and not turned into a fallback.
  await writeFile(join(folder, 'empty.png'), Buffer.alloc(5000));
  const [page, blank] = await dispatch(['页.png', 'empty.png']);
  expect(page.meta).toMatchObject({ total_chars: 40, effectiveEngine: 'rapidocr_torch', qualityDpi: 150 });
  expect(page.engineFallback).toBeUndefined();
  expect(blank.texts).toEqual([]);
  // Character places are optional: when the built-in reading fails, the dispatch goes on with none
  // and the lines stay as the engine gave them.
  const withCpu = () => Promise.reject(new Error('not needed'));
  expect(await dispatchOcrEngineSingle(service, join(folder, '页.png'), {}, withCpu)).toEqual(page);
});

test('places characters where the built-in engine sees them, also one that it reads otherwise', async () => {
  const { folder, service } = await withEngine('rapidocr_torch');
  // Boxes run from y -2 to 28 and so stick out of the line. The expected second box is cut to y 0
  // with height 20, and its character comes from the engine's text, not from the differing one
  // here.
  const boxes = Array.from({ length: 40 }, (_, at) => ({
    char: at === 1 ? '弓' : '张',
    bbox: cornersOf({ x: 9 * at, y: -2, width: 9, height: 30 }),
  }));
  const read = async (charBoxes: typeof boxes) => {
    const own = { ...failedOcrResult('', ''), texts: [{ text: '', confidence: 1, bbox: [], charBoxes }] };
    return (await dispatchOcrEngineSingle(service, join(folder, '页.png'), {}, async () => own)).texts[0];
  };
  const second = { char: '张', bbox: cornersOf({ x: 9, y: 0, width: 9, height: 20 }) };
  expect((await read(boxes)).charBoxes?.[1]).toEqual(second);
  // With 39 boxes for 40 characters no pairing is certain, so the line gets no character boxes at
  // all.
  expect((await read(boxes.slice(1))).charBoxes).toBeUndefined();
});

test.each([
  ['rapidocr_torch', 'exit', /^EXIT_NONZERO exit=3$/],
  ['rapidocr_torch', 'hang', /^TIMEOUT$/],
  ['rapidocr_torch', 'lost', /^OTHER$/],
  ['rapidocr_torch', 'boxless', /^OTHER$/],
  ['rapidocr_torch', 'empty', /^GPU_ZERO_RESULTS/],
  ['glm_ocr', 'failed', /^GLMOCR_ZERO_RESULTS/],
  ['glm_ocr', 'paragraph', /^批次第 2 张页图有成段未分行的文字（约 3 行）/],
] as const)('%s, %s: the built-in engine reads the whole batch', async (engine, image, reason) => {
  const { folder, service, dispatch } = await withEngine(engine);
  // None of these letters' bytes count as blank, so the page has ink and an empty result is
  // doubted.
  await writeFile(join(folder, image), 'ink'.repeat(1000));
  const results = await dispatch(['good', image], image === 'hang' ? { timeoutMs: 200 } : {});
  const [fallback] = service.recentEngineFallbacks();
  expect(fallback).toMatchObject({ from: engine, reason: expect.stringMatching(reason) });
  // One bad image sends the good one to the built-in engine too. Both carry the logged entry, and
  // no quality tier, since a fallback is annotated without a plan.
  expect(
    results.map(({ meta, engineFallback }) => [meta.effectiveEngine, meta.qualityTier, engineFallback]),
  ).toEqual(Array(2).fill(['cpu_paddle', undefined, fallback]));
});

test('a cancellation ends the engine, and is no fallback', async () => {
  const { service, dispatch } = await withEngine('glm_ocr');
  await expect(dispatch(['hang'], { cancelSignal: AbortSignal.timeout(200) })).rejects.toMatchObject({
    code: 'TASK_CANCELLED',
  });
  // The cancellation is rethrown before a fallback could be recorded.
  expect(service.recentEngineFallbacks()).toEqual([]);
});

test('the runner of the services goes through the dispatch, whose log keeps the last twenty', async () => {
  const userDataPath = await temporaryFolder();
  setUserDataPath(userDataPath);
  const setup = { ...resolveOcrSetup(true, {}), packagedOcrUnavailable: '缺少模型' };
  const { runner, resources, engine } = createOcrServices({ userDataPath, setup, env: {} });
  expect((await runner.recognizeImage('a.png')).meta).toMatchObject({ effectiveEngine: 'cpu_paddle' });
  const list = await runner.recognizeImagesBatch(['a.png', 'b.png']);
  expect(list.map(({ image_path, meta }) => [image_path, meta.effectiveEngine])).toEqual([
    ['a.png', 'cpu_paddle'],
    ['b.png', 'cpu_paddle'],
  ]);
  // Stored directly, past the checks of setEngine, so that each dispatch has to correct the engine
  // itself.
  resources.persistEngineSetting('gpu_paddle');
  for (let round = 0; round < 21; round++) {
    expect((await runner.recognizeImage('a.png')).engineFallback?.reason).toMatch(/^GPU_ENGINE_RETIRED: GPU/);
  }
  // 21 rounds record 21 entries, and the oldest is dropped.
  expect(engine.recentEngineFallbacks()).toHaveLength(20);
});
