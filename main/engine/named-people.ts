// People whom the text itself introduces: behind a role (检察员但小龙), in a field (联系人：安然), in a list of those who
// attended, as the speaker of a line, by a nickname. The name model knows common names best; here the place says that
// something is a name, however rare it is and whatever else the word may mean.
import type { PIIMatch, TextSpan } from '../../src/shared/entities/pii-match.ts';
import { findPatternMatches } from '../entities/literal-finder.ts';
import { BlacklistManager } from '../entities/word-lists.ts';
import { matchSurname } from '../entities/surnames.ts';
import { isTransliteratedName } from '../entities/transliterated-names.ts';
import { words } from '../entities/word-matching.ts';
import { isDictionaryWord } from './dictionary.ts';
import { maskNameAfterFirst, textAround } from './text-windows.ts';
import { dottedNameEnd, isFunctionWord, personNameEnd } from './validators/name-span.ts';
import {
  holdsWordOfNoName,
  isPersonNameNoise,
  isPlausibleNameToken,
  isValidPersonName,
} from './validators/person-name.ts';

/** Punctuation or a line end says where the name ends, or only the words around it do. */
const CONFIDENCE = { bounded: 0.95, read: 0.87 };
const LONGEST_LIST = 200;

const ROLES = words(`
  申请执行人 再审申请人 被申请人 被上诉人 被申诉人 被答辩人 被执行人 被告人 申请人 上诉人 申诉人 答辩人 反诉原告 反诉被告 原审原告
  原审被告 一审原告 一审被告 原告 被告 第三人 案外人 具状人 起诉人 自诉人 犯罪嫌疑人 嫌疑人 罪犯 被害人 受害人 死者 伤者 证人 鉴定人
  被继承人 继承人 监护人 担保人 保证人 借款人 出借人 债权人 债务人 出租人 承租人 买受人 出卖人 委托人 受托人 投保人 被保险人 受益人
  委托诉讼代理人 诉讼代理人 委托代理人 法定代理人 代理人 辩护人 法定代表人 授权代表 委派代表 签约代表 职工代表 代表人 负责人 经营者
  审判长 代理审判员 审判员 人民陪审员 陪审员 法官助理 书记员 执行员 检察员 检察官助理 检察官 公诉人 首席仲裁员 仲裁员 调解员 执法人员
  侦查员 民警 承办人 翻译人员 被询问人 被讯问人 询问人 讯问人 记录人 主持人 见证人 在场人 介绍人 中间人 联系人 联络人 收件人 收货人 寄件人
  收款人 付款人 收款方 付款方 户名 姓名 经办人 签收人 项目负责人 项目经理 副总经理 总经理 副董事长 董事长 执行董事 独立董事 董事 监事会主席 监事 财务总监 总监 财务负责人 经理
  会计 出纳 股东 合伙人 司机 驾驶员 驾驶人 员工 职工 同事 工人 导游 秘书 助理 顾问 主管 班长 队长 师傅 徒弟 学生 老师 教师 医生 护士 患者 房东 邻居 朋友 同学 厂长 店长 站长 院长 校长 主任 队长 科长 所长
  妻子 丈夫 老婆 老公 前妻 前夫 父亲 母亲 儿子 女儿 长子 次子 长女 次女 婚生子 婚生女 哥哥 弟弟 姐姐 妹妹 叔叔 舅舅 岳父 岳母
`).sort((a, b) => b.length - a.length);
const ROLE = ROLES.join('|');

// 审判长 李明, 被告人（未成年）李明, 联系人：李明, 授权代表（签字）：\n李明
const INTRODUCTION = new RegExp(
  `(?:${ROLES.map((role) => [...role].join('[ \\u3000]{0,2}')).join('|')})(?:[（(][^（）()\\n]{1,12}[）)])?(?:[为是系叫]|(?<mark>[ \\t\\u3000]{0,8}[：:]\\s{0,8}|[ \\t\\u3000]{1,8}))?`,
  'g',
);

