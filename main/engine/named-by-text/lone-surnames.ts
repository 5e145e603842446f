// 批准：郝, 一个姓佘的, 张母: people of whom the text shows nothing but the surname. One character stands in too many other words
// to be masked or looked for by itself, so the word that shows it to be a surname is part of the finding.

import { isDictionaryWord, wordStarts } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { placesOf } from '../text/span-index.ts';
import { nameMatch, SENTENCE_SURNAMES } from './named-people.ts';
import { SIGNING_DUTIES } from './person-roles.ts';
import { surnameOf } from './titled-names.ts';

const HAN = '[\\u4e00-\\u9fa5]';
const BEHIND = `(?=[ \\u00a0\\u3000]{2}|[ \\u00a0\\u3000]?(?:[\\r\\n，,。；;、（(）)”"]|$|(?:${SIGNING_DUTIES})[：:]))`;
const SIGNER = `${SIGNING_DUTIES}|经手|签[字名收发]|验收|[人员]|主任|经理|代表|会计|[队厂站组]长|(?:建设|施工|监理|收货|发货)单位`;
const LONE_SURNAMES = [
  // 批准：郝  校对：沙, 收货人（签字）：蔡
  new RegExp(
    `(?:(?<!${HAN})${HAN}{0,6}?(?:${SIGNER})|(?<=[：:]${HAN}{1,4})(?:${SIGNING_DUTIES}))(?:[（(][^（）()\\n]{1,8}[）)])?[：:][ \\u00a0\\u3000]{0,8}(?<surname>${HAN})${BEHIND}`,
    'g',
  ),
  // 他姓庞，, 一个姓代一个姓冉, but not 百姓的
  new RegExp(`(?<!百)姓(?<surname>${HAN})(?:(?=的|[一两]个|叫)|${BEHIND})`, 'g'),
];
/** 证人佘的证言, 证人佘证实, but neither 证人应证明 nor 被害人方的陈述, 被告人和供述 and 证人查证 */
const IN_COURT = new RegExp(
  `(?:证人(?![和时](?!的)|查证(?!实))|(?:被害人|被告人|嫌疑人)(?!方的|[和时单](?!的)))(?<surname>${HAN})(?=的(?:证[言词]|陈述|供述|辩解)|(?<![应须需能可未已均全又还也都仍不当经曾方])(?:证[实明]|指[认证]|辨认|陈述|供述|供称))`,
  'g',
);
/** 张母, 李家老二, 高胖子, 张称: what a surname is followed by, once the text has named somebody with it */
const OF_KNOWN =
  '某某?(?![些个种一项天日次])|[父母妻夫兄弟妹爸妈](?!亲|[\\u4e00-\\u9fa5]?[公店])|氏(?!族)|姓(?=[男女])|家(?=[人里的兄父夫]|老[大二三四五六七八幺])|[胖瘦]子|瘸子|寡妇|麻子|哑巴|瞎子|老[大二三四五六七八幺]|太(?=来|说|[^\\u4e00-\\u9fa5])|副(?=[没不说也])|[称说](?=[他她自其没不已当是，,：:])|介绍(?=[，,：:说])';
/** 将佘抓获, 系佘的书房, 佘和丈夫: only behind a word that leads to a name, since a sentence may go on so as well */
const OF_KNOWN_AFTER_LEAD =
  '本人|抓获|到案|和(?=其?(?:丈夫|妻子|父[母亲]|母亲|儿子|女儿|家人))|的(?=(?:书房|住[处所]|家[里中人属]|手机|电脑|账户|妻子|丈夫|[父母]亲|儿子|女儿|供述|证言|陈述|签名))';
/** 张、李二人 */
const BOTH = '(?=[二两]人|双方|夫[妇妻]|兄弟|姐妹|父[子女]|母[子女]|分别|[均共])';
/** 甲方称, 时称, 经说 */
const LEADS_TO_SURNAME = /(?:^|[^\u4e00-\u9fa5]|[的与和跟找给由让请及是系叫问被把将向据替为])$/;
const PARTY_BEFORE = /[甲乙丙丁戊双对我各]/;
const REACH = 6;
/** 联系人：同, 审核：全 */
const NO_SURNAME = '同全有空原双单是';
const CONFIDENCE = 0.86;

/** 参加：陈、李、吴总 */
const ATTENDANCE =
  /(?:参[加会与]|出席|与会|到[会场]|列席|缺席|请假|值班|加班|成员|组员)(?:人员|人|者|名单)?[：:](?<people>[^\n。；;：:]{3,80})/dg;
