/*
 * Drives the project-wide pseudonym store through small strings that stand for the findings of a
 * document. A string goes through `findings` into `registerFileEntities`, and the tokens are read
 * back per document with `shown` or per entity with `rows`. The helpers share the one `project`
 * variable, which gets a fresh store before each test, so the numbers in the expected tokens count
 * from the registrations of that test alone. Many tests register the same documents in several
 * orders or twice, because a token must depend neither on the order of arrival nor on a repeated
 * call.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { watchEffect } from 'vue';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import { newPseudonymEntry, type PseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import type { ProjectModeSnapshot } from '#shared/workspace/pseudonyms.ts';
import { useProjectModeStore } from './project-mode.ts';

/**
 * The first letter of a written finding selects its type. The type is not always the prefix of the
 * key: `n` gives type `name`, but its keys read `name_cn:张三`.
 */
const TYPES: Record<string, string> = {
  p: 'phone',
  o: 'org_name',
  n: 'name',
  a: 'contract_amount',
  s: 'seal',
};

/** "p110 n张三" are two findings, and "o甲乙=甲乙有限公司" one with its full name. */
function findings(texts: string): IncomingEntity[] {
  // An empty string yields no findings, since the empty part is filtered out.
  return texts
    .split(' ')
    .filter(Boolean)
    .map((written, index) => {
      // Without "=" the full name is undefined, so the finding defines no short name. With it,
      // "o甲乙=甲乙有限公司" is one finding with the text 甲乙, and the full name is no finding of its own.
      const [text, fullName] = written.slice(1).split('=');
      return { type: TYPES[written[0]], text, startOffset: index * 100, meta: { fullName } };
    });
}

/**
 * Builds the key as the store does, so that tests need not know how a text is normalised. Of
 * several findings it takes the first.
 */
const findingKey = (written: string) => entityPseudonymKey(findings(written)[0]);

/**
 * The helpers read this variable when they are called, so they reach the store of the running
 * test.
 */
let project: ReturnType<typeof useProjectModeStore>;

/**
 * Registering an id again replaces what that document had before; it does not add to it.
 */
const register = (id: string, texts: string) =>
  project.registerFileEntities(id, `${id}.docx`, findings(texts));
/**
 * The findings are passed again because entries are built from the argument. An id that was never
 * registered works too and shows what a new document would get.
 */
const shown = (id: string, texts: string) =>
  project.buildPseudonymEntriesForFile(id, findings(texts)).map(({ currentValue }) => currentValue);
/**
 * One line per row, such as "110 【联系001】 3". An entity whose documents show different tokens has
 * several rows.
 */
const rows = () =>
  project.allProjectEntities.map(
    ({ displayText, token, totalOccurrences }) => `${displayText} ${token} ${totalOccurrences}`,
  );

// The new Pinia must be active before the store is requested, or the store of the previous test
// would come back with its numbers.
beforeEach(() => {
  setActivePinia(createPinia());
  project = useProjectModeStore();
});
// The registry lives outside Pinia, so a fresh store alone would still inherit the entries that a
// test has set.
afterEach(() => inheritedPseudonymRegistry.set(null));

