// Which values a field can hold, told by their form: behind a label and under a header nothing else says what they are.
import type { TextEntityType } from '#shared/entities/entity-type.ts';
import { hasOrgSuffix, isRegisteredName } from '#shared/entities/org-suffix.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { isDictionaryWord, wordsOf } from '../dictionary.ts';
import { isDepartment } from '../organisations/departments.ts';
import { NON_PERSON_NAME_WORDS } from '../people/non-person-name-words.ts';
import { isPinyinName } from '../people/pinyin.ts';
import { isPlausibleShortName, matchSurname } from '../people/surnames.ts';
import { isForeignName } from '../people/transliterated-names.ts';
import { words } from '../word-matching.ts';
import { areCoordinates } from './coordinates.ts';
import { type Field, fieldNamed } from './field-vocabulary.ts';
import { isPassword } from './passwords.ts';
import { isRoomNumber } from './room-numbers.ts';

/** Whether a stretch of text is a value as a whole; blanks at its ends are gone. */
type ValueTest = (text: string) => boolean;

const UNIT = '(?:[百千万亿]{0,2}(?:元|圆|[美日港澳欧韩加]元|英镑|块钱?)|[百千万亿]{1,2}|[kK])[整正]?';
const PER = '(?:[/／]每?|每)(?:[月年日天次人件期]|小时|工时|平方米?|平米|㎡)';
/** 18500, ¥1,200.50元, 约8000元/月, 5000-8000, 8K-12K */
const SUM = new RegExp(
  `^(?:约|共|合计|人民币|RMB|CNY|USD|HKD|EUR|[¥￥$€£+-]|\\s){0,4}\\d[\\d,]*(?:\\.\\d{1,6})?[kK]?\\s?(?:[-~～—至]\\s?\\d[\\d,]*(?:\\.\\d{1,6})?\\s?)?(?:${UNIT})?\\s?(?:${PER})?$`,
);
const SUM_IN_WORDS =
  /^(?:人民币)?[零一二三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟萬億]{2,20}[元圆]?[零一二三四五六七八九壹贰叁肆伍陆柒捌玖角分]{0,6}[整正]?$/;
/** 2024年3月5日, 20240305, but not 2024.35 */
const DATE =
  /^(?:19|20)\d{2}(?:[-/.年](?:0?[1-9]|1[0-2])[-/.月](?:0?[1-9]|[12]\d|3[01])日?|-?(?:0[1-9]|1[0-2])-?(?:0[1-9]|[12]\d|3[01]))$/;
