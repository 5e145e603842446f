import { describe, expect, test, vi } from 'vitest';
import { ref, shallowRef } from 'vue';
import type { RoleAliasSettings } from '#renderer/review/policy/export-policy.ts';
import { amountDisplayOf } from '../amounts/render-amount.ts';
import { InheritedPseudonymRegistry } from '../decisions/inherited-pseudonyms.ts';
import { entityPseudonymKey } from '../entity-keys.ts';
import type { ReviewEntity } from '../review-entity.ts';
import { buildPseudonymEntries } from './build-entries.ts';
import { newPseudonymEntry, type PseudonymEntry } from './pseudonym-entry.ts';
import { mayShowToken } from './readable-token.ts';
import { withInheritedTokens } from './recompute-entries.ts';
import { sameCanonicalJson } from './review-signature.ts';
import { isRoleTokenOf } from './token-forms.ts';
import {
  createPseudonymBatchState,
  generatePseudonymTokens,
  seedSurnameTokenCounters,
} from './token-generator.ts';
import { type PseudonymScreen, usePseudonymEntries } from './use-pseudonym-entries.ts';

const TYPES: Record<string, string> = {
  i: 'id_card',
  s: 'seal',
  n: 'name_cn',
  o: 'org_name',
  p: 'phone',
  a: 'contract_amount',
};

/** "原告：{n张三}" is a text with one finding. */
function documentOf(marked: string) {
  const entities: ReviewEntity[] = [];
  const documentText = marked.replace(/\{(\w)([^}]+)\}/g, (_, type: string, text: string, at: number) => {
    const startOffset = at - 3 * entities.length;
    entities.push({
      id: String(at),
      type: TYPES[type],
      text,
      startOffset,
      endOffset: startOffset + text.length,
      meta: {},
    });
    return text;
  });
  return { entities, documentText };
}

function reviewOf(marked: string, changes: Partial<PseudonymScreen> = {}) {
  const { entities: found, documentText } = documentOf(marked);
  const entities = shallowRef(found);
  const open = vi.fn(async () => true);
  const toast = { info: vi.fn(() => 'notice'), warning: vi.fn(() => ''), remove: vi.fn() };
  const model = usePseudonymEntries({
    entities,
    visibleEntities: () => entities.value,
    documentText: ref(documentText),
    unifiedMode: ref(false),
    enablePseudonymization: ref(true),
    exportMaskingMode: ref('partial'),
    exportSettings: () => null,
    confirmStore: { open },
    toast,
    setPreviewMode: () => {},
    emit: () => {},
    session: new InheritedPseudonymRegistry(),
    isNamePart: ref(() => false),
    ...changes,
  });
  model.recomputePseudonymEntries();
  const shown = () =>
    entities.value
      .filter(({ deleted }) => !deleted)
      .map(model.lookupPseudonym)
      .join('');
  function setDeleted(index: number, deleted: boolean) {
    entities.value = entities.value.with(index, { ...entities.value[index], deleted });
    model.recomputePseudonymEntries();
  }
  const rename = (key: string, currentValue: string) =>
    model.handlePseudonymEntryUpdate(key, { currentValue, locked: true });
  return { ...model, entities: found, documentText, open, toast, shown, setDeleted, rename };
}

