import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { isDictionaryWord } from '../dictionary.ts';
import { contains, MatchList } from '../matches/match-list.ts';
import { isForcedFinding, isSureFinding } from '../matches/sure-finding.ts';
import { isValidOrgName } from '../organisations/org-name-validation.ts';
import { isPinyinName } from '../people/pinyin.ts';
import { BlacklistManager } from '../word-lists.ts';
import { cutsLatinWord, words } from '../word-matching.ts';
import { findChatHeads } from './chat-heads.ts';
import { findChatsInList } from './chat-lists.ts';
import { beginBehindLabels } from './licence-addresses.ts';
import { enhanceWithTransferReceiptRules } from './transfer-receipts.ts';

// Payment, chat and shopping apps name people by nicknames and show what they call hidden: the last digits of a card, the
// last character of a name. Beside the rest of the picture that is enough to know somebody. In the text of a document the
// same forms are how a court hides a number, so that only what was read in pictures is searched for them.

const STAR = '[*＊★✱]';
const HAN = '[\\u4e00-\\u9fa5]';

interface FieldRule {
  type: 'name_cn' | 'mobile' | 'email' | 'wechat_id' | 'bank_card' | 'case_number' | 'cert_no';
  /** Without a group "value" all of it is the value. */
  pattern: RegExp;
  accepts?(value: string): boolean;
}

/** *必填 and 带*号 explain a form. */
const STARS = `${STAR}{1,4}(?!${STAR}|必填|选填|号)`;
/** (**丰), （*晓燕）, but not （元*天） or （长*宽） */
const HIDDEN_NAME = `[（(]\\s?(?:${STARS}${HAN}{1,3}|(?![元人长宽])${HAN}${STAR}{1,3}${HAN}?)\\s?[）)]`;

const NICK = '(?<value>[^\\s“”"\'‘’()（）【】\\[\\]<>:：,，。;；!！?？、@¥￥]{1,20}?)';
/** What stands behind a nickname, often without a blank: 阿杰5月28日11:11, 阿杰-47.50 */
const NICK_END = '(?=[\\s（(]|$|\\d{1,2}月\\d|\\d{1,2}:\\d\\d|[昨今]天|[+-]?[\\d,]{1,9}\\.\\d\\d)';
const QUOTE = '[“”"]';

/** 发给朋友, 收到的红包: the app speaks of nobody in particular. 昵称 电话: the next column of a table */
const NOBODY: ReadonlySet<string> = new Set(
  words(`
    你 我 他 她 我们 大家 自己 朋友 好友 对方 他人 别人 所有人 商家 收到 发出 全部 零钱 余额 银行卡 微信 支付宝 手气最佳 未设置
    妈妈 爸爸 老公 老婆 群主 为 是 在 无 是否 姓名 真实姓名 性别 电话 密码 备注 合计
  `),
);

/** What is hidden once is sought in all that leaves the project: 转账-来自原告 would take every 原告 out of it. */
export const namesSomebody = (value: string) =>
  !NOBODY.has(value) &&
  !BlacklistManager.getInstance().isNameBlacklisted(value) &&
  !/^(?:[\d.:/_*—-]+$|的)/.test(value);

const nick = (pattern: string): FieldRule => ({
  type: 'name_cn',
  pattern: new RegExp(pattern, 'dg'),
  accepts: namesSomebody,
});

