// 向星河借款, beside 青州星河贸易有限公司: a text that names a firm in full goes on with the one word that is its own. The name model
// sees few of these places, since nothing in them looks like a firm.

import { isDictionaryWord, wordStarts, wordsOf } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { WELL_KNOWN_ORG_NAMES } from '#main/entities/organisations/org-lists.ts';
import { orgPropagationContext } from '#main/entities/organisations/org-surface-tiers.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { showsOrganisation } from '../named-by-text/doubtful-organisations.ts';
import { isProperName, orgMatch } from '../named-by-text/named-organisations.ts';
import { BEGINS_WITH_REGION, TRADES_ONLY } from '../named-by-text/org-name-start.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf } from '../text/span-index.ts';
import { isFunctionWord } from '../validators/name-span.ts';
import { withoutSureLead } from './name-leads.ts';
import { NEVER_SHORT_FORMS } from './org-abbreviations.ts';

const REGISTERED = /(?:有限(?:责任)?公司|(?:律师|会计师)事务所|[（(](?:有限|普通)合伙[）)])$/;
/** 青州分公司 behind the whole name */
const BRANCH = /(?<=有限(?:责任)?公司)[\u4e00-\u9fa5]{2,12}(?:分公司|营业部|办事处)$/;
const PLACE = /^(?:[\u4e00-\u9fa5]{2,6}?[省市区县州旗])+(?=..)/;
const REGION = new RegExp(`^(?:${REGION_NAMES.join('|')})(?=..)`);
const BEHIND_REGION = new RegExp(`(?:${REGION_NAMES.join('|')})[省市]?$`);
const LONGEST = 4;
/** 七只 of 七只白鹭, 人民 of 人民财产保险, 公交 of 公交集团 */
const SAYS_NOTHING =
  /[一二三四五六七八九十百千两\d]|^(?:人民|中[国华外]|国家|全国|世界|环球|国际|联合|中心|第.|自来水|供[水电热]|公交|环境|电力|燃气|热力|石油|铁路|交通|城市|农村|粮食|烟草|邮政|新闻|出版|广播|电视|殡葬|水务|社会|公共|未来)/;
/** 机器人, which the dictionary takes apart, but not 禾购车 */
const COMPOUND = /^..[人机器店车网品业员学化性]$/;
const isCompound = (brand: string): boolean => COMPOUND.test(brand) && isDictionaryWord(brand.slice(0, 2));
const CONFIDENCE = 0.88;
const REACH = 6;
const HOST_REACH = 10;
const PRODUCT_REACH = 20;

/** 铝合金 and 锂电池 are what a firm makes. */
const GOODS = /^(?:合金|电池|纤维|制品|产品|材料|结构|配件|饮料|处理)$/;
const SAYS_WHICH = /[新大小老中高好全多首旧前后本各金东西南北上下内外]/;

/** 青州 of 青州星河贸易有限公司, a place that no list holds */
const TOWN = /^.[州阳安江城川宁山海河泉源林昌平兴南北东西]$/;

