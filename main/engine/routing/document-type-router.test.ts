/*
 * Checks how documents are classified and which strategy they are then given. Sample documents and
 * short made-up texts go through the classifier, and the router is tried with stub strategies that
 * are told apart by identity. Later tests cover routing by page, strategies registered afterwards,
 * a very long line, and the material route built from a detection. Each test makes its own router,
 * so changed settings do not carry over.
 */
import { expect, test } from 'vitest';
import type { DocumentType } from '#shared/document-type.ts';
import { loadDocuments } from '#tests/documents/corpus.ts';
import { classifyDocumentType, classifyPageType, StrategyRouter } from './document-type-router.ts';
import { buildMaterialRoute } from './material-route.ts';

/**
 * Sample names with the type expected of each. Samples not listed here are filtered out below, so
 * a new one is tested only once it has an entry.
 */
const KINDS: Record<string, DocumentType> = {
  complaint: 'complaint',
  contract: 'contract',
  judgment: 'judgment',
  'lawyer-letter': 'official_letter',
  'official-letter': 'official_letter',
  chat: 'other',
  receipt: 'other',
  reply: 'reply',
  'criminal-judgment': 'judgment',
  'wrapped-ruling': 'judgment',
  'divorce-complaint': 'complaint',
  'equity-transfer': 'contract',
  'penalty-notice': 'official_letter',
};

test.each(loadDocuments().filter(({ name }) => name in KINDS))(
  '$name is recognised by its text',
  ({ name, text }) => {
    // No file name is passed, so the text has to be enough.
    expect(classifyDocumentType(text).type).toBe(KINDS[name]);
  },
);

// In the last rows the text scores 20 for a judgment, from 经审理查明 and 本院认为 at 10 each. At that
// score 代理词 in the name gives way to the text, while 起诉状 holds its ground. The row with the
// securities code shows that a disclosure wins even over the name of a judgment.
test.each([
  ['', undefined, 'other', 0.65],
  ['', '民事判决书.docx', 'judgment', 0.98],
  ['服务协议\n请阅读本协议。', undefined, 'other', 0.9],
  ['讯问笔录\n问：姓名？\n答：张三。\n犯罪嫌疑人张三', undefined, 'complaint', undefined],
  ['证券代码：600000  证券简称：某某股份', '民事判决书.pdf', 'contract', undefined],
  ['经审理查明。本院认为。判决如下。', '代理词.docx', 'judgment', undefined],
  ['经审理查明。本院认为。判决如下。', '起诉状.docx', 'complaint', undefined],
])('text %j with file name %s', (text, fileName, type, confidence) => {
  const detection = classifyDocumentType(text, fileName);
  expect(detection.type).toBe(type);
  // Rows with an undefined confidence check the type alone.
  if (confidence) expect(detection.confidence).toBeCloseTo(confidence);
});

// The heading is worth 60 whether it stands there once or twice. The two requests differ in who
// makes them: the first earns 5, the second is only reported and earns nothing.
test('headings count once, requests to a court only when the sentence makes them', () => {
  const once = classifyDocumentType('民事起诉状\n').scores.complaint;
  expect(classifyDocumentType('民事起诉状\n民事起诉状\n').scores.complaint).toBe(once);
  expect(classifyDocumentType('请求贵院及人民法院支持').scores.complaint).toBe(5);
  expect(classifyDocumentType('根据当事人的请求，人民法院支持').scores.complaint).toBe(0);
});

/**
 * Finds nothing. The tests compare the objects themselves, so what a strategy would return does
 * not matter.
 */
const strategy = (name: string) => ({ name, process: () => [] });

test('the router obeys the user, then the classifier when it is sure', () => {
  const legal = strategy('legal');
  const general = strategy('general');
  const strategies = { judgment: legal, default: general };
  const router = new StrategyRouter(strategies);
  const judgment = loadDocuments().find(({ name }) => name === 'judgment')!.text;

  expect(router.selectStrategy(judgment).strategy).toBe(legal);
  // The empty text would be classified as "other", so the judgment can only come from the user's
  // choice.
  expect(router.selectStrategy('', undefined, 'judgment')).toMatchObject({
    strategy: legal,
    detection: { type: 'judgment', confidence: 1 },
  });
  // "screenshot" is not a document type. It ends up with the default strategy just as "other"
  // does, even though the text is plainly a judgment.
  for (const override of ['other', 'screenshot']) {
    expect(router.selectStrategy(judgment, undefined, override)).toMatchObject({
      strategy: general,
      detection: { type: 'other', confidence: 1, scores: { other: 1 } },
    });
  }
  // The computed confidence stops at 0.98, so a threshold of 1 cannot be reached. The type becomes
  // "other", but the confidence that was measured remains visible.
  const unsure = new StrategyRouter(strategies, { docThreshold: 1 }).selectStrategy(judgment);
  expect([unsure.strategy, unsure.detection.type]).toEqual([general, 'other']);
  expect(unsure.detection.confidence).toBeGreaterThan(0.5);
});

