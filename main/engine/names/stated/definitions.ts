// Short forms of organisations that the text defines, as in （以下简称“冀东果业”）. They may be any word, so the full name has to
// be known first.

import { placesOf, SpanIndex, spanContains } from '#main/engine/text/span-index.ts';
import { isListedAsNoName } from '#main/engine/validators/listed-words.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import { countBefore } from '#shared/count-before.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { TRADES_ONLY } from '../bounds/org-name-start.ts';
import { isPrintedWord } from '../dropped/words.ts';
import { NEVER_SHORT_FORMS, standsInOrder } from '../known/org-abbreviations.ts';
import { ENDS_LIKE_ORGANISATION } from '../known/places-of-firms.ts';
import { definedFormOf, isModelMatch, nameMatch, orgMatch } from '../matches.ts';

// （以下简称“冀东果业”）, ，英文缩写为LANHO。; 张三，称公司缺钱 quotes him
const DEFINITION =
  /(?:(?:[（(，,](?:(?:以下|下文|下)[简统]?|[简统])|[（(])称|[（(，,](?:中文|英文)?(?:缩写|简写|简称))(?:为|作|是)?[：:]?\s?(?:[“"「『‘'【](?<quoted>[^”"」』’'】\n]{2,20})[”"」』’'】]|(?<plain>[\u4e00-\u9fa5A-Za-z0-9]{2,12})(?=[）)，,。；;]))/dg;
// 或"萤火虫科技"
const OTHER_FORM = /^\s?(?:或者?|、|及|和)\s?[“"「『‘'](?<quoted>[^”"」』’'\n]{2,20})[”"」』’']/;
const GENERIC =
  /^(?:[甲乙丙丁戊]方|[本该贵我其].*|双方|各方|公司|.*(?:合同|协议|方案|制度|办法|规定|条例|法|解释|项目|工程|房屋|借款|债权|标的|产品|商标|专利|作品|软件|平台|系统|车辆|土地|地块|事故|证据|报告|款项|案件|决定|判决|议案|公告|(?:关注|问询|警示|监管|告知|通知|律师|询证|催款|承诺|确认|回复|整改|建议|保)函))$/;
/** 《关注函》, but 《青州日报》 may be a party. */
const TITLE_OF_PAPER = /^《(?!.*[报刊志]》).*》$/;
/** 股份转让方, 业绩承诺人: what somebody does in this contract, but neither 东方 nor 小方 */
const SIDE =
  /(?:[买卖供需]|[转受出]让|出[借租资售卖]|承[租诺包]|发包|分包|借款|贷款|投资|融资|增资|收购|认购|回购|合作|交易|委托|受托|建设|施工|采购|供应|供货|买受|购买|担保|抵押|质押|出质|质权|补偿|许可|付款|收款|违约|守约)[方人]$/;
// “冬瓜”即冬生, “大仙”为原告任远, but neither “收款人”为任远 nor “收到”系任远书写
const SAME_PERSON =
  /[“"「『](?<quoted>[\u4e00-\u9fa5]{2,6})(?<![人员方者名主户])[”"」』](?:即为?|就?是|为|系|指的?是?)(?:被告人?|原告|证人|第三人)?/g;
const ENDS_DEFINITION = /^(?:[^\u4e00-\u9fa5]|$|本人|的?(?:[绰外]号|[昵网微]))/;
// 福州三坊文化传播有限公司（"三坊文化"）
const BARE_DEFINITION = /[（(][“"「『](?<quoted>[^”"」』\n]{2,12})[”"」』](?=[）)]|或)/dg;
// 青州师范大学附属中学（青师附中）
const SHORTENED = /[（(](?<plain>[\u4e00-\u9fa5]{3,8})[）)]/dg;
// 门店“牦牛大叔”, 经营“强记油泼面”, “一剪没”理发店: a shop is called by its sign, which may be any words
const SHOP_SIGN =
  /(?:(?:门店|店铺|商铺|店名|门头|招牌|字号|商号|网店|直播间|公众号|订阅号)(?:名称?)?[为叫是：:]{0,2}|经营(?=[“"「][^”"」\n]{2,15}[”"」](?![\u4e00-\u9fa5])))[“"「](?<named>[^”"」\n]{2,15})[”"」]|[“"「](?<shown>[^”"」\n]{2,15})[”"」](?!服务|体验|示范)(?=[\u4e00-\u9fa5]{0,2}(?:店|馆|铺|超市|直播间|公众号|订阅号))/g;
// 有个铺子叫百家好瓷砖，, 店名叫小鹿乱撞，
const NAMED_SHOP =
  /(?:[\u4e00-\u9fa5]店|店[名铺]|铺[子面]|摊[子位]|[作工]坊|工作室|饭馆|厂子|公司)(?:名字?|店名)?(?:叫做?|名叫|名为(?![^。\n]{0,20}实[为系是])|取名)(?![我你他她它什谁人外车做停价])(?<named>[\u4e00-\u9fa5A-Za-z\d]{3,12})(?=[，。；,;\n])/g;
// 任远诉蓝莓小镇劳动争议一案: a firm is sued under the brand by which everybody knows it, whatever its full name is.
const DISPUTE =
  '(?:劳[动务]|供用|人事|聘用|追索|买卖|借款|民间|金融|租赁|房屋|合同|服务|网络|侵[权害]|名誉|肖像|产品|建设|承[揽包]|运输|保险|物业|股[权东]|不[正当]当|商标|专利|著作权|确认|财产|教育|医疗|旅游|委托|中介|加盟|特许)';
// 诉你买卖合同纠纷 of a summons, but 诉我爱我家房屋租赁合同纠纷
const ADDRESSED = `[你您我他她其](?:们|[方公]|单位|${DISPUTE})`;
const SUED = new RegExp(
  `(?<![上起反应公申撤胜败投控告自])诉(?![讼请求称状至争由]|${ADDRESSED})(?:被告人?)?(?<brand>(?:(?!侵[权害])[\\u4e00-\\u9fa5A-Za-z]){3,12}?)(?=${DISPUTE}[\\u4e00-\\u9fa5、]{0,16}(?:纠纷|争议))`,
  'g',
);
// “直营”门店, “七天无理由”店铺: what kind of shop it is, or what it offers
const NO_SIGN =
  /^(?:\d+|直营|加盟|连锁|旗舰|专[营卖]|便[民利]|社区|快闪|体验|示范|样板|智慧|绿色|未来|无人|网红|夫妻|百年|4S|刷单|带货|会员日|诚信|文明|最美|满减|放心消费)$|老字号|买.[送赠]|星级|双十[一二]|无理由|不打烊|零距离|一站式|以.代.|[低特本]价/;
// 蓝天 is a word, and 蓝天的老板 speaks of the shop.
const SHOP_BEHIND = /^(?:[\u4e00-\u9fa5]{0,2}店|超市|公司|的?(?:老板|经营者|负责人))/;
/** Within a sentence. */
const LINE_END = /(?<=[^\s\w。；;：:！？!?])\n(?=\S)|(?<=\w)\n(?=[^\s\w])/g;
const BEFORE_DEFINITION = 48;
const DEFINED = 0.93;

/** 股份转让方, but not 黄山承包人 for 黄山建设有限公司 */
function isSide(shortForm: string, fullName: string): boolean {
  const side = SIDE.exec(shortForm);
  if (!side) return false;
  const before = shortForm.slice(0, side.index);
  return before === '' || !fullName.includes(before) || TRADES_ONLY.test(before);
}

/** 目标公司, 债务人, 母公司: what the company is in this text, and no name. */
function isGeneric(shortForm: string, fullName = ''): boolean {
  return (
    GENERIC.test(shortForm) ||
    TITLE_OF_PAPER.test(shortForm) ||
    isSide(shortForm, fullName) ||
    NEVER_SHORT_FORMS.has(shortForm) ||
    isPrintedWord(shortForm) ||
    isListedAsNoName('org_name', shortForm) ||
    BlacklistManager.getInstance().isOrgBlacklistedNonLitigationOnly(shortForm)
  );
}

/** 股份公司, 分公司; 住建局 and 证监会 are called so by everybody. */
const NO_SHORTENED = /^(?:.|股份|有限|集团|控股|上市)(?:公司|大学|医院|学校|企业)$|[局厅委办署部会]$/;
/** 青师附中 of 青州师范大学附属中学: its characters in their order, but neither a piece of it nor a word */
function isShortened(shortForm: string, fullName: string): boolean {
  return (
    standsInOrder(shortForm, fullName) &&
    !fullName.includes(shortForm) &&
    !isDictionaryWord(shortForm) &&
    !NO_SHORTENED.test(shortForm)
  );
}

/** Each short form that the text defines for an organisation or person that was found, wherever it stands. */
export function findDefinedShortForms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const { joined, placeIn, spanOf } = withoutLineEnds(text);
  const ends = new Map<number, PIIMatch>();
  for (const match of matches) {
    if (match.type === 'org_name' || match.type === 'name_cn') ends.set(placeIn(match.position.end), match);
  }
  const defined = new Map<string, Pick<PIIMatch, 'type' | 'original'>>();
  for (const { groups } of [...joined.matchAll(SHOP_SIGN), ...joined.matchAll(NAMED_SHOP)]) {
    const original = (groups!.named ?? groups!.shown!).trim();
    if (original && !NO_SIGN.test(original) && !isGeneric(original))
      defined.set(original, { type: 'org_name', original });
  }
  const starts = new Set(matches.map(({ position }) => placeIn(position.start)));
  for (const { index, 0: sued, groups } of joined.matchAll(SUED)) {
    const original = groups!.brand!;
    const start = index + sued.length - original.length;
    const isOther = !ends.has(index) || starts.has(start) || isPlausibleShortName(original);
    if (!isOther && !isGeneric(original)) defined.set(original, { type: 'org_name', original });
  }
  const bare = [...joined.matchAll(BARE_DEFINITION)].filter(
    ({ index }) => ends.get(index)?.type === 'org_name',
  );
  const shortened = [...joined.matchAll(SHORTENED)].filter(({ index, groups }) => {
    const subject = ends.get(index);
    return subject?.type === 'org_name' && isShortened(groups!.plain!, subject.original);
  });
  for (const { index, 0: definition, groups } of [...joined.matchAll(DEFINITION), ...bare, ...shortened]) {
    const subject = subjectOf(joined, index, ends);
    const behind = index + definition.length;
    const other = OTHER_FORM.exec(joined.slice(behind, behind + 32))?.groups?.quoted;
    for (const form of [groups!.quoted ?? groups!.plain!, other ?? '']) {
      const shortForm = form.trim();
      if (subject && shortForm && !isGeneric(shortForm, subject.original) && shortForm !== subject.original)
        defined.set(shortForm, subject);
    }
  }
  const people = new Map(
    matches.filter(({ type }) => type === 'name_cn').map((match) => [placeIn(match.position.start), match]),
  );
  for (const { index, 0: definition, groups } of joined.matchAll(SAME_PERSON)) {
    const subject = people.get(index + definition.length);
    if (!subject || !ENDS_DEFINITION.test(text.slice(subject.position.end, subject.position.end + 4)))
      continue;
    if (!isGeneric(groups!.quoted!)) defined.set(groups!.quoted!, subject);
  }
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const isLonger = (span: TextSpan) => (other: PIIMatch) =>
    other.original.length > span.end - span.start && !goesOnBehind(other, text.slice(span.start, span.end));
  const found: PIIMatch[] = [];
  const longestFirst = [...defined.keys()].sort((a, b) => b.length - a.length);
  const places = findPatternMatches(joined, longestFirst);
  for (const shortForm of longestFirst) {
    const subject = defined.get(shortForm)!;
    const isWord =
      subject.original === shortForm && (isDictionaryWord(shortForm) || /^[为以因]/.test(shortForm));
    for (const place of places.get(shortForm)!) {
      const span = spanOf(place);
      const { start, end } = span;
      if (isWord && !/[“"「]/.test(text.charAt(start - 1)) && !SHOP_BEHIND.test(text.slice(end, end + 4)))
        continue;
      if (cutsLatinWord(text, span) || taken.firstContaining(span, isLonger(span))) continue;
      const match =
        // 林芝（以下简称阿芝服装店） is called by her shop.
        subject.type === 'name_cn' && !hasOrgSuffix(shortForm)
          ? nameMatch(text, span, DEFINED, 'nickname')
          : orgMatch(text, span, DEFINED, definedFormOf(subject.original));
      taken.add(span, match);
      found.push(match);
    }
  }
  return found;
}

/** A definition goes on over the end of a line: （以下简称“冀东\n果业”） */
function withoutLineEnds(text: string) {
  const lineEnds: number[] = [];
  const joined = text.replace(LINE_END, (_, place: number) => {
    lineEnds.push(place);
    return '';
  });
  /** Of a character. */
  const placeOf = (place: number) =>
    place + firstPassing(lineEnds.length, (index) => lineEnds[index] - index > place);
  return {
    joined,
    placeIn: (place: number) => place - countBefore(lineEnds, place, Number),
    spanOf: ({ start, end }: TextSpan) => ({ start: placeOf(start), end: placeOf(end - 1) + 1 }),
  };
}

/** What the definition at a place speaks of: the name right before it, perhaps with another bracket between them. */
function subjectOf(text: string, at: number, ends: ReadonlyMap<number, PIIMatch>): PIIMatch | undefined {
  for (let end = at; end >= Math.max(0, at - BEFORE_DEFINITION); end -= 1) {
    const match = ends.get(end);
    if (match) return match;
    const before = text.slice(end - 1, end);
    if (/[。；;\n]/.test(before)) return undefined;
    if (end === at && !/[）)\s”".]/.test(before)) return undefined;
  }
  return undefined;
}

const MOST_EXTRA = 3;

/** 龙城物业发函: the model went on behind the short form. */
function goesOnBehind(match: PIIMatch, shortForm: string): boolean {
  const { type, original } = match;
  return (
    type === 'org_name' &&
    isModelMatch(match) &&
    !isSureFinding(match) &&
    original.startsWith(shortForm) &&
    original.length - shortForm.length <= MOST_EXTRA &&
    !ENDS_LIKE_ORGANISATION.test(original)
  );
}

/** Short forms give way to nothing shorter: parts of them that the model found are dropped. */
export function withShortForms(matches: readonly PIIMatch[], shortForms: readonly PIIMatch[]): PIIMatch[] {
  if (shortForms.length === 0) return [...matches];
  const sure = placesOf(matches.filter(isSureFinding));
  // A short form may widen a sure finding, and nothing else.
  const fitting = shortForms.filter(
    ({ position }) =>
      !sure.firstOverlapping(
        position,
        (span) => spanContains(span, position) || !spanContains(position, span),
      ),
  );
  const index = new SpanIndex<PIIMatch>();
  for (const match of fitting) index.add(match.position, match);
  const kept = matches.filter(
    (match) =>
      !index.firstContaining(match.position) &&
      !index.firstOverlapping(match.position, ({ original }) => goesOnBehind(match, original)),
  );
  return [...kept, ...fitting];
}
