// Who wrote a message, as its head line says in the copy of a group chat: 【K100】山外听雨的人(12345678) 2021/3/4 10:20:30.
// A nickname may be any phrase, so that only the form of these lines tells that somebody is meant.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { isDictionaryWord } from '../dictionary.ts';
import { matchSurname } from '../people/surnames.ts';

const OPEN = '[(（<＜]';
const CLOSE = '[)）>＞]';
/** 【群主】, [K100]: a role or a level that the group gives. Recognition takes one bracket for another. */
const TAG = '[【\\[［][^\\s【】\\[\\]［］]{1,12}[】\\]］]\\s?';
const NOT_IN_NICK = '[^\\s【】\\[\\]［］()（）<>＜＞|，。；;]';
const NICK = `(?<nick>${NOT_IN_NICK}{1,30}?)`;
const ACCOUNT = '(?<account>\\d{5,11}|[\\w.+-]{1,40}@[\\w.-]{3,40})';
/** 2021-03-04 10:20:30, 2021/3/4/周四10:20:30 */
const MOMENT =
  '\\d{4}[-/年.]\\d{1,2}[-/月.]\\d{1,2}日?(?:\\s?/?(?:周|星期)[一二三四五六日天])?\\s{0,2}\\d{1,2}[:：]\\d{2}[:：]\\d{2}';
const CLOCK = '\\d{1,2}[:：]\\d{2}[:：]\\d{2}';

const HEADS = [
  // 山外听雨的人(12345678) 2021/3/4 10:20:30, also without the day
  `(?<=^|\\s|[】\\]］])${NICK}${OPEN}${ACCOUNT}${CLOSE}\\s{0,4}(?:${MOMENT}|${CLOCK}(?!\\d))`,
  // 2021-03-04 10:20:30 山外听雨的人(12345678)
  `(?<=${MOMENT}\\s{1,4}(?:${TAG})?)${NICK}${OPEN}${ACCOUNT}${CLOSE}`,
  // 【K100】山外听雨的人（ 2021/3/4 10:20:30: its number is blurred, or nobody shows it
  `(?<=${TAG})${NICK}\\s?(?:${OPEN}[^\\n()（）]{0,20}${CLOSE}?)?\\s{0,3}${CLOSE}?\\s?${MOMENT}`,
].map((pattern) => new RegExp(pattern, 'dg'));
/** In a chat the tag is enough: recognition may put the message between a name and its time, or misread its bracket. */
const TAGGED = new RegExp(`(?<=${TAG})${NICK}(?=\\s?[(（<＜[【]|\\s{0,3}${MOMENT})`, 'dg');
/** The name of an account in a line of its own, and below it 删除|回复 2021-03-04 10:20 */
const POST =
  /(?<=^|\n)[ \t|]*(?<nick>[^\s|，。；;！？!?：:]{2,20})[ \t]*\n[^\n]{0,12}回[复復覆應应][^\n]{0,6}\d{4}-\d{1,2}-\d{1,2}/dg;

/** Recognition loses its gaps and now and then a hyphen: 2021-030410:20:30 */
const PLAIN_MOMENT = '(?<!\\d)20\\d{2}[-/]?\\d{1,2}[-/]?\\d{1,2}\\s{0,2}\\d{1,2}[:：]\\d{2}[:：]\\d{2}';
/** 最后更新时间 2021-03-04 10:20:30, 发表于 2021-03-04 10:20:30; but 慢时间 is somebody. */
const LABEL =
  '(?<![\\u4e00-\\u9fa5])(?:[\\u4e00-\\u9fa5]{2}){0,3}(?:时间|时刻|日期)|(?:发[表布]|更新|编辑|回复|创建|修改|提交|完成)于';