const NICKNAME_RULES: readonly FieldRule[] = [
  // 转账-来自静待花开, 微信红包-发给阿杰, 扫二维码付款-给老王烧烤
  nick(`(?:转账|红包|[付收]款)\\s?[-－—–一·]\\s?(?:来自|[转发付]?给)\\s?${NICK}${NICK_END}`),
  // ￥50,000.00转账给静待花开
  nick(`\\.\\d\\d\\s?转账给${NICK}${NICK_END}`),
  // "阿杰"邀请"刘德柱"加入了群聊, "静待花开"撤回了一条消息
  nick(`${QUOTE}${NICK}${QUOTE}\\s?(?=邀请[你“”"]|通过扫描|撤回了|拍了拍|领取了|修改群名|与群里)`),
  nick(`(?:邀请|拍了拍)\\s?${QUOTE}${NICK}${QUOTE}(?=加入了?群聊|\\s|$)`),
  // 你领取了阿杰的红包, but not 婚礼当天收到的红包
  nick(`(?:^|\\s)(?:\\S{1,20}?领取了)?${NICK}(?<!给付|发放|收[取到]|发[送出]|赠[送与]|支付)的红包(?=\\s|$)`),
  // By青禾广告No:20301230, the mark of whoever has put up a picture
  nick(`(?:^|\\s)[Bb]y\\s?[:：]?\\s?(?=\\S{0,12}${HAN})${NICK}\\s?(?=N[Oo][:：.])`),
  nick(`(?:昵称|网名|会员名)\\s{0,4}[:：]?\\s{0,4}${NICK}(?=\\s|$)`),
  // 静待花开（*建军）: the app adds what it tells of the real name
  nick(`(?:^|\\s)(?:\\S{1,12}?(?:[转发付-]给|来自))?${NICK}\\s?(?=${HIDDEN_NAME})`),
  // 静待花开 1.02元 12:31, in the list of those who took a part of a red packet
  nick(`(?<=^|\\s)${NICK}\\s{1,4}(?=\\d{1,6}\\.\\d\\d元\\s{0,4}\\d{1,2}:\\d\\d(?!\\d))`),
];

/** 开票人：芳, where recognition has dropped the rare character in front: of another field it says 男 or 无. */
const REST_OF_NAME = new RegExp(
  `(?<=(?:开票人|收款人|付款人|复\\s?核人?|审核人?|制单人?|经办人|出纳|会计|负责人|法定代表人|姓\\s?名)\\s?[:：]\\s{0,3})(?![男女无是否有略同见章签印已未空阅审核批收付借贷对])${HAN}(?=\\s|$|性别|民族|出生|身份证|电话|复核|开票人|销售方)`,
  'g',
);
/** xiaozhou lin alone on its line. 'long line' has the letters of a name as well, but no Chinese name ends so. */
const NAME_IN_SMALL_LETTERS = /(?<=^|\n)[ \t]*(?<value>[a-z]{2,12} [a-z]{2,12})(?=[ \t]*(?:\n|$))/dg;
const isNameInSmallLetters = (value: string) =>
  value.length > 7 && isPinyinName(value) && !/[^iuy]e(?: |$)/.test(value);

// 2023-05-06-12.30.45 beside 流水号 is a time, and 20230506 a day.
const DATE = /^(?:19|20)\d\d(?:-\d\d-\d\d|[01]\d[0-3]\d$)/;

