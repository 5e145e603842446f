/*
 * Checks what an earlier review lends through buildReviewProfile: pseudonyms with their subjects,
 * conflicts and reserved tokens, and corrections drawn from findings. The tests build documents
 * with the shared helpers, lay changes over the project in profileOf and compare parts of the
 * resulting profile. The first four follow tokens across documents, the table follows corrections,
 * and the last feeds in malformed records. No state passes from one test to the next.
 */
import { expect, test } from 'vitest';
import { pictureDocument, sheetDocument, wordDocument } from '#tests/helpers/documents/review-documents.ts';
import { projectOf, SECRET_NAME } from '#tests/helpers/review-files.ts';
import { buildReviewProfile } from './review-profile.ts';

/**
 * The id counter starts anew in each call, so new subjects are numbered subject:1, subject:2 in
 * the order in which entries are made.
 */
function profileOf(documents: { id: string }[], changes: object = {}) {
  let id = 0;
  return buildReviewProfile(projectOf(documents, changes), '/案件/旧.qav', 'v2', () => `${++id}`);
}

/**
 * Both values are the same unless overridden, so that the pseudonym style makes no difference by
 * default.
 */
const entry = (name: string, token: string, more = {}) => ({
  key: `name_cn:${name}`,
  autoValue: token,
  currentValue: token,
  ...more,
});
/**
 * The prefix name_cn: is 8 characters long. The resulting object hides the order of entries, which
 * the subject ids show instead.
 */
const tokensOf = ({ pseudonyms }: ReturnType<typeof profileOf>) =>
  Object.fromEntries(pseudonyms.entries.map(({ key, token }) => [key.slice(8), token]));

test('tokens of the documents replace inherited and shared ones; aliases share token and subject', () => {
  // Gives the tokens 旧张 and 旧王; the first must vanish because document a uses 张三.
  const inherited = ['张三', '王五'].map((name) => ({
    key: `name_cn:${name}`,
    canonicalKey: `name_cn:${name}`,
    token: `旧${name[0]}`,
  }));
  const profile = profileOf(
    [
      wordDocument('a', {
        pseudonymEntries: [entry('张 三', '甲', { subjectId: 's' }), entry('李四', '乙')],
      }),
      wordDocument('b', {
        pseudonymStyle: 'default',
        pseudonymEntries: [entry('李四', '丙', { currentValue: '未用' })],
      }),
    ],
    {
      inheritedPseudonymProfile: { schemaVersion: 1, entries: inherited, reservedTokens: ['留'] },
      projectModeSnapshot: {
        mergedInto: [['name_cn:老张', 'name_cn:张三']],
        sharedMapping: [
          ['name_cn:老张', '共'],
          ['name_cn:赵六', '丁'],
        ],
      },
    },
  );
  expect(tokensOf(profile)).toEqual({ 王五: '旧王', 张三: '甲', 老张: '甲', 李四: '乙', 赵六: '丁' });
  // The order is 王五, 张三, 李四, 赵六, 老张: 张三 was removed and added again behind 王五, and the alias
  // without a token of its own comes last.
  expect(profile.pseudonyms.entries.map(({ subjectId }) => subjectId)).toEqual([
    'subject:1',
    's',
    'subject:2',
    'subject:3',
    's',
  ]);
  expect(profile.conflicts).toEqual([
    { key: 'name_cn:李四', choices: ['乙', '丙'], reason: 'multiple-values' },
  ]);
  // 未用 is reserved although its document, in the default style, lends 丙.
  expect(profile.pseudonyms.reservedTokens).toEqual(['留', '甲', '乙', '丙', '未用']);
});

test('a token that two documents gave to different people stays with the first of them', () => {
  // The spread comes first, so that the phone key replaces the name key.
  const phone = (number: string, token: string) => ({ ...entry('', token), key: `phone:${number}` });
  const { pseudonyms, conflicts } = profileOf([
    wordDocument('a', { pseudonymEntries: [phone('111', '【联系001】'), phone('222', '【联系002】')] }),
    wordDocument('b', { pseudonymEntries: [phone('333', '【联系001】'), phone('222', '【联系003】')] }),
    wordDocument('c', { pseudonymEntries: [phone('333', '【联系004】'), phone('444', '【联系003】')] }),
  ]);
  expect(pseudonyms.entries.map(({ key, token }) => key + token)).toEqual([
    'phone:111【联系001】',
    'phone:222【联系002】',
    'phone:333【联系004】',
  ]);
  // phone:333 had two tokens as well, but 【联系001】 belongs to phone:111; with one left there is no
  // conflict to report.
  expect(conflicts.map(({ key, choices }) => [key, ...choices])).toEqual([
    ['phone:222', '【联系002】', '【联系003】'],
  ]);
  expect(pseudonyms.reservedTokens).toEqual(['【联系001】', '【联系002】', '【联系003】', '【联系004】']);
});