const PLAIN_NICK = `(?<nick>(?!\\d)${NOT_IN_NICK}{1,20}(?<!${LABEL}))`;
const PLAIN_HEADS = [
  // 2021-03-04 10:20:30 山外听雨的人, or the number of somebody without a name
  `${PLAIN_MOMENT}[ \\t]{0,4}(?:(?<account>\\d{5,11})(?!\\d)|${PLAIN_NICK}(?=\\s|$))`,
  // 山外听雨的人 2021-03-04 10:20:30
  `^[ \\t]{0,8}${PLAIN_NICK}[ \\t]{1,4}${PLAIN_MOMENT}(?=[ \\t]*$)`,
].map((pattern) => new RegExp(pattern, 'dgm'));
/** Logs, parcels and payments have such lines as well, also with 其他, 酒吧 and 哈尔滨, but people speak to each other. */
const TALK = /[你咱吗啊呢哦嗯呀嘛]|(?<!其)[他她](?!人)|(?<![酒网贴])吧|哈(?![尔密])|我(?![们国市省院司县区])/;
/** 灯坏了 may be said of a thing in a log, too, but 收到了 and 转过去了 all the time in a chat only. */
const MAY_BE_TALK = /了\s*$/;
const SHARE_OF_TALK = 1 / 4;
const LONGEST_MESSAGE = 200;

/** One line of this form may be anything. */
const LEAST_HEADS = 2;
/** 系统消息(10000), +(12345678) */
const NOBODY = /^(?:系统(?:消息|提示)|[\d\p{P}\p{S}]+)$/u;

export interface ChatHeads {
  nicknames: TextSpan[];
  /** The numbers behind them; what is an e-mail address is found as one. */
  accounts: TextSpan[];
}

const HAS_MOMENT =
  /\d{4}[-/年.]\d{1,2}[-/月.]\d{1,2}.{0,8}\d[:：]\d{2}|\d[)）>＞]\s{0,4}\d{1,2}[:：]\d{2}[:：]/;

const spanOf = (match: RegExpMatchArray, group: string): TextSpan | undefined => {
  const found = match.indices?.groups?.[group];
  return found && { start: found[0], end: found[1] };
};

/** 林晓舟： on a line of its own, above what she writes */
const SENDER = /^[ \t]*([\u4e00-\u9fa5]{2,4})[：:][ \t]*$/gm;

function hasSenders(text: string): boolean {
  const lines = groupBy(text.matchAll(SENDER), ({ 1: name }) => name);
  const senders = [...lines].filter(([name, found]) => found.length > 1 && matchSurname(name, 'full'));
  return senders.length >= LEAST_HEADS;
}

/** @seabird before Chinese, @山外听雨的人 before a blank or at the end of a line, but no e-mail address */
const MENTION =
  /(?<![\w.+-])@(?!所有人|全[体员]|大家|(?:all|everyone)\b)(?<nick>[A-Za-z][\w-]{1,19}(?![\w.-])|[^\s@\d，。！？：:,!?][^\s@，。！？：:,!?]{0,9}(?=\s|$))/dgi;

/** Whom a chat names that way. At the end of a line the message may stand behind the name, unless he is named again. */
function mentionsIn(text: string): RegExpExecArray[] {
  const mentions = [...text.matchAll(MENTION)];
  const places = findPatternMatches(text, [...new Set(mentions.map(({ 0: mention }) => mention))]);
  return mentions.filter(
    ({ index, 0: mention }) =>
      /^@[a-z]/i.test(mention) ||
      /[ \u2005]/.test(text.charAt(index + mention.length)) ||
      places.get(mention)!.length > 1,
  );
}

