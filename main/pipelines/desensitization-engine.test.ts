import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { applyDesensitization } from '#main/engine/finishing/text-masking.ts';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import type { NerClient, NerSpan } from '#main/engine/ner/protocol.ts';
import { DetectionResultCache, lookupOcrPagesForBuffer } from '#main/ocr/pages/detection-result-cache.ts';
import { runDocxTask } from '#main/office/docx-thread.ts';
import { DocxCompatibilityError } from '#main/office/reading/docx-error.ts';
import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import { drawChinese, makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { DesensitizationEngine } from './desensitization-engine.ts';
import { EngineFactory } from './engine-factory.ts';

vi.mock('#main/office/docx-thread.ts', { spy: true });

function modelThatKnows(names: Record<string, NerSpan['type']>): NerClient {
  const find = (text: string): NerSpan[] =>
    Object.entries(names).flatMap(([name, type]) =>
      [...text.matchAll(new RegExp(name, 'g'))].map(({ index }) => ({
        type,
        start: index,
        end: index + name.length,
        score: 0.95,
      })),
    );
  return {
    init: async () => true,
    isReady: () => true,
    waitForReady: async () => true,
    predict: async (text) => ({ entities: find(text), version: 'test' }),
    predictFull: async (text) => find(text),
  };
}

beforeEach(() => {
  setNerService(modelThatKnows({ 李建国: 'name_cn', 深圳市甲乙智能科技有限公司: 'org_name' }));
});

afterEach(() => {
  setNerService(undefined);
  vi.unstubAllEnvs();
});

const JUDGMENT = `某某区人民法院民事判决书
原告：李建国，男，公民身份号码440301197503121234。
被告：深圳市甲乙智能科技有限公司。
本院认为，李建国的请求成立，判决如下：深圳市甲乙智能科技
有限公司返还李建国借款12,500元。
审判员 王某`;

describe('a text', () => {
  test('comes back with its findings, its route and their origin', async () => {
    const engine = await new EngineFactory(null).forTask();
    const result = await engine.processTextInput(JUDGMENT, '判决书.md', { sourceKind: 'markdown' });
    expect(result).toMatchObject({ success: true, fileType: 'markdown', originalText: JUDGMENT });
    expect(result.route).toMatchObject({ type: 'judgment', forced: false });
    const masked = applyDesensitization(JUDGMENT, result.matches);
    expect(masked).not.toMatch(/李建国|甲乙|440301|12,500/);
    for (const { meta } of result.matches) {
      expect(meta).toMatchObject({ coordinateSpace: 'markdown_source', region: expect.any(String) });
    }
  });

  test('is read without the model in rule mode', async () => {
    vi.stubEnv('NER_DIRECT', '0');
    setNerService({ ...modelThatKnows({}), predict: () => Promise.reject(new Error('no model')) });
    const { matches } = await new DesensitizationEngine(null).processTextInput(JUDGMENT, '判决书.txt');
    expect(matches.map(({ type }) => type)).toContain('id_card');
    expect(matches.every(({ meta }) => meta.coordinateSpace === undefined)).toBe(true);
  });

  test('follows the mode of the moment, and needs no model before its rules do', async () => {
    const init = vi.fn(async () => true);
    setNerService({ ...modelThatKnows({}), init });
    const engine = new DesensitizationEngine(null);
    const sourcesOf = async (overrideDocType: DocumentType) => {
      const request = { text: '签发人：李明，电话13812345678', fileName: '', overrideDocType };
      const { matches } = await engine.textRecognitionCore.recognize(request);
      return matches.map(({ meta }) => meta.source);
    };
    expect(init).not.toHaveBeenCalled();
    expect(await sourcesOf('official_letter')).not.toContain('official-signer');
    vi.stubEnv('NER_DIRECT', '0');
    expect(await sourcesOf('official_letter')).toContain('official-signer');
    vi.stubEnv('NER_DIRECT', '1');
    expect(await sourcesOf('official_letter')).not.toContain('official-signer');
  });

  test('is given up when the task is cancelled, before and while the model reads', async () => {
    const cancelled = { name: 'AbortError', code: 'TASK_CANCELLED' };
    const engine = new DesensitizationEngine(null);
    await expect(
      engine.processTextInput(JUDGMENT, 'a.txt', { cancelSignal: AbortSignal.abort() }),
    ).rejects.toMatchObject(cancelled);
    const task = new AbortController();
    const onProgress = () => task.abort();
    await expect(
      engine.processTextInput(JUDGMENT, 'a.txt', { cancelSignal: task.signal, onProgress }),
    ).rejects.toMatchObject(cancelled);
  });

  test('is given up while the rules are still at work', async () => {
    vi.stubEnv('NER_DIRECT', '0');
    const task = new AbortController();
    setImmediate(() => task.abort());
    await expect(
      new DesensitizationEngine(null).processTextInput(JUDGMENT, 'a.txt', { cancelSignal: task.signal }),
    ).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
  });

  test('leaves little to the model once it is given up', async () => {
    const task = new AbortController();
    let asked = 0;
    const model = modelThatKnows({});
    const predict: NerClient['predict'] = (window) => {
      asked += 1;
      setImmediate(() => task.abort());
      return new Promise((resolve) => setImmediate(() => resolve(model.predict(window))));
    };
    setNerService({ ...model, predict });
    const long = '甲'.repeat(100_000);
    await expect(
      new DesensitizationEngine(null).processTextInput(long, 'a.txt', { cancelSignal: task.signal }),
    ).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
    expect(asked).toBeLessThan(50);
  });

  test('lets other requests in between while its findings are split', async () => {
    const text = Array.from({ length: 300 }, (_, index) => `电话138${String(index).padStart(8, '0')}。`).join(
      '',
    );
    const task = new AbortController();
    const engine = new DesensitizationEngine(null);
    // The last stage before the split hands the task to the cancelling user.
    const skip = engine.applyWorkspaceForceSkip.bind(engine);
    let calls = 0;
    engine.applyWorkspaceForceSkip = (matches) => {
      if (++calls === 2) task.abort();
      return skip(matches);
    };
    await expect(engine.processTextInput(text, 'a.txt', { cancelSignal: task.signal })).rejects.toMatchObject(
      { code: 'TASK_CANCELLED' },
    );
  });
});

describe('rules of the task', () => {
  const forced = (pattern: string, text: string, matches: PIIMatch[] = []) => {
    const engine = new DesensitizationEngine(null);
    engine.applyRuntimeRuleUpdate({ entityType: 'org_name', pattern, ruleType: 'whitelist' });
    engine.applyRuntimeRuleUpdate({ entityType: 'org_name', pattern, ruleType: 'whitelist' });
    return engine
      .applyLearnedWhitelist(text, matches)
      .map(({ type, position }) => `${type}@${position.start}-${position.end}`);
  };
  const match = (type: string, start: number, end: number): PIIMatch => ({
    type,
    original: 'x',
    masked: '',
    position: { start, end },
    confidence: 1,
    meta: {},
  });

  test.each<[string, string, PIIMatch[], string[]]>([
    ['aa', 'aaa', [], ['org_name@0-2']],
    ['aa', 'aaa', [match('org_name', 0, 1)], ['org_name@0-2']],
    ['甲 乙', '甲乙与甲 乙', [], ['org_name@0-2', 'org_name@3-6']],
    ['甲乙', '甲 乙', [], ['org_name@0-3']],
    ['甲乙丙', '子甲乙丙', [match('org_name', 0, 2), match('org_name', 2, 3)], ['org_name@0-4']],
    ['甲乙', '子甲乙丙', [match('org_name', 0, 4)], ['org_name@0-4']],
    ['甲乙(深圳)', '甲乙（深圳）', [], ['org_name@0-6']],
    ['甲乙', '甲乙', [match('name_cn', 0, 2)], ['name_cn@0-2', 'org_name@0-2']],
  ])('%s is always masked in %s', (pattern, text, matches, expected) => {
    expect(forced(pattern, text, matches)).toEqual(expected);
  });

  test.each([
    ['恒川项目部', 0.5, ['恒川']],
    ['恒川/星澜公司', 0.9, ['恒川', '星澜公司']],
  ])('what is always masked stays so when %s is dropped or cut', async (name, score, expected) => {
    const found = { type: 'org_name', start: 3, end: 3 + name.length, score } as const;
    const predict = async () => ({ entities: [found], version: 'test' });
    setNerService({ ...modelThatKnows({}), predict });
    const engine = new DesensitizationEngine(null);
    engine.applyRuntimeRuleUpdate({ entityType: 'org_name', pattern: '恒川', ruleType: 'whitelist' });
    const { matches } = await engine.processTextInput(`材料由${name}负责。`, 'a.txt');
    expect(matches.map(({ original }) => original).toSorted()).toEqual(expected);
  });

  test('a text of one type can be left alone for good', () => {
    const engine = new DesensitizationEngine(null);
    engine.registerWorkspaceForceSkip(' name_cn ', ' x ');
    const others = [match('name_sequence', 0, 1)];
    expect(engine.applyWorkspaceForceSkip([match('name_cn', 0, 1), ...others])).toEqual(others);
  });

  test('an update without a text is refused, an old black-list update ignored', () => {
    const engine = new DesensitizationEngine(null);
    expect(engine.applyRuntimeRuleUpdate({ entityType: 'org_name', pattern: ' ' })).toMatchObject({
      success: false,
      error: '缺少 entityType 或 pattern',
    });
    expect(engine.applyRuntimeRuleUpdate({ ruleType: 'blacklist' })).toMatchObject({
      success: true,
      deprecated: true,
    });
  });

  test('visual detectors follow their ids, and text types switch nothing', () => {
    const engine = new DesensitizationEngine(null);
    for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, false);
    engine.setRuleEnabled('visual_qr_code', true);
    engine.setRuleEnabled('name_cn', true);
    expect(engine).toMatchObject({
      sealDetectionEnabled: false,
      faceDetectionEnabled: false,
      signatureDetectionEnabled: false,
      qrCodeDetectionEnabled: true,
    });
  });
});

