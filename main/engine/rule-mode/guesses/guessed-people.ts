// People whom only the sentence around them shows: 向官小丽转账, 兰若琳律师, 我妹金花.

import { CONFIDENCE, nameMatch } from '#main/engine/names/matches.ts';
import { isMadeOfWords, SENTENCE_SURNAMES } from '#main/engine/names/plausible-names.ts';
import { ROLES } from '#main/engine/names/roles.ts';
import {
  findLabelledPeople,
  findShorterNames,
  isBounded,
  nameCollector,
} from '#main/engine/rule-mode/guesses/announced-people.ts';
import { isFunctionWord, personNameEnd } from '#main/engine/validators/name-span.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { isName, mayBeginName } from './name-shapes.ts';

// 由瞿麦、占必成、易建签收
const NAME_LIST = /(?<=、)[\u4e00-\u9fa5]{2,4}(?=、)/g;
const LONGEST_NAME = 4;

// 通过上官婉秋的账户: nothing else begins like this
const COMPOUND_SURNAME =
  /欧阳|上官|诸葛|司马|司徒|夏侯|皇甫|尉迟|公孙|慕容|令狐|宇文|端木|独孤|南宫|轩辕|钟离|申屠|赫连|澹台|呼延|太史|淳于|闾丘|漆雕|亓官|相里|拓跋|完颜|万俟/g;

// 克劳斯·韦伯（Klaus Weber）
const LATIN_BESIDE_CHINESE =
  /(?<=[·•][\u4e00-\u9fa5]{1,10}[（(])(?<name>[A-Z][A-Za-z'’-]{1,20}(?: [A-Z][A-Za-z'’.-]{0,20}){1,3})(?=[）)])/g;

// 舒淇淇 Lily Shu on a line of its own
const LATIN_SIGNATURE =
  /(?<=^[ \t\u3000]{0,8}[\u4e00-\u9fa5]{2,4}[ \u3000])[A-Z][A-Za-z'’-]{1,20}(?: [A-Z][A-Za-z'’.-]{0,20}){1,3}(?=[ \t\u3000]*$)/gm;

// 向官小丽转账
const BETWEEN_WORDS =
  /(?:[向给找经由与跟替被]|通过)(?=(?<name>[\u4e00-\u9fa5]{3})(?:借款|借钱|转账|转款|汇款|打款|催款|催要|催讨|支付|付款|还款|交付|介绍|出具|出借|购买|出售|发送|打电话|的账户|的银行|名下))/dg;

// 明亮	0731-58221907: the row of a list of contacts
const BEFORE_NUMBER =
  /(?<=^|[\t\u3000|]| {2})(?<name>[\u4e00-\u9fa5]{2,4})(?=[ \t\u3000|]{1,6}(?:1[3-9]\d{9}|0\d{2,3}-?\d{7,8})(?!\d))/dgm;