export const isDate: ValueTest = (text) => DATE.test(text);
/** 86712345-801, (0755)86543210, 021-6512 3456 */
const PHONE = /^\+?(?=(?:\D*\d){7})[\d()（） -]{7,22}(?:(?:转|ext\.?|#)\s?\d{1,6})?$/i;
/** Of a bank, a member or a meter: 3701928345, GJJ07530022, 8733010581220AC, but not the moment 20240305151005 */
const ACCOUNT = /^(?!20\d\d[01]\d[0-3]\d[0-2]\d(?:[0-5]\d){1,2}$)[A-Z]{0,4}\d(?:[\s-]?\d){7,29}[A-Z]{0,3}$/i;
/** A384716205, 3095 1872 46 */
const SECURITIES_ACCOUNT = /^[A-Z]?\d(?:[\s-]?\d){5,19}$/i;
/** E12345678, 军字第1234567号, 01234567(B) */
const DOCUMENT =
  /^(?:\p{Script=Han}{1,6}第)?(?=(?:[A-Z]*\d){5})[A-Z\d]{6,18}(?:[（(][A-Z\d]{1,2}[)）])?号?$/iu;
const CERTIFICATE = /^(?=(?:[A-Z-]*\d){5})[A-Z\d-]{5,30}$/i;
const REGISTER = /^(?=(?:[A-Z]*\d){6})[A-Z\d]{13,20}$/i;
/** 30285174, 30285174-000-03-24-7 */
const ISLAND_REGISTER = /^\d{7,9}(?:-\d{3}(?:-\d\d){2}-[A-Z\d])?$/i;
/** 203X under 身份证后四位 */
const END_OF_IDENTITY = /^\d{3}[\dX]$/i;
/** xiaolu722, miaoyt_9454, 180327078, 203311874450961 */
const LOGIN = /^(?:[A-Z_][\w.-]{4,29}|[1-9]\d{4,15})$/i;
const PLATE = /^\p{Script=Han}?[A-Z]{1,2}[A-Z\d]{4,6}$/u;
const CASE_CODE = /^[A-Z]{0,3}\d{10,30}$/;

const NO_VALUE: ReadonlySet<string> = new Set(
  words(`
    无 暂无 没有 未知 不详 不明 不限 不适用 不涉及 不需要 无需 未定 未填 未填写 未提供 未登记 空 空白 空缺 暂缺 略 同上 同左 同前 如上 以上空白 以下空白 见附件 详见附件 见附表 详见附表 见下 见后 见合同 本人 本单位 本公司 我司 自己 其他 其它 是 否 有 个人 单位 公司 企业 全体 全员 全部 所有 备注 面议 已签 已签字 签字 盖章 签章 签名 已确认 已审核 同意 不同意 通过 正常 合格 法定 授权 委托 代理 全班 全校 任课 代课 授课 开课 经办 开票 收款 付款 联系 负责 审核 复核 核对 中文 英文 外文 拼音 汉语拼音
    用户 客户 月份 日期 年份 序号 上午 下午 中午 晚上 早上 傍晚 半天 夜间 待业 无业 失业 自由职业 FREELANCER FREELANCE SELF SELF-EMPLOYED UNEMPLOYED RETIRED STUDENT 退休 务农 务工 打工 个体 全职妈妈 全职太太 家庭主妇 化名 匿名 佚名 某某 N/A NA UNKNOWN NONE NULL NIL NAN TBD 代签 未到 缺席 迟到 早退 旷工 请假 事假 病假 休假 出差 离职 自提 自取
  `),
);
/** 待定中, 待招-P0231, 无需支付, 爱心人士, 本页合计, 系统自动生成, 核心管理层, 星期一, 缺考, 史地生, but not 自动化研究所 */
const NO_VALUE_FORM =
  /^(?:(?:星期|礼拜)[一二三四五六日天]|[缺缓免补重旷弃]考|[物化生政史地]{3}|待[定补填]\p{Script=Han}?|(?:待[招聘]|空[岗缺编]|缺[编岗])(?:\s?[-–—_]?\s?[A-Z]{0,3}\d{1,10})?|(?:不涉及|不需要?|无[需须])\p{Script=Han}{2,5}|(?:核心)?(?:管理|领导|决策)层|[本总]?[页月年]?(?:[销产数]量)?(?:合计|小计|总计|共计|累计|汇总|总和|总额|平均值?|均值)|(?:自动|系统){1,2}\p{Script=Han}{0,3}(?<![院所系])|(?:爱心|热心|好心|善心|社会|匿名|不知名)(?:人士?|市民|群众|网友|居民|村民|个人|企业|单位|商家)|无名氏)$/u;
/** 暂没有说明, 未留电话 */
const NOTHING_SAID =
  /^(?:暂?无|没有|未[填写留])(?:备注|说明|描述|简介|内容|信息|数据|记录|评[论价]|要求|地址|电话|姓名|名称|联系人|联系方式)$/;
/** 扫码添加, 请扫描二维码关注: where a page shows a code in place of a name */
const ASKS_TO_SCAN =
  /^请?(?:扫一?扫|扫码|扫描|长按|识别|点击)(?:识别|扫描)?(?:[上下右左]?[方图侧]?二维码)?(?:添加|关注|联系|咨询|加?好友|[进入加]群|获取|查看|领取)(?:我们?|微信|客服|好友)?$/;
/** 小女孩, 3岁男童, 男婴: a patient whom nobody has named */
const UNNAMED_CHILD =
  /^(?:[\d一二两三四五六七八九十]{1,3}(?:个月|[岁月])大?的?)?(?:小?[男女]?孩[子童]?|[男女]?婴儿?|[男女儿]童|幼[儿童])$/;
/** 不报关, 其他厂家发货; but 不二家 is a firm. */
const NONE_OR_ANY =
  /^(?:不(?:报关|通关|开票|要票|含[税票]|付款|收款|结算|参[加与]|退[货款税]|发货|需要|清楚|知道|确定|适用|公开|报销|采购|合作)|[买埋]单(?:报关|出口)?|其[他它余](?:厂家?|公司|单位|供[应货]商|工厂|客户|商家|商户|店家?|渠道|机构|企业|厂商|医院|学校)(?:报关|开票|付款|采购|提供|供货|发货|调货|代发|代付|安装)?)$/u;
/** (资料遗失), (待招商), (已闭店); but （青禾） may be whom a list has struck out, and （待月轩） is a restaurant. */
const NOTE_ALONE =
  /^[（(【[](?:(?:[已暂]|待(?![^开转搬定拆建]\p{Script=Han}*[轩阁楼斋居堂坊馆店屋舍庐]))\p{Script=Han}{1,4}|未[付结开收发到定知清审确签报]\p{Script=Han}{0,3}|[到现预]付|(?:文件|资料|附件|合同|单据|信息|数据|地址|住所|名称|账户|证件)?(?:损坏|丢失|遗失|作废|停用|缺失|注销|取消|申报|重复|变更))[）)】\]]$/u;
/** [待补充] in a draft */
const IN_BRACKETS = /^[[【（(].+[\]】）)]$/;
/** What people write where they have nothing to say, in a cell as behind a label. */
export const isNoValue: ValueTest = (written) => {
  const text = toSimplified(written);
  return (
    NO_VALUE.has(text.toUpperCase()) ||
    NO_VALUE_FORM.test(text) ||
    NOTHING_SAID.test(text) ||
    ASKS_TO_SCAN.test(text) ||
    UNNAMED_CHILD.test(text) ||
    NONE_OR_ANY.test(text) ||
    NOTE_ALONE.test(text) ||
    (IN_BRACKETS.test(text) && isNoValue(text.slice(1, -1)))
  );
};
/** 线上, 腾讯会议 */
const ONLINE = /^(?:线[上下]|网[上络]|腾讯|钉钉|视频|电话|微信)/;
const IS_MEETING = /(?:会[议面谈]|沟通|开庭|直播)$/;
/** 三楼会议室, 阅览室 B201, 实际居住地集体户, 甲方指定地点, and what a form says itself: 活动内容, 甲方地址 */
const PLACE_OF_NOTHING =
  /会议室$|^(?:实际|原|现)(?:居住|户籍|所在)地\p{Script=Han}{0,5}户$|^(?:中国(?:大陆)?|[甲乙买卖供需]方)?(?:主要|任[一何]|指定)\p{Script=Han}{0,2}(?:港口?|口岸|地点)$|^(?:[\d一二三四五六七八九十]+[楼层])?\p{Script=Han}{1,4}[室厅]\s?[A-Z]?\d{0,4}$|^\p{Script=Han}{2}(?:内容|安排|事项|要求|任务|地址|地点|规模|周期|性质|概况|进度)$|^申请人\d$/u;

const isSum: ValueTest = (text) =>
  ((SUM.test(text) && /\d{2}|\d\s?[元万千百]/.test(text)) || SUM_IN_WORDS.test(text)) && !DATE.test(text);

/** 南围炉ya, by which somebody is known in a group */
const isNickname: ValueTest = (text) =>
  /^(?!同)(?=.*\p{Script=Han})[\p{L}\d·_~-]{2,12}$/u.test(text) && !isNoValue(text) && !holdsSentence(text);

const FIRST_NAME = /^[A-Z][a-z]{2,14}$/;
const ENGLISH_LABEL =
  /^(?:Name|Tel|Telephone|Phone|Mobile|E?mail|Fax|Date|Address|Title|Position|Company|Department|Signature|Male|Female|None|Null|True|False|Yes|Test|Admin|User|Total|Notes?|Units?|Price|Count|Quantity|Amount|Remarks?|Status|Type|Items?|Order|Category|Comments?|Description)$/;

/** Unit and Note beside Name head columns. */
export const isEnglishLabel: ValueTest = (text) => ENGLISH_LABEL.test(text);

/** Grace, under 英文名 */
const isFirstName: ValueTest = (text) => FIRST_NAME.test(text) && !isEnglishLabel(text);

/** C++开发, MySQL数据库工程师 */
const IS_JOB = /(?:开发|工程师|管理员|程序员|架构师|设计师?|运维|测试|专家)$/;

/** Two to four characters: in its field 江河 is somebody, and 同上 is nobody. */
const isPerson: ValueTest = (text) =>
  isForeignName(text) ||
  isFirstName(text) ||
  (/[A-Za-z]/.test(text) && isNickname(text) && !IS_JOB.test(text)) ||
  (/^\p{Script=Han}(?:\s{0,4}\p{Script=Han}){1,3}$/u.test(text) &&
    !isNoValue(text) &&
    !NON_PERSON_NAME_WORDS.has(text) &&
    !holdsSentence(text) &&
    !IS_GROUP.test(text) &&
    !BLANK_DATE.test(text) &&
    (text.length < 4 || isFullName(text)));

/** 年 月 日 behind 签字： or below it, 于 月 曰 as recognition reads it; 时年 and 于 月 are somebody. */
export const BLANK_DATE = /^(?!时[年月日])(?:于\s+[年月]\s+)?[年月日曰时分\s]+$/;
/** 年月日 behind 签名, 角色 beside 成员: what a form says itself where nobody has filled it in */
export const isPrintedWord: ValueTest = (text) =>
  isNoValue(text) ||
  BLANK_DATE.test(text) ||
  (matchSurname(text) === undefined && wordsOf(text)[0]?.word.length > 1 && fieldNamed(text) === '无');

/** 华东大区: how a firm divides the country */
export const isSalesRegion: ValueTest = (text) => /^(?:[东南西北华中]{1,2}|[南北]方)大区$/.test(text);

const IS_PAPER = /(?:身份证|户口[本簿]|护照|复印件|证明)$/;
/** What no field of a table means by a person, a firm or an address, though its form may be that of one. */
export const isNoNameOrPlace: ValueTest = (text) =>
  PLACE_OF_NOTHING.test(text) ||
  isSalesRegion(text) ||
  // 腾讯会议, but not 网络通
  (ONLINE.test(text) && (IS_MEETING.test(text) || !isFirm(text))) ||
  IS_PAPER.test(text) ||
  (/[A-Za-z]/.test(text) && IS_JOB.test(text));

/** 设计院, 质检部, 全体人员: who is meant without being named */
const IS_GROUP = /(?:[院所部局处司厂校科室组店队行们]|物业|社区|单位|政府|人员|双方|[甲乙丙丁]方)$/;

const holdsSentence = (text: string): boolean =>
  /[的了吗呢吧]|^(?:[请应须需可不未已将按由详]|根据|按照)|(?<=..)一[个份项]/.test(text);

/** 王建国 and 欧阳振华, but not 江河 or 安全生产 */
const isFullName: ValueTest = (text) => {
  const surname = matchSurname(text, 'full');
  const parts = wordsOf(text);
  // 张三丰 is in the dictionary.
  const isNoPhrase = parts.length === 1 ? text.length > 2 : parts.some(({ word }) => word.length === 1);
  return isPlausibleShortName(text) && (surname!.length > 1 || isNoPhrase);
};

/** 一等奖 beside 青州一中 is an award, but 天天中奖 and 金奖饭店 are shops. */
const SENTENCE_IN_FIRM =
  /[，。；！？、：:]|[的了吗呢吧]|^(?:[请应须需可不未已将按由详见为是在对向有]|根据|按照|负责|提供|支付|承担|同意|保证)|(?:(?:[特一二三四五六]等|优秀|优胜|入围|提名|鼓励|参与|组织|[金银铜])奖|奖项)$/;
const LONGEST_SHORT_NAME = 8;
/** Nordhaven, 3M, eNord */
const LATIN_FIRM = /^(?!(.)\1*$)(?:[A-Z\d]|[ei](?=[A-Z][a-z]))[A-Za-z&'’. -]{1,30}$/;

/** 糖灶台 and 雨麦, but not 投标文件格式, 余热发电 or 环保: words that say something are no name. */
function isShortFirm(text: string): boolean {
  if (/^[\x20-\x7e]*$/.test(text)) return LATIN_FIRM.test(text);
  if (!/^[\p{Script=Han}A-Za-z·]{2,}$/u.test(text) || text.length > LONGEST_SHORT_NAME) return false;
  const parts = wordsOf(text);
  return parts.length > 1 ? parts.some(({ word }) => word.length === 1) : text.length > 2;
}

const isFirm: ValueTest = (text) =>
  !isNoValue(text) &&
  !NON_PERSON_NAME_WORDS.has(text) &&
  !isDepartment(text) &&
  !isSalesRegion(text) &&
  !SENTENCE_IN_FIRM.test(text) &&
  !/元$/.test(text) &&
  ((hasOrgSuffix(text) && text.length <= 40) || isShortFirm(text));

/** What a form says below an address that nobody has filled in. */
const NEXT_LABEL =
  /^(?:统一社会信用代码|营业执照|法定代表人|注册资本|联系人|联系电话|联系方式|邮政编码|参会人员|出席人员|主持人)/;

/** 赵总您好, 订字帖第三册120本: what somebody has written into the field of an address */
const IS_MESSAGE = /(?:[您你们年]好|\d\s?[本件套份箱]|[补订]单)$/;

/** 生效后3个月, behind 时间及地点 */
const IS_TIME = /\d\s?个?(?:工作日|月|日|天|周|年)(?:[内前后])?$/;

/** 菜市口对面二楼 */
const isPlace: ValueTest = (text) =>
  text.length >= 4 &&
  text.length <= 80 &&
  /\p{Script=Han}{2}/u.test(text) &&
  !/^(?:[请应须需可不未已将按由详见以同])|[。；！？：:]/.test(text) &&
  !NEXT_LABEL.test(text) &&
  !IS_TIME.test(text) &&
  !ONLINE.test(text) &&
  !PLACE_OF_NOTHING.test(text) &&
  !isNoValue(text) &&
  !IS_MESSAGE.test(text);

/** 会议地点：宿舍, but 收货地址：黎明 */
const KIND_OF_PLACE = /[舍堂场室边楼口间下中里外内园库厅房店厂院]$/;

interface FieldForm {
  type: TextEntityType;
  isValue: ValueTest;
}

const PERSON: FieldForm = { type: 'name_cn', isValue: isPerson };
const FIRM: FieldForm = { type: 'org_name', isValue: isFirm };

/** The first that fits decides. */
const FORMS: Readonly<Record<Field, readonly FieldForm[]>> = {
  姓名: [PERSON],
  当事人: [{ type: 'name_cn', isValue: (text) => isPerson(text) && isFullName(text) }, FIRM, PERSON],
  机构名称: [FIRM],
  金额: [{ type: 'contract_amount', isValue: isSum }],
  银行账号: [{ type: 'bank_card', isValue: (text) => ACCOUNT.test(text) && !DATE.test(text) }],
  证券账号: [{ type: 'securities_account', isValue: (text) => SECURITIES_ACCOUNT.test(text) }],
  联系电话: [{ type: 'phone', isValue: (text) => PHONE.test(text) && !DATE.test(text) }],
  证件号码: [{ type: 'id_card', isValue: (text) => DOCUMENT.test(text) && !DATE.test(text) }],
  统一社会信用代码: [{ type: 'uscc', isValue: (text) => REGISTER.test(text) }],
  统一编号: [{ type: 'uscc', isValue: (text) => ISLAND_REGISTER.test(text) || REGISTER.test(text) }],
  身份证后四位: [{ type: 'cert_no', isValue: (text) => END_OF_IDENTITY.test(text) }],
  证照编号: [{ type: 'cert_no', isValue: (text) => CERTIFICATE.test(text) && !DATE.test(text) }],
  联系地址: [{ type: 'address', isValue: isPlace }],
  房号: [{ type: 'address', isValue: isRoomNumber }],
  微信号: [
    { type: 'wechat_id', isValue: (text) => LOGIN.test(text) },
    { type: 'name_cn', isValue: isNickname },
  ],
  // Their own form tells them everywhere.
  电子邮箱: [],
  网址: [],
  密码: [{ type: 'other', isValue: isPassword }],
  坐标: [{ type: 'address', isValue: areCoordinates }],
  车牌号: [{ type: 'plate_cn', isValue: (text) => PLATE.test(text) }],
  案号: [{ type: 'case_number', isValue: (text) => CASE_CODE.test(text) }],
  产品名称: [],
  无: [],
};

/** What a value is that stands in a field; undefined where the field holds no such value. */
export function typeInField(field: Field, text: string): TextEntityType | undefined {
  return FORMS[field].find(({ isValue }) => isValue(text))?.type;
}

/** 管理员 above gl-01 and 18801: whoever keeps a system is called by what he logs in with. */
export const isLogInOfKeeper = (heading: string, text: string): boolean =>
  heading.endsWith('管理员') && /\d/.test(text) && typeInField('微信号', text) === 'wechat_id';

/** For a value among others that are known to be people: 时代 is one as well, and 待定 is none. */
export const mayBeAmongPeople: ValueTest = (text) =>
  /^\p{Script=Han}{2,4}$/u.test(text) && !isNoValue(text) && !IS_GROUP.test(text) && !BLANK_DATE.test(text);

/** ROY and mistral, who call themselves so in a column of names */
export const isLatinNickname: ValueTest = (text) =>
  /^[A-Za-z][A-Za-z\d_.-]{1,19}$/.test(text) && !isNoValue(text) && !isEnglishLabel(text);

/** What a value may be wherever it stands: somebody may have written it into the wrong field. */
const IS_SURELY: Readonly<Record<string, ValueTest>> = {
  name_cn: (text) => isForeignName(text) || isNameAlone(text),
  org_name: isRegisteredName,
  // 北屯三组, but not 2方案评审 under 阶段
  address: (text) =>
    /[省市县区镇乡村路街道巷弄号栋幢座楼室苑园厦城庄里湾]|[A-Za-z]{3}|[\d一二三四五六七八九十]组$|[屯寨堡坳坪埠坊]$/.test(
      toSimplified(text),
    ),
  // 500元/月
  contract_amount: (text) => /[元圆¥￥$€£]/.test(text),
};

/** 张伟 and 仇兆庆; 连 and 祖 begin more words than names, and 管理部 is no Mr 管. But 苏静班 is called after its teacher. */
function isNameAlone(text: string): boolean {
  const name = text.replace(/(?<=^..+)班$/u, '');
  const isLikely = name.length > 2 ? !/[部组室处]$/.test(name) : matchSurname(name) !== undefined;
  return isLikely && isPlausibleShortName(name) && !isDictionaryWord(name);
}

/** OLMERA WALNUT HM: how goods are called, and people only as LIN XIAOZHOU */
const CAPITALS = /^[A-Z][A-Z\d\s.-]+$/;
const isInCapitals: ValueTest = (text) => CAPITALS.test(text) && !isPinyinName(text);

/** 3,204,118.50 behind 存货 is what the goods are worth, and no goods are called so. */
const WRITTEN_AS_SUM = /\d,\d{3}\.\d\d\)?$/;

/** Whether a finding that is the whole value of a field can't be what it was taken for: 连帽 as a 款式, 2023 as a 年份. */
export function isWrongInField(
  field: string | undefined,
  { type, original }: { type: string; original: string },
): boolean {
  if (field === '联系地址')
    return type === 'name_cn' && KIND_OF_PLACE.test(original) && isDictionaryWord(original);
  if (field === '无' && type === 'name_cn' && isInCapitals(original)) return true;
  if (field === '产品名称' && type === 'contract_amount' && WRITTEN_AS_SUM.test(original)) return false;
  return (field === '无' || field === '产品名称') && IS_SURELY[type]?.(original) === false;
}