describe('registration', () => {
  test('an entity has one token in all documents, and only what changed is reported', () => {
    // 110 occurs twice but is reported once: the keys are distinct.
    expect(register('d1', 'p110 p110 p120')).toEqual({
      changed: true,
      changedKeys: ['phone:110', 'phone:120'],
    });
    // 110 now counts two occurrences in d1 and one in d2, hence 3 in the row.
    register('d2', 'p110');
    expect(rows()).toEqual(['110 【联系001】 3', '120 【联系002】 1']);
    expect(shown('d2', 'p110')).toEqual(['【联系001】']);
    // Identical findings must report nothing, or each repeated registration would refresh the
    // views.
    expect(register('d1', 'p110 p110 p120')).toEqual({ changed: false, changedKeys: [] });
    // 120 has gone, 110 has dropped from two occurrences to one and 130 is new, so all three count
    // as changed.
    expect(register('d1', 'p110 p130').changedKeys).toEqual(['phone:120', 'phone:110', 'phone:130']);
    // Only the file name differs here, yet both keys are reported, because the occurrences of an
    // entity carry the name of their file.
    expect(project.registerFileEntities('d1', '新.docx', findings('p110 p130')).changedKeys).toHaveLength(2);

    // What d1 alone contributed disappears, while 110 keeps its number through d2.
    project.unregisterFile('d1');
    expect(rows()).toEqual(['110 【联系001】 1']);
  });

  test('rejected findings have no entry, but their names stay taken', () => {
    // 张三 is rejected but still uses up the first number of the surname 张, so 张四 becomes 【张某2】 and
    // not 【张某1】.
    const [rejected, ...others] = findings('n张三 n张四');
    project.registerFileEntities('d1', 'd1.docx', [{ ...rejected, deleted: true }, ...others]);
    expect(rows()).toEqual(['张四 【张某2】 1']);
  });

  test('a short name follows the full name of its own document', () => {
    // The definition joins both texts into one row, with the full name in front and the
    // occurrences of both added up.
    register('d1', 'o甲乙=甲乙有限公司 o甲乙有限公司');
    const [token] = shown('d1', 'o甲乙有限公司');
    expect(rows()).toEqual([`甲乙有限公司 / 甲乙 ${token} 2`]);
    // The same key `org_name:甲乙` now means another company in d2. The project-wide mapping cannot
    // tell the two apart, so the token has to be looked up with the document.
    register('d2', 'o甲乙=甲乙贸易有限公司');
    const [other] = shown('d2', 'o甲乙=甲乙贸易有限公司');
    expect(other).not.toBe(token);
    expect(project.getTokenForFile('org_name:甲乙', 'd2')).toBe(other);
    // d2 contains just the short name, but its occurrence is counted for the full name that it
    // stands for.
    expect(project.getFileOccurrencesForKey('org_name:甲乙贸易有限公司')).toHaveLength(1);

    // Without a definition it may be either.
    register('d1', 'o甲乙 o甲乙有限公司 o甲乙贸易有限公司');
    // The definition in d2 settles the short name for d2 only. In d1 two full names fit it, so the
    // three texts keep three tokens.
    register('d2', 'o甲乙=甲乙贸易有限公司 p110');
    expect(new Set(shown('d1', 'o甲乙 o甲乙有限公司 o甲乙贸易有限公司')).size).toBe(3);
  });

  test('a name that another document hides within a longer one shows nothing of itself', () => {
    // Alone, 文 is read as the surname and may appear in the token.
    register('d1', 'n文华');
    expect(shown('d1', 'n文华')).toEqual(['【文某1】']);
    // Beside 李文华 the same two characters may be a given name, and 【文某1】 would then reveal a part
    // of it. The token falls back to a neutral number, even in the document that was registered
    // first.
    register('d2', 'n李文华');
    expect(shown('d1', 'n文华')).toEqual(['【姓名001】']);
  });

  test('王小明 is no 【小某】, unless 小明 has left as one', () => {
    // Pairs of key and token with which the document has already been handed out.
    const issued = [['name_cn:小明', '【小某1】']] as const;
    // With nothing issued, 小明 joins the longer name and both show the surname 王. Once 【小某1】 has
    // left it is fixed, so the longer name follows the short one instead.
    for (const [left, token] of [
      [[], '【王某1】'],
      [issued, '【小某1】'],
    ] as const) {
      // Without the reset the second round would start with the tokens of the first.
      project.reset();
      register('d1', 'n小明');
      project.registerFileEntities('d1', 'd1.docx', findings('n小明 n王小明'), { issued: left });
      expect(shown('d1', 'n小明 n王小明')).toEqual([token, token]);
    }
  });

  test('a given name follows the whole one of another document, whichever comes first', () => {
    // 知礼 is found as a person and as an organisation. d2 has both readings, which lets the
    // organisation finding in d4 follow the person too.
    const texts = { d1: 'n宋知礼', d2: 'o知礼 n知礼', d4: 'o知礼' };
    const tokens = () => Object.entries(texts).flatMap(([id, text]) => shown(id, text));
    // All documents leave before the first one returns, so that each order starts without the
    // others. Removing an id that is not registered is harmless, as the first call shows.
    const registered = (ids: (keyof typeof texts)[]) => {
      for (const id of ids) project.unregisterFile(id);
      for (const id of ids) register(id, texts[id]);
      return new Set(tokens()).size;
    };
    expect([registered(['d1', 'd2', 'd4']), registered(['d4', 'd2', 'd1'])]).toEqual([1, 1]);
    // Of two people it may be either.
    register('d3', 'n陈知礼');
    // With 宋知礼 and 陈知礼 both present, 知礼 belongs to neither: two full names and one undecided short
    // name make three tokens.
    expect(new Set([...tokens(), ...shown('d3', 'n陈知礼')]).size).toBe(3);
    // The doubt ends with the document that caused it, and the given name rejoins the remaining
    // person.
    project.unregisterFile('d3');
    expect(new Set(tokens()).size).toBe(1);
  });

  test.each([
    ['o成都禾川建材有限公司 o禾川', 'n禾川', 'o禾川'],
    ['o成都禾川建材有限公司', 'n禾川 o禾川', 'o禾川'],
  ])('a company is no second person where a cell takes its short name for one: %s, %s, %s', (...texts) => {
    const ids = ['d1', 'd2', 'd3'];
    const tokens = () => new Set(ids.flatMap((id, at) => shown(id, texts[at])));
    // Three orders, because the reading of 禾川 as a person may arrive before or after the company
    // and its short name.
    for (const order of [ids, ids.toReversed(), ['d2', 'd1', 'd3']]) {
      for (const id of ids) project.unregisterFile(id);
      for (const id of order) register(id, texts[ids.indexOf(id)]);
      // One token for all documents, and with the label of an organisation: the person finding has
      // adopted the company's pseudonym.
      expect([...tokens()]).toEqual([expect.stringContaining('机构')]);
      expect(rows()).toHaveLength(1);
    }
    // Nobody calls the company so any more.
    for (const id of ['d1', 'd2', 'd3']) project.unregisterFile(id);
    // Now 禾川 is found as a person only. No finding uses it as an organisation's name, so the
    // similarity to the company is not enough and two rows remain.
    register('d1', 'o成都禾川建材有限公司');
    register('d2', 'n禾川');
    expect(rows()).toHaveLength(2);
  });

  test.each([
    ['n王建国 n建国', 'n张建国', 'n建国'],
    [
      'o北京晨曦科技有限公司 o晨曦公司=北京晨曦科技有限公司',
      'o上海晨曦贸易有限公司 o晨曦公司=上海晨曦贸易有限公司',
      'o晨曦公司',
    ],
  ])('a short name that may mean either of two is neither: %s, %s, %s', (...texts) => {
    const ids = ['d1', 'd2', 'd3'];
    // The distinct tokens of each document, so a length of 1 means that its full and short names
    // agree.
    const tokens = () => ids.map((id, at) => [...new Set(shown(id, texts[at]))]);
    for (const order of [ids, ids.toReversed(), ['d2', 'd3', 'd1']]) {
      for (const id of ids) project.unregisterFile(id);
      for (const id of order) register(id, texts[ids.indexOf(id)]);
      // Inside d1 and d2 the short name follows the full name beside it. d3 has no full name, and
      // its short name gets a third token rather than one of theirs.
      expect(tokens().map(({ length }) => length)).toEqual([1, 1, 1]);
      expect(new Set(tokens().flat()).size).toBe(3);
      expect(rows().map((row) => row.split(' ')[0])).toHaveLength(3);
    }

    // Opened again, nobody is taken for another before all documents have been read.
    project.updateToken(findingKey(texts[2]), '某人');
    const before = tokens();
    project.applySnapshot(project.toSnapshot());
    // With d1 alone registered, the short name seems to have a single candidate. The restored
    // tokens must hold nevertheless, since d2 with the other candidate is still to come.
    register('d1', texts[0]);
    expect(tokens()).toEqual(before);
    for (const id of ids) register(id, texts[ids.indexOf(id)]);
    expect(tokens()).toEqual(before);
  });

  test('a short name means the company that another document names in full, and no token that has left changes', () => {
    const texts = { d1: 'o锦川公司', d2: 'o成都锦川建材有限公司', d3: 'o锦川建材' };
    const tokens = () => Object.entries(texts).flatMap(([id, text]) => shown(id, text));
    // Unregisters first, so that the second order does not profit from tokens that the first has
    // left behind.
    const registerAll = (ids: string[]) => {
      for (const id of ids) project.unregisterFile(id);
      for (const id of ids) register(id, texts[id as keyof typeof texts]);
      return new Set(tokens()).size;
    };
    expect([registerAll(['d1', 'd2', 'd3']), registerAll(['d3', 'd2', 'd1'])]).toEqual([1, 1]);
    // 锦川公司 now fits two companies and stands alone. 锦川建材 still shares its token with one of the
    // others, which leaves two distinct tokens for the three documents.
    register('d4', 'o重庆锦川贸易有限公司');
    expect(new Set(tokens()).size).toBe(2);
    expect(shown('d1', texts.d1)).not.toEqual(shown('d2', texts.d2));

    register('d5', 'o鼎晟公司');
    const [left] = shown('d5', 'o鼎晟公司');
    const issued = [['org_name:鼎晟公司', left]] as const;
    // From here on the token of 鼎晟公司 counts as handed out with d5.
    project.registerFileEntities('d5', 'd5', findings('o鼎晟公司'), { issued });
    // The first later company is the one that the short name means, so it takes over the issued
    // token. The second makes the short name ambiguous, but what has left is not separated again.
    // d6 is not registered and shows what a further document would read.
    for (const later of ['o鼎晟担保有限公司', 'o鼎晟贸易有限公司']) {
      register(later, later);
      expect([shown('d5', 'o鼎晟公司'), shown('d6', 'o鼎晟担保有限公司')]).toEqual([[left], [left]]);
    }
  });

  test('a company that has left keeps its token when a later document means another one by its short name', () => {
    const texts = 'o海州穗安纺织有限公司 o穗安=海州穗安纺织有限公司';
    register('d1', texts);
    // A second company with 穗安 in its name, so that the short name in d3 has two candidates.
    register('d2', 'o青州穗安纺织有限公司');
    const [token] = shown('d1', texts);
    // Both the full and the short name have left with the same token, so both keys are issued with
    // it.
    const issued = findings(texts).map((finding) => [entityPseudonymKey(finding), token] as const);
    register('d3', 'o穗安公司 o穗安');
    // d1 is marked as issued after d3 has arrived. Its two names must still share the old token,
    // while the undefined 穗安 in d3 may not use it.
    project.registerFileEntities('d1', 'd1.docx', findings(texts), { issued });
    expect(new Set(shown('d1', texts))).toEqual(new Set([token]));
    expect(shown('d3', 'o穗安')).not.toEqual([token]);
  });

  test('a number has one token in all documents, however each of them writes it, until the user says otherwise', () => {
    // The first three are one number with separators, without them and with a country code. The
    // fourth differs in its last digit.
    const texts = { d1: 'p138-1234-5678', d2: 'p13812345678', d3: 'p+8613812345678', d4: 'p138-1234-5679' };
    for (const [id, text] of Object.entries(texts)) register(id, text);
    const tokens = () =>
      Object.entries(texts)
        .flatMap(([id, text]) => shown(id, text))
        .join('');
    expect(tokens()).toBe('【联系001】【联系001】【联系001】【联系002】');
    // The writing that came first leaves and returns. The group must survive that without a new
    // number.
    project.unregisterFile('d1');
    register('d1', texts.d1);
    expect(tokens()).toBe('【联系001】【联系001】【联系001】【联系002】');

    // The first row is the number with its three writings. Splitting one of them off leaves a
    // pair, the single one and the number in d4, hence three distinct tokens.
    const [{ key, mergedKeys }] = project.allProjectEntities;
    project.splitMergedKeys(key, mergedKeys.slice(0, 1));
    const apart = tokens();
    expect(new Set(apart.match(/【.+?】/g)).size).toBe(3);
    // The writings still look alike, but registering again must not undo the user's split.
    for (const [id, text] of Object.entries(texts)) register(id, text);
    expect(tokens()).toBe(apart);
  });

  test.each([
    ['n歐陽建國', 'n欧阳建国', '【歐陽某1】', ['【歐某1】', '【欧阳某1】']],
    ['oMarlowTradingLtd', 'oMARLOWTRADINGLTD', '【机构001】', ['【机构001】', '【机构002】']],
  ])('%s and %s have one token, except where an opened review has two', (first, second, token, two) => {
    const texts = { d1: first, d2: second };
    const registerAll = () => {
      for (const [id, text] of Object.entries(texts)) register(id, text);
      return Object.entries(texts).flatMap(([id, text]) => shown(id, text));
    };
    expect(registerAll()).toEqual([token, token]);

    // The keys are computed from the texts and given separate tokens, as a review would hold them
    // that had treated the two writings as two entities.
    const earlier = [first, second].map((text, at): [string, string] => [findingKey(text), two[at]]);
    // The empty `mergedInto` matters: the record then states two tokens and no group.
    project.applySnapshot({ ...project.toSnapshot(), mergedInto: [], defaultMapping: earlier });
    expect(registerAll()).toEqual(two);
    // The second registration checks that the two are not joined later either.
    expect(registerAll()).toEqual(two);
  });

  test('a token has no role where the documents give different ones', () => {
    const registerText = (id: string, documentText: string, issued?: [string, string][]) => {
      // Offsets come from the document text because the role is read from the words around a name.
      // A name that is not in the text has offset -1 and is filtered out.
      const found = ['乔文远', '宋知礼', '甲乙贸易有限公司'].map((text) => ({
        type: text.endsWith('公司') ? 'org_name' : 'name',
        text,
        startOffset: documentText.indexOf(text),
      }));
      const entities = found.filter(({ startOffset }) => startOffset >= 0);
      project.registerFileEntities(id, id, entities, { documentText, materialRoute: 'judgment', issued });
      return project
        .buildPseudonymEntriesForFile(id, entities, { documentText })
        .map((each) => each.currentValue);
    };
    const first = '原告：乔文远。被告：宋知礼。第三人：甲乙贸易有限公司。';
    expect(registerText('d1', first)).toEqual(['【原告乔某】', '【被告宋某】', '【第三人某公司】']);
    // d2 gives 乔文远 no role, which contradicts nothing, so he keeps the one from d1.
    expect(registerText('d2', '乔文远到场。被告宋知礼称')).toEqual(['【原告乔某】', '【被告宋某】']);
    const changed = ['【乔某1】', '【被告宋某】', '【机构001】'];
    // d3 calls 乔文远 the defendant and the company the plaintiff, against d1, so both lose their
    // role. 宋知礼 is the defendant in both and keeps his.
    expect(registerText('d3', '答辩人（被告）：乔文远。被告：宋知礼。原告：甲乙贸易有限公司。')).toEqual(
      changed,
    );
    // The conflict also changes the document that was registered earlier, since a token is shared
    // by the project.
    expect(registerText('d1', first)).toEqual(changed);

    // A file that has left must not meet another one with a second pseudonym for him.
    registerText('d1', first, [['name_cn:宋知礼', '【被告宋某】']]);
    expect(registerText('d4', '原告：宋知礼。')).toEqual(['【被告宋某】']);
  });

  test.each([
    ['判决', '合同'],
    ['合同', '判决'],
  ])('the judgment names the parties of a contract (%s first)', (...order) => {
    // The contract names the first party by its contract role and the second only as the recipient
    // of goods. The judgment gives both a role in the proceedings, and these must win in either
    // order.
    const parties = ['上海恒锐贸易有限公司', '杭州晨曦纺织有限公司'];
    const texts: Record<string, string> = {
      判决: `原告：${parties[0]}。\n被告：${parties[1]}。`,
      合同: `甲方：${parties[0]}\n供货至${parties[1]}`,
    };
    for (const id of order) {
      const found = parties.map((text) => ({
        ...{ type: 'org_name', text },
        startOffset: texts[id].indexOf(text),
      }));
      project.registerFileEntities(id, id, found, { documentText: texts[id], materialRoute: 'judgment' });
    }
    // Reads the project-wide mapping, because the result must hold for both documents and not just
    // for the judgment.
    expect(parties.map((text) => project.sharedMapping.get(`org_name:${text}`))).toEqual([
      '【原告某公司】',
      '【被告某公司】',
    ]);
  });

  test('of several parties the first has a number too, unless it has left without', () => {
    const sellers = ['上海恒锐贸易有限公司', '杭州晨曦纺织有限公司', '宁波瑞丰塑料有限公司'];
    const registerContract = (id: string, seller: string, issued?: [string, string][]) => {
      // The offset 3 is the length of "乙方：", which precedes the seller.
      const entities = [{ type: 'org_name', text: seller, startOffset: 3 }];
      project.registerFileEntities(id, id, entities, { documentText: `乙方：${seller}`, issued });
    };
    const tokens = () => sellers.map((seller) => project.sharedMapping.get(`org_name:${seller}`));
    // The same seller in two documents is still one party, so its token needs no number.
    for (const id of ['d1', 'd2']) registerContract(id, sellers[0]);
    expect(tokens()[0]).toBe('【乙方某公司】');
    // s0 repeats the first seller. When s1 brings another one in the same role, the first changes
    // from 【乙方某公司】 to 【乙方某公司一】.
    for (const [index, seller] of sellers.entries()) registerContract(`s${index}`, seller);
    expect(tokens()).toEqual(['【乙方某公司一】', '【乙方某公司二】', '【乙方某公司三】']);

    project.reset();
    registerContract('d1', sellers[0]);
    // The second registration adds the issued token. It can no longer change, so the others count
    // on from 二 while the first stays without a number.
    registerContract('d1', sellers[0], [[`org_name:${sellers[0]}`, '【乙方某公司】']]);
    for (const [index, seller] of sellers.entries()) registerContract(`s${index}`, seller);
    expect(tokens()).toEqual(['【乙方某公司】', '【乙方某公司二】', '【乙方某公司三】']);

    // Nor in a saved review, which may have been exported after it was saved.
    project.reset();
    registerContract('d1', sellers[0]);
    // After a round trip through a snapshot, the unnumbered token is treated like an issued one.
    project.applySnapshot(project.toSnapshot());
    for (const [index, seller] of sellers.entries()) registerContract(`s${index}`, seller);
    expect(tokens()).toEqual(['【乙方某公司】', '【乙方某公司二】', '【乙方某公司三】']);
  });

  test('what an older review took for the full name gives way to the real one', () => {
    // In this record the full name still includes the role word 被告, and the short name is merged
    // into it under one token.
    project.applySnapshot({
      ...project.toSnapshot(),
      defaultMapping: [
        ['org_name:被告甲乙有限公司', '【机构007】'],
        ['org_name:甲乙', '【机构007】'],
      ],
      mergedInto: [['org_name:甲乙', 'org_name:被告甲乙有限公司']],
    });
    // The real full name joins the group, comes first in the row and takes over 【机构007】, so a
    // known token survives the correction.
    register('d1', 'o甲乙=甲乙有限公司');
    expect(rows()).toEqual(['甲乙有限公司 / 被告甲乙有限公司 / 甲乙 【机构007】 1']);
  });
});

