import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { BLANK_DATE } from '#main/entities/fields/field-values.ts';
import { isForcedFinding, isIntroducedPerson, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { isDepartment } from '#main/entities/organisations/departments.ts';
import { isTickList } from '#main/entities/organisations/tick-list.ts';
import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import { isCitedAuthor, isForeignName } from '#main/entities/people/transliterated-names.ts';
import { words } from '#main/entities/word-matching.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isModelMatch } from '../named-by-text/model-match.ts';
import { SpanIndex } from '../text/span-index.ts';
import { isNameInText } from '../validators/name-span.ts';
import { isProgram, TECHNICAL_TERMS } from '../validators/org-noise.ts';
import { isSchoolClass, NAME_NOISE, NameDetector } from '../validators/person-name.ts';
import { dropContractNoise } from './contract-noise.ts';
import { definedThings } from './defined-things.ts';
import { listedSystems } from './listed-systems.ts';
import { isMethod } from './methods.ts';
import { isNoFirm } from './no-firms.ts';
import { isNobody } from './no-people.ts';
import { isNoSum } from './no-sums.ts';
import { isStopOnWay } from './on-the-way.ts';
import { resolveOverlappingNameMatches } from './overlapping-names.ts';
import { isPrintedForm } from './printed-forms.ts';
import { shownFirms } from './shown-firms.ts';

/** Mostly cut fragments of construction, staff and meeting vocabulary. */
const NOT_NAMES: ReadonlySet<string> = new Set(
  words(`
    施工单 安全环 安全文 关键部 会议汇 文件首 段管控 施工合 建设工 监理方 施工方 施工图 竣工图 设计图
    施工过 监理过 安全生 文件管 检测员 施工员 安全员 监理员 质量员 资料员 测量员 取样员 见证员 材料员
    标准员 机械员 劳务员 技术员 预算员 造价员 校核员 校对人 审核人 批准人 取样人 见证人 送样人 监理师
    监理工程师 施工图纸 施工方案 混凝土 钢筋混凝土 竣工验收 施工进度 安全文明 施工质量 工程造价 工程进度
    工程质量 工程量 建筑材料 消防设施 加班费 出勤 节假日 全过程 严禁 公平 梁类 国家 冷弯 于次月 范围
    程中涉 交底人 于次 时召开 归档管 安全锁 须经 会议管 程师主 兼总经 兼副总 保证本 万辆 付责任 安排
    当时那 有口 无口 是口 否口 男口 女口 甘特图 性别 全组 页号 页码
  `),
);

/** Of wages and of shops, and somebody's name as well: 全勤向法庭提交 */
const MAYBE_NAMES: ReadonlySet<string> = new Set(words('全勤 满勤 满减 包邮'));
const LEAST_SCORE = 0.6;

// 具体事实, 第四条规: legal terms and the pieces that a detector cuts out of them
const NUMBERED_RULE = '第[一二三四五六七八九百十零〇0-9]{1,3}条规';
const TERM_FRAGMENT = new RegExp(
  `^(?:具体事实|基本事实|事实理由|法人人格|${NUMBERED_RULE}|高级管|号案件|利益|利益时|时性)$`,
);
const TERM_NEARBY = new RegExp(`高级管理|具体事实|基本事实|事实理由|法人人格|${NUMBERED_RULE}定`);
const TERM_ENDING = /(?:事实|理由|人格|条规|高级管|管理)$/;

// 李某12, 李某某(甲)
const NUMBERED_NAME = /^[\u4e00-\u9fa5]{1,2}某(?:\d{1,2}|某?\s?[(（][\u4e00-\u9fa5\d]{1,2}[)）])$/;

/** 佘*, 欧阳**: a notice hides its people by stars. */
const isStarredName = (name: string): boolean =>
  /^[\u4e00-\u9fa5]{1,2}[*＊×]{1,3}$/.test(name) && matchSurname(name, 'full') === /^[^*＊×]+/.exec(name)![0];

const NAMES: ReadonlySet<string> = new Set(['name_cn', 'org_name']);
/** Labels that begin like a name. Where a narrow line breaks one, its piece is taken for somebody: 统一社⏎会信用代码 */
const NAMELIKE_LABELS = words('统一社会信用代码 居民身份证 开户银行');
/** Reaches over the rest of a label, with the blanks of a line end. */
const LABEL_WINDOW = 24;

/** [待补充], （请填写）, 待定: what a form asks for */
const PLACEHOLDER =
  /^[[【（(<《]?\s?(?:待(?:补充|补|填写?|定|确[认定]|提供|完善|更新)|请(?:填写?|输入|补充|选择)[\u4e00-\u9fa5]{0,8}|未填写?|此处填写?[\u4e00-\u9fa5]{0,8})\s?[\]】）)>》]?$/;
const MAY_BE_ASKED_FOR: ReadonlySet<string> = new Set([...NAMES, 'address']);

const LIKELY = 0.9;
const INVISIBLE = /[\u00ad\u200b-\u200d\u2060\ufeff]/g;

const ROLE_LABEL_BEFORE =
  /(?:申请再审人|再审申请人|被申请人|原审申诉人|原审被申诉人|上诉人|被上诉人|原告|被告|第三人|债权人|债务人|甲方|乙方|丙方|丁方|委托方|受托方|法定代表人|委托代理人|代理人|负责人|联系人|经办人|签字|签名|盖章|当事人)[：:）)]?\s*$/;