describe('proposed tokens', () => {
  const PARTIES = '原告：{n张三}。被告：{n李四}。被告：{n李五}。{n王六}在场。';
  test.each<[string, Partial<RoleAliasSettings>, string]>([
    [PARTIES, {}, '【原告张某】【被告李某】【李某1】【王某1】'],
    [PARTIES, { styleOverride: 'de_surname' }, '【原告某某】【被告某某】【某某1】【某某2】'],
    [PARTIES, { styleOverride: 'role_token' }, '【原告】【被告甲】【被告乙】【某某1】'],
    [
      PARTIES,
      { styleOverride: 'role_token', numberingOverride: 'digit' },
      '【原告】【被告1】【被告2】【某某1】',
    ],
    [PARTIES, { enabled: false }, ''],
    [
      '原告：{o甲乙有限公司}。原告：{o丙丁有限公司}。{n张三}',
      { tokenMode: 'plain_code' },
      '【原告某公司一】【原告某公司二】【姓名001】',
    ],
    ['被告{n张某}、被告{n张某某}', { styleOverride: 'role_token' }, '【被告甲】【被告乙】'],
    ['原告{n张某}与被告{n张某}', {}, '【原告张某】'],
    ['{n阿里巴}', {}, ''],
    // What stands behind 老 and 小 is the surname, or a given name that another token hides.
    ['{n老费}、{n小褚}、{n老欧阳}、{n费国梁}', {}, '【费某1】【褚某1】【欧阳某1】【费某2】'],
    ['{n李红}、{n小红}', {}, '【李某1】【某某1】'],
    ['{n李国强}、{n老强}', {}, '【李某1】【某某1】'],
  ])('%s with %j', (marked, overrides, tokens) => {
    const { entities, documentText } = documentOf(marked);
    const settings = { enabled: true, tokenMode: 'role_pseudonym' as const, ...overrides };
    const proposed = generatePseudonymTokens(entities, 'judgment', { settings, documentText });
    expect([...new Set(entities.map(entityPseudonymKey))].map((key) => proposed.get(key)).join('')).toBe(
      tokens,
    );
  });

  test('in a batch a person keeps the token, and nobody else gets it', () => {
    const entriesOf = (
      marked: string,
      batchState = createPseudonymBatchState(),
      existing: PseudonymEntry[] = [],
    ) => {
      const { entities, documentText } = documentOf(marked);
      return buildPseudonymEntries(entities, existing, { documentText, batchState });
    };
    const first = entriesOf('原告：{n张三}。原告：{o甲乙有限公司}。{n张五}');
    const batch = createPseudonymBatchState();
    seedSurnameTokenCounters(batch, first);
    const marked = '原告：{n张四}。{n张三}。原告：{o丙丁有限公司}（以下简称{o丙丁}）。{p110}';
    const second = entriesOf(marked, batch);
    expect(second.map(({ currentValue }) => currentValue).join('')).toBe(
      '【张某2】【原告张某】【原告某公司二】【原告某公司二】【联系001】',
    );
    expect(sameCanonicalJson(entriesOf(marked, batch, second), second)).toBe(true);
  });
});

