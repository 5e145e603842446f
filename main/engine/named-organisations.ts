// Organisations that the text itself shows: by their legal form, by a bank's branch, and by the short form that it defines
// for them. The name model often stops in the middle of a long name, and a short form may be any word.
import type { PIIMatch, TextSpan } from '../../src/shared/entities/pii-match.ts';
import { findPatternMatches } from '../entities/literal-finder.ts';
import { maskOrgNameStarContext } from '../entities/org-mask.ts';
import { isOrgFragment } from '../entities/org-name-validation.ts';
import { words } from '../entities/word-matching.ts';
import { wordsOf } from './dictionary.ts';
import { lastPartyEnd } from './named-people.ts';
import { SpanIndex, spanContains } from './span-index.ts';
import { textAround } from './text-windows.ts';
import { BANKS } from './validators/bank-name.ts';
import { REGION_NAMES } from './validators/city-names.ts';
import { isFunctionWord } from './validators/name-span.ts';

// ---- Full names

const BRANCH = '(?:分公司|支公司|分行|支行|分社|支社|营业部|营业所|营业室|分理处|储蓄所|信用社)';
const CHARACTER = '[\\u4e00-\\u9fa5A-Za-z0-9（）()·&]';
/** A line of a PDF may end inside a name. */
const NAME_END = [...'有限责任公司'].join('\\n?');
const LEGAL_FORM = new RegExp(
  `(?:${[
    NAME_END,
    [...'有限公司'].join('\\n?'),
    [...'律师事务所'].join('\\n?'),
    '会计师事务所|公证处|[（(](?:有限合伙|普通合伙|特殊普通合伙)[）)]',
    '银行(?:股份有限公司)?|信用(?:合作)?联社',
    '(?:经营|门市|批发|零售|私营|服务)部|加工[坊厂店]|工作室|合作社|批发行|商行|花坊|大排档',
    '(?:公安|司法|财政|民政|教育|税务|审计|统计|水利|林业|海洋|市场监督管理|生态环境|自然资源|城市管理|住房和城乡建设|人力资源和社会保障|卫生健康|交通运输|农业农村|应急管理|医疗保障|综合行政执法)局(?:[\\u4e00-\\u9fa5]{2,6}分局)?',
  ].join('|')})(?:[（(](?:有限合伙|普通合伙|特殊普通合伙)[）)])?(?:(?:(?![与和及向在由的、])[\\u4e00-\\u9fa5]){0,14}?\\n?(?:(?![与和及向在由的、])[\\u4e00-\\u9fa5]){0,8}?${BRANCH}(?:营业部|营业室)?)?`,
  'g',
);
const OTHER_ENDING =
  /(?:信用社|小学|中学|大学|学院|幼儿园|医院|餐馆|餐厅|饭店|饭庄|酒店|酒楼|茶楼|宾馆|旅社|超市|药店|养老院|敬老院|加油站|驾校|诊所)(?![生前后内里外教管服]|[\u4e00-\u9fa5]{0,2}[路街道巷])/g;