test('a person goes on with the token that has left, unless the user has changed it since', () => {
  const document = wordDocument('a', {
    pseudonymEntries: [entry('张三', '【原告张某】'), entry('李四', '【乙】'), entry('王五', '【王某1】')],
  });
  const issuedPseudonyms = [
    ['name_cn:张三', '【张某】'],
    ['name_cn:李四', '【李某】'],
  ];
  const left = { ...document, exportState: { ...document.exportState, issuedPseudonyms } };
  // 李四 was issued 【李某】, but 【乙】 does not end like it and counts as a later change. 王五 was not
  // issued at all.
  expect(tokensOf(profileOf([left]))).toEqual({ 张三: '【张某】', 李四: '【乙】', 王五: '【王某1】' });
});

test('a selective review lends only the tokens that it used', () => {
  const pseudonymStyle = 'selective';
  // The Word entries are chosen by their own action, those of the sheet by its findings, so 王五
  // drops out there without an action on the entry.
  const profile = profileOf([
    wordDocument('a', {
      pseudonymStyle,
      pseudonymEntries: [
        entry('张三', '甲', { action: 'pseudonym' }),
        entry('李四', '乙', { action: 'mask' }),
      ],
    }),
    sheetDocument('b', { pseudonymStyle, pseudonymEntries: [entry(SECRET_NAME, '丙'), entry('王五', '丁')] }),
  ]);
  expect(tokensOf(profile)).toEqual({ 张三: '甲', [SECRET_NAME]: '丙' });
});

/**
 * Its text and type equal the defaults of the findings below, so that the stored rule and the
 * decisions meet on one text. It has no origin, as in older files.
 */
const SKIP = {
  id: 'old',
  kind: 'forceSkip',
  pattern: '王小明',
  normalizedPattern: '王小明',
  entityType: 'name_cn',
  enabled: true,
  sourceDecisionIds: [],
};

// The columns are the title, partial findings, stored corrections and the expected kind with its
// pattern.
test.each<[string, object[], object[], string[]]>([
  [
    'a risky text counts only when the user decided',
    [
      { text: '公司' },
      { text: '合同', deleted: true },
      { text: '李四', meta: { manual: true } },
      { text: '编号A1' },
    ],
    [],
    ['forceSkip 合同', 'forceDetect 李四'],
  ],
  ['masked somewhere beats struck out elsewhere', [{ deleted: true }, {}], [], ['forceDetect 王小明']],
  [
    'decisions about one place or a type lend nothing',
    [
      { deleted: true, reviewDecisionScope: 'occurrence' },
      { deleted: true, hiddenByType: true },
      { meta: { regionAmountBatchId: 'b' } },
    ],
    [],
    [],
  ],
  ['a stored skip beats a detector', [{}], [SKIP], ['forceSkip 王小明']],
  ['the user beats a stored skip', [{ userAdded: true }], [SKIP], ['forceDetect 王小明']],
  ['a disabled correction stays out', [{ deleted: true }], [{ ...SKIP, enabled: false }], []],
])('%s', (_name, findings, workspaceCorrections, expected) => {
  // The finding is spread last, so an empty object stands for a plain active 王小明, and a row states
  // just what differs.
  const entities = findings.map((finding, id) => ({ id, type: 'name_cn', text: '王小明', ...finding }));
  const { corrections } = profileOf([wordDocument('a', { entities })], { workspaceCorrections });
  expect(corrections.map(({ kind, pattern }) => `${kind} ${pattern}`)).toEqual(expected);
});

test('one correction stands for all places of a text, and unchecked records do no harm', () => {
  const odd = wordDocument('c', { entities: [null, {}], pseudonymEntries: null });
  const profile = profileOf([wordDocument('a'), pictureDocument('b'), odd], {
    projectName: '',
    projectModeSnapshot: { mergedInto: 1 },
  });
  // The empty project name makes the source name fall back to the file's base name. toMatchObject
  // ignores unnamed fields but compares array lengths, so exactly one correction is expected.
  expect(profile).toMatchObject({ sourceName: '旧.qav', conflicts: [] });
  expect(profile.corrections).toMatchObject([
    {
      id: 'correction-5li4ok',
      origin: 'imported',
      sourceWorkspaceId: 'project-1',
      sourceDecisionIds: ['active:a:e', 'active:b:b'],
    },
  ]);
});