describe('numbers', () => {
  // In the first case 110 is typed as 【联系002】, so the counter has to skip that number. In the
  // second, 110 and 998 further numbers make 999 entities, and the next one gets four digits.
  test.each([
    ['a number that the user typed', () => project.updateToken('phone:110', '【联系002】'), '【联系003】'],
    [
      'a thousand entities',
      () => register('d2', Array.from({ length: 998 }, (_, i) => `p${9000 + i}`).join(' ')),
      '【联系1000】',
    ],
  ])('go on after %s', (_, change, next) => {
    register('d1', 'p110');
    change();
    register('d3', 'p120');
    expect(shown('d3', 'p120')).toEqual([next]);
  });

  test('begin anew without the entities, but not with one that has left', () => {
    register('d1', 'p110 p120');
    // Set so that the test can tell `resetEntities`, which keeps the mode, from a full `reset`.
    project.isUnifiedMode = true;
    // Only the first token is reserved. 【联系002】 was in use as well, but becomes free with the
    // entities and goes to 130.
    project.reserveTokens(['【联系001】']);
    project.resetEntities();
    expect([project.isUnifiedMode, rows()]).toEqual([true, []]);
    register('d3', 'p130');
    expect(shown('d3', 'p130')).toEqual(['【联系002】']);
  });

  test('types that share a label do not share a token', () => {
    // The seal and the unknown type both fall under the label 其他. They have to count together, or
    // each would begin with 【其他001】.
    register('d1', 's公章');
    project.registerFileEntities('d2', 'd2.docx', [{ type: 'odd', text: '甲' }]);
    expect(rows()).toEqual(['公章 【其他001】 1', '甲 【其他002】 1']);
  });

  test('an earlier review is continued', () => {
    // The inherited token is free text without a number, so it also shows that such a token is
    // taken over unchanged.
    const inherited = { key: 'name_cn:张三', canonicalKey: 'name_cn:张三', token: '【证人】' };
    inheritedPseudonymRegistry.set({
      schemaVersion: 1,
      entries: [inherited],
      reservedTokens: ['【联系009】'],
    });
    // 110 is new, but 【联系009】 is reserved by the earlier review, so the numbers go on with 010 and
    // not with 001.
    register('d1', 'n张三 p110');
    expect(shown('d1', 'n张三 p110')).toEqual(['【证人】', '【联系010】']);
  });

  test('in the semantic tier amounts show their range, and need a number again without it', () => {
    const profiles = useProfilesStore();
    // The store reads only the profile in force, so a partial object is enough here.
    profiles.ofReview = { pseudonym: { amountTier: { mode: 'semantic' } } } as DesensitizationProfileV1;
    register('d1', 'a468万元 a500万元');
    const [first, second] = shown('d1', 'a468万元 a500万元');
    expect(first).toContain('100');
    // Both amounts lie in the same range and therefore share a token: here equal tokens do not
    // mean one entity.
    expect(second).toBe(first);
    // Without the profile a range may no longer stand for two amounts, so the next registration
    // gives each its own number.
    profiles.ofReview = null;
    register('d1', 'a468万元 a500万元');
    expect(shown('d1', 'a468万元 a500万元')).toEqual(['【金额001】', '【金额002】']);
  });
});