const FIELD_RULES: readonly FieldRule[] = [
  ...NICKNAME_RULES,
  { type: 'name_cn', pattern: REST_OF_NAME },
  { type: 'name_cn', pattern: NAME_IN_SMALL_LETTERS, accepts: isNameInSmallLetters },
  // 张三丰(**丰), 李晓燕（*晓燕）
  { type: 'name_cn', pattern: new RegExp(HIDDEN_NAME, 'g') },
  // 收款方 *晓燕, 户名：张**; beside any other word *必填 would be one
  {
    type: 'name_cn',
    pattern: new RegExp(
      `(?<=(?:[收付]款[方人]|户名|姓名|账户|转给|来自|收货人|收件人)[:：]?\\s{0,4})(?:${STARS}${HAN}{1,3}(?!${HAN})|${HAN}${STAR}{1,3}${HAN}?(?!${HAN}))`,
      'g',
    ),
  },
  // 微信号 hujj***88
  {
    type: 'wechat_id',
    pattern: new RegExp(`(?<=微信号[:：]?\\s{0,4})[a-z_][\\w-]{0,19}${STAR}{1,12}[\\w-]{0,10}`, 'gi'),
  },
  // 138******21, 139 **** 5678
  { type: 'mobile', pattern: new RegExp(`(?<!\\d)1[3-9]\\d\\s?${STAR}{2,8}\\s?\\d{2,4}(?!\\d)`, 'g') },
  // ma***@qq.com
  {
    type: 'email',
    pattern: new RegExp(
      `(?<![\\w.-])[\\w.-]{0,20}${STAR}{2,8}[\\w.-]{0,20}@[\\w-]{1,40}(?:\\.[a-z]{2,10}){1,3}`,
      'gi',
    ),
  },
  // 6217 **** **** 8842
  {
    type: 'bank_card',
    pattern: new RegExp(`(?<!\\d)\\d{4,6}\\s?(?:${STAR}{2,12}\\s?){1,4}\\d{3,4}(?!\\d)`, 'g'),
  },
  // 招商银行储蓄卡(8842), but not 中国人民银行（2023）第3号 or 申请执行 (2023) 京0105执1234号
  {
    type: 'bank_card',
    pattern:
      /(?<=卡\s?)[（(]\s?\d{4}\s?[）)]|(?<=(?:(?<!人民)银|[工农建交招中商分支])行\s?)[（(]\s?\d{4}\s?[）)](?=[\s，,。;；+-]|$|\d{1,2}月)/g,
  },
  // 尾号3356, 账户尾号：8842
  { type: 'bank_card', pattern: /尾号[:：]?\s{0,2}\d{3,4}(?!\d)/g },
  // 转账单号 1000050001202305060 0114598213377, which wraps on a narrow screen; 订单编号：1876543210987654321; 訂單編號：q51000327c9d
  {
    type: 'case_number',
    pattern:
      /(?<=(?:[单單]|流水|交易|凭证|憑證)(?:[编編][号號]|[号號][码碼]|[号號])\s{0,4}[:：]?\s{0,4})(?:\d{4}(?:\s\d{3,4}){2,6}(?!\d)|\d{16,40}\s(?!20\d{6}(?!\d))\d{4,24}(?![\d.:年月-])|(?=[A-Z-]{0,6}\d)[A-Z\d][A-Z\d-]{7,39})/gi,
    accepts: (value) => value.replace(/\D/g, '').length >= 8 && !DATE.test(value),
  },
  // 项目编号：S202499107004 of a certificate, 队伍编号 20817
  {
    type: 'cert_no',
    pattern:
      /(?<=(?:项目|队伍|团队|参赛|作品|报名|选手)(?:编号|序号)\s{0,4}[:：]?\s{0,4})(?=[A-Z-]{0,8}\d)[A-Z\d][A-Z\d-]{4,30}/gi,
    accepts: (value) => value.replace(/\D/g, '').length >= 5 && !DATE.test(value),
  },
  // 顺丰速运 SF1234567890123
  {
    type: 'case_number',
    pattern: /(?<=(?:速运|快递|速递|快运|物流)\s?[:：]?\s?)(?!1[3-9]\d{9}(?!\d))[A-Z]{0,4}\d{10,18}(?!\d)/g,
  },
];

/** Not enough to be looked for elsewhere: a card that ends in 2023 would hide every year. */
const CONFIDENCE_OF_PART = 0.78;
const CONFIDENCE = 0.9;

/** 转账-来自浙江青禾商贸有限公司 */
const isCompany = (name: string) =>
  /(?:公司|集团|银行|事务所)$/.test(name) && isValidOrgName(name, CONFIDENCE);

function findScreenshotFields(text: string): PIIMatch[] {
  return FIELD_RULES.flatMap(({ type: typeOfRule, pattern, accepts }) =>
    [...text.matchAll(pattern)].flatMap((match) => {
      const original = match.groups?.value ?? match[0];
      if (accepts && !accepts(original)) return [];
      const start = match.indices?.groups?.value[0] ?? match.index;
      const type = typeOfRule === 'name_cn' && isCompany(original) ? 'org_name' : typeOfRule;
      return {
        type,
        original,
        position: { start, end: start + original.length },
        confidence: type === 'bank_card' ? CONFIDENCE_OF_PART : CONFIDENCE,
        meta: { source: typeOfRule === 'name_cn' ? 'nickname' : 'screenshot_field' },
      };
    }),
  );
}