const ANY_PARTY = new RegExp(ROLES.filter((role) => /[人告]$/.test(role)).join('|'), 'g');
const ROLE_AT_START = new RegExp(`^(?:${ROLE})(?=[\\u4e00-\\u9fa5])`);
const ROLE_AT_END = new RegExp(`(?:${ROLE})$`);
const LONGEST_ROLE = 8;

// 实到董事5人：, 主持人：, 董事签字：
const FIELD =
  /(?:[甲乙丙丁]方|[供需买卖]方|供货[方商]|经销商|[发承]包方|[委受]托方|[转受]让方|[出承]租方|[\u4e00-\u9fa5]人|[\u4e00-\u9fa5]员|\d人|姓名|户名|签名|签字|签章|签收|抄送|代表|经手|律师)(?:[（(][^（）()\n]{1,12}[）)])?[：:]\s{0,8}/g;

// 绰号“税老幺”
const NICKNAME =
  /(?:绰号|外号|别名|又名|曾用名|化名|乳名|小名|人称)[为叫是：:]{0,2}\s?[“"'‘]?(?<names>[\u4e00-\u9fa5·]{2,6}(?:[”"'’]?、[“"'‘]?[\u4e00-\u9fa5·]{2,6}){0,3})(?=[”"'’）)，,。；;、])/dg;

// 2023年10月5日 09:12 阿依古丽, or the name before the time
const MOMENT = '(?:(?:\\d{2,4}[年/.-])?\\d{1,2}[月/.-]\\d{1,2}日?\\s{1,4})?(?:[上下]午\\s?)?\\d{1,2}:\\d{2}(?::\\d{2})?';
const NICK = '[\\u4e00-\\u9fa5A-Za-z0-9·•._-]{1,16}';
const MESSAGE_HEADS = [
  new RegExp(`^[ \\t\\u3000]{0,8}${MOMENT}[ \\t\\u3000]{1,8}(?<name>${NICK})[ \\t\\u3000]{0,8}$`, 'dgm'),
  new RegExp(`^[ \\t\\u3000]{0,8}(?<name>${NICK})[ \\t\\u3000]{1,8}${MOMENT}[ \\t\\u3000]{0,8}$`, 'dgm'),
];

// 殷实：乔木借我的钱
const SPEAKER = /^[ \t\u3000]{0,8}(?<name>[\u4e00-\u9fa5]{2,4})[：:]/dgm;
// 丛林（采购部）：
const DIRECTORY_LINE = /^[ \t\u3000]{0,8}(?<name>[\u4e00-\u9fa5]{2,4})[（(][^（）()\n]{1,16}[）)][：:]/dgm;

/** 项目负责人磨练认为: only people do this. */
const SPEAKS = /^(?:认为|表示|声称|辩称|诉称|陈述|主张|答复|提名|承认|承诺|签名|签字)/;
/** Surnames that begin many more sentences than names. */
const SENTENCE_SURNAMES = '向于经应和全方时成能从有相关同须别常单都空连通支管解公充随依降初原达补占种起但望居终暨';

// 由瞿麦、占必成、易建签收
const NAME_LIST = /(?<=、)[\u4e00-\u9fa5]{2,4}(?=、)/g;
const LONGEST_NAME = 4;

// 通过上官婉秋的账户: nothing else begins like this
const COMPOUND_SURNAME = /欧阳|上官|诸葛|司马|司徒|夏侯|皇甫|尉迟|公孙|慕容|令狐|宇文|长孙|端木|独孤|南宫|轩辕|钟离|申屠|赫连|澹台|呼延/g;

// 克劳斯·韦伯（Klaus Weber）
const LATIN_BESIDE_CHINESE =
  /(?<=[·•][\u4e00-\u9fa5]{1,10}[（(])(?<name>[A-Z][A-Za-z'’-]{1,20}(?: [A-Z][A-Za-z'’.-]{0,20}){1,3})(?=[）)])/g;

// 向官小丽转账
const BETWEEN_WORDS =
  /(?:[向给找经由与跟替被]|通过)(?=(?<name>[\u4e00-\u9fa5]{3})(?:借款|借钱|转账|转款|汇款|打款|催款|催要|催讨|支付|付款|还款|交付|介绍|出具|出借|购买|出售|发送|打电话|的账户|的银行|名下))/dg;

const LIST_MARK = /^[、，,；; \t\u3000]{1,8}|^[和及与]/;
/** Names that stand under each other behind one label. */
const NEXT_COLUMN = /^[ \t\u3000]{0,8}\r?\n[ \t\u3000]{2,24}(?=[\u4e00-\u9fa5·]{2,12}[ \t\u3000]{0,8}(?:\r?\n|$))/;
const NEXT_SIGNATURE = /^[ \t\u3000]{0,8}(?:\r?\n[ \t\u3000]{0,8}){1,3}/;
const HAN = /[\u4e00-\u9fa5]/;
const LATIN_NAME = /^[A-Z][A-Za-z'’-]{1,20}(?: [A-Z][A-Za-z'’.-]{0,20}){1,3}(?![A-Za-z ])/; // Klaus Weber
const TITLE = /^(?:律师|先生|女士|同志|经理|主任|法官)/;

