// People whom the text itself introduces: behind a role (检察员但小龙), in a field (联系人：安然), in a list of those who
// attended, as the speaker of a line, by a nickname. The name model knows common names best; here the place says that
// something is a name, however rare it is and whatever else the word may mean.

import { isPrintedWord } from '#main/engine/names/dropped/words.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from '#main/engine/names/matches.ts';
import { isMadeOfWords, SENTENCE_SURNAMES } from '#main/engine/names/plausible-names.ts';
import { ROLES, TITLES } from '#main/engine/names/roles.ts';
import {
  beginsNextLine,
  dottedNameEnd,
  hiddenNameEnd,
  isFunctionWord,
  personNameEnd,
} from '#main/engine/validators/name-span.ts';
import { isPersonNameNoise, isPlausibleNameToken } from '#main/engine/validators/person-name.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import {
  isNobodyBehindLabel,
  MANNERS,
  WORDS_FOR_PEOPLE,
} from '#main/entities/people/non-person-name-words.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { pushToMultimap } from '#shared/group-by.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { LongWork } from '#shared/long-work.ts';
import { isName, mayBeginName } from './name-shapes.ts';

const LONGEST_LIST = 200;

// 审判长 李明, 被告人（未成年）李明, 联系人：李明, 授权代表（签字）：\n李明
const INTRODUCTION = new RegExp(
  `(?:${ROLES.map((role) => [...role].join('[ \\u3000]{0,2}')).join('|')})(?:[一二三四五六七八九十\\d]{1,2}(?=[：:]))?(?:[（(][^（）()\\n]{1,12}[）)])?(?:[为是系叫]|(?<mark>[ \\t\\u3000]{0,8}[：:]\\s{0,8}|[ \\t\\u3000]{1,8}))?`,
  'g',
);