const ALIAS_WORD_BEFORE = /(?:以下简称|下称|简称)\s*$/;
const ALIAS_WORD_AFTER = /^\s*[）)]?\s*[（(]?\s*(?:以下简称|下称|简称)/;

/** The last clean-up of every text, whatever kind of document it comes from. */
export function finalizeDetectedTextMatches(
  matches: PIIMatch[],
  text: string,
  documentType: string,
): PIIMatch[] {
  if (!Array.isArray(matches) || matches.length === 0) return matches;
  const named = applyFinalEntityFpGate(matches, text).map((match) =>
    withTelephone(withWholeLogIn(match, text)),
  );
  const distinct = resolveOverlappingNameMatches(withoutWordsOfNames(named));
  return dropContractNoise(distinct, text, documentType);
}

/** 文学 in 文学与设计学院: a word of the language is nobody's name inside that of a school or a firm. */
function withoutWordsOfNames(matches: PIIMatch[]): PIIMatch[] {
  const isWord = (match: PIIMatch) =>
    match.type === 'name_cn' &&
    !isIntroducedPerson(match) &&
    !isSureFinding(match) &&
    isDictionaryWord(match.original);
  if (!matches.some(isWord)) return matches;
  const organisations = new SpanIndex<PIIMatch>();
  for (const match of matches) if (match.type === 'org_name') organisations.add(match.position, match);
  return matches.filter(
    (match) =>
      !isWord(match) ||
      !organisations.firstContaining(
        match.position,
        ({ original }) => original.length > match.original.length,
      ),
  );
}

const LOG_IN_START = /(?:[A-Za-z\d]{1,20}_){1,3}$/;
const LOG_IN_REST = /^(?:_?[A-Za-z\d]){0,20}/;

/** shop_13900001111xK7b: the rest of such a name leads to its owner as well as his number does. */
function withWholeLogIn(match: PIIMatch, text: string): PIIMatch {
  const { type, original, position, meta } = match;
  // The box of a cell's finding would stay as it is.
  if (normalizeEntityType(type) !== 'phone' || isForcedFinding(match) || meta?.visualTable) return match;
  const lead = LOG_IN_START.exec(text.slice(Math.max(0, position.start - 40), position.start))?.[0];
  if (!lead || !text.startsWith(original, position.start)) return match;
  const rest = LOG_IN_REST.exec(text.slice(position.end, position.end + 40))![0];
  const span = { start: position.start - lead.length, end: position.end + rest.length };
  return { ...match, original: lead + original + rest, masked: '****', position: span };
}

/** 请输入小区名称 in a field of an app, 业主指定地点, 云帆招标交易平台, but not 海宁路8号农产品交易平台 */
const NO_ADDRESS =
  /^(?:请(?:输入|填写|选择)|切换)|^云服务[\u4e00-\u9fa5]{0,4}(?:中心|平台|器)$|^(?:[\u4e00-\u9fa5]{1,3}[人方]|用户|业主|单位)?指定的?(?:地[点址]|位置|场所)$|^(?![\s\S]*(?:[\d路街巷村镇]|大[道厦]|广场))[\s\S]*(?:交易|服务|招标|采购|信息|电商|网络)[\u4e00-\u9fa5]{0,2}\s?平台$/;

/** 一楼厨房东侧: every house has one. */
const PART_OF_HOUSE =
  /^(?:[一二三四五六七八九十\d]{1,2}[楼层])?(?:客厅|[主次]卧|卧室|厨房|阳台|走廊|楼道|楼梯|过道|卫生间|厕所|院子|[东南西北左右][边侧面间]|[的内里]){1,6}$/;

/** 青州市海桐区2024年老旧小区: which kind of estates a town renews, but not 桂岭小区老旧小区改造 */
const OLD_ESTATES =
  /^(?:[\u4e00-\u9fa5]{2,6}?(?:[省市县镇乡]|(?<![小社])区|街道)){0,5}(?:\d{4}年度?)?老旧小区(?:改造|整治|加装)?$/;

/** 青州市行政审批局 2024年05月: who has issued a certificate, and when */
const AUTHORITY_AND_DATE = /^[\u4e00-\u9fa5]{2,16}(?:局|委员会|人民政府)\s*(?:19|20)\d\d\s?年[\d\s月日]*$/;

/** Of 会议地点：会议室 and 小区服务中心办公室 only the room's number would tell a place, and not 一楼. */
const ANY_ROOM =
  /^(?:公司|单位|本部|总部|社区|小区|物业|(?:管理|服务|活动|党群服务)(?:中心|处|委员会)|[居村]委会)*(?:[一二三四五六七八九十]{1,3}[楼层])?[大小]?(?:会议室|办公室|会客室|接待室|培训室|多功能厅|活动室)(?:<br ?\/?>)?$/;

/** 京Ｂ×××××号, of which the model makes an address: the text has hidden it already. */
const HIDDEN_PLATE = /^\p{Script=Han}[A-ZＡ-Ｚ][·•]?[*＊×xX]{1,6}号?$/u;

/** ××省××市××县: a pattern to fill in, or hidden as a whole */
const HIDDEN_ADDRESS = /^(?=[*＊×○xX])(?:[*＊×○xX]+(?:[省市县区旗乡镇村路号组栋室]|街道))*[*＊×○xX]*$/;

/** Sieves, 1956, 56: 89-98 and Journal of Sand Engineering, but not Archives of the Moss Trust, 12 Harbour Street: where a paper was printed */
const YEAR_AND_VOLUME = /^[A-Za-z][A-Za-z\s&.,-]*,\s?(?:19|20)\d\d,{1,2}\s?\d{1,4}[,\s]{0,2}[(:]/;
const JOURNAL_BEFORE =
  /(?:Journal|Annals|Archives?|Transactions|Proceedings|Bulletin)\s(?:of|on)\s(?:the\s)?$/;

function isJournal({ type, original, position: { start, end } }: PIIMatch, text: string): boolean {
  const mayBeTitle = type === 'address' ? /^[A-Za-z][\x20-\x7e–\s]*$/ : /^[A-Z][a-z]+$/;
  if (!(type === 'address' || type === 'org_name') || !mayBeTitle.test(original)) return false;
  const isAfterKind = JOURNAL_BEFORE.test(text.slice(Math.max(0, start - 20), start));
  return (
    (isAfterKind && type === 'address' && !/\d [A-Z]/.test(original)) ||
    YEAR_AND_VOLUME.test(original + text.slice(end, end + 20))
  );
}

/** 0571-86543210 below a heading of sums, where it looks like a range */
const LANDLINE = /^0\d{2,3}-\d{7,8}$/;
const withTelephone = (match: PIIMatch): PIIMatch =>
  match.type === 'contract_amount' && LANDLINE.test(match.original) ? { ...match, type: 'landline' } : match;

/** Drops persons and organisations that are none, and the one address that every licence holds. */
export function applyFinalEntityFpGate(matches: PIIMatch[], text: string): PIIMatch[] {
  const isFirm = shownFirms(text, matches);
  const isSystem = listedSystems(text, matches);
  const isThing = definedThings(text, matches);
  return matches.filter((match) => {
    if (MAY_BE_ASKED_FOR.has(match.type) && PLACEHOLDER.test(match.original) && !isForcedFinding(match))
      return false;
    const isName = NAMES.has(match.type) && !isForcedFinding(match);
    if (isName && (BLANK_DATE.test(match.original) || isPieceOfLabel(match, text))) return false;
    if (isName && (isPrintedForm(match, text) || isMethod(match, text))) return false;
    if (match.type === 'name_cn') return isPersonName(match, text);
    if (isForcedFinding(match)) return true;
    if (isJournal(match, text) || isStopOnWay(match, text)) return false;
    if (match.type === 'address')
      return ![
        NO_ADDRESS,
        PART_OF_HOUSE,
        ANY_ROOM,
        HIDDEN_PLATE,
        HIDDEN_ADDRESS,
        AUTHORITY_AND_DATE,
        OLD_ESTATES,
      ].some((other) => other.test(toSimplified(match.original.trim())));
    if (match.type === 'contract_amount') return !isNoSum(match, text);
    if (match.type === 'website_url') return !NATIONAL_REGISTER.test(match.original);
    if (match.type !== 'org_name') return true;
    if (isSystem(match.original) && !isFirm(match.original)) return false;
    if (isThing(match.original)) return false;
    return !isNoOrganisation(match, text, isFirm) && !isNoFirm(match, text, isFirm);
  });
}

/** 价税合计（大写）, 合同总额（元） */
const AMOUNT_LABEL =
  /^[\u4e00-\u9fa5]{0,6}(?:合计|总计|小计|金额|总额|价款)(?:[（(][^（）()]{1,6}[）)])?[：:]?$/;

/** 国家市场监督管理总局监制, on every licence: who has issued the form */
const NATIONAL_BODY = /^(?:中华人民共和国|国家)/;
const ISSUES_FORM = /^[\u4e00-\u9fa5]{0,8}(?:监制|印制)/;
/** 中华人民共和国商业银行法 */
const GOES_ON_AS_LAW = /^法(?=[^\u4e00-\u9fa5]|[第的和及]|$)/;
/** 《中国证券报》, of which the model leaves the last character */
const GOES_ON_AS_PAPER = /^(?:日|晚|早)?报[》”"]/;
/** 质量和计量监督管理机关 */
const TWO_TASKS = /^([\u4e00-\u9fa5]{2})[和与及]([\u4e00-\u9fa5]{2})$/;
const SUPERVISES = /^(?:监督|监管|管理|检验|检测|行政)/;
/** The register that every licence names. The pages of its provinces would tell where a company is. */
const NATIONAL_REGISTER = /^(?:https?[:：]\/{1,2})?(?:w{2,3}\.)?gsxt\.gov\.cn\/?$/i;

/** What a licence says a company is: 有限责任公司（自然人独资） */
const TYPE_OF_COMPANY =
  /^(?:其他)?(?:有限责任公司|(?:股份)?有限公司|个人独资企业|个体工商户|(?:有限|普通)?合伙企业)(?:分公司)?(?:[（(][^（）()]{2,30}[）)])?$/;
const GENERAL_WORDS: ReadonlySet<string> = new Set(
  words(`
    网上银行 手机银行 电子银行 电话银行 个人网银 企业网银 网银 网上支付 在线支付 快捷支付 移动支付 扫码支付 第三方支付 跨行转账
    火锅店 烧烤店 奶茶店 咖啡店 咖啡馆 面馆 饭店 饭馆 餐馆 餐厅 酒店 宾馆 旅馆 药店 书店 花店 便利店 小卖部 超市 理发店 照相馆 健身房 网吧 食堂
  `),
);
/** 属地派出所, 普通高等院校, 医保统筹基金支付 on a receipt, 国家/地区 over a column */
const GENERAL_BODY =
  /^(?:中国共产党|中华人民共和国|国家[/／]地区|(?:属|居住|户籍|户口所在|所在|当|原?户籍所在)?地派出所|(?:全国|国内|国外|[\u4e00-\u9fa5]国|[\u4e00-\u9fa5]{2,3}[省市])?(?:普通|正规|重点|全日制){1,2}(?:高等)?(?:院校|学校|高校)|[\u4e00-\u9fa5]{2,6}(?:基金|账户|保险|救助)支付)$/;
/** 如贵公司, 自觉遵守公司, 贪⟦污公司⟧资金: words of the sentence, and a company without a name. 富贵公司 has one. */
const UNNAMED_COMPANY =
  /^(?:[如若与及对向由因为在经按据将让于从被但而或是则即当就]?[贵我本该]|如果?|若是?|要是|但是?|因为?|由于|.{0,2}遵守|贪?污|挪用|侵占|损害|掏空|违反|服从|按照|根据|只有|除了|以及|所有|任何)公司$/;

/** TestTool App, but not Nordhaven App, which gives its maker away */
const NAMED_PROGRAM = /^(?:(?:Test|Demo|Sample|Tool|Web|Mobile|Admin|User|Data|My) ?){1,4}(?:App|APP)$/;

/** Step3 of a guide, Task8 of a course */
const NUMBERED_STEP = /^(?:Step|Task) ?\d{0,3}$/i;

/** Ubuntu Linux, also with a piece of the sentence: the React 所 of React 所制作的, Ubuntu Linux 上 */
const PROGRAMS = /^([A-Za-z]+(?: [A-Za-z]+)*) ?[所上]?$/;
function arePrograms(name: string): boolean {
  const parts = PROGRAMS.exec(name)?.[1].split(' ');
  return parts?.every(isProgram) ?? false;
}

/** 火锅店, Supplier, Kubernetes, and 奖金 网上银行 of two columns */
function isGeneralTerm(name: string): boolean {
  if (isDepartment(name) || GENERAL_BODY.test(name) || UNNAMED_COMPANY.test(name)) return true;
  if (arePrograms(name)) return true;
  if (TYPE_OF_COMPANY.test(withoutSpace(name)) || NAMED_PROGRAM.test(name) || NUMBERED_STEP.test(name))
    return true;
  if (/^[A-Za-z]+$/.test(name)) {
    const word = name.charAt(0) + name.slice(1).toLowerCase();
    return NAME_NOISE.has(word) || isProgram(name) || TECHNICAL_TERMS.has(name);
  }
  const pieces = name.split(/\s+/);
  return (
    pieces.some((piece) => GENERAL_WORDS.has(piece)) &&
    pieces.every((piece) => GENERAL_WORDS.has(piece) || NON_PERSON_NAME_WORDS.has(piece))
  );
}

/** 供应商：ERP, 被告ERP, ERP签订, and where a firm is called ERP for short; but neither 与ERP对接 nor 甲方ERP系统 */
const PARTY_BEFORE = /(?:[原被]告|第三人|(?:[甲乙丙丁]方|客户)[：:])\s?$/;
const isAbbreviatedFirm = (
  { original, position: { start, end }, meta }: PIIMatch,
  text: string,
  isFirm: (name: string) => boolean,
): boolean =>
  /^[A-Z]{2,8}$/.test(original) &&
  (meta?.ner?.introduced === true ||
    PARTY_BEFORE.test(text.slice(Math.max(0, start - 5), start)) ||
    /^签[订署约]/.test(text.slice(end, end + 2)) ||
    isFirm(original));

function isNoOrganisation(match: PIIMatch, text: string, isFirm: (name: string) => boolean): boolean {
  const { original, position } = match;
  if (isGeneralTerm(original.trim()) && !isAbbreviatedFirm(match, text, isFirm)) return true;
  const behind = text.slice(position.end, position.end + 10);
  if (NATIONAL_BODY.test(original) && (ISSUES_FORM.test(behind) || GOES_ON_AS_LAW.test(behind))) return true;
  if (GOES_ON_AS_PAPER.test(behind) && /[《“"]/.test(text.charAt(position.start - 1))) return true;
  if (/^(?:方便|便于|督促|促使)公司$/.test(original) && /^(?:股东|员工|职工|各|内部|管理|经营)/.test(behind))
    return true;
  const tasks = SUPERVISES.test(behind) ? TWO_TASKS.exec(original)?.slice(1) : undefined;
  if (tasks?.every(isDictionaryWord)) return true;
  // 同级财政部门, where 财政部 or a company's 管理部 is known
  const isCutFromWord =
    original.endsWith('部') && /^门(?![口前外卫])/.test(text.slice(position.end, position.end + 2));
  return isTickList(original) || isCutFromWord || AMOUNT_LABEL.test(withoutSpace(original));
}

function isPieceOfLabel({ original, position: { start, end } }: PIIMatch, text: string): boolean {
  const name = withoutSpace(original);
  return NAMELIKE_LABELS.some((label) => {
    const at = label.indexOf(name);
    if (at < 0 || name === label) return false;
    const before = withoutSpace(text.slice(Math.max(0, start - LABEL_WINDOW), start));
    const behind = withoutSpace(text.slice(end, end + LABEL_WINDOW));
    return before.endsWith(label.slice(0, at)) && behind.startsWith(label.slice(at + name.length));
  });
}

function isPersonName(match: PIIMatch, text: string): boolean {
  const {
    original,
    position: { start, end },
    meta,
  } = match;
  if (isNobody(match, text)) return false;
  if (isIntroducedPerson(match)) return true;
  const name = original.replace(INVISIBLE, '').trim();
  if (TERM_FRAGMENT.test(name) || NOT_NAMES.has(name) || isSchoolClass(name)) return false;
  if (isSureFinding(match) || NUMBERED_NAME.test(name) || isStarredName(name)) return true;
  if (MAYBE_NAMES.has(name))
    return (meta?.ner?.score ?? 0) >= LEAST_SCORE && /[\u4e00-\u9fa5]/.test(text.charAt(end));
  if (TERM_ENDING.test(name) && TERM_NEARBY.test(text.slice(Math.max(0, start - 4), end + 6))) return false;
  if (NameDetector.isValidPersonName(withoutSpace(name), undefined, true)) return true;
  // 昵称“勐海老茶客”
  if (meta?.source === 'nickname') return true;
  // Mr. Hastings, and Annette for Annette Brandt: the text says that this one word is a name.
  const isLikely = !isModelMatch(match) || match.confidence >= LIKELY;
  if (isLikely && /^\p{Lu}[\p{L}'’-]+$/u.test(name)) return true;
  return (
    isForeignName(name) ||
    isCitedAuthor(name) ||
    isNameInText(text, start, end) ||
    isIntroducedAsName(text, start, end) ||
    endsList(text, match)
  );
}

/** 沈岚、柯振中等志愿者: the language has the word 中等, too. */
const endsList = (text: string, { original, position: { start, end } }: PIIMatch): boolean =>
  text.charAt(start - 1) === '、' && text.charAt(end) === '等' && isPlausibleShortName(original);

// 原告：某甲; 以下简称某甲; 某甲（以下简称…
function isIntroducedAsName(text: string, start: number, end: number): boolean {
  return (
    ROLE_LABEL_BEFORE.test(text.slice(Math.max(0, start - 24), start)) ||
    ALIAS_WORD_BEFORE.test(text.slice(Math.max(0, start - 8), start)) ||
    ALIAS_WORD_AFTER.test(text.slice(end, end + 12))
  );
}
