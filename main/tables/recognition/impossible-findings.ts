// 中共党员 under 政治面貌 is no organisation and 全职 under 员工类型 nobody, whatever the engine makes of a cell alone.
import { BEGINS_WITH_REGION, TRADES_ONLY } from '#main/engine/names/bounds/org-name-start.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isNoValue, isWrongInField } from '#main/entities/fields/field-values.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { isDepartment } from '#main/entities/organisations/departments.ts';
import { isPinyinName } from '#main/entities/people/pinyin.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isWantedByUser } from '#shared/user-rules/forced-finding.ts';
import { commonPhraseTest } from './common-phrases.ts';
import { withoutCopies } from './copies-of-words.ts';
import { isUnderCodesOfGoods } from './goods-codes.ts';
import { isShopName, mayBeNameAmongGoods } from './goods-columns.ts';
import { fieldLabelledBy, GOODS, NAME_FIELDS, NOTHING } from './header-fields.ts';
import { takesInHeading } from './heading-cells.ts';
import { joinedCellTest } from './joined-cells.ts';
import { isNumberOfThing } from './joined-sums.ts';
import { kindOfWorkTest } from './kinds-of-work.ts';
import { isOrdinaryWord } from './ordinary-words.ts';
import { hasOtherSurname } from './other-surnames.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { isWrongUnderHeading } from './under-heading.ts';
import { isWordOfList } from './words-of-lists.ts';

/** A laboratory or centre of a university */
const RESEARCH_BODY = /.{4}(?:重点(?:学科)?实验室|工程(?:技术)?(?:研究)?中心|研究基地|协同创新中心)$/;

/** 微信红 of 微信红包 is as wrong as the whole. */
const MOSTLY = 0.7;

/** Of 青科173班 under 班级 the engine makes somebody called 青科; 林晓舟0312 under 用途 is somebody. */
const REST_OF_CODE = /^\d{2,4}班?\s*$/;
/** 2024318802, the number of a class beside that of a student */
const SHORT_NUMBER = /^\s*\d{1,10}\s*$/;

const ONE_CHARACTER = /^\p{Script=Han}$/u;
const LONG_COINED = 4;
/** But not that of 翠湖小区 */
export const ENDS_LIKE_REGION = /(?<!小)[省市区縣县區镇鎮乡鄉]$/;
const HAN_AROUND = /\p{Script=Han}{2}/u;
const REACH = 4;
/** These say what a firm does as 贸易 and 科技 do. */
const TRADE = /(?:建材|五金|电器|百货|经营部|门市部|事业部)$/;

/** 上海云舟 and 青禾商贸, since neither 云舟 nor 青禾 is a word; but not 工商银行, by which somebody has paid */
function isShortFirm(name: string): boolean {
  const parts = wordsOf(name).map(({ word }) => word);
  return (
    isCoined(parts) && (BEGINS_WITH_REGION.test(name) || TRADE.test(name) || TRADES_ONLY.test(name.slice(-2)))
  );
}

/** 云舟 and 青禾: the dictionary takes apart what somebody has made up. */
export const isCoined = (parts: readonly string[]) =>
  parts.some((part, index) => ONE_CHARACTER.test(part) && ONE_CHARACTER.test(parts[index + 1]));

/** 味岚云舟: a short word may be taken apart so, too. */
export const isCoinedThroughout = (name: string): boolean =>
  name.length >= LONG_COINED &&
  !ENDS_LIKE_REGION.test(name) &&
  wordsOf(name).every(({ word }) => ONE_CHARACTER.test(word));

/** Of 幸福水泥 half is better masked than nothing. */
const IS_UNIT_OR_DEGREE = /(?:[部科组室处系班]|学[位历]|专业)$/;

