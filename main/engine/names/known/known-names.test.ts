/*
 * Checks what one text makes of names known from elsewhere: which shorter or differently written
 * forms it has, and where a known name may be a mere word. Several texts are searched as one, so
 * results must return to the right text with offsets counted from its own start.
 */
import { expect, test } from 'vitest';
import { doAtOnce } from '#shared/long-work.ts';
import { findKnownNames } from './known-names.ts';

const PEOPLE = ['宋知礼', '陈闽生', '周海波', '李建设', '方可', '安宁', 'Annette Keller'];
/**
 * The last two firms are there for their trade words: 融资租赁 and 股权 in a sentence must not pass for
 * short names.
 */
const known = [
  ...PEOPLE.map((text) => ({ type: 'name_cn', text })),
  { type: 'org_name', text: 'Sainuo Biotech Co., Ltd.' },
  { type: 'org_name', text: '临江大地建材有限公司' },
  { type: 'org_name', text: 'QWRT' },
  { type: 'org_name', text: '锦程（青州）融资租赁有限公司' },
  { type: 'org_name', text: '临安股权投资管理有限公司' },
];

// An empty result also covers full names that plainly stand as names. With 方可, 'word' means no
// place can be a name, 'mixed' that some are; 'doubtful' means nothing decides.
test.each([
  // What another document makes known stands here in a shorter form.
  ['合同的事情知礼已经看过了，闽生也同意。', { 知礼: 'short', 闽生: 'short' }],
  ['材料已经交给海波。@知礼 下午开会', { 海波: 'short', 知礼: 'short' }],
  ['老宋说Sainuo owes Annette a refund.', { 老宋: 'short', Sainuo: 'short', Annette: 'short' }],
  ['宋知禮的合約已寄出，閩生簽收。', { 宋知禮: 'short', 閩生: 'short' }],
  ['宋 知礼到庭，陈闽生未到庭。', {}],
  ['大地尚欠货款，附表同上。', { 大地: 'short' }],
  ['客户\n大地建材\n大地', { 大地建材: 'short', 大地: 'short' }],
  ['QWRT新开店', {}],
  // Words that are written like a name
  ['春回大地，占很大地方。', {}],
  ['开展融资租赁业务，受让25%的股权。', {}],
  ['建设工程施工合同：建设单位应当在建设期内完成。', {}],
  ['经双方签字后方可生效，付清全款方可提货。', { 方可: 'word' }],
  ['保持现场安宁，不得影响居民生活安宁。', { 安宁: 'doubtful' }],
  ['方可已经回复，安宁也同意，付款后方可提货。', { 方可: 'mixed' }],
])('%s', (text, expected) => {
  // The neighbours catch results given to the wrong text: the first has only the full name, the
  // third only 知礼.
  const found = doAtOnce(findKnownNames(['宋知礼', text, '知礼说不行'], known));
  expect(Object.fromEntries(found[1].map((name) => [name.text, name.use]))).toEqual(expected);
  expect([found[0], found[2].map((name) => name.text)]).toEqual([[], ['知礼']]);
});

// 大地 at 0 means the firm, so the form is kept, and asWord lists just the other place, 10.
test('a firm is called by a word that the text has as well', () => {
  const text = '大地的账户不变。春回大地。';
  const [found] = doAtOnce(findKnownNames([text], known));
  expect(found).toEqual([
    { type: 'org_name', text: '大地', use: 'short', asWord: [text.lastIndexOf('大地')] },
  ]);
});

// 前文 and the separator put this text at 4 in the joined one, so 和平的 is found at 24 and reported as
// 20. 和平 comes first because an earlier pass notes it as short.
test('where a name of somebody in the text is a mere word there, its places say', () => {
  const known = ['方向', '李和平'].map((text) => ({ type: 'name_cn', text }));
  const text = '方向介绍了项目的发展方向。和平说为了社会和平的需要，由和平签字。';
  const [, found] = doAtOnce(findKnownNames(['前文', text], known));
  expect(found).toEqual([
    { type: 'name_cn', text: '和平', use: 'short', asWord: [text.indexOf('和平的')] },
    { type: 'name_cn', text: '方向', use: 'mixed', asWord: [text.indexOf('方向。')] },
  ]);
});