/** 星河 of 青州星河贸易有限公司, 国禾 of 国禾百货有限公司 */
export function brandOf(name: string): string | undefined {
  // 银桥集团（青州海时代软件有限公司, of which the name model has lost the end
  const whole = withoutSureLead(withoutSpace(name))
    .replace(/^[^（(]*[（(](?=[^（()）]+$)/, '')
    .replace(BRANCH, '');
  if (!REGISTERED.test(whole)) return undefined;
  const core = whole
    .replace(REGISTERED, '')
    .replace(/[（(].*?[）)]/g, '')
    .replace(PLACE, '')
    .replace(REGION, '');
  if (!/^[\u4e00-\u9fa5]{2,}$/.test(core)) return undefined;
  const parts = wordsOf(core).map(({ word }) => word);
  const hasTown = TOWN.test(parts[0]) && parts.length > 2 && !TRADES_ONLY.test(core.slice(2));
  const [first, ...others] = hasTown ? parts.slice(1) : parts;
  const next = others.findIndex((word) => word.length > 1);
  const own = first + others.slice(0, next < 0 ? undefined : next).join('');
  // 海时代 of 海时代软件有限公司; but 新世纪 is said of everything.
  const isHalf =
    own.length === 1 &&
    others.length > 1 &&
    !SAYS_WHICH.test(own) &&
    !GOODS.test(others[0]) &&
    !TRADES_ONLY.test(others[0]);
  const brand = isHalf ? own + others[0] : own;
  const isName =
    brand.length > 1 &&
    brand.length <= LONGEST &&
    !TRADES_ONLY.test(brand) &&
    !BEGINS_WITH_REGION.test(brand) &&
    !SAYS_NOTHING.test(brand) &&
    !NEVER_SHORT_FORMS.has(brand) &&
    // The list of words that are no people holds brands as well.
    (WELL_KNOWN_ORG_NAMES.has(brand) || !BlacklistManager.getInstance().isBlacklisted(brand));
  return isName ? brand : undefined;
}

/** 禾南制药: what its own people call a firm, and no register */
const CALLED_BY_TRADE =
  /^[\u4e00-\u9fa5]{2,4}(?:制药|药业|集团|科技|商贸|实业|传媒|食品|酒业|置业|地产|物流|钢铁|建材|石化)$/;

/** 禾南 of 禾南制药. It may be a region as well, and of 绿色食品 only a word of the language would be left. */
function brandBeforeTrade(name: string): string | undefined {
  const brand = CALLED_BY_TRADE.test(name) ? brandOf(`${name}有限公司`) : undefined;
  return brand && !isDictionaryWord(brand) ? brand : undefined;
}

/** 海西省院 of 海西省建筑设计研究院 */
const INSTITUTE =
  /^(?<place>[\u4e00-\u9fa5]{2,4}[省市])(?!人民|第)[\u4e00-\u9fa5]{2,14}(?:设计|研究|规划|勘[察测]|科学)院/;

const LONGEST_BEHIND_PLACE = 6;

/** 禾之源 of 广西南宁禾之源, which a list of customers calls so and no register */
function brandBehindPlace(name: string): string | undefined {
  const brand = name.replace(PLACE, '').replace(REGION, '').replace(REGION, '');
  const isName =
    brand !== name &&
    brand.length <= LONGEST_BEHIND_PLACE &&
    /^[\u4e00-\u9fa5]+$/.test(brand) &&
    isProperName(brand) &&
    !NEVER_SHORT_FORMS.has(brand);
  return isName ? brand : undefined;
}

/** 欢迎来到星河, 邀请您加入星河, 成为一名星河人, 星河为您提供, 来星河工作: how an employer or a host speaks of itself */
const HOST_BEFORE =
  /(?:欢迎(?:您|你|大家)?(?:来到|加入|光临)|(?:邀请|期待|感谢|祝贺)[您你](?:们)?(?:能|选择)?(?:加入|来到|选择))$/;
const MEMBER_BEFORE = /(?:[成作]为|[一每]名|一个|全体|我们)(?:[\u4e00-\u9fa5]{1,3}的)?$/;
const HOST_BEHIND =
  /^(?:(?:将|会|愿)?[为给][您你]们?(?:提供|准备|带来)|(?:大家庭|同[仁事]|伙伴|官[网方]|公众号|订阅号|客服|门店)(?![\u4e00-\u9fa5]?费))/;
const MEMBER_BEHIND = /^人(?=[^\u4e00-\u9fa5]|[的都也应要会在]|$)/;
/** 星河电商 ERP 系统: what a firm makes bears its name. */
const PRODUCT_BEHIND = /^\s?(?:[\u4e00-\u9fa5]{2}\s?)?[A-Z][A-Za-z]{1,9}\s?(?:系统|软件|平台)/;
const WORKS_THERE = /^(?:不?是|工作|上班|面试|实习|任职|入职|报到|发展|这[个一]?大?(?:平台|家庭|集体|舞台))/;
/** 把青春奉献给禾南, 如愿加入禾南, “禾南服务”: so one speaks of a firm, but of 阳光 and 绿色 as well. */
const DEVOTED_TO = /(?:奉献给|加入了?)$/;
const QUOTED_STAFF = /[“"「]⟦(?:人|服务|精神|品质|质量|速度)[”"」]/;

/** Places where the word can mean nothing but whoever bears it as a name. */
function showsHost(text: string, { start, end }: TextSpan): boolean {
  const before = text.slice(Math.max(0, start - HOST_REACH), start);
  const behind = text.slice(end, end + HOST_REACH);
  return (
    HOST_BEFORE.test(before) ||
    HOST_BEHIND.test(behind) ||
    PRODUCT_BEHIND.test(text.slice(end, end + PRODUCT_REACH)) ||
    (MEMBER_BEFORE.test(before) && MEMBER_BEHIND.test(behind)) ||
    (/[来在]$/.test(before) && WORKS_THERE.test(behind))
  );
}

function showsStaff(text: string, { start, end }: TextSpan): boolean {
  return (
    DEVOTED_TO.test(text.slice(Math.max(0, start - REACH), start)) ||
    QUOTED_STAFF.test(`${text.charAt(start - 1)}⟦${text.slice(end, end + REACH)}`)
  );
}

/** 大成 in 最大成本 */
export function isWholeWord(text: string, { start, end }: TextSpan): boolean {
  const from = Math.max(0, start - REACH);
  const starts = wordStarts(text.slice(from, end + REACH));
  return starts.has(start - from) && starts.has(end - from);
}

/** The places at which the text calls a firm by its own word alone. */
export function findFirmShortNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const firmOf = new Map<string, string>();
  for (const { type, original } of matches) {
    const brand = type === 'org_name' ? (brandOf(original) ?? brandBehindPlace(original)) : undefined;
    if (brand) firmOf.set(brand, original);
  }
  // 星河 of 星河云舟软件有限公司, where the model has seen the shorter name at one place
  const firmByBeginning = new Map<string, string>();
  for (const [brand, firm] of firmOf)
    for (let length = 2; length < brand.length; length++) firmByBeginning.set(brand.slice(0, length), firm);
  for (const { type, original } of matches) {
    const firm = type === 'org_name' ? firmByBeginning.get(original) : undefined;
    if (firm && !firmOf.has(original) && !SAYS_NOTHING.test(original)) firmOf.set(original, firm);
  }
  const calledByTrade = new Set<string>();
  for (const { type, original } of matches) {
    const institute = type === 'org_name' ? INSTITUTE.exec(original)?.groups?.place : undefined;
    if (institute) firmOf.set(`${institute}院`, original);
    const brand = type === 'org_name' ? brandBeforeTrade(original) : undefined;
    if (!brand || firmOf.has(brand)) continue;
    calledByTrade.add(brand);
    firmOf.set(brand, original);
  }
  if (firmOf.size === 0) return [];
  const taken = placesOf(matches);
  const isMeantHere = orgPropagationContext(text);
  return [...findPatternMatches(text, [...firmOf.keys()])].flatMap(([brand, places]) => {
    const free = places.filter(
      (place) => !taken.overlaps(place) && isMeantHere(place.start, place.end) && isWholeWord(text, place),
    );
    // 星河 is a word as well, so that only a place which speaks of a firm means this one, unless the text says 青州市星河 too.
    const isWord =
      isDictionaryWord(brand) ||
      isFunctionWord(brand, 0) ||
      isCompound(brand) ||
      // 支付宝转账
      WELL_KNOWN_ORG_NAMES.has(brand);
    const isCalledByTrade = calledByTrade.has(brand);
    const isName =
      !isCalledByTrade &&
      (!isWord ||
        free.some(({ start }) => BEHIND_REGION.test(text.slice(Math.max(0, start - REACH), start))));
    return free
      .filter(
        (place) =>
          isName ||
          showsOrganisation(text, place) ||
          showsHost(text, place) ||
          (isCalledByTrade && showsStaff(text, place)),
      )
      .map((place) => orgMatch(text, place, CONFIDENCE, shortFormOf(firmOf.get(brand)!)));
  });
}