test('pages are routed one by one only when that is switched on', () => {
  const legal = strategy('legal');
  const general = strategy('general');
  const router = new StrategyRouter({ judgment: legal, default: general });
  const documents = new Map(loadDocuments().map(({ name, text }) => [name, text]));
  const judgment = documents.get('judgment')!;
  // Page routing is off by default, so even a clear judgment goes to the default strategy.
  expect(router.selectStrategyForPage(judgment, 1).strategy).toBe(general);
  expect(router.analyzeMixedDocument([judgment]).recommendation).toBe('use_default');
  router.updateConfig({ enablePageRouting: true });
  expect(router.getConfig()).toEqual({ docThreshold: 0.75, pageThreshold: 0.6, enablePageRouting: true });
  expect(router.selectStrategyForPage(judgment, 1).strategy).toBe(legal);
  expect(router.analyzeMixedDocument([judgment, judgment]).recommendation).toBe('use_doc_strategy');
  // One page of each type is a tie. The judgment is reported because it comes before the contract
  // in the order of the scores.
  const mixed = router.analyzeMixedDocument([judgment, documents.get('contract')!]);
  expect([mixed.recommendation, mixed.overall.type]).toEqual(['use_page_routing', 'judgment']);
  // The heading gives 60 against 1 for "other", which reaches the cap of 0.98. The page has fewer
  // than 500 characters, so a fifth is taken off, leaving 0.784.
  const short = classifyPageType('民事起诉状\n诉讼请求', 3);
  expect(short.confidence).toBeCloseTo(0.98 * 0.8);
});

test('a strategy that is registered later counts, for "other" as the default', () => {
  const [first, second, third] = ['first', 'second', 'third'].map(strategy);
  const router = new StrategyRouter({ judgment: first, default: first });
  router.registerStrategy('contract', second);
  router.registerStrategy('other', third);
  // "other" is missing from the list because registering it replaces the default strategy.
  expect(router.getRegisteredStrategies()).toEqual(['judgment', 'contract']);
  const selected = ['judgment', 'contract', 'other'].map((type) =>
    router.selectStrategy('', undefined, type),
  );
  expect(selected.map(({ strategy }) => strategy)).toEqual([first, second, third]);
});

test('one endless line is classified', () => {
  // 16 characters repeated 60,000 times make 960,000 without a line break, full of words that open
  // a phrase with a gap. What counts is that the patterns finish in time; any type will do.
  expect(classifyDocumentType('原告被告人民检察院本院请求一二三'.repeat(60_000)).type).toBeTruthy();
});

test('a material route shows the type with its evidence', () => {
  // The empty text leaves "other" as the single candidate, and the image tags come from the file
  // ending and the hint.
  const image = buildMaterialRoute(classifyDocumentType(''), {
    fileName: 'C:\\a\\聊天.PNG',
    hint: 'screenshot',
  });
  expect(image).toMatchObject({
    forced: false,
    hint: 'screenshot',
    hints: { fileKind: 'image', hints: [{ kind: 'file_kind' }, { kind: 'image_scene' }] },
    candidates: [{ type: 'other', score: 1, confidence: 1, reason: '文本特征命中当前主候选' }],
    profile: { materialFamily: 'general_material', mixed: false },
    reason: '主候选由当前文本特征评分决定',
  });
  expect(image.profile.capabilityTags).toEqual(['text_detection', 'image_scene', 'screenshot_hint']);

  // The complaint and the judgment lie close together, so a "mixed" candidate is expected too,
  // with 16, halfway between 20 and 12. Types that score 0 are not listed.
  const scores = { complaint: 20, reply: 0, judgment: 12, contract: 0, official_letter: 0, other: 1 };
  const detection = { type: 'complaint', confidence: 0.6, scores } as const;
  const pdf = buildMaterialRoute(detection, { fileName: '起诉状（合同纠纷）.pdf' });
  expect(pdf.candidates.map(({ type, score }) => [type, score])).toEqual([
    ['complaint', 20],
    ['judgment', 12],
    ['other', 1],
    ['mixed', 16],
  ]);
  expect(pdf.profile.primaryType).toBe('mixed');
  expect(pdf.reason).toBe('主候选由当前文本特征评分决定');
  // The scores are the same, but with the user's choice three candidates are expected instead of
  // four.
  const forced = buildMaterialRoute(detection, { fileName: '起诉状.docx', overrideDocType: 'other' });
  expect(forced.candidates).toHaveLength(3);
  expect(forced.forced).toBe(true);
  expect(forced.hints.userSelectedRoute).toBeUndefined();
});
