// 老刘修车铺, 好日子超市, 皇朝KTV: shops and small firms that a text names once in passing, so that the model
// misses many of them.

import { nameStart } from '#main/engine/names/bounds/org-name-start.ts';
import { isFamiliarName } from '#main/engine/names/known/given-names.ts';
import { orgMatch } from '#main/engine/names/matches.ts';
import { SpanIndex } from '#main/engine/text/span-index.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isProperName } from './name-shapes.ts';

/** A shop is often called by its owner or by two characters of luck: 小伍修理铺, 金桥沙场. */
const SHOP =
  /(?:修[理车](?:铺|店|厂|行|部)|理发[店馆]|发[廊屋]|[沙砂](?:石)?场|采石场|苗圃|[砖石木](?:材)?厂|养[殖猪鸡鸭牛羊鱼蜂]{1,2}场|诊所|药[店房]|超市|便利店|小卖部|杂货[店铺]|五金[店行]?|[饭面粉餐茶]馆|[饭酒茶]庄|[酒茶]楼|[包面粥饺]子?铺|[饭粉面]店|火锅店|烧烤店?|[旅宾]馆|客栈|旅社|网吧|洗车[行场店]|配货站|裁缝[铺店]|美容院|足浴店?|按摩店?|豆腐坊|废品站|(?:干洗|洗衣|文具|早餐|快餐|家具|轮胎|服装|电器|家电|手机|眼镜|蛋糕|奶茶|水果|母婴|宠物|打印|复印|照相|摄影|鞋|花|(?<!图)书|模具)[店行馆厂]|(?:地毯|家具|家居|建材|灯[具饰]|服装|电脑|数码)城|影楼|棋牌室|健身房|(?<!综合|休闲|核心|中心|主题|地下|文化|时尚|开放|配套|临街|成为|作为|打造|建成)商业广场|麻将馆|托管班|车行|KTV)(?![\u4e00-\u9fa5]?(?:业|类))/g;
const LONGEST_STEM = 6;
const TRADE =
  '(?:手机|家电|电器|空调|水电|水暖|汽车|电动车|摩托车?|轮胎|五金|门窗|防水|管道|装[修饰]|油漆|快餐|早餐|烧烤|火锅|水果|蔬菜|海鲜|烟酒|副食|百货|服装|家具|家政|二手|旧货|废品|建材|图文|广告|物流|货运|搬家|租车|修[车理表鞋]|维修|快修|回收|开锁|配钥匙|洗车|干洗|理发|补胎|陪护)';
/** 老梁轮胎店, 小陈手机维修, 阿明配钥匙: called by its owner, so that no word is needed that says what kind of place it is. */
const OWNED_SHOP = new RegExp(
  `(?<owner>[老小阿][\\u4e00-\\u9fa5]|(?<twice>[\\u4e00-\\u9fa5])\\k<twice>)${TRADE}{1,3}(?:[店铺行部队摊馆厂站]|中心)?`,
  'g',
);
/** 在好日子超市, 又去了皇朝KTV; but neither 在路边超市, 去了两家药店 nor 先到照相馆 */
const VISIT = /^.*(?:[去到送往开租][了到]?|在|从|找|叫)(?=(?:[\u4e00-\u9fa5]{2,})?$)/;
const WHERE_OR_WHICH =
  /[边面下上里旁口近处内外中间侧]$|^[一二两三四五六七八九十几半多]|[家个间型式级名类价县镇村乡市省区路街]$|^[大小新老旧]|连锁|社区|私[人营]|公[立共家]|当地|本地|隔壁|门口|学校|医院|车站|高档|豪华|便民|网[上络]|线上|附近|国[内外营]|乡村|农村|城市|街道|单位|公司|专[业卖]|正规|普通|一般|其他|别人|自己|朋友|定点|品牌|指定|中式|西式|高端|进口|自助|合作|平价|经营|承包|转让|装修|开设|进行|从事|负责|参[与加]|准备|办理|接受|提供|实施|完成|开展|需要|使用|自[行助己]|免费|上门|统一|定期|日常|[前后]期|帮忙|委托|有关|相关|上述|涉案|案涉/;

/** 两家棋牌室, 他开过早餐店 */
const NO_STEM = /[各每遍所他她你我吃喝]|[甲乙丙]方|指定|案涉|诉争|^[一二两三四五六七八九十几多][家个间处]/;

function isWordOfLuck(stem: string): boolean {
  return /^[\u4e00-\u9fa5]{2,3}$/.test(stem) && isDictionaryWord(stem) && !WHERE_OR_WHICH.test(stem);
}

export function findShops(text: string): PIIMatch[] {
  const taken = new SpanIndex();
  const found: PIIMatch[] = [];
  const add = (span: TextSpan) => {
    if (taken.overlaps(span)) return;
    taken.add(span, span);
    found.push(orgMatch(text, span, 0.9, { source: 'role_line_org' }));
  };
  for (const { index, 0: name, groups } of text.matchAll(OWNED_SHOP)) {
    if (isOwner(groups!.owner!)) add({ start: index, end: index + name.length });
  }
  for (const { index, 0: trade } of text.matchAll(SHOP)) {
    const start = shopStart(text, index);
    if (start !== undefined) add({ start, end: index + trade.length });
  }
  return found;
}

const NO_OWNER = /^(?:老[楼房城屋宅街]|小额|年年|件件|双双|样样)$/;

/** 老梁, 阿勇, 晨晨; but neither 老旧门窗 nor 小型家电 */
function isOwner(text: string): boolean {
  if (NO_OWNER.test(text)) return false;
  return !isDictionaryWord(text) || isFamiliarName(text) || /^阿(?!姨)/.test(text);
}

/** Where the name begins that ends with a trade; nothing for 附近的修理铺. */
function shopStart(text: string, end: number): number | undefined {
  const run = /[\u4e00-\u9fa5]{2,12}$/.exec(text.slice(Math.max(0, end - 12), end))?.[0] ?? '';
  const visitEnd = VISIT.exec(run)?.[0].length ?? 0;
  const start = Math.max(nameStart(run), visitEnd);
  const stem = run.slice(start);
  if (stem.length > LONGEST_STEM || NO_STEM.test(stem)) return undefined;
  // 酒店健身房, 拥有健身房: many a house has one.
  const mayBeWord = start === visitEnd && !text.startsWith('健身房', end);
  return isProperName(stem) || (mayBeWord && isWordOfLuck(stem)) ? end - stem.length : undefined;
}
