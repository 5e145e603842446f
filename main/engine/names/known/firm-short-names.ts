// 向星河借款, beside 青州星河贸易有限公司: a text that names a firm in full goes on with the one word that is its own. The name model
// sees few of these places, since nothing in them looks like a firm.

import { placesOf } from '#main/engine/text/span-index.ts';
import { isFunctionWord } from '#main/engine/validators/name-span.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { WELL_KNOWN_ORG_NAMES } from '#main/entities/organisations/org-lists.ts';
import { orgPropagationContext } from '#main/entities/organisations/org-surface-tiers.ts';
import { isWholeWord } from '#main/entities/people/word-names.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { BEGINS_WITH_REGION, TRADES_ONLY } from '../bounds/org-name-start.ts';
import { orgMatch, shortFormOf } from '../matches.ts';
import { NEVER_SHORT_FORMS } from './org-abbreviations.ts';
import { showsOrganisation } from './places-of-firms.ts';

const REGISTERED =
  /(?:有限(?:责任)?公司|(?:律师|会计师)事务所|[（(](?:有限|普通)合伙[）)]|工作室|经营部|商行|合作社|[书药饭酒面茶花鞋]店|[饭餐面茶]馆|餐厅|超市|服装店|理发店)$/;
/** 青州分公司 behind the whole name */
const BRANCH = /(?<=有限(?:责任)?公司)[\u4e00-\u9fa5]{2,12}(?:分公司|营业部|办事处)$/;
const PLACE = /^(?:[\u4e00-\u9fa5]{2,6}?[省市区县州旗])+(?=..)/;
const REGION = new RegExp(`^(?:${REGION_NAMES.join('|')})(?=..)`);
const LONGEST = 4;
/** 七只 of 七只白鹭, 人民 of 人民财产保险, 公交 of 公交集团 */
const SAYS_NOTHING =
  /[一二三四五六七八九十百千两\d]|^(?:人民|中[国华外]|国家|全国|世界|环球|国际|联合|中心|第.|自来水|供[水电热]|公交|环境|电力|燃气|热力|石油|铁路|交通|城市|农村|粮食|烟草|邮政|新闻|出版|广播|电视|殡葬|水务|社会|公共|未来)/;
const CONFIDENCE = 0.88;

/** 铝合金 and 锂电池 are what a firm makes. */
const GOODS = /^(?:合金|电池|纤维|制品|产品|材料|结构|配件|饮料|处理)$/;
const SAYS_WHICH = /[新大小老中高好全多首旧前后本各金东西南北上下内外]/;

/** 青州 of 青州星河贸易有限公司, a place that no list holds */
const TOWN = /^.[州阳安江城川宁山海河泉源林昌平兴南北东西]$/;
/** 汽车 of 青城汽车, 分析 of 星澜分析仪器: what a firm makes or does. Any other word may be its own: 星河 of 义乌星河贸易. */
const TRADE =
  /^(?:汽车|摩托车|船舶|航空|银行|石油|石化|化工|化学|煤炭|矿业|冶金|钢铁|重工|机电|电机|电器|电气|电缆|光电|照明|仪器|阀门|轴承|水泥|玻璃|陶瓷|建材|橡胶|塑料|造纸|包装|印刷|家具|家居|制药|药业|啤酒|粮油|茶叶|珠宝|百货|超市|生态|数字|分析|检测|自动化)$/;
/** It says nothing of the trade before it. */
const KIND_OF_FIRM = /(?:股份|集团)+$/;

