// 法定代表人：付清, 保证人：安然、祝贺, 绰号“税老幺”: behind the label of a party or a role somebody is named, whatever else the word may mean.
// The name model knows such places too, but no rare word must depend on that.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isNobodyBehindLabel } from '#main/entities/people/non-person-name-words.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isPrintedWord } from '../dropped/words.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from '../matches.ts';
import { ROLES } from '../roles.ts';

const BLANKS = '[ \\t\\u3000]';
// 审 判 长：李明, 被告人（未成年）：李明, 甲方：李明, 授权代表（签字）：⏎李明
const LABEL = new RegExp(
  `(?:${ROLES.map((role) => [...role].join(`${BLANKS}{0,2}`)).join('|')}|[甲乙丙丁供需买卖]方|[发承]包方|[委受]托方|[转受]让方|[出承]租方|签[名字章收]|代表|主持|记录)` +
    `(?:[一二三四五六七八九十\\d]{1,2})?(?:[（(][^（）()\\n]{1,12}[）)])?${BLANKS}{0,8}[：:]\\s{0,8}`,
  'g',
);
const NAME = '[\\u4e00-\\u9fa5]{1,10}(?:[·•][\\u4e00-\\u9fa5]{1,10}){1,3}|[\\u4e00-\\u9fa5]{2,4}';
const TITLE = '律师|先生|女士|同志';
/** Ends at a mark, a blank or a title; what a colon follows is the next label. */
const NAMED = new RegExp(
  `(?<name>${NAME}?)(?=(?:${TITLE})?(?:[，,。；;、（()）\\s]|$))(?!${BLANKS}?[：:])`,
  'y',
);
/** 原告：单位，男，汉族 */
const HAS_GENDER = /^[，,、；;（( ]{1,2}(?:性别[：:]?)?[男女](?![\u4e00-\u9fa5])/;
const NEXT = new RegExp(`(?:${TITLE})?${BLANKS}{0,2}(?<mark>[、，,])${BLANKS}{0,2}`, 'y');

// 绰号“税老幺”、“老蔫儿”, 外号叫大炮的: marks or a verb say what he is called, whatever it is made of
const CALLED = '(?:绰号|外号|别名|又名|曾用名|化名|艺名|网名|昵称|微信名|备注名|乳名|小名)';
const NICKNAMES = [
  new RegExp(
    `${CALLED}[为叫是：:]{0,2}\\s?(?<names>[“"「][^”"」\\n]{2,16}[”"」](?:、[“"「][^”"」\\n]{2,16}[”"」]){0,3})`,
    'dg',
  ),
  new RegExp(
    `${CALLED}(?:叫做?|为|是|[：:])\\s?(?<names>[\\u4e00-\\u9fa5]{2,6}?)(?=[的，,。；;、）)\\s]|$)`,
    'dg',
  ),
];
const QUOTED = /[^“”"「」、]+/g;

/** 设计院, 物业: who else signs beside people */
const INSTITUTION = /(?:[院所部局处司厂校]|物业|社区|单位|政府|银行|公司)$/;
/** 配偶：不详, 被告：未到庭 */
const DENIAL = /^[不未没无]/;

function isSomebody(name: string): boolean {
  if (isPrintedWord(name) || INSTITUTION.test(name) || DENIAL.test(name)) return false;
  if (/[·•]/.test(name)) return true;
  if (isNobodyBehindLabel(name)) return false;
  const surname = matchSurname(name, 'full');
  return surname !== undefined && surname !== name && name.length - surname.length < 3;
}

/** The name at a place and those that a list adds to it */
function* namesAt(text: string, start: number): Iterable<TextSpan> {
  let isAfterComma = false;
  for (let from = start; ; from = NEXT.lastIndex) {
    NAMED.lastIndex = from;
    const name = NAMED.exec(text)?.groups?.name;
    if (!name) return;
    const isBorn = HAS_GENDER.test(text.slice(from + name.length, from + name.length + 8));
    if (!(isBorn && matchSurname(name, 'full')) && !isSomebody(name)) return;
    // 被告：李明，农民: behind a comma may stand what he is.
    if (isAfterComma && (isDictionaryWord(name) || !matchSurname(name, 'full'))) return;
    const end = from + name.length;
    yield { start: from, end };
    NEXT.lastIndex = end;
    const mark = NEXT.exec(text)?.groups?.mark;
    if (!mark) return;
    isAfterComma = mark !== '、';
  }
}

export function findLabelledPeople(text: string): PIIMatch[] {
  const people = [...text.matchAll(LABEL)].flatMap(({ 0: label, index }) =>
    [...namesAt(text, index + label.length)].map((span) =>
      asIntroduced(nameMatch(text, span, CONFIDENCE.bounded, 'role_line')),
    ),
  );
  const called = NICKNAMES.flatMap((pattern) => [...text.matchAll(pattern)]);
  const nicknames = called.flatMap(({ groups, indices }) =>
    [...groups!.names!.matchAll(QUOTED)].flatMap(({ 0: name, index }) => {
      if (isPrintedWord(name) || DENIAL.test(name)) return [];
      const start = indices!.groups!.names![0] + index;
      const span = { start, end: start + name.length };
      return asIntroduced(nameMatch(text, span, CONFIDENCE.bounded, 'nickname'));
    }),
  );
  return [...people, ...nicknames];
}