const LONGEST_STEM = 40;
/** Only a full line is broken inside a name; a short one ends with it. */
const STEM = new RegExp(`(?:${CHARACTER}|(?<=[^\\n]{18}[\\u4e00-\\u9fa5])\\n(?=[\\u4e00-\\u9fa5]))+$`);
const BANK = /^(?:银行|信用)/;
const BANK_NAME = new RegExp(`^(?:${BANKS.join('|')})|(?:农商|商业|合作|村镇)银行|信用|股份有限公司$|^(?:${REGION_NAMES.join('|')})银行$`);
// Orchid Bay Capital Limited
const LATIN_COMPANY =
  /(?<![A-Za-z])(?:[A-Z][A-Za-z&'-]{0,30}[ ,]{1,2}){1,7}(?:Limited|Ltd\.?|LLC|GmbH|Inc\.?|Corporation|Corp\.?|Co\.?,? ?Ltd\.?|PLC|S\.A\.|B\.V\.)(?![A-Za-z])/g;

/** Behind one of these words a name may begin; none of them stands in one. */
const WORDS_BEFORE: ReadonlySet<string> = new Set(
  words(`
    的 与 和 及 向 对 在 于 被 把 由 给 让 将 已 是 系 为 从 到 但 或 至 经 因 以 并 就 该 此 致 诉 称 按 找 住 有 去 到 叫 名叫 机构 现 已 尚欠 款项 投诉 举报 查处 已经
    作为 委托 接受 指派 起诉 通过 经过 支付 付给 支付给 汇入 转入 转账 存入 收到 签订 就读 就读于 入住 前往 位于 关于 根据 属于 以及 或者 判令 责令 要求 请求 申请 查封 冻结 划拨
    驳回 撤销 办理 发现 同时 持有 名下 担任 任职 就职 入职 供职 受雇 代表 所在 所属 属于 认为 证明 提供 提交 开立 开设
    借款 欠款 出具 加盖 介绍 联系 通知 告知 作出 派遣 聘请 聘任 承包 挂靠 向其 再向 改判 其中 其余 涉案 案涉 本案 上述 前述 关联 全资
    子公司 母公司 发给 寄给 交给 借给 转给 开票 发票 抬头 单位 名称 户名 开户行 公司 律师 经理 员工 股东 法定 代表人 负责人 先生 女士 号 元 年 月 日
  `),
);
// 不是, 均由
const REGION = new RegExp(REGION_NAMES.join('|'), 'g');
const BEGINS_WITH_REGION = new RegExp(`^(?:${REGION_NAMES.join('|')})`);
/** Words that stand before a region where no name has begun yet: 数据已经广西…, 现投诉杭州… */
const COMMON_LEAD = /^(?:[\u4e00-\u9fa5]{2}|[现已尚曾再又仅均将故遂请叫])+$/;
const LEADS_ON = /^[\u4e00-\u9fa5][是向与由给对在于被把]$/;
const TRADES_ONLY =
  /^(?:科技|技术|信息|网络|软件|电子|智能|贸易|商贸|实业|投资|控股|管理|咨询|服务|文化|传媒|传播|建设|工程|建筑|装饰|设计|物流|运输|餐饮|酒店|旅游|发展|股份|集团|产业|资产|基金|金融|保险|生物|医药|环保|能源|材料|制造|设备|机械|食品|农业|教育|体育|广告|开发)+$/;
const NO_NAME = /^(?:本|该|贵|我|其|某|各|两|原审|当地|上述|涉案|案涉|用人|关联|物业|保险|担保|建筑|施工|股份|集团|责任)?(?:有限(?:责任)?公司|银行|经营部|服务部|工作室|公证处|(?:律师|会计师)事务所)$/;

export function findNamedOrganisations(text: string): PIIMatch[] {
  const found: PIIMatch[] = [];
  let reached = 0;
  for (const { index, 0: form } of text.matchAll(LEGAL_FORM)) {
    const end = index + form.length;
    const stem = STEM.exec(text.slice(Math.max(reached, index - LONGEST_STEM), index))?.[0] ?? '';
    const start = index - stem.length + nameStart(stem);
    const name = text.slice(start, end);
    if (start >= index && !BANK.test(form)) continue;
    if (BANK.test(form) && !isBank(name)) continue;
    if (NO_NAME.test(name) || name.replace(/\s/g, '').length < 4 || isUnbalanced(name)) continue;
    if (isOrgFragment(name.replace(/\s/g, ''))) continue;
    found.push(orgMatch(text, { start, end }, 0.9, { source: 'role_line_org' }));
    reached = end;
  }
  const known = new SpanIndex<TextSpan>();
  for (const { position } of found) known.add(position, position);
  found.push(...findOtherOrganisations(text, known));
  for (const { index, 0: name } of text.matchAll(LATIN_COMPANY)) {
    found.push(orgMatch(text, { start: index, end: index + name.length }, 0.9, { source: 'role_line_org' }));
  }
  return found;
}

/** Schools, inns and shops have no legal form in their names, so something else has to show that one is named. */
function findOtherOrganisations(text: string, known: SpanIndex<TextSpan>): PIIMatch[] {
  const found: PIIMatch[] = [];
  for (const { index, 0: ending } of text.matchAll(OTHER_ENDING)) {
    const end = index + ending.length;
    if (known.overlaps({ start: index, end })) continue;
    const stem = STEM.exec(text.slice(Math.max(0, index - LONGEST_STEM), index))?.[0] ?? '';
    const name = stem.slice(nameStart(stem));
    if (!isProperName(name)) continue;
    found.push(orgMatch(text, { start: index - name.length, end }, 0.86, { source: 'role_line_org' }));
  }
  return found;
}

/** 老边, 宜昌市第一: two characters that make no word, or a place with its unit. */
function isProperName(stem: string): boolean {
  if (stem.length < 2 || stem.length > 16 || /[这那该某哪几]/.test(stem)) return false;
  const parts = wordsOf(stem);
  const isSingle = (at: number) => parts[at]?.word.length === 1 && !isFunctionWord(parts[at]!.word, 0);
  return /^[\u4e00-\u9fa5]{2,8}?[省市县]/.test(stem) || parts.some((_, at) => isSingle(at) && isSingle(at + 1));
}

/** 文武斌银行账户: an account at a bank, not a bank of that name. */
function isBank(name: string): boolean {
  return BANK_NAME.test(name) || new RegExp(`${BRANCH}$`).test(name);
}

/** Where in the text before a legal form the name begins: behind the last word that no name holds. */
function nameStart(stem: string): number {
  let start = lastPartyEnd(stem);
  for (const { index, word } of wordsOf(stem.slice(start))) {
    const after = lastPartyEnd(stem) + index + word.length;
    // 财付通支付科技有限公司: what is left has to name something.
    if ((WORDS_BEFORE.has(word) || LEADS_ON.test(word)) && !TRADES_ONLY.test(stem.slice(after))) start = after;
  }
  start += leadBeforeRegion(stem.slice(start));
  // 天行（上海）科技: a bracket belongs to the name only together with its other half.
  const opened = /^[^（(]*[）)]/.exec(stem.slice(start));
  return start + (opened?.[0].length ?? 0);
}

function leadBeforeRegion(stem: string): number {
  const region = [...stem.matchAll(REGION)].at(0);
  if (!region || region.index === 0) return 0;
  const lead = stem.slice(0, region.index);
  const isCommon = wordsOf(lead).every(({ word }) => COMMON_LEAD.test(word) && !TRADES_ONLY.test(word));
  return isCommon && wordsOf(stem).some(({ index }) => index === region.index) ? region.index : 0;
}

function isUnbalanced(name: string): boolean {
  return (name.match(/[（(]/g)?.length ?? 0) !== (name.match(/[）)]/g)?.length ?? 0);
}

const MODEL_SOURCES: ReadonlySet<string> = new Set(['ner_direct', 'general_ner_high']);

/** A name that the text shows whole takes the place of the parts that the model found of it. */
export function settleOrganisations(
  text: string,
  matches: readonly PIIMatch[],
  organisations: readonly PIIMatch[],
): PIIMatch[] {
  const shown = new SpanIndex<PIIMatch>();
  for (const match of organisations) shown.add(match.position, match);
  const isPart = ({ type, position, meta }: PIIMatch) =>
    MODEL_SOURCES.has(meta?.source ?? '') &&
    (type === 'org_name' || type === 'name_cn' || type === 'address') &&
    shown.firstContaining(position, (other) => other.position.end - other.position.start > position.end - position.start) !== undefined;
  const kept = matches.filter((match) => !isPart(match)).map((match) => withoutLead(text, match, shown));
  const taken = new SpanIndex();
  for (const { type, position } of kept) {
    // 办理杭州鹿鸣山居酒店: an address rule reads the beginning of many a company as a place.
    if (type !== 'address' || shown.firstContaining(position) || !shown.firstOverlapping(position)) taken.add(position, position);
  }
  return [...kept, ...organisations.filter(({ position }) => !taken.overlaps(position))];
}

/** 委托河南点石律师事务所 */
function withoutLead(text: string, match: PIIMatch, shown: SpanIndex<PIIMatch>): PIIMatch {
  const { type, position, meta } = match;
  if (type !== 'org_name' || !MODEL_SOURCES.has(meta?.source ?? '')) return match;
  const inner = shown.firstOverlapping(position, (other) => {
    const { start, end } = other.position;
    return end === position.end && start > position.start && isLead(text.slice(position.start, start));
  });
  return inner ? { ...match, original: inner.original, position: inner.position, masked: inner.masked } : match;
}

function isLead(text: string): boolean {
  const rest = text.slice(lastPartyEnd(text));
  return rest === '' || wordsOf(rest).every(({ word }) => WORDS_BEFORE.has(word));
}

// ---- Short forms

// （以下简称“冀东果业”）
const DEFINITION =
  /[（(，,](?:以下|下文|下)?(?:简称|统称|称)(?:为|作)?[：:]?\s?(?:[“"「『‘'](?<quoted>[^”"」』’'\n]{2,20})[”"」』’']|(?<plain>[\u4e00-\u9fa5A-Za-z0-9]{2,12})(?=[）)，,。；;]))/dg;
const GENERIC =
  /^(?:[甲乙丙丁戊]方|[本该贵我其].*|双方|各方|公司|.*(?:合同|协议|方案|制度|办法|规定|条例|法|解释|项目|工程|房屋|借款|债权|标的|产品|商标|专利|作品|软件|平台|系统|车辆|土地|地块|事故|证据|报告|款项|案件|决定|判决))$/;
const BEFORE_DEFINITION = 48;

/** Each short form that the text defines for an organisation or person that was found, wherever it stands. */
export function findDefinedShortForms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const ends = new Map<number, PIIMatch>();
  for (const match of matches) {
    if (match.type === 'org_name' || match.type === 'name_cn') ends.set(match.position.end, match);
  }
  const defined = new Map<string, PIIMatch>();
  for (const { index, groups } of text.matchAll(DEFINITION)) {
    const shortForm = (groups!.quoted ?? groups!.plain!).trim();
    const subject = subjectOf(text, index, ends);
    if (subject && !GENERIC.test(shortForm) && shortForm !== subject.original) defined.set(shortForm, subject);
  }
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const isLonger = (span: TextSpan) => (other: PIIMatch) => other.original.length > span.end - span.start;
  const found: PIIMatch[] = [];
  const longestFirst = [...defined.keys()].sort((a, b) => b.length - a.length);
  const places = findPatternMatches(text, longestFirst);
  for (const shortForm of longestFirst) {
    const subject = defined.get(shortForm)!;
    for (const { start, end } of places.get(shortForm)!) {
      const span = { start, end };
      if (cutsLatinWord(text, span) || taken.firstContaining(span, isLonger(span))) continue;
      const match = orgMatch(text, span, 0.93, {
        source: 'org_short_form_definition',
        glossaryEvidence: { definedFullOrg: subject.original, confirmedByDefinition: true, strictDefinition: true },
      });
      taken.add(span, match);
      found.push(match);
    }
  }
  return found;
}

// ---- Short forms that nobody defined

const LEGAL_ENDING = /(?:有限责任公司|股份有限公司|集团有限公司|有限公司|集团公司|公司)$/;
const PLACE = /^(?:[\u4e00-\u9fa5]{2,8}?[省市县区州旗])+/;
const LONGEST_START = 6;
const ACRONYM = 4;

/** 小石榴公司 and 筑城配送 for companies whose names the text spells out. */
export function findOtherShortForms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const brands = new Map<string, string[]>();
  for (const name of new Set(matches.filter(({ type }) => type === 'org_name').map(({ original }) => original))) {
    for (const core of coresOf(name)) brands.set(core.slice(0, 2), [...(brands.get(core.slice(0, 2)) ?? []), core]);
  }
  if (brands.size === 0) return [];
  const known = new SpanIndex<PIIMatch>();
  for (const match of matches) known.add(match.position, match);
  const forms = new Map<string, { seen: number; free: TextSpan[] }>();
  for (const [brand, places] of findPatternMatches(text, [...brands.keys()])) {
    for (const { start } of places) {
      const end = Math.max(...brands.get(brand)!.map((core) => shortFormEnd(text, start, core)));
      const form = text.slice(start, end);
      if (end <= start || TRADES_ONLY.test(form.replace(/公司$/, ''))) continue;
      const places = forms.get(form) ?? { seen: 0, free: [] };
      const holder = known.firstContaining({ start, end });
      if (!holder) places.free.push({ start, end });
      if (!holder || holder.original === form) places.seen += 1;
      forms.set(form, places);
    }
  }
  return [...forms].flatMap(([form, { seen, free }]) => {
    // Four characters may come together by chance once.
    if (!form.endsWith('公司') && seen < 2) return [];
    return free.map((span) => orgMatch(text, span, 0.88, { source: 'org_short_form', glossaryEvidence: { definedFullOrg: form, confirmedByNer: true } }));
  });
}