const ALONE_IN_LIST = /(?<=^|[、，,\s])[\u4e00-\u9fa5](?=[、，,\s]|$)/g;

/** With the mark before them, as the other surnames have a word */
function* surnamesInLists(text: string): Iterable<{ 0: string; index: number }> {
  for (const { groups, indices } of text.matchAll(ATTENDANCE)) {
    const start = indices!.groups!.people![0];
    const alone = [...groups!.people!.matchAll(ALONE_IN_LIST)];
    const isList =
      /[、，,]/.test(groups!.people!) && alone.every(({ 0: one }) => matchSurname(one, 'full') === one);
    if (isList)
      for (const { index } of alone)
        yield { 0: text.slice(start + index - 1, start + index + 1), index: start + index - 1 };
  }
}

export function findLoneSurnames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = placesOf(matches);
  const isSurname = ({ groups }: RegExpExecArray) =>
    !NO_SURNAME.includes(groups!.surname) && matchSurname(groups!.surname, 'full') === groups!.surname;
  const shown = LONE_SURNAMES.flatMap((pattern) => [...text.matchAll(pattern)]).filter(isSurname);
  const inCourt = [...text.matchAll(IN_COURT)].filter(isSurname);
  const heard = inCourt.map(({ groups }) => groups!.surname);
  return [...shown, ...inCourt, ...surnamesInLists(text), ...findKnownSurnames(text, matches, heard)].flatMap(
    ({ 0: found, index: start }) => {
      // 张、 where the model has made a name of 李二
      const ends = [start + found.length, start + found.indexOf('、') + 1];
      const span = ends
        .map((end) => ({ start, end }))
        .find(({ end }) => end > start && !taken.overlaps({ start, end }));
      if (!span) return [];
      taken.add(span, span);
      return [nameMatch(text, span, CONFIDENCE, 'nickname')];
    },
  );
}

/** 逯** */
const STARRED = /^[\u4e00-\u9fa5](?=[*＊×]{1,2}$)/;

/** ⟦将佘⟧抓获: without the verb nobody could read the sentence. But where 将高于 stands as well, 将高 means nobody. */
function withLeads(text: string, found: readonly RegExpExecArray[]): { 0: string; index: number }[] {
  const leadOf = ({ 0: whole, index }: RegExpExecArray) =>
    whole.endsWith('抓获') && /[\u4e00-\u9fa5]/.test(text.charAt(index - 1))
      ? text.slice(index - 1, index) + whole.slice(0, -2)
      : '';
  const leads = found.map(leadOf);
  const places = findPatternMatches(text, [...new Set(leads.filter(Boolean))]);
  const clear = new Set(
    [...places].flatMap(([lead, spans]) =>
      spans.every(({ end }) => text.startsWith('抓获', end)) ? lead : [],
    ),
  );
  return found.map((match, at) => (clear.has(leads[at]) ? { 0: leads[at], index: match.index - 1 } : match));
}

function findKnownSurnames(
  text: string,
  matches: readonly PIIMatch[],
  heard: readonly string[],
): { 0: string; index: number }[] {
  const all = new Set([
    ...heard,
    ...matches.flatMap((match) => surnameOf(match) ?? STARRED.exec(match.original)?.[0] ?? []),
  ]);
  const known = [...all].filter(
    (surname) =>
      !(NO_SURNAME + SENTENCE_SURNAMES).includes(surname) && matchSurname(surname, 'full') === surname,
  );
  if (known.length === 0) return [];
  const surname = `(?:${known.join('|')})`;
  const forms = new RegExp(
    `${surname}(?:、${surname}${BOTH}|${OF_KNOWN}|(?<afterLead>${OF_KNOWN_AFTER_LEAD}))`,
    'g',
  );
  const called = [...text.matchAll(forms)].filter(({ index: start, 0: found, groups }) => {
    // 水母, 高称
    if (isDictionaryWord(found)) return false;
    // 甲方某部门
    if (found.startsWith('方') && PARTY_BEFORE.test(text.charAt(start - 1))) return false;
    if (LEADS_TO_SURNAME.test(text.slice(Math.max(0, start - 1), start))) return true;
    const from = Math.max(0, start - REACH);
    return (
      !groups!.afterLead &&
      !/[称说绍]$/.test(found) &&
      wordStarts(text.slice(from, start + found.length + REACH)).has(start - from)
    );
  });
  return withLeads(text, called);
}