/** 务部 of 业务部, 国际贸易双学 of 国际贸易双学位; but 青禾商行 is a firm in 青禾商行业务费, too. */
function cutsWord({ value, start }: RecognitionSpan, { position }: PIIMatch): boolean {
  const [from, end] = [position.start - start, position.end - start];
  const mayCut = (at: number) => at > 0 && HAN_AROUND.test(value.slice(at - 1, at + 1));
  if (!mayCut(from) && !mayCut(end)) return false;
  const before = Math.max(0, from - REACH);
  const parts = wordsOf(value.slice(before, end + REACH)).map(({ word, index }) => ({
    word,
    start: before + index,
    end: before + index + word.length,
  }));
  const isCut = parts.some(
    (part) => (part.start < from && from < part.end) || (part.start < end && end < part.end),
  );
  const within = parts.filter((part) => from <= part.start && part.end <= end);
  const met = parts.filter((part) => part.start < end && from < part.end);
  return isCut && IS_UNIT_OR_DEGREE.test(met.at(-1)?.word ?? '') && !isCoined(within.map(({ word }) => word));
}

/** Of 3.2万+条评价, 300次播放, 150本练习册, 135加班 */
const COUNTED_BEHIND =
  /^\s*\+?\s*(?:条(?![件款约])|人次|次(?![年月日])|粉丝|播放|浏览|点赞|评[论价]|下载|阅读|件|个(?![人体税])|册|辆|笔(?![记画试误迹])|户(?![型名主头口外])|票(?![据款未已没后到开])|本(?![金息月年周期次人公单院校店地市])|支(?![付出票援行撑])|[桶箱盒袋瓶](?![装子])|[上加]班(?![费补餐工津]))/;
const COUNT = /^\d[\d.,]*[万千kKwW]?\+?[条次件]/;
const YEAR = /^(?:19|20)\d\d年?$/;
const CURRENCY = /[元圆¥￥$€£]/;
/** 202403工资 */
const MONTH = /^(?:19|20)\d\d(?:0[1-9]|1[0-2])$/;
/** The 12 of 12月, though 12 stands elsewhere for a sum */
const MONTH_OF_YEAR = /^\s*(?:1[0-2]|0?[1-9])月份?\s*$/;
const PAID_EACH_MONTH =
  /^\s*(?:月份?)?的?(?:工资|薪|奖金|绩效|提成|社保|公积金|[房月]租|租金|水电|电费|物业)/;
/** 2025/3/14 17:05:11 */
const DATE_AND_TIME =
  /^\s*(?:19|20)\d\d[-/.年]\d{1,2}[-/.月]\d{1,2}日?\s+\d{1,2}:\d\d(?::\d\d(?:\.\d+)?)?\s*$/;

/** What somebody does, not who. 阳光设计 may be a firm. */
const KIND_OF_DESIGN =
  /^(?:U[IX]|logo|平面|景观|室内|网页|美[术工]|产品|工业|服装|交互|视觉|建筑|结构|外观|包装|封面|动画|游戏)设计$/i;
/** 晋级, 易碎, 派工, 包臀裙, 原单价: no given name ends so. 佟明退 may be who has sent something back. */
const ENDS_LIKE_THING = /^.[考缴退购租赔贷缺课碎工]$|^..?[裙裤衫鞋袜帽瓶罐桶钉漆价税率级]$/u;
const HAN_BEHIND = /^\p{Script=Han}/u;
const PEOPLE: readonly (string | undefined)[] = ['姓名', '当事人'];
/** 强军计划, but not 青禾科技计划采购 */
const PLAN_BEHIND = /^(?:计划|行动|专项)(?!\p{Script=Han})/u;
/** hongse12-90: goods in their colour and size; but in Jinxiu12-3-401 somebody lives */
const CODE_OF_GOODS = /^[A-Za-z]{3,}\d*-\d+$/;
/** 3磅青菜包 */
const PORTION =
  /^\d+(?:\.\d+)?\s?(?:磅|[公市]?斤|千?克|(?:k?g|ml)(?![a-z])|毫?升|[袋盒瓶颗粒罐]|包(?!河)|桶(?!井)|支(?![路弄渠巷里街])|片(?!区))/i;
const PRODUCTS: readonly (string | undefined)[] = [GOODS, '产品名称'];
/** 年享盈, 季添利: after how long a product pays, though 年 and 季 are surnames */
const PAYS_EACH_TERM = /^(?:[日月季年][日月季年添丰享稳]|周周)[盈利宝]$/;
const PLACES: readonly (string | undefined)[] = ['联系地址', '房号'];

