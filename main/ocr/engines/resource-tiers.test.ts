/*
 * Fixes the limits at which a machine changes its tier, falls back to the text layer or refuses a
 * folder for components. Most cases hand made-up facts and an empty or small environment to pure
 * functions, so they don't depend on the computer that runs them. The thread test does read the
 * real machine, and it changes the registered setting, which is state shared by the whole module.
 * That is why the setting goes back to automatic after each test.
 */
import { afterEach, expect, test } from 'vitest';
import {
  buildOcrThreadEnv,
  checkOcrMinimumResources,
  collectOcrPerfFacts,
  evaluateOcrResourceGate,
  getOcrPerfSetup,
  isAbsoluteSettingPath,
  ocrRuntimeParamsForTier,
  registerOcrResourceTierSetting,
  resolveOcrPerfTier,
  resolveOcrResourceTier,
  validateComponentRootFacts,
} from './resource-tiers.ts';

const GIB = 1024 ** 3;

afterEach(() => registerOcrResourceTierSetting('auto'));

// The rows sit on the limits: one byte under 16 GiB, or 7 cores with 64 GiB, is enough to fall to
// low. The last column is the performance tier for the same facts.
test.each([
  [16 * GIB, 8, undefined, 'standard', undefined, 'mid'],
  [16 * GIB - 1, 8, undefined, 'low', undefined, 'low'],
  [64 * GIB, 7, undefined, 'low', undefined, 'low'],
  [32 * GIB, 11, undefined, 'standard', undefined, 'mid'],
  [32 * GIB, 12, 8 * GIB, 'high', undefined, 'high'],
  [64 * GIB, 12, 7 * GIB, 'standard', true, 'high'],
  [16 * GIB, 8, 0, 'low', true, 'mid'],
  [8 * GIB, 4, GIB, 'low', undefined, 'low'],
])(
  '%d bytes, %d cores and %s free give %s',
  (totalMemBytes, cores, freeDiskBytes, tier, demotedByDisk, perf) => {
    const facts = { totalMemBytes, cores, freeDiskBytes };
    // toEqual treats an undefined property like an absent one, so rows without a demotion match a
    // result that lacks the key.
    expect(resolveOcrResourceTier('auto', facts, {})).toEqual({
      tier,
      basis: 'auto-hardware',
      demotedByDisk,
      facts,
    });
    // Free disk has no say here: 12 cores and 64 GiB with 7 GiB free give the resource tier
    // standard, yet the performance tier high.
    expect(resolveOcrPerfTier(facts, {})).toBe(perf);
  },
);

test('the variable goes before the setting, and neither yields to a full disk', () => {
  const facts = { totalMemBytes: 8 * GIB, cores: 2, freeDiskBytes: GIB };
  const resolve = (value: string) =>
    resolveOcrResourceTier('standard', facts, { MVK_OCR_RESOURCE_TIER: value });
  expect(resolve(' HIGH ')).toEqual({
    tier: 'high',
    basis: 'env-override',
    envVar: 'MVK_OCR_RESOURCE_TIER',
    facts,
  });
  // "mid" is a performance tier, not a resource tier, so the variable is ignored and the setting
  // decides.
  expect(resolve('mid')).toEqual({ tier: 'standard', basis: 'manual', facts });
});

// The first row lacks both memory and disk and shows that memory is reported first. In the last,
// 500 KiB is about 0.49 MiB, which rounds to 0MB.
test.each([
  [3.9 * GIB, 0, 'OCR_BELOW_MIN_MEMORY', '物理内存不足：OCR 最低要求 4.0GB，本机 3.9GB'],
  [4 * GIB, 1.5 * GIB, 'OCR_INSUFFICIENT_DISK', '可用磁盘不足：OCR 最低要求 2.0GB，本机 1.5GB'],
  [4 * GIB, 500 * 1024, 'OCR_INSUFFICIENT_DISK', '可用磁盘不足：OCR 最低要求 2.0GB，本机 0MB'],
])('%d bytes of memory and %d of disk are too little', (totalMemBytes, freeDiskBytes, reasonCode, text) => {
  const facts = { totalMemBytes, cores: 4, freeDiskBytes };
  const message = `${text}，已明确降级为仅文本层（跳过重 OCR）`;
  expect(checkOcrMinimumResources(facts)).toEqual({ ok: false, reasonCode, message });
  expect(evaluateOcrResourceGate(facts)).toEqual({ mode: 'text-layer-only', reasonCode, message });
});

test.each([2 * GIB, undefined])('the minimum of memory will do with %s bytes of disk', (freeDiskBytes) => {
  expect(evaluateOcrResourceGate({ totalMemBytes: 4 * GIB, cores: 1, freeDiskBytes })).toEqual({
    mode: 'full',
  });
});

test('threads follow the variable, then the registered setting, then the machine', () => {
  const automatic = resolveOcrPerfTier(collectOcrPerfFacts(), {});
  expect(getOcrPerfSetup({}).tier).toBe(automatic);
  registerOcrResourceTierSetting('high');
  // Neither variable counts here: "medium" is no tier, and the resource variable isn't read for
  // threads. The registered high gives the 6.
  expect(buildOcrThreadEnv({ MVK_OCR_PERF_TIER: 'medium', MVK_OCR_RESOURCE_TIER: 'low' })).toEqual({
    OMP_NUM_THREADS: '6',
    MKL_NUM_THREADS: '6',
    OPENBLAS_NUM_THREADS: '6',
    MVK_OCR_CPU_THREADS: '6',
  });
  expect(getOcrPerfSetup({ MVK_OCR_PERF_TIER: ' MID ' }).params).toEqual({
    processThreads: 4,
    batchConcurrency: 2,
  });
  // An unknown value clears the earlier high instead of keeping it.
  registerOcrResourceTierSetting('fastest');
  expect(getOcrPerfSetup({}).tier).toBe(automatic);
});

test.each([
  ['high', 'installed', true],
  ['high', 'installing', false],
  ['standard', 'installed', false],
] as const)('tier %s with the package %s: accurate model %s', (tier, state, expected) => {
  expect(ocrRuntimeParamsForTier(tier, { 'high-accuracy-ocr': { state } }).highAccuracyModel).toBe(expected);
});

test('a folder for components is absolute, writable and has room', () => {
  const absolute = ['D:/ocr', 'c:\\ocr', '\\\\server\\ocr', '/opt/ocr'];
  // A drive letter needs a separator after its colon, and a single leading backslash isn't enough.
  expect([...absolute, 'ocr', 'C:', 'C:ocr', '\\ocr', ''].filter(isAbsoluteSettingPath)).toEqual(absolute);
  const facts = { writable: true, requiredBytes: 2 * GIB };
  expect(validateComponentRootFacts('ocr', facts)).toMatchObject({
    errorCode: 'OCR_COMPONENT_ROOT_NOT_ABSOLUTE',
  });
  expect(
    validateComponentRootFacts('/ocr', { ...facts, writable: false, writeError: 'EACCES' }),
  ).toMatchObject({
    message: '目标目录不可写：/ocr（EACCES），请检查权限后重试',
  });
  // Zero free bytes is a measurement and refuses the folder, whereas an absent figure, as in the
  // last case, lets it pass.
  expect(validateComponentRootFacts('/ocr', { ...facts, freeBytes: 0 })).toMatchObject({
    errorCode: 'OCR_COMPONENT_ROOT_INSUFFICIENT_DISK',
  });
  expect(validateComponentRootFacts('/ocr', facts)).toEqual({ ok: true, requiredBytes: 2 * GIB });
});