describe('the route of a file', () => {
  const bytes = new Uint8Array([1]);
  const routeOf = (fileName: string) => new DesensitizationEngine(null).detectRouteOnly(bytes, fileName);

  test('comes from the text that its kind gives cheaply', async () => {
    vi.mocked(runDocxTask).mockResolvedValueOnce(JUDGMENT);
    expect(await routeOf('a.docx')).toMatchObject({ success: true, route: { type: 'judgment' } });
    const { png } = drawTextPicture({ width: 90, height: 30 }, []);
    expect(await new DesensitizationEngine(null).detectRouteOnly(png, 'a.png')).toMatchObject({
      success: true,
      route: { type: 'other', hint: 'screenshot' },
    });
    for (const damaged of ['a.pdf', 'a.png'])
      expect(await routeOf(damaged)).toMatchObject({ success: false, errorCode: 'FILE_READ_FAILED' });
    const pdf = await makePdf((tools) => {
      for (const [row, line] of JUDGMENT.split('\n').entries())
        drawChinese(tools, line, { x: 50, y: 700 - 20 * row });
    });
    expect(await new DesensitizationEngine(null).detectRouteOnly(pdf, 'a.pdf')).toMatchObject({
      route: { type: 'judgment' },
    });
  });

  test.each([
    [new DocxCompatibilityError('ENCRYPTED', '已加密'), 'FILE_ENCRYPTED', '已加密'],
    [new DocxCompatibilityError('TEXT_EMPTY', '空'), 'TEXT_EMPTY', '空'],
    [new DocxCompatibilityError('INVALID_PACKAGE', '坏'), 'FILE_INVALID', '坏'],
    [codedError('PDF_ENCRYPTED', '已加密'), 'FILE_ENCRYPTED', '已加密'],
    [new Error('EIO'), 'FILE_READ_FAILED', 'EIO'],
  ])('fails with a code for %s', async (failure, errorCode, error) => {
    vi.mocked(runDocxTask).mockRejectedValueOnce(failure);
    expect(await routeOf('a.docx')).toMatchObject({ success: false, errorCode, error });
  });

  test('is unknown for other kinds', async () => {
    expect(await routeOf('table.xlsx')).toEqual({
      success: false,
      error: 'detect-route-only 仅支持 Word/WPS 文档、PDF、图片与 Markdown',
      processingTime: expect.any(Number),
    });
  });
});

test('recognised pages are found by the bytes and the OCR engine in use', () => {
  const bytes = new Uint8Array([1, 2, 3]);
  const cache = DetectionResultCache.shared();
  const bufferHash = cache.calculateBufferHash(bytes);
  const entry = { bufferHash, fileName: 'a.pdf', pages: [], cachedAt: 0 };
  cache.set(cache.generateKey(bufferHash), entry);
  expect(lookupOcrPagesForBuffer(bytes)).toBe(entry.pages);
  expect(lookupOcrPagesForBuffer(bytes, 'other:1')).toBeNull();
  expect(cache.clear()).toBe(1);
});