/** 3-14号 迟到5分钟, 9号10号 请假 */
const DAYS = /^(?:(?:(?:0?[1-9]|1[0-2])[-.月])?(?:[12]\d|3[01]|0?[1-9])[号日][、，和至到-]?)+$/;
const OF_ATTENDANCE = /迟到|早退|[请事病年休调产婚丧]假|调?休(?!闲)|旷工|[缺全出]勤|加班|打卡|值[班日]|出差/;
/** Ali Reed 创办, 创始人 杨立远: in a column of founders the words between their names look like others of them. */
const OF_FOUNDERS = /^(?:联合)?(?:创[始立办建]人?|发起人?|参与|主导)$/;
/** 郑敏 主编, 云舟 编著: what the authors of a book have done, or who they are together */
const OF_BOOKS =
  /^(?:副?主[编译审]|[编合]著|编[写译]|编者|译者|[校译]注|审校|修订|(?:本书|教材)?编[写委审](?:小?组|会|委员会))$/;
/** What a friend has done in Tom 代付 */
const ERRAND = /^代[买购付点领取收订缴办签]$/;
/** 官网直接下单 under 联系人; but 张伟下单 names somebody. */
const ORDERS =
  /^(?:平台|网[上站]|线[上下]|官网|直接|自行|自主|在线|现场|电话|微信|小程序|APP)+(?:下单|购买|采购)$/i;
/** 包装中, 施工中: how far something is */
const UNDER_WAY = /^(?:包装|施工|安装|宣传|查找|查询|连接|申请|申报|谈判|应聘|封装|养护|管控)中$/;
/** Of 2室 2厅 1卫 */
const ROOMS = /^\d室$/;
const HALLS_BEHIND = /^\s*\d厅/;
/** 购买毛衣 */
const BUYS = /(?<!采)(?:购买?|买了?)$/;

/** AI, IT相关职位, AI工具: what somebody works with; AI云舟 may be a firm. */
const TECHNOLOGY = /^(?:AI|IT|VR|AR|IoT|APP|SaaS|UI|UX|ERP|CRM|OA)(\p{Script=Han}{2,6})?$/iu;
const isTechnology = (text: string): boolean => {
  const found = TECHNOLOGY.exec(text);
  return found !== null && !hasOrgSuffix(text) && (!found[1] || wordsOf(found[1])[0].word.length > 1);
};

/** 海州市第九中学, which somebody may have written under 班级 */
const SCHOOL =
  /^(?=.{5}).*(?:[省市县区州镇乡村]|第[一二三四五六七八九十百\d]{1,3}).*(?:[中小]学|高中|[职技]校|幼儿园)$/u;
/** 非本校生 under 学院 */
const FROM_ELSEWHERE = /^(?:非本[校院系班司厂市省区县]\p{Script=Han}{0,3}|校外(?:人[员士]|学生)?)$/u;

/** 自购, 已停用, 退货: what stands among suppliers and couriers where there is none, or what has become of the goods. */
const STATUS =
  /^(?:已\p{Script=Han}{1,3}|未[付结开收发到定知清审]\p{Script=Han}{0,2}|自[购采提取备搭建送装运理]|[带含](?:[盒箱袋票税]|包装|发票)|退[货回款]|报废|赠送|送货|散[客户]|外[发协包]|空[置铺房]|闲置|零售|调拨|库存|现金|(?:爱心|善心|热心)(?:企业|人士|市民|网友|群众|商家|单位|团队)(?:[（(]个人[）)])?|不知名)$/u;

export const isStatus = (text: string): boolean => STATUS.test(text) || FROM_ELSEWHERE.test(text);

/** 付款原因 and 管理单位 in a form: they begin like a name, and none ends so. But 李娜方式 holds one. */
const LABEL_OF_FORM = /^(..?)(?:原因|事由|用途|方式|金额|日期|单位|编号|名称)$/u;
const isLabelOfForm = (text: string): boolean => {
  const matter = LABEL_OF_FORM.exec(text)?.[1];
  return matter !== undefined && isDictionaryWord(matter);
};

/** 表4 above a list */
const NUMBERED_TABLE = /^附?[表圖图]\s?\d{1,2}$/;