describe('the user’s tokens', () => {
  // The starting point is 110 as 【联系001】 in two documents and 120 as 【联系002】 in d1 alone.
  beforeEach(() => {
    register('d1', 'p110 p120');
    register('d2', 'p110');
  });

  test('hold for the whole project, also for documents that come later, until the reset', () => {
    // A token for one document divides the entity into two rows, one for each token.
    project.setTokenForFile('phone:110', 'd2', '座机');
    expect(rows()).toEqual(['110 【联系001】 1', '110 座机 1', '120 【联系002】 1']);
    // A choice for the whole project replaces the earlier one for d2 and applies to d3, which
    // arrives afterwards.
    project.updateToken('phone:110', '热线');
    register('d3', 'p110');
    expect(['d1', 'd2', 'd3'].map((id) => project.getTokenForFile('phone:110', id))).toEqual([
      '热线',
      '热线',
      '热线',
    ]);
    // The generated token is kept beside the typed one, so there is something to return to.
    expect(project.buildPseudonymEntriesForFile('d3', findings('p110'))).toMatchObject([
      { autoValue: '【联系001】', currentValue: '热线', locked: true, canonicalKey: 'phone:110' },
    ]);
    project.resetTokenToDefault('phone:110');
    // The reset removes the document's own choice as well: d2 does not go back to 座机.
    expect(project.getTokenForFile('phone:110', 'd2')).toBe('【联系001】');
    // An unknown key gives an empty string and no error.
    expect(project.getTokenForFile('phone:999', 'd2')).toBe('');
  });

  test('a conflict is told before, and afterwards the latest choice counts', () => {
    // The typed token is compared without the spaces around it.
    expect(project.findTokenConflict('phone:120', ' 【联系001】 ')).toEqual({
      key: 'phone:110',
      normalized: '110',
      token: '【联系001】',
      fileNames: ['d1.docx', 'd2.docx'],
    });
    // An entity is in no conflict with its own token.
    expect(project.findTokenConflict('phone:110', '【联系001】')).toBeNull();
    project.updateToken('phone:120', '【联系001】');
    // 110 has to give way and gets 【联系003】. The number 002, which 120 has just given up, is not
    // handed to somebody else.
    expect(rows()).toEqual(['110 【联系003】 2', '120 【联系001】 1']);
  });

  test('are forgotten when no document uses them any more', () => {
    project.updateToken('phone:120', '热线');
    // The result tells whether the style has changed, so the second, equal call returns false.
    expect(project.setDocumentPseudonymStyle('d1', 'custom')).toBe(true);
    expect(project.setDocumentPseudonymStyle('d1', 'custom')).toBe(false);
    // 120 is among the selected keys, so d1 still uses its typed token.
    expect(project.setDocumentPseudonymStyle('d1', 'selective', ['phone:120'])).toBe(true);
    expect(project.customMapping.get('phone:120')).toBe('热线');
    // d1 is the one document with 120. When it goes back to the default style nobody uses 热线, and
    // the choice is dropped.
    expect(project.setDocumentPseudonymStyle('d1', 'default')).toBe(true);
    expect(project.customMapping.size).toBe(0);
  });

  test('come along from documents with numbers of their own', () => {
    // An entry counts as chosen because its current value differs from its generated one. The
    // generated 【联系001】 may repeat, since each document counted for itself.
    const chosen = (key: string, currentValue: string, more: Partial<PseudonymEntry> = {}) => ({
      ...newPseudonymEntry(key, '【联系001】', 1),
      currentValue,
      ...more,
    });
    // d2 gains 120 and d3 brings 130 and 140, which get the project numbers 003 and 004.
    register('d2', 'p110 p120');
    register('d3', 'p130 p140');
    const replaced = project.seedCustomTokens([
      {
        documentId: 'd1',
        entries: [newPseudonymEntry('phone:130', '【联系001】', 1), chosen('phone:110', '热线')],
      },
      {
        documentId: 'd2',
        // The one token is somebody else's in the first document, the other stays in this one.
        entries: [chosen('phone:120', '热线'), chosen('phone:110', '座机')],
      },
      // Merged by the user in its document
      { documentId: 'd3', entries: [chosen('phone:140', '热线', { canonicalKey: 'phone:110' })] },
    ]);
    // d1 comes first and gives 热线 to 110, so d2 cannot have it for 120 and the lost choice is
    // reported. The plain entry for 130 carries no choice and is not reported.
    expect(replaced).toEqual([{ documentId: 'd2', key: 'phone:120', token: '热线' }]);
    // 热线 covers 110 in d1 and 140 in d3. d2 keeps 座机 for its own 110, which makes a second row for
    // the same group.
    expect(rows()).toEqual([
      '110 / 140 热线 2',
      '120 【联系002】 2',
      '110 / 140 座机 1',
      '130 【联系003】 1',
    ]);
  });

  test('never go to somebody else in a document that has left with them, nor to a text that holds them', () => {
    // d3 is said to have left with 【联系001】 for 130, but in the project this token belongs to 110.
    const issued = [['phone:130', '【联系001】']] as const;
    project.registerFileEntities('d3', 'd3.docx', findings('p130'), { issued });
    expect(shown('d3', 'p130')).toEqual(['【联系003】']);
    // In d3 the issued token would be read as 130, so 110 gets 【联系004】 there and keeps 【联系001】 in
    // d1.
    project.registerFileEntities('d3', 'd3.docx', findings('p130 p110'), { issued });
    expect([shown('d3', 'p110'), shown('d1', 'p110')]).toEqual([['【联系004】'], ['【联系001】']]);

    // 110 has left as 【联系001】 in some document, so the text may well mean it.
    const tokensInText = () => ['【联系001】', '【联系002】', '【联系005】'];
    project.registerFileEntities('d4', 'd4.docx', findings('p140'), { tokensInText });
    // 120 has not left, so it gives up 【联系002】. The number 005 is in the text too and is skipped,
    // hence 006 for 120 and 007 for 140.
    expect([shown('d1', 'p110 p120'), shown('d4', 'p140')]).toEqual([
      ['【联系001】', '【联系006】'],
      ['【联系007】'],
    ]);
  });
});