describe('the entries of a review', () => {
  const PHONES = '{p111}，{p222}，{p333}';

  test('a role that the text shows is left out, unless two people would then read alike', () => {
    expect(reviewOf('原告：{n张三}。{n张三}说').shown()).toBe('【张某】【原告张某】');
    expect(reviewOf('原告：{n张三}。被告：{n张四}。').shown()).toBe('【原告张某】【被告张某】');
  });

  test('the list shows what the text has, and a typed role stays', async () => {
    const review = reviewOf('原告：{n欧阳明}。被告：{n张三}。{n张三}说');
    const listed = () => review.pseudonymPanelEntries.value.map(({ currentValue }) => currentValue).join('');
    expect([review.shown(), listed()]).toEqual(['【欧阳某】【张某】【被告张某】', '【欧阳某】【被告张某】']);
    await review.rename('name_cn:欧阳明', '【原告甲某】');
    expect([review.shown(), listed()]).toEqual([
      '【原告甲某】【张某】【被告张某】',
      '【原告甲某】【被告张某】',
    ]);
  });

  test('under the tokens of an earlier review nobody new reads like somebody in it', () => {
    const session = new InheritedPseudonymRegistry();
    const zhang = { key: 'name_cn:张三', canonicalKey: 'name_cn:张三', token: '【张某】' };
    session.set({ schemaVersion: 1, entries: [zhang], reservedTokens: ['【原告张某】'] });
    expect(reviewOf('原告：{n张四}。第三人：{n张三}。', { session }).shown()).toBe('【原告张某2】【张某】');
    expect(reviewOf('被告：{n张五}。', { session }).shown()).toBe('【被告张某】');
  });

  test('a role is not left out where the rest was typed for something else', async () => {
    const review = reviewOf('原告：{n张三}。电话{p111}。');
    await review.rename('phone:111', '【张某】');
    expect(review.shown()).toBe('【原告张某】【张某】');
  });

  test("short names share their full name's token, also under inherited tokens", () => {
    const marked =
      '与{o甲（北京）科技有限公司}（以下简称“{o甲公司}”）、{o乙（上海）科技有限公司}（下称{o乙公司}）';
    expect(reviewOf(marked).shown()).toBe('【机构001】【机构001】【机构002】【机构002】');
    const session = new InheritedPseudonymRegistry();
    session.set({
      schemaVersion: 1,
      entries: [{ key: 'org_name:丙', canonicalKey: 'org_name:丙', token: '【机构007】' }],
    });
    expect(reviewOf(marked, { session }).shown()).toBe('【机构008】【机构008】【机构009】【机构009】');

    const { entities, documentText } = documentOf(marked);
    const listed = new Map(
      buildPseudonymEntries(entities, [], { documentText }).map((entry) => [entry.key, entry]),
    );
    const continued = withInheritedTokens(listed, (own) => session.apply(own));
    expect([...continued.values()].map(({ currentValue }) => currentValue).join('')).toBe(
      '【机构008】【机构008】【机构009】【机构009】',
    );
  });

  const LONG = '成都远方扬帆航运有限公司';
  test.each([
    `{o${LONG}}（统一社会信用代码：91510100MA6XXXXX0K，以下简称“{o远帆公司}”）`,
    `{o${LONG}}（法定代表人{n李明}，下称{o远帆公司}）`,
    `{o${LONG}}（曾用名：成都旧帆商贸有限公司，以下简称“{o远帆公司}”）`,
    `{o${LONG}}（“{o远帆公司}”）`,
    `{o${LONG}}（以下简称“承运人”或“{o远帆公司}”）`,
    `原告{o${LONG}}，以下简称{o远帆公司}，`,
    '{o成都锦川建材有限公司}（以下简称“{o远帆（成都）公司}”）',
    '{o成都锦川精密机械厂}（以下简称“{o锦川厂}”）',
    '{o成都锦川建材有限公司}起诉，{o锦川公司}称',
    '{o成都锦川新型建材有限公司}起诉，{o锦川建材}称',
    '{o成都锦川建材有限公司}、{o锦川建材公司}、{o锦川公司}、{o锦川}、{o成都锦川建材有限公司上海分公司}',
  ])('a company and its short name are one party: %s', (marked) => {
    const { entities, documentText } = documentOf(marked);
    const tokens = new Map(
      buildPseudonymEntries(entities, [], { documentText }).map((entry) => [entry.key, entry.currentValue]),
    );
    const orgs = entities.filter(({ type, text }) => type === 'org_name' && !text.endsWith('分公司'));
    expect(new Set(orgs.map((entity) => tokens.get(entityPseudonymKey(entity)))).size).toBe(1);
  });

  test.each([
    '{o成都锦川建材有限公司}、{o重庆锦川贸易有限公司}、{o锦川公司}',
    '{o成都锦川建材有限公司}、{o锦川集团}、{o锦川有限公司}、{o成都公司}、{o锦川贸易}',
    '{o成都锦川新型建材有限公司}、{o成都锦川环保建材有限公司}、{o锦川建材}',
    '{o成都锦川建材有限公司昆山分公司}、{o重庆远帆贸易有限公司昆山分公司}、{o昆山分公司}、{o锦川上海分公司}',
    '{o成都锦川建材有限公司上海分公司}、{o锦川公司}',
    '{o北京大学}、{o北京大学第一医院}、{o中国银行}、{o中国银行保险监督管理委员会}',
    '{o甲乙有限公司}（“{o放心企业}”称号）、{o丙丁有限公司}，{o放心公司}',
  ])('companies that may be two stay two: %s', (marked) => {
    const tokens = reviewOf(marked)
      .shown()
      .match(/【.+?】/g);
    expect(new Set(tokens).size).toBe(marked.split('{').length - 1);
  });

  test('a given name shares the token of the whole one, unless it may be somebody else’s', () => {
    for (const marked of ['{n宋知礼}到场，{n知礼}签字', '{n董明远}到场，{n明远}签字'])
      expect(reviewOf(marked).shown()).toMatch(/^(【.+】)\1$/);
    for (const marked of ['{n李安宁}、{n安宁}', '{n李江涛}、{n江涛}', '{n宋知礼}、{n陈知礼}、{n知礼}']) {
      const tokens = reviewOf(marked)
        .shown()
        .match(/【.+?】/g);
      expect(new Set(tokens).size).toBe(tokens?.length);
    }
  });

  test('one text that was taken for a person and for a company has one token, and so has what is short for it', () => {
    expect(reviewOf('{n王丽华}到场，{o王丽华}签字').shown()).toMatch(/^(【王.+】)\1$/);
    expect(reviewOf('{o宋知礼}、{n宋知礼}、{n知礼}、{o知礼}').shown()).toMatch(/^(【.+】)\1{3}$/);
    expect(reviewOf('{n华信}、{o华信贸易有限公司}（以下简称“{o华信}”）').shown()).toBe(
      '【机构001】【机构001】【机构001】',
    );
  });

  test('a token does not tell what the one of the whole name hides', () => {
    expect(reviewOf('{n李文华}、{n文华}、{n文静}').shown()).toMatch(/^【李某.*】【某某.】【文某.】$/);
    const isNamePart = ref((key: string) => key === '文静');
    expect(reviewOf('{n文静}、{n文达}', { isNamePart }).shown()).toBe('【某某1】【文某1】');
    // The whole name of 小强 turns up in a later document.
    const nickname = documentOf('{n小强}').entities;
    const [first] = buildPseudonymEntries(nickname);
    const [later] = buildPseudonymEntries(nickname, [first], { isNamePart: (key) => key === '强' });
    expect([first, later].map(({ currentValue }) => currentValue)).toEqual(['【强某1】', '【某某1】']);
    // In its own document: 王小明 is no 【小某】.
    const known = buildPseudonymEntries(documentOf('{n小明}').entities);
    const both = buildPseudonymEntries(documentOf('{n小明}、{n王小明}').entities, known);
    expect(both.map(({ currentValue }) => currentValue)).toEqual(['【王某1】', '【王某1】']);
  });

  test.each([
    '{o华信贸易有限公司}（以下简称“{o华\n信}”）起诉，{o华信}称',
    '{o华信贸易有限公司}\n（以下\n简称“{o华信}”）起诉，{o华\n信}称',
    '原告{o华信贸\n易有限公司}（以下简称“{o华信}”）起诉',
  ])('a short name follows its company where a line of a PDF ends: %j', (marked) => {
    expect(
      new Set(
        reviewOf(marked)
          .shown()
          .match(/【[^】]+】/g),
      ),
    ).toEqual(new Set(['【机构001】']));
  });

  test('renumbering never hands out a token that the user gave to another', async () => {
    const review = reviewOf(PHONES);
    review.setDeleted(0, true);
    await review.rename('phone:222', '座机');
    await review.rename('phone:333', '【联系001】');
    review.setDeleted(0, false);
    expect(review.shown()).toBe('【联系002】座机【联系001】');
    expect(review.open).not.toHaveBeenCalled();
  });

  test('a token is shared only after a question; then it changes for both, until the reset', async () => {
    const review = reviewOf(PHONES);
    review.open.mockResolvedValueOnce(false);
    await review.rename('phone:333', '【联系002】');
    expect(review.shown()).toBe('【联系001】【联系002】【联系003】');
    await review.rename('phone:333', '【联系002】');
    review.setDeleted(0, true);
    expect(review.shown()).toBe('【联系002】【联系002】');
    await review.rename('phone:222', '座机');
    expect(review.shown()).toBe('座机座机');
    review.handlePseudonymResetAll();
    review.recomputePseudonymEntries();
    expect(review.shown()).toBe('【联系001】【联系002】');
    expect(new Set(review.draftPseudonymEntries().map(({ subjectId }) => subjectId)).size).toBe(3);
  });

  test('a draft comes back as it was saved', () => {
    const marked = `${PHONES}，{o北京甲乙有限公司}（简称{o甲乙}）`;
    const saved = reviewOf(marked);
    saved.applyPvMerge(['phone:222', 'phone:111'], '【联系001】');
    saved.recomputePseudonymEntries();
    expect(saved.shown()).toBe('【联系001】【联系001】【联系003】【机构001】【机构001】');
    const opened = reviewOf(marked);
    opened.loadPseudonymEntries(JSON.parse(JSON.stringify(saved.draftPseudonymEntries())));
    opened.recomputePseudonymEntries({ restoreSaved: true });
    expect(opened.draftPseudonymEntries()).toEqual(saved.draftPseudonymEntries());
  });

  test('a saved number gives way to a role token, and is not given to a new finding', () => {
    const review = reviewOf('{n张三}，{p111}，{p222}');
    review.loadPseudonymEntries([
      newPseudonymEntry('name_cn:张三', '【姓名001】', 1),
      newPseudonymEntry('phone:222', '【联系001】', 1),
    ]);
    review.recomputePseudonymEntries({ restoreSaved: true });
    expect(review.shown()).toBe('【张某1】【联系002】【联系001】');
  });

  test('what has left stays with its owner, also while the finding is gone; new findings get the next free one', () => {
    const left: [string, string][] = [];
    const review = reviewOf('{n李雨晴}、{n李小明}、{n李大山}，{p111}，{p222}，{p333}', {
      issued: () => left,
    });
    for (const index of [0, 3]) review.setDeleted(index, true);
    expect(review.shown()).toBe('【李某1】【李某2】【联系001】【联系002】');
    left.push(['name_cn:李小明', '【李某1】'], ['name_cn:李大山', '【李某2】']);
    left.push(['phone:222', '【联系001】'], ['phone:333', '【联系002】']);
    review.setDeleted(4, true);
    for (const index of [0, 3]) review.setDeleted(index, false);
    expect(review.shown()).toBe('【李某3】【李某1】【李某2】【联系003】【联系002】');
    review.setDeleted(4, false);
    review.handlePseudonymResetAll();
    review.recomputePseudonymEntries();
    expect(review.shown()).toBe('【李某3】【李某1】【李某2】【联系003】【联系001】【联系002】');
  });

  test('a shortened token that has left is not given to another either', () => {
    const issued = () => [['name_cn:张三', '【张某】']] as const;
    const marked = '原告：{n张三}。被告：{n张四}。';
    const review = reviewOf(marked, { issued });
    expect(review.shown()).toBe('【张某】【被告张某】');
    review.setDeleted(0, true);
    expect(review.shown()).toBe('【被告张某】');
  });

  test.each([
    ['电话【联系001】，新号{p111}', '【联系002】'],
    ['电话[联系 ００１]，（联系002），新号{p111}', '【联系003】'],
    ['【张某1】与{n张三}', '【张某2】'],
    ['原告【张某】。原告：{n张三}。', '【原告张某】'],
  ])('tokens that stand in the text are left out: %s', (marked, shown) => {
    const session = new InheritedPseudonymRegistry();
    expect(reviewOf(marked, { session }).shown()).toBe(shown);
    const { entities, documentText } = documentOf(marked);
    if (entities[0].type === 'phone')
      expect(buildPseudonymEntries(entities, [], { documentText })[0].currentValue).toBe(shown);
  });

  test('a typed word gets brackets, and what the text has anyway or has left for another is asked about', async () => {
    const documentText = '原告{n张三}诉被告{n李四}，原告请求。【被告】';
    const countReadable = async (text: string) => documentText.split(text).length - 1;
    const issued = () => [['name_cn:王五', '证人甲']] as const;
    const review = reviewOf(documentText, { countReadable, issued });
    await review.rename('name_cn:张三', '原告');
    expect(review.open).not.toHaveBeenCalled();
    await review.rename('name_cn:李四', '被告');
    expect(review.shown()).toBe('【原告】【被告2】');
    await review.rename('name_cn:张三', '证人甲');
    expect(review.open).toHaveBeenLastCalledWith(
      expect.objectContaining({ title: '该假名已用于导出的文件' }),
    );
    expect(review.shown()).toBe('【证人甲】【被告2】');
    review.open.mockResolvedValueOnce(false);
    await review.rename('name_cn:张三', '被告');
    expect(review.shown()).toBe('【证人甲】【被告2】');
  });

  test('what was never shown or has changed since is shown first, and old tokens need a choice', async () => {
    expect(reviewOf('').ensurePseudonymReviewApproval()).toBe(true);
    const review = reviewOf(PHONES);
    const approvals = () => [review.ensurePseudonymReviewApproval(), review.ensurePseudonymReviewApproval()];
    // Nobody has seen them yet.
    expect(approvals()).toEqual([false, true]);
    review.recomputePseudonymEntries();
    expect(approvals()).toEqual([true, true]);
    review.setDeleted(1, true);
    expect(approvals()).toEqual([false, true]);
    expect(review.toast.remove).toHaveBeenCalledWith('notice');

    review.loadPseudonymEntries(
      ['甲', '乙'].map((token) => ({ ...newPseudonymEntry('phone:111', token, 1), locked: true })),
    );
    review.recomputePseudonymEntries({ restoreSaved: true });
    expect(approvals()).toEqual([false, false]);
    expect(review.toast.warning).toHaveBeenCalledWith(expect.stringContaining('不同的人工假名'));
    await review.rename('phone:111', '乙');
    expect(approvals()).toEqual([false, true]);
  });

  test.each([
    ['code', 'pseudonym', '【张某1】【金额001】【金额001】'],
    ['semantic', 'pseudonym', '【张某1】100万～1000万元（区间）********'],
    ['code', 'amount_fuzz', '【张某1】约500万元********'],
    ['code', 'partial_star', `张*${'*'.repeat(16)}`],
  ] as const)('in the %s tier %s shows a name and two amounts as %s', (mode, action, shown) => {
    const display = amountDisplayOf({ pseudonym: { amountTier: { mode } } });
    const review = reviewOf('{n张三}欠{a468万元}，不超过{a468万元}', { amountDisplay: () => display });
    review.previewRuleMode.value = 'selective-pseudo';
    for (const type of ['name_cn', 'contract_amount']) review.handlePseudonymTypeActionUpdate(type, action);
    expect(review.shown()).toBe(shown);
  });
});