/** 粉 绿 灰; but 黄 青 and 蓝 青 may be somebody. */
const COLOURS = /^(?:[红橙绿紫灰黑粉]|[黄青白蓝](?=\s+\S\s))(?:\s+[红橙黄绿青蓝紫灰白黑粉])+$/;
/** Of 3件 2已 卫生局 and 4 3档案局 20310316: how many pieces an office has got; but in 1个 人事科王 and 2 何处 somebody has. */
const OFFICE_OR_COUNT = /^(?:\p{Script=Han}{2,6}[局办部处院委所]|[个件箱台套只瓶已])$/u;
const BESIDE_WORDS = /^[中局办部处院委所个件箱台套只瓶已]$/;
const isNoteOfStock = (text: string): boolean =>
  /\d/.test(text) &&
  text
    .split(/[\s\d]+/)
    .filter(Boolean)
    .every(
      (part) =>
        OFFICE_OR_COUNT.test(part) &&
        wordsOf(part).every(({ word }) => word.length > 1 || BESIDE_WORDS.test(word)),
    );

/** NORTHERN PEARL 2014E: a ship and its voyage; but in 301E lives ZHANG WEI. */
const SHIP = /^[A-Z]{2,}(?:\s[A-Z]{2,}){0,3}$/;
const VOYAGE_BEHIND = /^\s+\d{3,4}[NESW]\s*$/;

const NAMES: readonly string[] = ['name_cn', 'org_name', 'address'];
const NOTHING_PAID = /^-?0+(?:\.0+)?$/;

/** Without what takes a cell for something that its column can't hold. */
export function withoutImpossible(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  let named: ReadonlySet<string> | undefined;
  // 高峰, whom a column of names holds, may have brought the client of another row.
  const isNamed = ({ type, original }: PIIMatch) => {
    named ??= new Set(
      chunk.spans
        .filter(({ field, isUnderHeader }) => field === '姓名' && isUnderHeader)
        .map(({ value }) => value.trim()),
    );
    return type === 'name_cn' && named.has(original.trim());
  };
  const joinsOthers = joinedCellTest(chunk.spans);
  const isCommonPhrase = commonPhraseTest(chunk);
  const isKindOfWork = kindOfWorkTest(chunk);
  const possible = findings.filter((match) => {
    const span = match.position && spanAround(chunk.spans, match.position);
    if (!span || isWantedByUser(match) || isForcedFinding(match)) return true;
    if (match.type === 'org_name' && match.original === span.value.trim() && joinsOthers(span)) return false;
    if (isCommonPhrase(span, match) || isWordOfList(span, match) || isKindOfWork(span, match)) return false;
    if (isOrdinaryWord(span, match)) return false;
    return !saysNothing(span, match) && (mayStandIn(span, match) || isNamed(match));
  });
  return withoutCopies(chunk, findings, possible);
}

/** 员工资料/云舟.docx, but 郑敏资料 is somebody's */
const FOLDER = /(?:简历|资料|名单|文[件档]|档案|合同|附件|照片|图片|材料|报告)$/;