export function findNamedPeople(text: string): PIIMatch[] {
  const found = new Map<number, PIIMatch>();
  const add = (start: number, end: number, source: string) => {
    const isBounded = !HAN.test(text.charAt(end)) || TITLE.test(text.slice(end, end + 2));
    const known = found.get(start);
    if (known && known.position.end >= end) return;
    found.set(start, nameMatch(text, { start, end }, CONFIDENCE[isBounded ? 'bounded' : 'read'], source));
  };
  for (const { index, 0: label, groups } of text.matchAll(INTRODUCTION)) {
    const isField = groups!.mark !== undefined;
    for (const { start, end } of readNames(text, index + label.length, isField)) add(start, end, 'role_line');
  }
  for (const { index, 0: label } of text.matchAll(FIELD)) {
    for (const { start, end } of readNames(text, index + label.length, true)) add(start, end, 'role_line');
  }
  for (const { groups, indices } of text.matchAll(NICKNAME)) {
    const from = indices!.groups!.names![0];
    for (const { 0: name, index } of groups!.names!.matchAll(/[\u4e00-\u9fa5·]+/g)) {
      add(from + index, from + index + name.length, 'nickname');
    }
  }
  for (const { index } of text.matchAll(COMPOUND_SURNAME)) {
    const end = personNameEnd(text, index);
    if (end !== undefined && end - index > 2 && isName(text.slice(index, end))) add(index, end, 'role_line');
  }
  for (const { groups, indices } of text.matchAll(BETWEEN_WORDS)) {
    const [start, end] = indices!.groups!.name!;
    if (matchSurname(groups!.name!) && personNameEnd(text, start) === end && isName(groups!.name!)) add(start, end, 'role_line');
  }
  for (const { index, 0: name } of text.matchAll(LATIN_BESIDE_CHINESE)) add(index, index + name.length, 'role_line');
  for (const { start, end } of findListedNames(text)) add(start, end, 'party_list_extractor');
  for (const [start, end] of findMessageSenders(text)) add(start, end, 'transcript_strong_name');
  for (const [start, end] of findSpeakers(text)) add(start, end, 'transcript_strong_name');
  return withKnownEnds(text, [...found.values()]);
}