/** Where the layout of a chat, or the form of its head lines, shows that somebody speaks. */
function findSenders(text: string, places: readonly TextSpan[]): PIIMatch[] {
  return places.flatMap(({ start, end }): PIIMatch[] => {
    const line = text.slice(start, end);
    const original = line.trim();
    if (!namesSomebody(original)) return [];
    const from = start + line.indexOf(original);
    return [
      {
        type: 'name_cn',
        original,
        position: { start: from, end: from + original.length },
        confidence: isDictionaryWord(original) ? CONFIDENCE_OF_PART : CONFIDENCE,
        meta: { source: 'nickname' },
      },
    ];
  });
}

/** Every place of the nicknames: the head of a message in a chat has nothing that would tell it from a text. */
function nicknamePlaces(text: string, fields: readonly PIIMatch[]): PIIMatch[] {
  const nicknames = new Map(
    fields
      .filter(
        ({ type, original }) => type === 'name_cn' && original.length > 1 && !isDictionaryWord(original),
      )
      .map((match) => [match.original, match]),
  );
  return [...findPatternMatches(text, [...nicknames.keys()])].flatMap(([original, places]) =>
    places
      .filter((place) => !cutsLatinWord(text, place))
      .map(({ start, end }) => ({ ...nicknames.get(original)!, position: { start, end } })),
  );
}

/** 章节名称 as a label, whose last character recognition may misread here and lose there */
function headingsAmong(text: string, matches: readonly PIIMatch[]): ReadonlySet<string> {
  const isHeading = ({ type, original, position: { end } }: PIIMatch) =>
    type === 'name_cn' && /.名$/.test(original) && /^[称稱種种]/.test(text.slice(end, end + 1));
  return new Set(matches.filter(isHeading).map(({ original }) => original));
}

/** 【群主】山外听雨的人, 2021-03-0410:20:30山外听雨的人 */
const HEAD_OF_MESSAGE = /^(?:[【[［]|20\d\d-)/;
const MOMENT_BEFORE = /[:：]\d{2}[ \t]*$/;

/** Adds what only pictures say in this way. `text` was read in one, with the names of `senders` above their messages. */
export function addScreenshotFields(
  text: string,
  matches: PIIMatch[],
  senders: readonly TextSpan[] = [],
): PIIMatch[] {
  // Where the head lines name the writers, their layout would only add the roles and brackets around them.
  const { nicknames: writers } = findChatHeads(text);
  const fields = [
    ...findScreenshotFields(text),
    ...findSenders(text, writers.length > 0 ? writers : [...senders, ...findChatsInList(text)]),
  ];
  const nicknamed = nicknamePlaces(text, fields);
  const nicknames = new MatchList(text.length);
  for (const place of [...fields.filter(({ type }) => type === 'name_cn'), ...nicknamed])
    nicknames.addMatch(place);
  // 静待 of 静待花开 may look like a company. 小罗 of A龙岩管材小罗 is somebody, and would leave the rest readable; and *建国
  // is a name to the model, but has the shape of one only as a nickname.
  const isReplaced = (match: PIIMatch, { original, position }: PIIMatch) => {
    // The model takes the role or the moment along, or the message: 10:20:30⟦山外听雨的人 冷汗⟧
    const isHead =
      HEAD_OF_MESSAGE.test(match.original) ||
      (/^[\u4e00-\u9fa5]+\s/.test(match.original) &&
        MOMENT_BEFORE.test(text.slice(Math.max(0, position.start - 6), position.start)));
    if (isHead && contains(match.position, position)) return !isForcedFinding(match);
    if (!contains(position, match.position)) return false;
    const isPart = match.type === 'name_cn' && match.original !== original;
    return isPart
      ? !isForcedFinding(match)
      : ['name_cn', 'org_name'].includes(match.type) && !isSureFinding(match);
  };
  const headings = headingsAmong(text, matches);
  const others = beginBehindLabels(text, matches).filter(
    (match) =>
      (isForcedFinding(match) || !headings.has(match.original)) &&
      nicknames.overlapping(match.position).every((nickname) => !isReplaced(match, nickname)),
  );
  const found = enhanceWithTransferReceiptRules(text, others, { hint: 'screenshot' });
  const known = new Set(nicknamed.map(({ position }) => position.start));
  return [
    ...found,
    ...fields.filter(({ type, position }) => type !== 'name_cn' || !known.has(position.start)),
    ...nicknamed,
  ];
}
