// People whom the text itself introduces: behind a role (检察员但小龙), in a field (联系人：安然), in a list of those who
// attended, as the speaker of a line, by a nickname. The name model knows common names best; here the place says that
// something is a name, however rare it is and whatever else the word may mean.
import type { PIIMatch, TextSpan } from '../../src/shared/entities/pii-match.ts';
import { BlacklistManager } from '../entities/word-lists.ts';
import { matchSurname } from '../entities/surnames.ts';
import { words } from '../entities/word-matching.ts';
import { maskNameAfterFirst, textAround } from './text-windows.ts';
import { dottedNameEnd, isDictionaryWord, personNameEnd } from './validators/name-span.ts';
import { isPersonNameNoise, isPlausibleNameToken, isValidPersonName } from './validators/person-name.ts';

/** Punctuation or a line end says where the name ends, or only the words around it do. */
const CONFIDENCE = { bounded: 0.95, read: 0.87 };
const LONGEST_LIST = 200;

const ROLE_TABLE = `
  申请执行人 再审申请人 被申请人 被上诉人 被申诉人 被答辩人 被执行人 被告人 申请人 上诉人 申诉人 答辩人 反诉原告 反诉被告 原审原告
  原审被告 一审原告 一审被告 原告 被告 第三人 案外人 具状人 起诉人 自诉人 犯罪嫌疑人 嫌疑人 罪犯 被害人 受害人 死者 伤者 证人 鉴定人
  被继承人 继承人 监护人 担保人 保证人 借款人 出借人 债权人 债务人 出租人 承租人 买受人 出卖人 委托人 受托人 投保人 被保险人 受益人
  委托诉讼代理人 诉讼代理人 委托代理人 法定代理人 代理人 辩护人 法定代表人 授权代表 委派代表 代表人 负责人 经营者
  审判长 代理审判员 审判员 人民陪审员 陪审员 法官助理 书记员 执行员 检察员 检察官助理 检察官 公诉人 首席仲裁员 仲裁员 调解员 执法人员
  侦查员 民警 承办人 翻译人员 被询问人 被讯问人 询问人 讯问人 记录人 主持人 见证人 在场人 介绍人 中间人 联系人 联络人 收件人 收货人 寄件人
  经办人 签收人 项目负责人 项目经理 副总经理 总经理 副董事长 董事长 执行董事 独立董事 董事 监事会主席 监事 财务总监 总监 财务负责人 经理
  会计 出纳 股东 合伙人 司机 驾驶员 驾驶人 员工 职工 同事 工人 导游 房东 邻居 朋友 同学 厂长 店长 站长 院长 校长 主任 队长 科长 所长
  妻子 丈夫 老婆 老公 前妻 前夫 父亲 母亲 儿子 女儿 长子 次子 长女 次女 婚生子 婚生女 哥哥 弟弟 姐姐 妹妹 叔叔 舅舅 岳父 岳母
`;

// 审判长 李明, 被告人（未成年）李明, 联系人：李明, 授权代表（签字）：\n李明
const INTRODUCTION = new RegExp(
  `(?:${words(ROLE_TABLE)
    .sort((a, b) => b.length - a.length)
    .map((role) => [...role].join('[ \\u3000]{0,2}'))
    .join('|')})(?:[（(][^（）()\\n]{1,12}[）)])?(?<mark>[ \\t\\u3000]{0,8}[：:]\\s{0,8}|[ \\t\\u3000]{1,8})?`,
  'g',
);

const ROLE_AT_START = new RegExp(`^(?:${words(ROLE_TABLE).join('|')})(?=[\\u4e00-\\u9fa5])`);
const ROLE_AT_END = new RegExp(`(?:${words(ROLE_TABLE).join('|')})$`);
const LONGEST_ROLE = 8;

// 实到董事5人：, 主持人：, 董事签字：
const FIELD = /(?:[\u4e00-\u9fa5]人|[\u4e00-\u9fa5]员|\d人|姓名|户名|签名|签字|签章|签收|抄送|代表|经手|律师)(?:[（(][^（）()\n]{1,12}[）)])?[：:]\s{0,8}/g;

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

/** Surnames that begin many more sentences than names. */
const SENTENCE_SURNAMES = '向于经应和全方时成能从有相关同须别常单都空连通支管解公充随依降初原达补占种起但望居终暨';

const LIST_MARK = /^[、，,；; \t\u3000]{1,8}|^[和及与]/;
const NEXT_SIGNATURE = /^[ \t\u3000]{0,8}(?:\r?\n[ \t\u3000]{0,8}){1,3}/;
const HAN = /[\u4e00-\u9fa5]/;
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
  for (const [start, end] of findMessageSenders(text)) add(start, end, 'transcript_strong_name');
  for (const [start, end] of findSpeakers(text)) add(start, end, 'transcript_strong_name');
  return withKnownEnds(text, [...found.values()]);
}

/** 粟勇犯盗窃罪: where the words leave the end open, a name that stands complete elsewhere settles it. */
function withKnownEnds(text: string, people: PIIMatch[]): PIIMatch[] {
  const complete = new Set(people.filter(isBounded).map(({ original }) => original));
  return people.map((match) => {
    const { original, position, meta } = match;
    if (isBounded(match) || complete.has(original)) return match;
    const name = [original.slice(0, -1), text.slice(position.start, position.end + 1)].find((other) =>
      complete.has(other),
    );
    if (!name) return match;
    const span = { start: position.start, end: position.start + name.length };
    return nameMatch(text, span, CONFIDENCE.bounded, meta.source!);
  });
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
    if (end === undefined || (isOnNextLine && !/^[ \t\u3000]*(?:\r?\n|$)/.test(text.slice(end, end + 12)))) break;
    names.push({ start, end });
    const title = TITLE.exec(text.slice(end, end + 2))?.[0].length ?? 0;
    const rest = text.slice(end + title, end + title + 32);
    const mark = (isOnNextLine ? NEXT_SIGNATURE : LIST_MARK).exec(rest)?.[0];
    if (!mark || (!isField && !/^[、和及与]/.test(mark))) break;
    start = end + title + mark.length;
  }
  return names;
}

function nameEndAt(text: string, start: number, isField: boolean): number | undefined {
  const dotted = dottedNameEnd(text, start);
  if (dotted !== undefined) return dotted;
  const end = personNameEnd(text, start);
  if (end !== undefined && isName(text.slice(start, end))) {
    const isWhole = !HAN.test(text.charAt(end)) || TITLE.test(text.slice(end, end + 2));
    if (isWhole || (!isField && !mayBeSentence(text.slice(start, end)))) return end;
  }
  if (!isField) return undefined;
  // 阿依古丽 has no surname, and 安然 is a word; a field holds a name all the same.
  const run = /^[\u4e00-\u9fa5]{2,4}(?![\u4e00-\u9fa5])/.exec(text.slice(start, start + 5))?.[0];
  return run && isName(run) && !isDictionaryWord(run) ? start + run.length : undefined;
}

/** 向本院, 经传票, 平时: only a name where nothing follows. */
function mayBeSentence(text: string): boolean {
  return SENTENCE_SURNAMES.includes(text[0]!) || isDictionaryWord(text);
}

function isName(text: string): boolean {
  const { combinedNameBlacklist } = BlacklistManager.getInstance();
  return (
    isPlausibleNameToken(text) && !isPersonNameNoise(text) && isValidPersonName(text, combinedNameBlacklist, true)
  );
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
  return [...places]
    .filter(([name, found]) => found.length > 1 && matchSurname(name, 'full') && isName(name))
    .flatMap(([, found]) => found);
}