// 实到董事5人：, 主持人：, 董事签字：, 记录人：`
const FIELD =
  /(?:[甲乙丙丁]方|[供需买卖]方|供货[方商]|经销商|[发承]包方|[委受]托方|[转受]让方|[出承]租方|[\u4e00-\u9fa5]人|[\u4e00-\u9fa5]员|\d人|姓名|户名|签名|签字|签章|签收|抄送|报送|代表|经手|复核|律师|[参到与]会|[出列缺]席|[到在]场|请假|主持|记录|(?<![\u4e00-\u9fa5])[报送抄])(?:[（(][^（）()\n]{1,12}[）)])?[：:]\s{0,8}(?:`|["“](?=[\u4e00-\u9fa5]{2,4}["”]))?/g;

// 绰号“税老幺”, 外号叫大炮的
const NICKNAME =
  /(?:绰号|外号|别名|又名|曾用名|化名|(?<!互联)网名|昵称|微信名|备注名|乳名|小名|人称|本名|原名|真名|(?<![一二三四五六七八九十几\d])大名)(?!称)[为叫是：:]{0,2}\s?[“"'‘]?(?<names>(?![为叫是同]|什么|不详)(?:(?!的)[\u4e00-\u9fa5·]){2,6}(?:[”"'’]?、[“"'‘]?(?:(?!的)[\u4e00-\u9fa5·]){2,6}){0,3})(?=[”"'’）)，,。；;、的\s]|$)/dg;

// 昵称“风中的承诺”, 微信名：A建材老郑, 转给了“云淡风轻”: marks say where it ends, whatever it is made of
const MARKED_NICKNAME =
  /(?:绰号|外号|化名|艺名|网名|昵称|微信名|备注名|群主|微信好友|[转汇打]账?给了?(?=[“"「]))(?:[为叫是：:]{0,2}\s?[“"「](?<quoted>[^”"」\n]{2,16})(?=[”"」])|[：:]\s?(?<plain>(?!同|不详)[\u4e00-\u9fa5A-Za-z\d·~_-]{2,16})(?=[，。；,;\s）)]|$))/dg;

// 昵称发布不实信息: what somebody does under a nickname
const ACT =
  /^(?:发[布表送帖]|使用|注册|登[录陆]|[修更]改|变更|上传|评论|回复|侮辱|辱骂|诽谤|谩骂|冒充|散布|传播|公开|进行|实施|加入|添加|联系|购买|保留|沿用|应当|可以|[不未均在对向与和被])/;

// 昵称 保存, in a list of what an app can do
const OPERATION = /^(?:昵称|头像|密码|保存|修改|编辑|设置|绑定|验证|删除|查[看询]|显示|上传|提交|审核)$/;

// 以真名注册的账号, 昵称相同的: only these lead to a name that the sentence goes on behind.
const NICKNAME_IN_SENTENCE =
  /^(?:(?:[绰外]号|人称|小名(?!单))(?!使用|相[同似]|含有|不得)|(?:乳名|化名|网名|昵称|微信名)(?:[为叫是]|[：:]?\s?[“"'‘]))/;

// 苗圃妈妈、甘泉爸爸: parents in a group are called by their child
const CHILD =
  /(?<=^[ \t]{0,8}|[、@])(?![我你他她咱]|孩子|小孩|宝[宝贝]|同学|学生|[男女对双]方|后来|当时)[\u4e00-\u9fa5]{2,3}(?=(?:爸爸|妈妈|奶奶|爷爷|外婆|外公|家长)(?:[、：:和与\s]|$))/gm;

// 授权章程为我方代表, 委托鱼跃出席, 选举边疆担任监事; but not 授权经理为公司代表
const APPOINTED =
  /(?<=委托|授权|指派|委派|派遣|聘请|聘任|聘用|选举|推[选举]|任命|提名|雇[佣请用])[\u4e00-\u9fa5]{2,4}?(?=(?:作?为|担?任)(?:[我本贵]方|公司|本[院所]|其|新任)?[\u4e00-\u9fa5]{0,6}(?:代表|代理人|董事|监事|经理|主任|会计|负责人|辩护人|监护人)|出[席庭面](?!费)|代为|到场)/g;

// 辣椒真名叫文辉, 细毛大名叫什么, 大头叫卢有财，
const BEFORE_REAL_NAME =
  /(?<![\u4e00-\u9fa5])(?:(?![我你他她它这那其该此]|对方|网友|[作笔读]者|[用客]户|会员|[学考]员|[学考]生|登记)[\u4e00-\u9fa5]{2,4}?(?=的?(?:真名|本名|大名|真实姓名)[叫是为])|[大小老阿](?![哥姐嫂叔伯姨姑舅爸妈爹娘爷奶弟妹儿女公婆师板家人名学区店村镇路吃])[\u4e00-\u9fa5](?=叫(?![我你他她它做作停卖号喊好嚷骂唤车价人])[\u4e00-\u9fa5]{2,4}[，,。（(]))/g;

// 2023年10月5日 09:12 阿依古丽, or the name before the time
const MOMENT =
  '(?:(?:\\d{2,4}[年/.-])?\\d{1,2}[月/.-]\\d{1,2}日?\\s{1,4})?(?:[上下]午\\s?)?\\d{1,2}:\\d{2}(?::\\d{2})?';
const NICK = '[\\u4e00-\\u9fa5A-Za-z0-9·•._-]{1,16}';
/** In Markdown */
const BOLD = '(?:\\*\\*)?';
const MESSAGE_HEADS = [
  new RegExp(
    `^[ \\t\\u3000]{0,8}${MOMENT}[ \\t\\u3000]{1,8}${BOLD}(?<name>${NICK})${BOLD}[ \\t\\u3000]{0,8}$`,
    'dgm',
  ),
  new RegExp(
    `^[ \\t\\u3000]{0,8}${BOLD}(?<name>${NICK})${BOLD}[ \\t\\u3000]{1,8}${MOMENT}[ \\t\\u3000]{0,8}$`,
    'dgm',
  ),
];

/** 方可儿 on a line of its own, above a company, a number or a date: the end of a letter. */
const SIGNATURE =
  /^[ \t\u3000]{0,40}(?<name>[\u4e00-\u9fa5]{2,4})[ \t\u3000]{0,8}\r?\n\s{0,8}(?=[^\n，。；]{0,20}(?:(?:电话|手机|邮箱)[:：\s]|\d{7})|\d{4}[年/.-]\s?\d{1,2}[月/.-]|[^\n，。；]{2,30}(?:公司|事务所)[^\n，。；：]{0,12}$)/dgm;

// 殷实：乔木借我的钱
const SPEAKER = /^[ \t\u3000]{0,8}(?<name>[\u4e00-\u9fa5]{2,4})[：:]/dgm;
/** 原代：, 施工单位：, 代书人：, 管理层：, 平时成绩： begin with a surname, too. 方可人 is a name. */
function isRoleOfSpeaker(text: string): boolean {
  if (/^[原被上][告诉]?[代委]|单位$/.test(text)) return true;
  // 诸葛平安
  if (text.length > 3 && isMadeOfWords(text) && matchSurname(text)?.length !== 2) return true;
  const isMadeUp = () =>
    matchSurname(text) !== undefined && wordsOf(text).every(({ word }) => word.length === 1);
  return /[人员者层]$/.test(text) && !isMadeUp();
}
// 丛林（采购部）：, 丛林（HR）：, but not 计重（KG）：
const DIRECTORY_LINE =
  /^[ \t\u3000]{0,8}(?<name>[\u4e00-\u9fa5]{2,4})[（(](?!(?:[A-Za-z][23²³]?|[KkCcMm][GgMmWw][23²³]?|[Mm][Ll]|PCS|USD|RMB|CNY|[万千百]?[元克米斤吨件个人]|千克|公斤|毫米|厘米|平方米|立方米|%)[）)])[^（）()\n]{1,16}[）)][：:]/dgm;

/** 项目负责人磨练认为: only people do this. */
const SPEAKS =
  /^[都也均]?(?:认为|表示|声称|辩称|诉称|陈述|主张|答复|提名|承认|承诺|签名|签字|在场|当场|作证|提供|出具|垫付|签署|保管|告诉|说(?![明法服])|称)/;
// Ms. Gutiérrez, Dr. Robert J. Hastings, Ms. FANG, Mingyu
const BEHIND_ENGLISH_TITLE =
  /(?<=\b(?:Mr|Mrs|Ms|Miss|Dr|Prof)\.? )(?:\p{Lu}{2,20}, ?(?!(?:General|Senior|Vice|Chief|Deputy|Legal|Managing|Manager|Director|Partner|Chairman|President|Attorney|Counsel|Male|Female)\b)(?=\p{Lu}\p{Ll}))?\p{Lu}[\p{Script=Latin}'’-]{1,20}(?: (?:\p{Lu}\.|\p{Lu}[\p{Script=Latin}'’-]{1,20})){0,3}/gu;

// Attention: Klaus Weber, Copies to Thomas Müller
const BEHIND_ENGLISH_LABEL =
  /(?<=\b(?:(?:Attention|Attn\.?|Contact|Name|By): ?|[Cc]op(?:y|ies) to |[Ss]igned by ))\p{Lu}\p{Ll}{1,20}(?: \p{Lu}\.){0,2} \p{Lu}[\p{L}'’-]{1,20}(?! ?(?:\p{Lu}|&))/gu;

// Contact Person: xiaofang Li
const TYPED_IN_HASTE =
  /(?<=\b(?:Attention|Attn\.?|Contact(?: Person)?|Name): ?)[a-z]{2,12} \p{Lu}\p{Ll}{1,12}(?=[ \t]*(?:[,;]|\r?\n|$))/gu;

// Tony老师, Kevin总
const LATIN_WITH_TITLE =
  /(?<![A-Za-z@.])[A-Z][a-z]{1,12}(?=(?:老师|先生|女士|小姐|律师|经理|医生|教练|[哥姐]|总(?=[说讲问叫给让]|[^\u4e00-\u9fa5]|$))(?![\u4e00-\u9fa5]?公司))/g;

// 富强（英文名Ruby）, 英文名为Klaus Weber, but not 药品英文名Tylenol
const ENGLISH_NAME =
  /(?<=(?<![产药商货用]品的?|货物的?|[合协][同议]的?|文件的?|设备的?|系统的?|软件的?)(?:英文|外文|拼音)(?:姓?名|名字)[：:为是叫]?\s?)\p{Lu}[\p{L}'’-]{1,20}(?: \p{Lu}[\p{L}'’.-]{0,20}){0,3}/gu;

const LIST_MARK = /^[、，,；; \t\u3000]{1,8}|^[和及与]/;
/** Names that stand under each other behind one label. */
const NEXT_COLUMN =
  /^[ \t\u3000]{0,8}\r?\n[ \t\u3000]{2,24}(?=[\u4e00-\u9fa5·]{2,12}[ \t\u3000]{0,8}(?:\r?\n|$))/;
const NEXT_SIGNATURE = /^[ \t\u3000]{0,8}(?:\r?\n[ \t\u3000]{0,8}){1,3}/;
const HAN = /[\u4e00-\u9fa5]/;
const LATIN_NAME = /^[A-Z][A-Za-z'’-]{1,20}(?: [A-Z][A-Za-z'’.-]{0,20}){1,3}(?![A-Za-z ])/; // Klaus Weber
const TITLE = /^(?:律师|先生|女士|同志|经理|主任|法官)/;

/** The longest name for each place. */
export function nameCollector(text: string) {
  const found = new Map<number, PIIMatch>();
  const add = (start: number, end: number, source: FindingSource) => {
    const isBounded = !HAN.test(text.charAt(end)) || TITLE.test(text.slice(end, end + 2));
    const known = found.get(start);
    if (known && known.position.end >= end) return;
    found.set(start, nameMatch(text, { start, end }, CONFIDENCE[isBounded ? 'bounded' : 'read'], source));
  };
  return { found, add };
}

/** Names that a label, a role in a sentence or the head of a message announces. */
export function* findLabelledPeople(text: string): LongWork<PIIMatch[]> {
  const { found, add } = nameCollector(text);
  /** 法定代表人：付清, but not 被告付清 */
  const labelled = new Set<number>();
  for (const { index, 0: label, groups } of text.matchAll(INTRODUCTION)) {
    const isField = groups!.mark !== undefined;
    // 原告方认为
    if (!isField && /[告人]$/.test(label) && text[index + label.length] === '方') continue;
    // 占队长：监控坏了, but not 班主任：安然
    const isSpeaker =
      isField &&
      /^(?!班)./.test(text.charAt(index - 1)) &&
      matchSurname(text[index - 1], 'full') !== undefined;
    if (isSpeaker && mayBeginName(text, index - 1)) continue;
    for (const { start, end } of readNames(text, index + label.length, isField)) {
      // 被告明确表示, but neither 被告高兴，男 nor 原告高兴诉被告
      const isManner =
        MANNERS.has(text.slice(start, end)) &&
        /^(?!诉|[辩供]?称)[\u4e00-\u9fa5]/.test(text.slice(end, end + 2));
      const isGlued = start === index + label.length && isNameAlone(text, start, end);
      if (isField || isGlued || !isManner) add(start, end, 'role_line');
      if (/[：:]/.test(label)) labelled.add(start);
    }
    yield;
  }
  for (const { index, 0: label } of text.matchAll(FIELD)) {
    const isQuoted = /["“]$/.test(label);
    for (const { start, end } of readNames(text, index + label.length, true))
      if (!isQuoted || !isSpeech(text.slice(start, end))) {
        add(start, end, 'role_line');
        labelled.add(start);
      }
    yield;
  }
  for (const { 0: nickname, groups, indices } of text.matchAll(NICKNAME)) {
    const [from, to] = indices!.groups!.names!;
    const isMarked = /[为叫是：:“"'‘\s]/.test(text[from - 1]);
    if (!isMarked && ACT.test(groups!.names!)) continue;
    if (!/[为叫是：:“"'‘]/.test(text[from - 1]) && OPERATION.test(groups!.names!)) continue;
    if (text[from] === '或' || (text[to] === '的' && !NICKNAME_IN_SENTENCE.test(nickname))) continue;
    for (const { 0: name, index } of groups!.names!.matchAll(/[\u4e00-\u9fa5·]+/g)) {
      add(from + index, from + index + name.length, 'nickname');
    }
  }
  for (const { indices } of text.matchAll(MARKED_NICKNAME)) {
    const [start, end] = indices!.groups!.quoted ?? indices!.groups!.plain!;
    add(start, end, 'nickname');
  }
  for (const { index, 0: name } of text.matchAll(APPOINTED)) {
    const isPerson = matchSurname(name, 'full') && isPlausibleNameToken(name) && !isPersonNameNoise(name);
    // 提名应当为, 选举方式为
    const isSentence = `${SENTENCE_SURNAMES}任方`.includes(name[0]) && isDictionaryWord(name.slice(0, 2));
    // 授权代表出席
    const isRole = WORDS_FOR_PEOPLE.has(name) || ROLES.some((role) => name.endsWith(role));
    if (!isPerson || isSentence || isRole) continue;
    const match = nameMatch(text, { start: index, end: index + name.length }, CONFIDENCE.bounded, 'nickname');
    // Lists of words that are no names say nothing against 章程 here.
    found.set(index, { ...match, meta: { ...match.meta, ner: { introduced: true } } });
  }
  for (const pattern of [
    CHILD,
    BEFORE_REAL_NAME,
    BEHIND_ENGLISH_TITLE,
    BEHIND_ENGLISH_LABEL,
    TYPED_IN_HASTE,
    LATIN_WITH_TITLE,
    ENGLISH_NAME,
  ])
    for (const { index, 0: name } of text.matchAll(pattern))
      if (!ROLES.includes(name)) add(index, index + name.length, 'nickname');
  for (const { groups, indices } of text.matchAll(SIGNATURE)) {
    const [start, end] = indices!.groups!.name!;
    const name = groups!.name!;
    const isWhole = matchSurname(name) !== undefined && personNameEnd(text, start) === end;
    if (isWhole && isName(name) && !isDictionaryWord(name) && !isMadeOfWords(name))
      add(start, end, 'role_line');
  }
  for (const [start, end] of findMessageSenders(text)) add(start, end, 'transcript_strong_name');
  for (const [start, end] of findSpeakers(text)) add(start, end, 'transcript_strong_name');
  const isIntroduced = (match: PIIMatch) =>
    isBounded(match) && labelled.has(match.position.start) && !isNobodyBehindLabel(match.original);
  return [...found.values()].map((match) => (isIntroduced(match) ? asIntroduced(match) : match));
}

/** 欧阳晓舟; in a longer one, the rest of the sentence may stand. */
const LONGEST_GLUED = 4;

/** 姓名林晓舟 on a line, where a PDF or a narrow cell has lost the gap; but neither 联系人方式 nor 负责人安排表 */
function isNameAlone(text: string, start: number, end: number): boolean {
  const name = text.slice(start, end);
  return (
    name.length <= LONGEST_GLUED &&
    !HAN.test(text.charAt(end)) &&
    !name.endsWith('等') &&
    !SENTENCE_SURNAMES.includes(name[0]) &&
    fieldNamed(name) === undefined &&
    !isDictionaryWord(name) &&
    !isDictionaryWord(name.slice(0, 2)) &&
    !isDictionaryWord(name.slice(1))
  );
}

/** 菜园归国↵义，: a full line may be broken inside a name. */
const FULL_LINE_END = /^[^\n]{18}\n[\u4e00-\u9fa5]$/;

/** 林立经 stands once, but 林立 at other places as well: the name is 林立. */
export function findShorterNames(text: string, names: readonly string[]): Map<string, string> {
  const long = [...new Set(names)].filter((name) => /^[\u4e00-\u9fa5]{3}$/.test(name));
  const places = findPatternMatches(
    text,
    long.flatMap((name) => [name, name.slice(0, 2)]),
  );
  const endsHere = ({ end }: TextSpan, last: string) => {
    const next = text.slice(end, end + 8).trimStart()[0] ?? '';
    if (FULL_LINE_END.test(text.slice(Math.max(0, end - 18), end + 2))) return false;
    return next !== last && (!HAN.test(text.charAt(end)) || isFunctionWord(text, end));
  };
  const isChance = (name: string) =>
    places.get(name)!.length === 1 && places.get(name.slice(0, 2))!.some((place) => endsHere(place, name[2]));
  return new Map(long.filter(isChance).map((name) => [name, name.slice(0, 2)]));
}

export function isBounded({ confidence }: PIIMatch): boolean {
  return confidence === CONFIDENCE.bounded;
}

const POST = new RegExp(`^(?:法律|财务|技术|项目|销售|行政)?(?:${ROLES.join('|')})(?=[\\u4e00-\\u9fa5])`);

/** The name at a place and those that a list adds to it. */
function readNames(text: string, from: number, isField: boolean): TextSpan[] {
  const names: TextSpan[] = [];
  const isOnNextLine = isField && /\n\s*$/.test(text.slice(Math.max(0, from - 12), from));
  let start = from;
  while (start - from < LONGEST_LIST) {
    // 列席人员：财务舒展、法律顾问明亮
    if (isField) start += POST.exec(text.slice(start, start + 16))?.[0].length ?? 0;
    const end = nameEndAt(text, start, isField);
    // 记录人： is the next label.
    if (
      end === undefined ||
      /^\s?[：:]/.test(text.slice(end, end + 2)) ||
      (isOnNextLine && !/^[ \t\u3000]*(?:\r?\n|$)/.test(text.slice(end, end + 12)))
    )
      break;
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
  if (latin && !/(?:Limited|Ltd|LLC|GmbH|Inc|Corp|Company|PLC|Bank|Group)\b/.test(latin))
    return start + latin.length;
  // 同学小胖说
  const familiar = text.slice(start, start + 2);
  const isFamiliar = /^[小阿][\u4e00-\u9fa5]$/.test(familiar) && !isDictionaryWord(familiar);
  if (isFamiliar && (!HAN.test(text.charAt(start + 2)) || isFunctionWord(text, start + 2))) return start + 2;
  const end = personNameEnd(text, start);
  if (end !== undefined && isName(text.slice(start, end))) {
    const isWhole =
      !HAN.test(text.charAt(end)) || TITLE.test(text.slice(end, end + 2)) || beginsNextLine(text, end);
    const isSpeaking = SPEAKS.test(text.slice(end, end + 3));
    // 员工佟话、管用应与: the list says that its last member is a person too.
    const endsList = text[start - 1] === '、' && isFunctionWord(text, end);
    if (isWhole || isSpeaking || endsList || (!isField && !mayBeSentence(text.slice(start, end)))) return end;
  }
  if (!isField) return undefined;
  // 法定代表人：付清: behind his label somebody may be called by any word that begins with a surname.
  const word =
    /[：:][ \t\u3000]*$/.test(text.slice(Math.max(0, start - 8), start)) &&
    /^[\u4e00-\u9fa5]{2,3}(?![\u4e00-\u9fa5])/.exec(text.slice(start, start + 4))?.[0];
  const surname = word ? matchSurname(word, 'full') : undefined;
  if (word && surname && surname !== word && !isPrintedWord(word) && !INSTITUTION.test(word))
    return start + word.length;
  // 阿依古丽 has no surname, and 安然 is a word; a field holds a name all the same.
  const run = /^[\u4e00-\u9fa5]{2,9}(?![\u4e00-\u9fa5])/.exec(text.slice(start, start + 10))?.[0];
  // 全体监事, 监理, 设计院
  const isGroup =
    run !== undefined &&
    (ROLES.some((role) => run.endsWith(role)) || TITLES.includes(run) || INSTITUTION.test(run));
  if (!run || isGroup || DENIAL.test(run) || !isName(run) || isMadeOfWords(run)) return undefined;
  // 法人：沈某涉及8人
  return hiddenNameEnd(text, start, start + run.length) ?? start + run.length;
}

/** 配偶：李四，不迁移 */
const DENIAL = /^[不未没无]/;

/** 设计院, 物业: who else attends beside people that are named */
const INSTITUTION = /(?:[院所部局处司厂校]|物业|社区|单位|政府|银行)$/;

/** 向本院, 经传票, 平时: only a name where nothing follows. */
function mayBeSentence(text: string): boolean {
  return SENTENCE_SURNAMES.includes(text[0]) || isDictionaryWord(text);
}

/** 证人：“明白”, “全忘了”, “有请嘉宾” */
const isSpeech = (quoted: string): boolean =>
  isDictionaryWord(quoted) || isMadeOfWords(quoted) || /^有请|[了点]$/.test(quoted);

/** 张广 of 支模班-张广 */
function namesInSender(text: string, [start, end]: [number, number]): [number, number][] {
  const names = [...text.slice(start, end).matchAll(/[^_-]+/g)].filter(
    ({ 0: piece }) => matchSurname(piece) !== undefined && isName(piece),
  );
  if (names.length === 0) return [[start, end]];
  return names.map(({ index, 0: name }) => [start + index, start + index + name.length]);
}

/** Only a text with several such lines is a conversation. */
function findMessageSenders(text: string): [number, number][] {
  for (const head of MESSAGE_HEADS) {
    const senders = [...text.matchAll(head)].map(({ indices }) => indices!.groups!.name!);
    if (senders.length > 2) return senders.flatMap((sender) => namesInSender(text, sender));
  }
  return [];
}

function findSpeakers(text: string): [number, number][] {
  const places = new Map<string, [number, number][]>();
  for (const { groups, indices } of text.matchAll(SPEAKER)) {
    const name = groups!.name!;
    pushToMultimap(places, name, indices!.groups!.name!);
  }
  const speakers = [...places].filter(([, found]) => found.length > 1);
  const entries = [...text.matchAll(DIRECTORY_LINE)].map(({ groups, indices }) => {
    const found: [string, [number, number][]] = [groups!.name!, [indices!.groups!.name!]];
    return found;
  });
  return [...speakers, ...(entries.length > 1 ? entries : [])]
    .filter(([name]) => matchSurname(name, 'full') && isName(name) && !isRoleOfSpeaker(name))
    .flatMap(([, found]) => found);
}