test.each([
  [true, ''],
  [false, '【张某1】'],
])('masks without a text are painted over pages (%s), and are pseudonyms in a text', (paintsMasks, shown) => {
  const review = reviewOf('{n张三}欠款', { paintsMasks });
  review.pseudonymTypeActions.value = { name_cn: 'mask' };
  review.previewRuleMode.value = 'selective-pseudo';
  expect(review.shown()).toBe(shown);
  review.recomputePseudonymEntries({ restoreSaved: true });
  expect(review.shown()).toBe(shown);
});

test('who keeps a token that shows a name is asked once, for the document and for the project', async () => {
  const open = vi.fn(async () => true);
  const ask = () => mayShowToken('张三丰', ['name_cn:张三'], { open });
  expect([await ask(), await ask()]).toEqual([true, true]);
  expect(open).toHaveBeenCalledTimes(1);
  await ask();
  expect(open).toHaveBeenCalledTimes(2);
});

test.each([
  ['{n阿卜杜拉·买买提}、{n阿卜杜拉•买买提}、{n阿卜杜拉买买提}', 1],
  ['{nJohn Smith}、{nJOHN SMITH}、{nJohn Smythe}', 2],
  ['{i11010119900307123x}、{i11010119900307123X}', 1],
  ['{n歐陽建國}、{n欧阳建国}、{n歐陽建業}', 2],
  ['{n王昇}、{n王升}、{n於明}、{n于明}', 4],
  ['{nJohn Smith}、{nSmith}、{nJohn}、{nSmythe}', 2],
  ['{nNathan Zhang}、{nNathan}、{nZhang}', 2],
  ['{n约翰·史密斯}、{n约翰}、{n史密斯}', 2],
  ['{n约翰‧史密斯}、{n约翰}', 1],
  ['{o江苏省苏州市虎丘区人民法院}、{o苏州市虎丘区人民法院}、{o江苏省高级人民法院}', 2],
  ['{oMarlow Trading Ltd}、{oMARLOW TRADING LTD}、{oMarlowe Trading Ltd}', 2],
  ['{o浙江省智慧城市科技公司}、{o江苏省智慧城市科技公司}、{o浙江省中山医院}、{o江苏省中山医院}', 4],
  ['{o成都锦川建材有限公司昆山分公司}、{o锦川昆山分公司}、{o昆山分公司}、{o贵司昆山分公司}、{o锦川公司}', 2],
  ['{p+86 138-0013-8000}、{p13800138000}、{p+86 10 62345678}、{p(010)62345678}', 2],
  ['{p(0571)88886666转802}、{p0571 8888 6666-802}、{p0571-88886666 ext.802}、{p0571-88886666}', 2],
])('one person or number in several spellings has one token: %s', (marked, count) => {
  const tokens = reviewOf(marked)
    .shown()
    .match(/【.+?】/g);
  expect(new Set(tokens).size).toBe(count);
});

