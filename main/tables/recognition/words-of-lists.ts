// 基金总值 below the shares that it adds up, 姓名/日期 over those who are on duty, 淮安 among the places of a store: words by which a
// list speaks of itself, and which the engine takes for names.
import { TRADES_ONLY } from '#main/engine/names/bounds/org-name-start.ts';
import { wordsOf } from '#main/entities/dictionary.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { fieldOfColumn, NAME_FIELDS } from './header-fields.ts';
import type { RecognitionSpan } from './recognition-text.ts';

/** 全家总计, 基金总值, 拆迁款; but of 青禾余额 and 青禾市值 the front names somebody. */
const TOTAL =
  /^(?:全家|家庭|个人|夫妻|股票|基金|债券|证券|理财|银行|账户|资产|资金|持仓|拆迁|动迁|征地|安置|各项|全部|所有)(?:[合总小共累]计|总[值额]|市值|净值|余额|现金|存款|款)$|^[大总][合总]计$/u;
const ADDED = /^[^+＋]{2,6}(?:[+＋][^+＋]{2,6})+$/;
const MONEY = /^(?:股票|基金|债券|现金|存款|理财|银行|黄金|外币|余额|利息|本金)$/;
const STROKE = /\s*[/／\\|]\s*/;
/** 广西壮族 of 广西壮族自治区 */
const SELF_GOVERNED = /^自治[区州县旗]/;
/** 自行加装 and 自己安装 under 门店: nobody was paid for it. 自己家烤肉 is a restaurant. */
const BY_ONESELF =
  /^自(?:行|己)(?:更?换|安?装|加装|购?买|采购|维?修|修理|保?养|清洗|检查|处理|解决|承担|负责|提货?|打印)$/;
/** 整屋订做 */
const MADE_TO_MEASURE = /^[全整]?屋(?:[定订][制做])?$/;
/** 淮安展厅, but behind a whole address may stand who lives there. */
const LONGEST_PLACE = 6;

/** 互联网科技 under 所属行业 says what the firm of the row does. */
const OF_TRADES = /行业(?:类[别型]|分类|名称|领域)?$/;
const OTHER_TRADES = /互联网|通[信讯]|汽车|化工|半导体|人工智能|新(?=能源|材料)/g;
const isTrade = (name: string): boolean => TRADES_ONLY.test(name.replace(OTHER_TRADES, '科技'));

/** Where no heading says so, they are as plain. */
const BRANCH = /^(?:(?:互联网|金融|生物|信息)(?:科技|技术)|新能源(?:汽车)?|人工智能|半导体|电子商务)$/;
/** Of 已放 and OK in two lines, 电放已确认; but OK便利店 is a shop, and OK alone under 供应商 may be one. */
const REMARK = /^(?:OK(?![\p{L}\d])|电放)/iu;
/** Of 三联双控开关 and 单联插座 */
const SWITCH = /^(?:[单双三四五六][联开][单双多]控|单[联控])$/;

const isTotal = (text: string): boolean =>
  TOTAL.test(text) || (ADDED.test(text) && text.split(/[+＋]/).every((part) => MONEY.test(part)));

/** 录入用户 beside 地址, where no row below shows that both are headings; but 世纪东方 is an estate. */
function isRole(text: string): boolean {
  const field = fieldOfColumn(text);
  if (field !== '当事人' && field !== '姓名') return false;
  const last = wordsOf(text).at(-1)?.word ?? '';
  return last.length > 1 && isListedLabel(last);
}

export function isWordOfList(span: RecognitionSpan, { type, original, position }: PIIMatch): boolean {
  const name = original.trim();
  const cell = span.value.trim();
  if (type === 'address') return !span.isUnderHeader && name === cell && isRole(name);
  if (type !== 'name_cn' && type !== 'org_name') return false;
  if (name === cell && (isTotal(name) || (STROKE.test(name) && name.split(STROKE).every(isListedLabel))))
    return true;
  if (type === 'name_cn')
    return (
      span.field === '联系地址' && cell.length <= LONGEST_PLACE && cell.startsWith(name) && REGIONS.has(name)
    );
  if (OF_TRADES.test(span.heading ?? '') && cell.startsWith(name) && isTrade(name)) return true;
  const behind = span.value.slice(position.end - span.start);
  const isNamed = name === cell && NAME_FIELDS.includes(span.field);
  const isRemark = name.length === 2 && REMARK.test(name + behind);
  if (!isNamed && (isRemark || (name === cell && BRANCH.test(name)))) return true;
  return (
    SWITCH.test(name) || MADE_TO_MEASURE.test(name) || BY_ONESELF.test(name) || SELF_GOVERNED.test(behind)
  );
}