// 被询问人先开慧　性别女: whatever the surname is
const BEFORE_SEX =
  /(?:告人|告(?!人)|[人员者方]|姓名)[：: \u3000]{0,3}(?<name>[\u4e00-\u9fa5]{2,4})(?=[ \u3000，,（(]{1,3}(?:性别|[男女](?![\u4e00-\u9fa5])))/dg;

// 兰若琳律师, 王医生
const BEFORE_TITLE =
  /(?<=^|[\s，。；、：“"（(和与找给向请让跟]|当时|隔壁)(?!当时|隔壁)(?<name>[\u4e00-\u9fa5]{1,3})(?:律师|法官|警官|医生|老师|师傅|会计|经理|主任)/dgm;

// 小马哥，你们的货款
const ADDRESSED =
  /(?<=^|[\s，。！？、：“"])(?<name>[小老大阿]?(?<surname>[\u4e00-\u9fa5])[哥姐叔姨嫂总])(?=[，,！!、说你我]|$)/dgm;

// 其中甘草等5人
const AMONG_OTHERS =
  /(?<=[，。、中有及和与由])(?<name>[\u4e00-\u9fa5]{2,3})(?=等(?:\d{1,4}|[一二三四五六七八九十]{1,3})[人名户])/dg;

// 我妹金花: in families the surname is left out. Many such names are words too, so the last character has to be one that
// given names end with.
const RELATIVE_WITHOUT_SURNAME =
  /(?:[我你他她您咱](?:[大二三小表堂]?[哥弟姐妹嫂叔舅姑姨爸妈]|媳妇|老婆|老公|儿子|女儿)|媳妇|表[哥弟姐妹]|堂[哥弟姐妹])(?=(?<name>(?!参军|坚强|勉强|美丽|优秀)[\u4e00-\u9fa5][花芳英兰凤霞娟秀玲梅燕丽芬莲珍翠芹娃宝军强勇刚伟龙虎柱锁栓旺涛峰杰]))/dg;

/** With those whom a label announces. */
export function* findNamedPeople(text: string): LongWork<PIIMatch[]> {
  const { found, add } = nameCollector(text);
  for (const match of yield* findLabelledPeople(text)) found.set(match.position.start, match);
  for (const { index } of text.matchAll(COMPOUND_SURNAME)) {
    const end = personNameEnd(text, index);
    if (end !== undefined && end - index > 2 && isName(text.slice(index, end))) add(index, end, 'role_line');
  }
  for (const { groups, indices } of text.matchAll(BETWEEN_WORDS)) {
    const [start, end] = indices!.groups!.name!;
    if (matchSurname(groups!.name!) && personNameEnd(text, start) === end && isName(groups!.name!))
      add(start, end, 'role_line');
  }
  for (const pattern of [BEFORE_NUMBER, AMONG_OTHERS]) {
    for (const { groups, indices } of text.matchAll(pattern)) {
      const name = groups!.name!;
      const isPerson = matchSurname(name, 'full') && isName(name) && !ROLES.includes(name);
      if (isPerson && !NON_PERSON_NAME_WORDS.has(name)) add(...indices!.groups!.name!, 'role_line');
    }
  }
  for (const { groups, indices } of text.matchAll(BEFORE_SEX)) {
    if (isName(groups!.name!) && !isMadeOfWords(groups!.name!)) add(...indices!.groups!.name!, 'role_line');
  }
  for (const { groups, indices } of text.matchAll(ADDRESSED)) {
    const { name, surname } = groups!;
    if (
      matchSurname(surname!) &&
      !SENTENCE_SURNAMES.includes(surname!) &&
      (name!.length > 2 || !isDictionaryWord(name!))
    )
      add(...indices!.groups!.name!, 'nickname');
  }
  for (const { 0: title, groups, indices } of text.matchAll(BEFORE_TITLE)) {
    const name = groups!.name!;
    const [start, end] = indices!.groups!.name!;
    if (SENTENCE_SURNAMES.includes(name[0]) || !matchSurname(name, name.length > 1 ? 'full' : 'conservative'))
      continue;
    if (name.length === 1) add(start, end + title.length - name.length, 'role_line');
    else if (isName(name) && !isDictionaryWord(name) && !/[我你他她找请问]/.test(name))
      add(start, end, 'role_line');
  }
  yield;
  for (const { indices } of text.matchAll(RELATIVE_WITHOUT_SURNAME))
    add(...indices!.groups!.name!, 'nickname');
  yield;
  for (const { index, 0: name } of text.matchAll(LATIN_BESIDE_CHINESE))
    add(index, index + name.length, 'role_line');
  for (const { index, 0: name } of text.matchAll(LATIN_SIGNATURE))
    add(index, index + name.length, 'role_line');
  yield;
  for (const { start, end } of findListedNames(text)) add(start, end, 'party_list_extractor');
  return [...found.values()];
}

/** 粟勇犯盗窃罪: where the words leave the end open, a name that stands complete elsewhere settles it. */
export function withKnownEnds(text: string, people: readonly PIIMatch[]): PIIMatch[] {
  const complete = new Set(people.filter(isBounded).map(({ original }) => original));
  const shorterNames = findShorterNames(
    text,
    people.filter((match) => !isBounded(match)).map(({ original }) => original),
  );
  return people.map((match) => {
    const { original, position, meta } = match;
    if (isBounded(match) || complete.has(original)) return match;
    const shorter = shorterNames.get(original);
    if (shorter)
      return nameMatch(
        text,
        { start: position.start, end: position.start + shorter.length },
        CONFIDENCE.read,
        meta.source!,
      );
    const name = [original.slice(0, -1), text.slice(position.start, position.end + 1)].find((other) =>
      complete.has(other),
    );
    if (!name) return match;
    const span = { start: position.start, end: position.start + name.length };
    return nameMatch(text, span, CONFIDENCE.bounded, meta.source!);
  });
}

/** Names in the middle of a list say what its first and last member are. */
function findListedNames(text: string): TextSpan[] {
  return [...text.matchAll(NAME_LIST)].flatMap(({ index, 0: name }) => {
    const end = index + name.length;
    if (isDictionaryWord(name) || !isName(name) || personNameEnd(text, index) !== end) return [];
    const names = [{ start: index, end }];
    const next = personNameEnd(text, end + 1);
    if (next !== undefined && isListedName(text.slice(end + 1, next)))
      names.push({ start: end + 1, end: next });
    for (let length = LONGEST_NAME; length >= 2; length -= 1) {
      const start = index - 1 - length;
      const first = text.slice(Math.max(0, start), index - 1);
      if (
        start < 0 ||
        !isListedName(first) ||
        personNameEnd(text, start) !== index - 1 ||
        !mayStartList(text, start)
      )
        continue;
      names.push({ start, end: index - 1 });
      break;
    }
    return names;
  });
}

function isListedName(text: string): boolean {
  return isName(text) && !isDictionaryWord(text);
}

/** 由瞿麦、: a word ends where the first name begins. */
function mayStartList(text: string, start: number): boolean {
  return mayBeginName(text, start) || isFunctionWord(text, start - 1);
}