test('a phone number has one token, however it is written', () => {
  const review = reviewOf('{p138-0013-8000}、{p13800138000}、{p010-62345678}');
  expect(review.shown()).toBe('【联系001】【联系001】【联系002】');
  // Drafts from before kept one for each form.
  const saved = ['phone:138-0013-8000', 'phone:13800138000'];
  review.loadPseudonymEntries(saved.map((key, at) => newPseudonymEntry(key, `【联系00${at + 1}】`, 1)));
  review.recomputePseudonymEntries({ restoreSaved: true });
  expect(review.shown()).toBe('【联系002】【联系002】【联系003】');
});

test('a name in traditional characters keeps what an earlier version has given out for it', () => {
  const saved = [
    ['name_cn:歐陽建國', '【歐某1】'],
    ['name_cn:欧阳建国', '【欧阳某1】'],
  ] as const;
  const reopened = (marked: string) => {
    const review = reviewOf(marked, { issued: () => saved });
    review.loadPseudonymEntries(saved.map(([key, token]) => newPseudonymEntry(key, token, 1)));
    review.recomputePseudonymEntries({ restoreSaved: true });
    return review.shown();
  };
  expect(reopened('{n歐陽建國}、{n王六}')).toBe('【歐某1】【王某1】');
  expect(reopened('{n欧阳建国}、{n王六}')).toBe('【欧阳某1】【王某1】');
  expect(reopened('{n歐陽建國}、{n欧阳建国}、{n歐文}')).toBe('【欧阳某1】【欧阳某1】【歐某2】');
});