/** 粟勇犯盗窃罪: where the words leave the end open, a name that stands complete elsewhere settles it. */
function withKnownEnds(text: string, people: PIIMatch[]): PIIMatch[] {
  const complete = new Set(people.filter(isBounded).map(({ original }) => original));
  const shorterNames = findShorterNames(
    text,
    people.filter((match) => !isBounded(match)).map(({ original }) => original),
  );
  return people.map((match) => {
    const { original, position, meta } = match;
    if (isBounded(match) || complete.has(original)) return match;
    const shorter = shorterNames.get(original);
    if (shorter) return nameMatch(text, { start: position.start, end: position.start + shorter.length }, CONFIDENCE.read, meta.source!);
    const name = [original.slice(0, -1), text.slice(position.start, position.end + 1)].find((other) =>
      complete.has(other),
    );
    if (!name) return match;
    const span = { start: position.start, end: position.start + name.length };
    return nameMatch(text, span, CONFIDENCE.bounded, meta.source!);
  });
}

/** 林立经 stands once, but 林立 at other places as well: the name is 林立. */
export function findShorterNames(text: string, names: readonly string[]): Map<string, string> {
  const long = [...new Set(names)].filter((name) => /^[\u4e00-\u9fa5]{3}$/.test(name));
  const places = findPatternMatches(
    text,
    long.flatMap((name) => [name, name.slice(0, 2)]),
  );
  const endsHere = ({ end }: TextSpan, last: string) => {
    const next = text.slice(end, end + 8).trimStart()[0] ?? '';
    return next !== last && (!HAN.test(text.charAt(end)) || isFunctionWord(text, end));
  };
  const isChance = (name: string) =>
    places.get(name)!.length === 1 && places.get(name.slice(0, 2))!.some((place) => endsHere(place, name[2]!));
  return new Map(long.filter(isChance).map((name) => [name, name.slice(0, 2)]));
}

function isBounded({ confidence }: PIIMatch): boolean {
  return confidence === CONFIDENCE.bounded;
}

function nameMatch(text: string, { start, end }: TextSpan, confidence: number, source: string): PIIMatch {
  const original = text.slice(start, end);
  return {
    type: 'name_cn',
    original,
    masked: maskNameAfterFirst(original),
    position: { start, end },
    confidence,
    context: textAround(text, start, end, 20),
    meta: { source },
  };
}

/** How many characters of a role the text begins with: 2 for 司机金大力. */
export function leadingRoleLength(text: string): number {
  return ROLE_AT_START.exec(text)?.[0].length ?? 0;
}

/** Where the last party of a text ends, as in 被告; 0 without one. Other roles also stand in names of companies. */
export function lastPartyEnd(text: string): number {
  let end = 0;
  for (const { index, 0: party } of text.matchAll(ANY_PARTY)) end = index + party.length;
  return end;
}

/** Whether a role, a mark or nothing stands before a place, so that a name may begin there. */
export function mayBeginName(text: string, start: number): boolean {
  const before = text.slice(Math.max(0, start - LONGEST_ROLE), start);
  return !HAN.test(before.at(-1) ?? '') || ROLE_AT_END.test(before);
}

/** The name at a place and those that a list adds to it. */
function readNames(text: string, from: number, isField: boolean): TextSpan[] {
  const names: TextSpan[] = [];
  const isOnNextLine = isField && /\n\s*$/.test(text.slice(Math.max(0, from - 12), from));
  let start = from;
  while (start - from < LONGEST_LIST) {
    const end = nameEndAt(text, start, isField);
    // 记录人： is the next label.
    if (end === undefined || /^\s?[：:]/.test(text.slice(end, end + 2)) || (isOnNextLine && !/^[ \t\u3000]*(?:\r?\n|$)/.test(text.slice(end, end + 12)))) break;
    names.push({ start, end });
    const title = TITLE.exec(text.slice(end, end + 2))?.[0].length ?? 0;
    const rest = text.slice(end + title, end + title + 32);
    const mark = isOnNextLine
      ? NEXT_SIGNATURE.exec(rest)?.[0]
      : (LIST_MARK.exec(rest)?.[0] ?? (isField ? NEXT_COLUMN.exec(rest)?.[0] : undefined));
    if (!mark || (!isField && !/^[、和及与]/.test(mark))) break;
    start = end + title + mark.length;
  }
  return names;
}