/** The heads of a chat in which nothing but their moment stands beside the names */
function findPlainHeads(text: string): RegExpExecArray[] {
  const heads = PLAIN_HEADS.flatMap((pattern) => [...text.matchAll(pattern)]).sort(
    (a, b) => a.index - b.index,
  );
  const named = groupBy(heads, ({ groups }) => groups!.nick ?? '');
  const writers = [...named].filter(([nick, found]) => nick && found.length > 1).map(([nick]) => nick);
  // 转账 and 消费 in a list of payments
  if (writers.length < LEAST_HEADS || writers.every(isDictionaryWord)) return [];
  const messages = heads.map(({ index, 0: head }, at) => {
    const start = index + head.length;
    return text.slice(start, Math.min(start + LONGEST_MESSAGE, heads[at + 1]?.index ?? Infinity));
  });
  const spoken = messages.filter((message) => TALK.test(message)).length;
  const others = messages.filter((message) => !TALK.test(message) && MAY_BE_TALK.test(message)).length;
  const share = spoken >= LEAST_HEADS ? SHARE_OF_TALK : 1 / 2;
  return spoken + others >= Math.max(LEAST_HEADS, share * heads.length) ? heads : [];
}

/** 半夏邀请你, and 回声 for 山谷的回声: how a chat speaks of those who write in it */
function calledInChat(text: string, names: ReadonlySet<string>): TextSpan[] {
  const shortForms = [...names].flatMap((name) => /(?<=.的)[^的]{2,4}$/.exec(name)?.[0] ?? []);
  const places = findPatternMatches(text, [...new Set([...names, ...shortForms])]);
  return [...places].flatMap(([name, spans]) =>
    spans.filter(({ start, end }) =>
      names.has(name)
        ? /^(?:邀请|撤回|加入|退出)/.test(text.slice(end, end + 2))
        : text.charAt(start - 1) !== '的' &&
          // 意义 of 生活的意义 is still a word.
          (!isDictionaryWord(name) || /^(?:[你，,！!？?呢说把]|在吗)/.test(text.slice(end, end + 2))),
    ),
  );
}

/** With the places where others speak to them: @山外听雨的人 */
export function findChatHeads(text: string): ChatHeads {
  const hasMentions = text.includes('@') && hasSenders(text);
  if (!hasMentions && !HAS_MOMENT.test(text)) return { nicknames: [], accounts: [] };
  const heads = HEADS.flatMap((pattern) => [...text.matchAll(pattern)]);
  const isChat = heads.length >= LEAST_HEADS;
  const posts = [...text.matchAll(POST)];
  const postsOf = groupBy(posts, ({ groups }) => groups!.nick);
  const plain = findPlainHeads(text);
  const found = [
    ...plain,
    ...(isChat ? [...heads, ...text.matchAll(TAGGED)] : []),
    ...(hasMentions || isChat ? mentionsIn(text) : []),
    ...posts.filter(({ groups }) => postsOf.get(groups!.nick)!.length >= LEAST_HEADS),
  ];
  const nicknames = new Map<number, TextSpan>();
  const accounts = new Map<number, TextSpan>();
  for (const match of found) {
    const [nick, account] = [spanOf(match, 'nick'), spanOf(match, 'account')];
    if (nick && !NOBODY.test(match.groups!.nick)) nicknames.set(nick.start, nick);
    if (account && /^\d+$/.test(match.groups!.account)) accounts.set(account.start, account);
  }
  const nameOf = ({ start, end }: TextSpan) => text.slice(start, end);
  const byName = groupBy(nicknames.values(), nameOf);
  for (const span of nicknames.values()) {
    // Recognition may put the beginning of the message between a name and its time.
    const name = nameOf(span);
    const lengths = Array.from(name, (_, index) => name.length - index);
    const known = lengths.find((length) => (byName.get(name.slice(0, length))?.length ?? 0) > 1);
    if (known) span.end = span.start + known;
  }
  const mentions = [...new Set([...nicknames.values()].map((span) => `@${nameOf(span)}`))];
  for (const { start, end } of [...findPatternMatches(text, mentions).values()].flat())
    nicknames.set(start + 1, { start: start + 1, end });
  if (plain.length > 0) {
    const names = new Set([...nicknames.values()].map(nameOf));
    for (const span of calledInChat(text, names)) nicknames.set(span.start, span);
  }
  return { nicknames: [...nicknames.values()], accounts: [...accounts.values()] };
}
