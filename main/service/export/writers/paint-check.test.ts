/*
 * Tests how confirmed texts are looked for again once masks exist: on painted PDF pages through
 * checkPaint, and in plain text through maskTextCopy and withUnmarkedPlaces. The page tests lay
 * characters on a grid of ten points, hand findOpen the painted boxes and compare what it still
 * wants covered. The text tests compare the written copy or the places to mark. Expected boxes and
 * offsets are counted from the literals, so a changed sentence can move them.
 */
import { expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { maskTextCopy, withUnmarkedPlaces } from './confirmed-texts.ts';
import { checkPaint } from './paint-check.ts';
import type { ApplyTask } from './task.ts';

const SIZE = { width: 600, height: 800 };
const at = (x: number, width: number, more: Partial<PageBox> = {}): PageBox => ({
  ...{ x, y: 100, width, height: 10 },
  ...more,
});

/** Each character is ten points wide. */
function lineOf(text: string, index: number): CanonicalSidecarUnit {
  const rect = { x: 0, y: 100 + 20 * index, width: 10 * text.length, height: 10 };
  return {
    unitId: `u${index}`,
    order: index,
    text,
    kind: 'pdf_text_block',
    sourceRegion: 'body',
    globalStart: 0,
    globalEnd: text.length,
    pageNumber: 1,
    structure: { pdf: { advanceRuns: [[text.length, 10]] } },
    quality: { source: 'native_text' },
    anchors: [{ anchorId: '', status: 'ok', coordinateSpace: 'pdf_text', rects: [rect] }],
  };
}

/**
 * The page has the measure of SIZE, so findOpen scales by 1 and its boxes can be compared with
 * those of `at` directly.
 */
const documentOf = (...texts: string[]): CanonicalDocumentSidecar => ({
  schemaVersion: '1',
  fileType: 'pdf',
  text: texts.join('\n'),
  units: texts.map(lineOf),
  pages: [{ pageId: '1', pageNumber: 1, assetType: '', coordinateSpace: '', ...SIZE }],
  extractionMeta: { builtAt: '', builderVersion: '', adapter: '', sourceContracts: [] },
});

const finding = (original: string, masked = '***', type = 'name_cn'): PIIMatch => ({
  ...{ type, original, masked, confidence: 1, meta: {} },
  position: { start: 0, end: 0 },
});

const taskWith = (keptMatches: PIIMatch[] = []) => ({ request: { keptMatches } }) as unknown as ApplyTask;

// The columns are texts, painted boxes, boxes left readable, expected open boxes and expected
// addedMasks. In the first row the name takes x 20 to 50 and the mask ends at 40, so the points
// tested in the third character, 42 and 48, are bare. The whole name comes back, but it isn't
// counted as added, because the mask already holds the centre of a character.
it.each<[string, string[], PageBox[], PageBox[], PageBox[], number | undefined]>([
  ['a mask that ends too early', ['原告李敏霞诉称'], [at(20, 20)], [], [at(20, 30)], undefined],
  [
    'a seal whose edge leaves a corner',
    ['原告李敏霞诉称'],
    [at(20, 30, { shape: 'circle' })],
    [],
    [at(20, 30)],
    undefined,
  ],
  ['a place without a mask', ['李敏霞付款', '告知李敏霞'], [at(0, 30)], [], [at(20, 30, { y: 120 })], 1],
  [
    'a place that the user left readable',
    ['李敏霞付款', '告知李敏霞'],
    [at(0, 30)],
    [at(20, 30, { y: 120 })],
    [],
    undefined,
  ],
  [
    'a mask that is lower than its line',
    ['李敏霞付款'],
    [at(0, 30, { y: 103, height: 4 })],
    [],
    [at(0, 30)],
    undefined,
  ],
  [
    'a mask below the heads of its characters',
    ['李敏霞付款'],
    [at(0, 30, { y: 102 })],
    [],
    [at(0, 30)],
    undefined,
  ],
  ['masks that cover all', ['原告李敏霞诉称'], [at(20, 12), at(31, 20)], [], [], undefined],
])('paints over what is open: %s', async (_, texts, painted, kept, open, addedMasks) => {
  const check = await checkPaint(taskWith(), documentOf(...texts), [finding('李敏霞')], () => kept);
  // The upper points of a character lie 0.45 of its height above the middle, here at y 100.5. So a
  // mask from y 102 leaves it open, and a circle 30 wide misses the outer corners of the name.
  expect(check.findOpen(1, SIZE, painted)).toEqual(open);
  // `result` is put together when it is read, so findOpen has to run first.
  expect(check.result.addedMasks).toBe(addedMasks);
});

it('paints over the heads of recognised characters too', async () => {
  const document = documentOf('李敏霞付款');
  const charBoxes = [...'李敏霞付款'].map((char, index) => ({ char, bbox: cornersOf(at(10 * index, 10)) }));
  // `structure.pdf` stays set, so findOpen takes these boxes as exact too and tests the heads at y
  // 100.5.
  Object.assign(document.units[0], { quality: { source: 'ocr' }, structure: { pdf: { charBoxes } } });
  const check = await checkPaint(taskWith(), document, [finding('李敏霞')], () => []);
  expect(check.findOpen(1, SIZE, [at(0, 30, { y: 102 })])).toEqual([at(0, 30)]);
  expect(check.findOpen(1, SIZE, [at(0, 30)])).toEqual([]);
});

it('paints over both parts of a text that a page end divides, each on its own page', async () => {
  const [first, second] = documentOf('证人李敏', '霞到庭').units;
  // The name runs over the line break: two characters end the first unit and one begins the
  // second. The second line keeps y 120 on its new page, because lineOf placed it by its index.
  const document = { ...documentOf(), units: [first, { ...second, pageNumber: 2 }] };
  document.pages = [1, 2].map((pageNumber) => ({ ...documentOf().pages![0], pageNumber }));
  const check = await checkPaint(taskWith(), document, [finding('李敏霞')], () => []);
  const open = [1, 2].map((page) => check.findOpen(page, SIZE, []));
  expect(open).toEqual([[at(20, 20)], [at(0, 10, { y: 120 })]]);
});

// Without a document the flag depends on whether the matches hold a text to look for, which a seal
// doesn't. In the last row the two scales are 800/600 and 600/800, a ratio of about 1.78 against a
// tolerance of 0.02, so findOpen compares nothing and sets the flag itself.
it.each<[string, CanonicalDocumentSidecar | undefined, PIIMatch[], true | undefined]>([
  ['nobody knows what stands on the pages', undefined, [finding('李敏霞')], true],
  ['there are no texts to look for', undefined, [finding('印章', '█', 'seal')], undefined],
  ['the page was read in other proportions', documentOf('李敏霞付款'), [finding('李敏霞')], true],
])('says that the masks are unchecked where %s', async (_, document, matches, hasUncheckedMasks) => {
  const check = await checkPaint(taskWith(), document, matches, () => []);
  expect(check.findOpen(1, { width: 800, height: 600 }, [])).toEqual([]);
  expect(check.result.hasUncheckedMasks).toBe(hasUncheckedMasks);
});

it('masks what a text copy still shows, and counts it where some places may show it', async () => {
  const matches = [finding('李敏霞', '李**'), finding('华辰公司', '华辰**', 'org_name')];
  const text = '李敏\n霞与华辰公司，李敏霞';
  expect(await maskTextCopy(taskWith(), text, matches)).toEqual({
    text: '李**与华辰**，李**',
    unmaskedFindings: [],
  });
  // The kept finding has an empty position, so it can't tell which place was meant: both stay
  // readable, and they are reported with a count of 1.
  expect(await maskTextCopy(taskWith([finding('李敏霞')]), text, matches)).toEqual({
    text: '李敏\n霞与华辰**，李敏霞',
    unmaskedFindings: [{ type: 'name_cn', text: '李敏霞', place: 'body', count: 1 }],
  });
});

it('masks in a text copy how else it writes a text, but no word that only sounds the same', async () => {
  const own = (text: string): PIIMatch => ({ ...finding(text, '*', 'other'), meta: { manual: true } });
  const { text } = await maskTextCopy(taskWith(), 'ACME及Acme与May，付款 may 延期', [
    own('ACME'),
    own('May'),
  ]);
  expect(text).toBe('*及*与*，付款 may 延期');
});

it('masks a company in a text copy whole, whose name begins with a person that is masked too', async () => {
  const matches = [finding('李敏霞', '【姓名001】'), finding('李敏霞公司', '【公司001】', 'org_name')];
  const { text } = await maskTextCopy(taskWith(), '委托李敏霞公司付款，李敏霞签收', matches);
  expect(text).toBe('委托【公司001】付款，【姓名001】签收');
});

it('masks a longer text whole, whatever stands within it or goes on behind it', async () => {
  const own = { manual: true };
  const company = { ...finding('青岛李敏霞海鲜店', '甲', 'org_name'), meta: own };
  // The last finding shares three characters with the end of the company. The company is masked
  // whole, and the one character left over behind it still gets 乙.
  const matches = [finding('李敏霞', '李某'), company, { ...finding('海鲜店王', '乙', 'other'), meta: own }];
  const written = await maskTextCopy(taskWith(), '由青岛李敏霞海鲜店付款，青岛李敏霞海鲜店王经理', matches);
  expect(written.text).toBe('由甲付款，甲乙经理');
});

it('marks a text also where another one reaches into it', async () => {
  const text = '李敏霞到庭，告知周建国、李敏霞到场';
  // The selection ends at 14, inside the name that stands at 12 to 15. Without a mark of its own
  // there, the name would keep its last character readable.
  const selected = { ...finding('周建国、李敏'), meta: { manual: true }, position: { start: 8, end: 14 } };
  const name = { ...finding('李敏霞'), position: { start: 0, end: 3 } };
  for (const matches of [
    [name, selected],
    [selected, name],
  ]) {
    const marked = await withUnmarkedPlaces(taskWith(), text, matches);
    expect(marked.slice(2).map(({ position }) => position.start)).toEqual([12]);
  }
});

it('marks a text whole where a shorter one has a part of it, as the paint does', async () => {
  const text = '青禾云创签收。系统整合青禾云创数据集成方案，青禾负责。';
  const at = (original: string, start: number): PIIMatch => ({
    ...finding(original, '某', 'org_name'),
    position: { start, end: start + original.length },
  });
  // The short mark at 11 covers two of four characters, so 13 to 15 would stay bare without the
  // added span.
  const marked = await withUnmarkedPlaces(taskWith(), text, [
    at('青禾云创', 0),
    at('青禾', 11),
    at('青禾', 22),
  ]);
  expect(marked.slice(3).map(({ position }) => position)).toEqual([{ start: 11, end: 15 }]);
});

it('marks the other places of a text before a copy is made, but not those that stay readable', async () => {
  const text = '李敏霞付款，告知李敏霞到场，李敏霞签收';
  const at = (original: string, from = 0): PIIMatch => {
    const start = text.indexOf(original, from);
    return { ...finding(original), position: { start, end: start + original.length } };
  };
  const matches = [at('李敏霞'), at('霞到场')];
  const spansOf = async (kept: PIIMatch[]) =>
    (await withUnmarkedPlaces(taskWith(kept), text, matches)).map(({ position }) => position.start);
  expect(await spansOf([])).toEqual([0, 10, 8, 14]);
  // The search from 12 finds the place at 14, so only that one drops out.
  expect(await spansOf([at('李敏霞', 12)])).toEqual([0, 10, 8]);
  // Nobody knows which of them the user left.
  expect(await spansOf([finding('李敏霞')])).toEqual([0, 10]);
});