function nameEndAt(text: string, start: number, isField: boolean): number | undefined {
  const dotted = dottedNameEnd(text, start);
  if (dotted !== undefined) return dotted;
  const latin = isField && LATIN_NAME.exec(text.slice(start, start + 64))?.[0];
  if (latin && !/(?:Limited|Ltd|LLC|GmbH|Inc|Corp|Company|PLC|Bank|Group)\b/.test(latin)) return start + latin.length;
  const end = personNameEnd(text, start);
  if (end !== undefined && isName(text.slice(start, end))) {
    const isWhole = !HAN.test(text.charAt(end)) || TITLE.test(text.slice(end, end + 2));
    const isSpeaking = SPEAKS.test(text.slice(end, end + 2));
    if (isWhole || isSpeaking || (!isField && !mayBeSentence(text.slice(start, end)))) return end;
  }
  if (!isField) return undefined;
  // 阿依古丽 has no surname, and 安然 is a word; a field holds a name all the same.
  const run = /^[\u4e00-\u9fa5]{2,9}(?![\u4e00-\u9fa5])/.exec(text.slice(start, start + 10))?.[0];
  return run && isName(run) && !isDictionaryWord(run) ? start + run.length : undefined;
}

/** 向本院, 经传票, 平时: only a name where nothing follows. */
function mayBeSentence(text: string): boolean {
  return SENTENCE_SURNAMES.includes(text[0]!) || isDictionaryWord(text);
}

function isName(text: string): boolean {
  if (isTransliteratedName(text) && !isDictionaryWord(text)) return true;
  const { combinedNameBlacklist } = BlacklistManager.getInstance();
  if (!isPlausibleNameToken(text) || isPersonNameNoise(text) || combinedNameBlacklist.has(text)) return false;
  if (isValidPersonName(text, combinedNameBlacklist, true)) return true;
  return matchSurname(text, 'full') !== undefined && !holdsWordOfNoName(text) && !isDictionaryWord(text);
}

/** Names in the middle of a list say what its first and last member are. */
function findListedNames(text: string): TextSpan[] {
  return [...text.matchAll(NAME_LIST)].flatMap(({ index, 0: name }) => {
    const end = index + name.length;
    if (isDictionaryWord(name) || !isName(name) || personNameEnd(text, index) !== end) return [];
    const names = [{ start: index, end }];
    const next = personNameEnd(text, end + 1);
    if (next !== undefined && isListedName(text.slice(end + 1, next))) names.push({ start: end + 1, end: next });
    for (let length = LONGEST_NAME; length >= 2; length -= 1) {
      const start = index - 1 - length;
      const first = text.slice(Math.max(0, start), index - 1);
      if (start < 0 || !isListedName(first) || personNameEnd(text, start) !== index - 1 || !mayStartList(text, start)) continue;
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

/** Only a text with several such lines is a conversation. */
function findMessageSenders(text: string): [number, number][] {
  for (const head of MESSAGE_HEADS) {
    const senders = [...text.matchAll(head)].map(({ indices }) => indices!.groups!.name!);
    if (senders.length > 2) return senders;
  }
  return [];
}

function findSpeakers(text: string): [number, number][] {
  const places = new Map<string, [number, number][]>();
  for (const { groups, indices } of text.matchAll(SPEAKER)) {
    const name = groups!.name!;
    places.set(name, [...(places.get(name) ?? []), indices!.groups!.name!]);
  }
  const speakers = [...places].filter(([, found]) => found.length > 1);
  const entries = [...text.matchAll(DIRECTORY_LINE)].map(({ groups, indices }) => {
    const found: [string, [number, number][]] = [groups!.name!, [indices!.groups!.name!]];
    return found;
  });
  return [...speakers, ...(entries.length > 1 ? entries : [])]
    .filter(([name]) => matchSurname(name, 'full') && isName(name))
    .flatMap(([, found]) => found);
}