/** What is no name in any column: 待定, a part of 业务部, 3.2万 of 3.2万条评价 */
function saysNothing(span: RecognitionSpan, match: PIIMatch): boolean {
  const { type, position } = match;
  const original = match.original.trim();
  if (DATE_AND_TIME.test(span.value)) return true;
  // 欠款2022 over a column says when.
  if (type === 'contract_amount' && span.isHeading && YEAR.test(original)) return true;
  if (type === 'contract_amount') {
    if (isNumberOfThing(span.value.slice(0, position.start - span.start), original)) return true;
    const rest = span.value.slice(position.end - span.start);
    if (MONTH.test(original) && PAID_EACH_MONTH.test(rest)) return true;
    if (MONTH_OF_YEAR.test(span.value)) return true;
    return !CURRENCY.test(original) && COUNTED_BEHIND.test(rest);
  }
  if (!NAMES.includes(type)) return false;
  if (isNoValue(original) || NUMBERED_TABLE.test(original)) return true;
  const behind = span.value.slice(position.end - span.start);
  if (type === 'address')
    return (
      (!PLACES.includes(span.field) || span.isGoods) &&
      ((ROOMS.test(original) && HALLS_BEHIND.test(behind)) ||
        CODE_OF_GOODS.test(original) ||
        PORTION.test(original) ||
        (DAYS.test(original) && OF_ATTENDANCE.test(span.value)))
    );
  const isShip = SHIP.test(original) && VOYAGE_BEHIND.test(behind) && !isPinyinName(original);
  if (isShip && span.field !== '姓名') return true;
  if (type === 'name_cn') {
    if (isNoteOfStock(original) || (COLOURS.test(original) && span.field !== '姓名')) return true;
    if ([OF_FOUNDERS, OF_BOOKS, ERRAND, ORDERS, UNDER_WAY].some((words) => words.test(original))) return true;
    if (isLabelOfForm(original) && (original.length > 3 || !PEOPLE.includes(span.field))) return true;
    const isThingsName = isStatus(original) || (FOLDER.test(original) && /^[/\\]/.test(behind));
    if (isThingsName && matchSurname(original) === undefined) return true;
    const isBought = BUYS.test(span.value.slice(0, position.start - span.start)) && !HAN_BEHIND.test(behind);
    return isBought && isDictionaryWord(original);
  }
  return (
    COUNT.test(original) ||
    isStatus(original) ||
    (isTechnology(original) && !NAME_FIELDS.includes(span.field)) ||
    KIND_OF_DESIGN.test(original) ||
    isDepartment(span.value.trim()) ||
    (PLAN_BEHIND.test(behind) && !hasOrgSuffix(original) && !isShortFirm(original))
  );
}

function isThing(
  { field, value, start, isHeading }: RecognitionSpan,
  { type, original, position }: PIIMatch,
): boolean {
  const word = original.trim();
  return (
    type === 'name_cn' &&
    ENDS_LIKE_THING.test(word) &&
    matchSurname(word) === undefined &&
    !hasOtherSurname(word) &&
    !PEOPLE.includes(field) &&
    (isHeading || !HAN_BEHIND.test(value.slice(position.end - start)))
  );
}

/** What equal cells have left of them, since those tell more of where a name ends. */
export function withoutHalfWords({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  return findings.filter((match) => {
    const span = match.type === 'org_name' && spanAround(spans, match.position);
    return !span || isWantedByUser(match) || isForcedFinding(match) || !cutsWord(span, match);
  });
}

function mayStandIn(span: RecognitionSpan, match: PIIMatch): boolean {
  const { type, position, meta } = match;
  if (isUnderCodesOfGoods(span)) return false;
  const before = span.value.slice(0, position.start - span.start);
  if (NAMES.includes(type) && before && NAME_FIELDS.includes(fieldLabelledBy(before))) return true;
  if (type === 'org_name' && SCHOOL.test(match.original.trim())) return true;
  if (isThing(span, match)) return false;
  if (type === 'name_cn' && PRODUCTS.includes(span.field) && PAYS_EACH_TERM.test(match.original.trim()))
    return false;
  if (isWrongUnderHeading(span, match) && !(type === 'org_name' && isShortFirm(match.original.trim())))
    return false;
  if (span.isHeading && NAMES.includes(type)) return !takesInHeading(span.value, position.end - span.start);
  if (span.isGoods && meta?.ner && !mayBeNameAmongGoods(match, span.value.slice(position.end - span.start)))
    return false;
  if (span.field === NOTHING && span.isUnderHeader && !meta?.occurrenceCompletion) {
    const isCode = type === 'name_cn' && REST_OF_CODE.test(span.value.slice(position.end - span.start));
    if (isCode && isWrongInField(span.field, match)) return false;
    if (type === 'cert_no' && SHORT_NUMBER.test(span.value)) return false;
  }
  const original = match.original.trim();
  if (type === 'contract_amount' && NOTHING_PAID.test(original)) return false;
  if (!span.isUnderHeader || original.length < MOSTLY * span.value.trim().length) return true;
  // A bill may name the shop under 商品, and 青禾水果店 is one anywhere.
  if (type === 'org_name' && (span.field !== NOTHING || isShopName(original) || isShortFirm(original)))
    return true;
  if (type === 'org_name' && (isCoinedThroughout(original) || RESEARCH_BODY.test(original))) return true;
  return !isWrongInField(span.field === GOODS ? '产品名称' : span.field, { type, original });
}