describe('merging and splitting', () => {
  // 110 and 120 occur twice each, 130 once. The totals of merged rows add up from these.
  beforeEach(() => {
    register('d1', 'p110 p120 p130');
    register('d2', 'p110 p120');
  });

  test('a merge holds when its documents are registered again, and can be undone', () => {
    // Typed before the merge. Undoing the merge brings back the generated numbers and not this
    // token.
    project.updateToken('phone:110', '座机');
    project.merge(['phone:110', 'phone:120'], '热线');
    register('d2', 'p110 p120');
    expect(rows()).toEqual(['110 / 120 热线 4', '130 【联系003】 1']);
    project.unmerge('phone:110');
    expect(rows()).toEqual(['110 【联系001】 2', '120 【联系002】 2', '130 【联系003】 1']);
  });

  test('whoever was merged before comes along, and goes back to where he was', () => {
    project.merge(['phone:120', 'phone:130'], '甲');
    // Only 130 is named, but 120 is merged with it and comes along: 2 + 2 + 1 occurrences.
    project.merge(['phone:110', 'phone:130'], '乙');
    expect(rows()).toEqual(['110 / 120 / 130 乙 5']);
    // Undoing takes back the last merge alone, so 120 and 130 are together again under 甲.
    project.unmerge('phone:110');
    expect(rows()).toEqual(['120 / 130 甲 3', '110 【联系001】 2']);
  });

  test('the rest of a merge stays together when its first text leaves', () => {
    register('d3', 'p140');
    // 140 is named first and heads the group, so its departure leaves the others without their
    // head.
    project.merge(['phone:140', 'phone:110', 'phone:120'], '热线');
    project.unregisterFile('d3');
    expect(rows()).toEqual(['110 / 120 热线 4', '130 【联系003】 1']);
    // On its return 140 is no longer part of the merge and gets a new number; its former 004 is
    // not used again.
    register('d3', 'p140');
    expect(shown('d3', 'p140')).toEqual(['【联系005】']);
  });

  test('parts of a merge leave it with the numbers that were shown', () => {
    project.merge(['phone:110', 'phone:120', 'phone:130'], '热线');
    // A repeated key counts once and one outside the group is ignored. The order of the request
    // decides the order of the new numbers.
    const parts = ['phone:130', 'phone:120', 'phone:130', 'phone:999'];
    const preview = project.previewSplitMergedKeys('phone:110', parts);
    expect(preview).toEqual([
      { key: 'phone:130', token: '【联系004】' },
      { key: 'phone:120', token: '【联系005】' },
    ]);
    // The preview must not use up numbers itself, or the split would hand out other ones than the
    // user has seen.
    project.splitMergedKeys('phone:110', parts);
    for (const { key, token } of preview) expect(project.sharedMapping.get(key)).toBe(token);
  });

  test('a pseudonym typed for one document comes back to whom it was typed for', () => {
    // The merge covers this choice and the snapshot has to carry it along. After the split 120
    // shows 座机 in d2 again, while d1 gets a new number.
    project.setTokenForFile('phone:120', 'd2', '座机');
    project.merge(['phone:110', 'phone:120'], '热线');
    project.applySnapshot(project.toSnapshot());
    project.splitMergedKeys('phone:110', ['phone:120']);
    expect([shown('d1', 'p110 p120'), shown('d2', 'p110 p120')]).toEqual([
      ['热线', '【联系004】'],
      ['热线', '座机'],
    ]);
  });

  test('what the user split off is not grouped again', () => {
    register('d3', 'o甲乙=甲乙有限公司 o甲乙有限公司');
    project.unmerge('org_name:甲乙有限公司');
    // The definition would normally join the two names. The user's decision is stronger, also on a
    // new registration and for the document's own token.
    register('d3', 'o甲乙=甲乙有限公司 o甲乙有限公司');
    expect(project.sharedMapping.get('org_name:甲乙')).toBe('【机构002】');
    expect(new Set(shown('d3', 'o甲乙=甲乙有限公司 o甲乙有限公司')).size).toBe(2);
    expect(project.getTokenForFile('org_name:甲乙', 'd3')).toBe('【机构002】');
  });

  test('a document can have a token of its own for a while', () => {
    project.updateToken('phone:110', '热线');
    // The split copy gets the next free number, and the row of 110 lists it under `splits`. It
    // also has a row of its own, whose key contains the token.
    project.split('phone:110', ['d2']);
    expect(project.allProjectEntities.slice(0, 3)).toMatchObject([
      { key: 'phone:120' },
      {
        key: 'phone:110',
        totalOccurrences: 1,
        splits: [{ fileId: 'd2', fileName: 'd2.docx', token: '【联系004】' }],
      },
      {
        key: 'phone:110::split::【联系004】',
        splitFromKey: 'phone:110',
        fileOccurrences: [{ fileId: 'd2' }],
      },
    ]);
    // A split is addressed by its current token, so after this change `mergeBack` has to be called
    // with 座机.
    project.updateSplitToken('phone:110', '【联系004】', '座机');
    expect(shown('d2', 'p110 p120')).toEqual(['座机', '【联系002】']);
    project.mergeBack('phone:110', '座机');
    // Back in the group, d2 shows the typed token of 110 and not the generated one.
    expect(project.getTokenForFile('phone:110', 'd2')).toBe('热线');
  });
});

