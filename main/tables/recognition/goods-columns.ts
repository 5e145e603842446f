// The engine takes many a fruit for somebody and many a brand for a firm. Where a list counts and prices its things, only
// what is surely a name is one among them.
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isInCapitals } from '#main/entities/fields/field-values.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { hasOrgSuffix, SHORTEST_REGISTERED } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { SheetRegion } from '#shared/tables/workbook.ts';
import { headsOfColumns } from './header-fields.ts';
import { isFamiliarName } from './sheet-structure.ts';

/** Not 项目名称, under which the sites of builders stand. */
const GOODS_HEADER =
  /^(?:名称|品[名种]|.{0,4}(?:商品|产品|货[物品]|物[料品资]|材料|存货|资产|设备|食材|菜[名品])(?:名称|汇总|明细|信息)?)$/;
/** Where nobody stands beside it, 发货明细 says as well who gets the goods: 高峰 青柚2箱. */
const SENT = /^[发配]货(?:内容|明细)$/;
const RECEIVER = /^收[件货]人(?:姓名|名称)?$|^(?:客户|买家|顾客|会员)?姓名$/;
/** Titles name heroes and makers, and tell of nobody here. */
const TITLE_HEADER =
  /^(?:(?:图?书|游戏|[影剧唱]片|电影|电视剧|歌曲?|曲|专辑)名称?|片名|(?:order|item|product)_?(?:details?|list))$/i;
/** name | price of a web shop, but not of hotels, beside which stands where they are */
const GOODS_IN_ENGLISH = /^(?:(?:goods|item|product|sku)?_?(?:name|title)|goods|item|product)$/i;
const PRICED_IN_ENGLISH =
  /^(?:(?:unit|sale|sell|shop|list|retail|cost|market)?_?price|qty|quantity|stock|sku)$/i;
const PARTY_IN_ENGLISH =
  /phone|mobile|^tel|addr|contact|city|^lat|^lng|^lon|location|gender|^sex|^age|mail|salary|rating|customer|client|staff|employee/i;
/** Of the goods, where nobody stands beside them: 货号 | 英文名 | 数量 */
const NAME_IN_LANGUAGE = /^[中英外]文(?:名称?|品名)$/;
const OF_PERSON = /姓名|^(?:英文|中文)姓|员工|[客会学]员/;
/**
 * Of a statement of payments nobody has counted or sent the things: there 商品 names the shop. Beside 持股数量 stands who
 * holds the shares.
 */
const COUNTED =
  /(?<!持[股有仓]|认购|股份)数量|(?:单|批发|零售|[进售])价|规格|[件箱包]数|^(?:[收送发提]货|快递)/;
/** Behind 金针菇 in 金针菇3包, and behind 豆包 in 豆包4-5片 */
const AMOUNT_BEHIND =
  /^\s?约?\d+(?:\.\d+)?(?:[-~～]\d+(?:\.\d+)?)?\s?(?:[包磅份片颗粒盒斤克把箱袋瓶罐只条个枚]|kg|g|ml|lb|oz)/i;
/** But 何立远 5箱 says who has ordered. */
const FOOD = /[菇菜瓜豆肉鱼虾蟹面粉油椒葱蒜笋菌包饼糕糖奶蛋]$/;
/** They make a name of what stands before them, wherever it stands. */
export const SHOP_KINDS = '门店|分店|便利店|专卖店|专营店|旗舰店|超市|餐厅|饭店|面馆|酒楼|药店|药房';
/** 青禾水果店, but not 便利店: enough for what the engine has taken for a firm */
const SHOP = new RegExp(`..(?:${SHOP_KINDS}|[店馆铺厂社]|商[行场城]|食堂|工作室)$`);
export const isShopName = (text: string): boolean => SHOP.test(text) && !isDictionaryWord(text);

/** 青禾物流: what it does for others is no goods, and may stand among them in a bill. */
const SERVICE = /..(?:物流|运输|快[递运]|装[修饰]|搬家|保洁|资本|投资)$/;

/** Price ($), but 名称（捐赠人） heads people. */
const UNIT = /[（(][^（）()\p{Script=Han}]*[）)]$/u;

export function goodsColumns(region: SheetRegion): ReadonlySet<number> {
  const last = headsOfColumns(region).map(({ col, header }) => ({ col, header: header.replace(UNIT, '') }));
  const titles = last.filter(({ header }) => TITLE_HEADER.test(header)).map(({ col }) => col);
  const isShop =
    last.some(({ header }) => PRICED_IN_ENGLISH.test(header)) &&
    !last.some(({ header }) => PARTY_IN_ENGLISH.test(header));
  if (isShop) {
    const named = last.filter(({ header }) => GOODS_IN_ENGLISH.test(header));
    // Beside an item the name is its buyer's.
    const items = named.filter(({ header }) => !/^name$/i.test(header));
    return new Set((items.length > 0 ? items : named).map(({ col }) => col));
  }
  const isCounted = last.some(({ header }) => COUNTED.test(header));
  if (!isCounted) return new Set(titles);
  const hasPeople = last.some(({ header }) => OF_PERSON.test(header));
  const hasReceiver = last.some(({ header }) => RECEIVER.test(header));
  const isGoods = (header: string) =>
    GOODS_HEADER.test(header) ||
    (hasReceiver && SENT.test(header)) ||
    (!hasPeople && NAME_IN_LANGUAGE.test(header));
  return new Set([...titles, ...last.filter(({ header }) => isGoods(header)).map(({ col }) => col)]);
}

/** The 新式学校 of 16K大号学校统一练习本, but not 青禾医院 */
const isMadeOfWords = (text: string) =>
  text.length < SHORTEST_REGISTERED &&
  wordsOf(text.replace(/^[\dA-Z]+/i, '')).every(({ word }) => word.length > 1);

/**
 * Asked of what the name model alone has seen in such a column, with the rest of its cell. What other cells have shown to be a
 * name is one here too.
 */
export function mayBeNameAmongGoods({ type, original }: PIIMatch, behind = ''): boolean {
  const text = original.trim();
  if (type === 'org_name')
    return isShopName(text) || ((hasOrgSuffix(text) || SERVICE.test(text)) && !isMadeOfWords(text));
  if (type !== 'name_cn') return true;
  if (AMOUNT_BEHIND.test(behind) && FOOD.test(text)) return false;
  return (
    (isForeignName(text) && !isInCapitals(text)) ||
    isFamiliarName(text) ||
    (isPlausibleShortName(text) && !isDictionaryWord(text))
  );
}