/** What may be the brand and the trades of a company: its name without its place and legal form. */
function coresOf(name: string): string[] {
  if (!LEGAL_ENDING.test(name) || !/^[\u4e00-\u9fa5（）()]+$/.test(name)) return [];
  const core = name.replace(LEGAL_ENDING, '').replace(PLACE, '').replace(/[（(].*?[）)]/g, '');
  const starts = wordsOf(core.slice(0, LONGEST_START + 2)).map(({ index }) => index);
  return starts
    .filter((start) => start <= LONGEST_START && core.length - start >= ACRONYM)
    .map((start) => core.slice(start));
}

function shortFormEnd(text: string, start: number, core: string): number {
  let shared = 2;
  while (shared < core.length && text[start + shared] === core[shared]) shared += 1;
  if (text.startsWith('公司', start + shared)) return start + shared + 2;
  let from = 1;
  const isAcronym = [...text.slice(start + 2, start + ACRONYM)].every(
    (character) => (from = core.indexOf(character, from + 1)) > 0,
  );
  return isAcronym && shared < ACRONYM && text.length >= start + ACRONYM ? start + ACRONYM : start;
}

/** 湘江早晨尚欠炎陵黄桃合作社: what stands complete elsewhere shows where the name begins. */
export function withKnownStarts(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const complete = new Map<string, number>();
  for (const { type, original, position } of matches) {
    const isComplete = type === 'org_name' && !/[\u4e00-\u9fa5]/.test(text.charAt(position.start - 1));
    if (isComplete) complete.set(original, (complete.get(original) ?? 0) + 1);
  }
  return matches.map((match) => {
    const { type, original, position } = match;
    if (type !== 'org_name' || (complete.get(original) ?? 0) > 1) return match;
    const cut = [...original].findIndex((_, at) => at > 1 && original.length - at > 3 && complete.has(original.slice(at)));
    if (cut < 0 || BEGINS_WITH_REGION.test(original)) return match;
    const name = original.slice(cut);
    return { ...match, original: name, masked: maskOrgNameStarContext(name), position: { start: position.start + cut, end: position.end } };
  });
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

function cutsLatinWord(text: string, { start, end }: TextSpan): boolean {
  const isLatin = (index: number) => /[A-Za-z0-9]/.test(text.charAt(index));
  return (isLatin(start) && isLatin(start - 1)) || (isLatin(end - 1) && isLatin(end));
}

/** Short forms give way to nothing shorter: parts of them that the model found are dropped. */
export function withShortForms(matches: readonly PIIMatch[], shortForms: readonly PIIMatch[]): PIIMatch[] {
  if (shortForms.length === 0) return [...matches];
  const index = new SpanIndex<PIIMatch>();
  for (const match of shortForms) index.add(match.position, match);
  const kept = matches.filter(
    ({ position }) => !index.firstContaining(position, (other) => spanContains(other.position, position)),
  );
  return [...kept, ...shortForms];
}

function orgMatch(text: string, { start, end }: TextSpan, confidence: number, meta: PIIMatch['meta']): PIIMatch {
  const original = text.slice(start, end);
  return {
    type: 'org_name',
    original,
    masked: maskOrgNameStarContext(original),
    position: { start, end },
    confidence,
    context: textAround(text, start, end, 20),
    meta,
  };
}