test('a number does not change with each opening because a better token is taken', () => {
  const review = reviewOf('{n顾明远}、{n李小明}');
  review.loadPseudonymEntries([
    newPseudonymEntry('name_cn:顾明远', '【姓名001】', 1),
    { ...newPseudonymEntry('name_cn:李小明', '【顾某1】', 1), locked: true },
  ]);
  review.recomputePseudonymEntries({ restoreSaved: true });
  expect(review.shown()).toBe('【姓名001】【顾某1】');
});

test('sums that have left with numbers get them back after ranges', () => {
  const left: [string, string][] = [];
  const amountDisplay = ref(amountDisplayOf());
  const screen = { issued: () => left, amountDisplay: () => amountDisplay.value };
  const review = reviewOf('{a468万元}、{a500万元}、{a620万元}', screen);
  const numbers = review.draftPseudonymEntries();
  const leave = () => {
    for (const { key, autoValue } of review.draftPseudonymEntries()) left.push([key, autoValue]);
  };
  leave();
  amountDisplay.value = { ...amountDisplay.value, tierMode: 'semantic' };
  review.recomputePseudonymEntries();
  expect(review.shown()).toBe('100万～1000万元（区间）'.repeat(3));
  leave();
  amountDisplay.value = amountDisplayOf();
  review.recomputePseudonymEntries();
  expect(review.draftPseudonymEntries()).toEqual(numbers);
});

test('a seal is numbered as a seal', () => {
  expect(reviewOf('{s印章}').shown()).toBe('【印章001】');
});

test('the tokens of a role are told by their label and number', () => {
  const tokens = [
    '【原告】',
    '【原告2】',
    '【原告乙】',
    '【原告十二】',
    '【原告张某】',
    '【原告甲乙】',
    '原告',
  ];
  expect(tokens.filter((token) => isRoleTokenOf(token, '原告'))).toEqual(tokens.slice(0, 4));
});