/** 青州星河贸易 of 青州星河贸易有限公司 */
function withoutLegalForm(name: string): string | undefined {
  // 银桥集团（青州海时代软件有限公司, of which the name model has lost the end
  const whole = withoutSpace(name)
    .replace(/^[^（(]*[（(](?=[^（()）]+$)/, '')
    .replace(BRANCH, '');
  return REGISTERED.test(whole) ? whole.replace(REGISTERED, '').replace(/[（(].*?[）)]/g, '') : undefined;
}

/** 星河 of 青州星河贸易有限公司, 国禾 of 国禾百货有限公司 */
export function brandOf(name: string): string | undefined {
  const core = withoutLegalForm(name)?.replace(PLACE, '').replace(REGION, '') ?? '';
  if (!/^[\u4e00-\u9fa5]{2,}$/.test(core)) return undefined;
  const parts = wordsOf(core).map(({ word }) => word);
  const behindTown = core.slice(2).replace(KIND_OF_FIRM, '');
  const isTrade = TRADES_ONLY.test(core.slice(2)) || TRADE.test(behindTown);
  const hasTown = TOWN.test(parts[0]) && parts.length > 2 && !isTrade;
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
  // 阳光印务, whose trade no dictionary has
  const isWithTrade = own.length === 4 && first.length === 2 && next < 0;
  const brand = isHalf ? own + others[0] : isWithTrade ? first : own;
  const isName =
    brand.length > 1 &&
    brand.length <= LONGEST &&
    !TRADES_ONLY.test(brand) &&
    !BEGINS_WITH_REGION.test(brand) &&
    !SAYS_NOTHING.test(brand) &&
    !NEVER_SHORT_FORMS.has(brand);
  return isName ? brand : undefined;
}

/** 青州星河贸易, 青州星河, 星河贸易 and 星河: how lists and ledgers call a firm */
export function shortFormsOfFirm(name: string): string[] {
  const stem = withoutLegalForm(name);
  if (!stem) return [];
  // 临江大地建材: of small towns no list tells whether the name begins with one.
  const behindTown = brandOf(name.slice(2));
  const own = brandOf(name);
  const first = TOWN.test(name.slice(0, 2)) && behindTown ? undefined : own;
  // 零售 of 星澜零售有限公司
  const endsName = (brand: string) =>
    brand !== own &&
    isDictionaryWord(brand) &&
    name.endsWith('公司') &&
    stem.replace(KIND_OF_FIRM, '').endsWith(brand);
  const forms = [first, behindTown].flatMap((brand) => {
    const start = brand ? stem.indexOf(brand) : -1;
    if (!brand || start < 0) return [];
    const fromStart = [stem, stem.slice(0, start + brand.length)];
    if (!TRADE.test(brand) && !endsName(brand)) return [...fromStart, stem.slice(start), brand];
    // 杭州分析科技股份 is called 分析科技. But 机电设备 is what anybody buys, and 星澜机电科技 has a word of its own.
    const called = stem.slice(start).replace(/股份$/, '');
    const isCalledByTrade = (!first || brand === first) && /(?:科技|集团)$/.test(called);
    return isCalledByTrade ? [...fromStart, called] : fromStart;
  });
  return [...new Set(forms)];
}

/** For each form of a firm's name, where a text means the firm by it: 星河 is a word as well. */
export function firmPlaceTests(text: string): (form: string) => (place: TextSpan) => boolean {
  const isMeantHere = orgPropagationContext(text);
  return (form) => {
    const isWord =
      isDictionaryWord(form) ||
      isFunctionWord(form, 0) ||
      WELL_KNOWN_ORG_NAMES.has(form) ||
      BlacklistManager.getInstance().isBlacklisted(form);
    return (place) =>
      isMeantHere(place.start, place.end) &&
      isWholeWord(text, place) &&
      (!isWord || showsOrganisation(text, place));
  };
}

/** The places at which the text calls a firm by its own word alone. */
export function findFirmShortNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const firmOf = new Map<string, string>();
  for (const { type, original } of matches) {
    const brand = type === 'org_name' ? brandOf(original) : undefined;
    if (brand) firmOf.set(brand, original);
  }
  if (firmOf.size === 0) return [];
  const taken = placesOf(matches);
  const placeTestOf = firmPlaceTests(text);
  return [...findPatternMatches(text, [...firmOf.keys()])].flatMap(([brand, places]) => {
    const isFirm = placeTestOf(brand);
    return places
      .filter((place) => !taken.overlaps(place) && isFirm(place))
      .map((place) => orgMatch(text, place, CONFIDENCE, shortFormOf(firmOf.get(brand)!)));
  });
}