describe('records', () => {
  // A snapshot without the three mappings has the shape of an older record. The deletions touch
  // the fresh record object and not the store.
  const empty = (): ProjectModeSnapshot => {
    const record = project.toSnapshot();
    delete record.defaultMapping;
    delete record.customMapping;
    delete record.customConsumers;
    return record;
  };

  test('of an unknown form leave the mode off', () => {
    register('d1', 'p110');
    // The cast gets a version past the type that the store does not accept. The tokens are gone as
    // well, because the store is emptied before the version is checked.
    project.applySnapshot({ ...project.toSnapshot(), schemaVersion: 2 as 1 });
    expect([project.isUnifiedMode, project.sharedMapping.size]).toEqual([false, 0]);
    // The version alone is enough; the missing parts count as empty.
    project.applySnapshot({ schemaVersion: 1 } as ProjectModeSnapshot);
    expect(project.isUnifiedMode).toBe(true);
  });

  test('of an older form keep their tokens, which become the user’s', () => {
    // The key is written with a space and must be found as `phone:110`. The old counter stands at
    // 4, so the first newly generated number is 005.
    project.applySnapshot({
      ...empty(),
      sharedMapping: [['phone: 110', '【联系001】']],
      typeCounters: [['phone', 4]],
    });
    register('d1', 'p110');
    // Marks the old token as the user's choice, which is what makes the reset below replace it.
    project.adoptLegacyCustomToken('phone:110', '【联系001】');
    expect(rows()).toEqual(['110 【联系001】 1']);
    project.resetTokenToDefault('phone:110');
    expect(rows()).toEqual(['110 【联系005】 1']);
  });

  // Three keys share a token, but the stored merge names only 110 and 120. They are joined again,
  // while 130 counts as a double and gets 【联系002】.
  test('a merge that was lost while its token stayed is found again, other doubles get new tokens', () => {
    const token = '【联系001】';
    project.applySnapshot({
      ...empty(),
      defaultMapping: ['phone:110', 'phone:120', 'phone:130'].map((key) => [key, token]),
      mergeSnapshots: [
        {
          canonicalKey: 'phone:110',
          entries: ['phone:110', 'phone:120'].map((key) => ({ key, token, canonical: null })),
        },
      ],
    });
    register('d1', 'p110 p120 p130');
    expect(rows()).toEqual(['110 / 120 【联系001】 2', '130 【联系002】 1']);
  });

  test('two tokens for what is one entity today are offered until the user chooses', () => {
    // Both keys normalise to the same number, so the record holds two choices for one entity. They
    // are kept for the user to pick from.
    const customMapping: [string, string][] = [
      ['phone:1 10', '甲'],
      ['phone:110', '乙'],
    ];
    project.applySnapshot({
      ...empty(),
      customMapping,
      customConsumers: [{ key: 'phone:110', documentIds: ['d1'] }],
    });
    const choices = () => project.buildPseudonymEntriesForFile('d1', findings('p110'))[0].legacyChoices;
    expect(choices()?.map(({ value }) => value)).toEqual(['甲', '乙']);
    // Any explicit choice settles the matter, even one of the two values on offer.
    project.updateToken('phone:110', '乙');
    expect(choices()).toEqual([]);
  });

  test('generated tokens go on after opening', () => {
    register('d1', 'n张三');
    project.applySnapshot(project.toSnapshot());
    // 张四 comes first in the text, but 【张某1】 is held by 张三 from the snapshot.
    register('d2', 'n张四 n张三');
    expect(shown('d2', 'n张四 n张三')).toEqual(['【张某2】', '【张某1】']);
  });
});

test('views hear of every change, and of nothing else', () => {
  let runs = 0;
  // The effect runs once at once, so the count starts at 1. The synchronous flush makes each
  // change countable without waiting for the next tick.
  const stop = watchEffect(
    () => {
      runs++;
      void project.allProjectEntities;
    },
    { flush: 'sync' },
  );
  register('d1', 'p110');
  // One registration triggers four maps but leads to a single further run, as the effect depends
  // on the computed rows.
  expect(runs).toBe(2);
  // Neither an unchanged registration nor the reading calls may wake the views, although they pass
  // through the same wrapper as the changes.
  register('d1', 'p110');
  shown('d1', 'p110');
  project.getTokenForFile('phone:110', 'd1');
  expect(runs).toBe(2);
  project.updateToken('phone:110', '热线');
  expect(runs).toBe(3);
  stop();
});
