// Files and folders are named after their cases, and cases after their parties. The masked copy of a document must not
// tell in its name what is hidden within it, nor may the papers that lie beside it.

import { distinctFindings } from '#renderer/review/model/entity-keys.ts';
import { type EntityType, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { foldFullWidth } from '#shared/entities/identity-text.ts';
import { maskOrgNameStarContext } from '#shared/entities/org-mask.ts';
import type { MaskedMatch } from '#shared/entities/pii-match.ts';
import { leavesAsPseudonym } from '#shared/entities/pseudonym-marks.ts';
import { CITY_NAMES, PROVINCE_NAMES } from '#shared/entities/region-names.ts';
import { surnameOf } from '#shared/entities/surnames.ts';
import { fittingName } from '#shared/fitting-name.ts';
import { type Replacement, replaceSpans } from '#shared/replace-spans.ts';

export type NamedFinding = Pick<MaskedMatch, 'type' | 'original' | 'masked' | 'meta'>;

/** Where somebody is named. */
export interface NamedPlace extends Replacement {
  /** `replacement` leads back to the name. */
  isPseudonym: boolean;
  /** Whoever is meant leaves as a pseudonym, so that a restore may name him, even where stars have to stand for him. */
  isRestorable: boolean;
}

export interface PartyFreeNames {
  /** A path keeps its folders, and no two paths become the same. */
  pathOf(sourcePath: string): string;
  textOf(text: string): string;
  /** What `textOf` replaces. */
  placesIn(text: string): NamedPlace[];
}

/** No system has anything against them in the name of a file. */
export const STARS = '＊＊';
const UNFIT_FOR_NAMES = /[<>:"/\\|?\u0000-\u001f]+/g;
export const EXTENSION = /\.[a-z\d]{1,8}$/i;
const LETTER = /[a-z\d]/;
const HAN = /\p{Script=Han}/u;
const LONGEST_NAME = 255;

const REGIONS = [...new Set(['中国', ...PROVINCE_NAMES, ...CITY_NAMES])].join('|');
const REGION = new RegExp(`(?:${REGIONS})(?:省|市|自治区|特别行政区)?`, 'g');
const LEADING_REGION = new RegExp(`^(?:${REGION.source})+`);
/** What companies deal in, and what books are kept of. A row of them names no company: 机械设备 of 上海机械设备有限公司. */
const TRADE_WORDS =
  `机械 设备 机电 电子 电气 电器 电力 化工 医药 医疗 器械 食品 餐饮 服装 纺织 建材 建筑 装饰 装修 钢铁 钢材 金属 五金 塑料 汽车 能源 环保
  网络 信息 软件 数据 智能 通信 广告 旅游 酒店 家具 包装 印刷 材料 商贸 商务 国际 制造 加工 运输 仓储 供应链 人力资源 劳务 园林 农资 工资
  薪资 薪酬 奖金 提成 社保 公积金 考勤 花名册 名册 名单 台账 总账 账单 账款 对账 往来 应收 应付 预收 预付 收入 支出 收支 成本 费用 利润 资产
  负债 余额 明细 汇总 统计 报表 报销 报价 税金 开票 客户 供应商 员工 人员 人事 部门 库存 仓库 订单 产品 商品 货物 付款 收款 回款 还款`.split(
    /\s+/,
  );
/** The names of most files consist of them, and a finding that is one of them tells nobody's name. */
const ORDINARY_WORDS =
  `原告 被告 原审 上诉人 被上诉人 申请人 被申请人 申请执行人 被执行人 第三人 委托人 受托人 代理人 当事人 法定
  代表人 负责人 证人 出租人 承租人 出借人 借款人 担保人 保证人 甲方 乙方 丙方 丁方 双方 各方 某 公司 本公司 银行 法院 人民法院 检察院
  仲裁委 仲裁委员会 医院 人民医院 学校 大学 律师 律师事务所 事务所 集团 股份 有限 责任 合伙 企业 单位 机构 政府 人民政府 人民 国家
  全国 中华 工商 农业 建设 交通 科技 技术 贸易 投资 实业 发展 管理 服务 咨询 文化 传媒 教育 物业 物流 金融 保险 证券 信托 工程 项目
  合同 协议 补充 起诉状 答辩状 上诉状 申请书 判决书 裁定书 调解书 决定书 意见书 意见 报告 证据 材料 清单 附件 目录 文件 说明 通知 函
  发票 收据 流水 记录 身份证 营业执照 买卖 租赁 借款 借贷 劳动 委托 承包 转让 保密 采购 销售 股权 房屋 房产 土地 车辆 离婚 继承 赔偿
  纠纷 案件 案 方案 民事 刑事 行政 执行 一审 二审 再审 终审 法律 合规 审查 印章 签名 签字 公章 第一 第二 第三 第四 第五`.split(
    /\s+/,
  );
const ORDINARY = new Set(ORDINARY_WORDS);
const anyOf = (words: readonly string[]) =>
  new RegExp(words.toSorted((a, b) => b.length - a.length).join('|'), 'g');
const ANY_TRADE = anyOf(TRADE_WORDS);
const LEADING_TRADES = new RegExp(`^(?:${ANY_TRADE.source})*`);
/** Here even a trade names a company: 上海电气, 电气集团 */
const [BEFORE_TRADE, AFTER_TRADE] = [new RegExp(`(?:${REGION.source})$`), /^(?:公司|集团|股份)/];
const ANY_ORDINARY = anyOf([...ORDINARY_WORDS, ...TRADE_WORDS]);

// 王诉李, 诉李离婚, 王总合同, 李某案: a surname that stands for its bearer
const BEFORE_SURNAME = /^(?:$|[^\p{Script=Han}]|[诉与和及])/u;
const AFTER_SURNAME = /^(?:[诉与和及、某总案]|先生|女士|律师|\s*vs?\b)/i;
/** 方案判决书, 李与方案: the case of 方, and no plan */
const [BEFORE_PARTY, AFTER_PARTY] = [
  /[诉与和及]/,
  /^案(?:[件卷]|[一二再终]审|判决|裁定|调解|起诉|上诉|答辩|证据|代理)/,
];

/** 诉晏殊同离婚纠纷, where only 晏殊 is known: nothing stands between a defendant and what he is sued for. */
const REST_OF_DEFENDANT = new RegExp(
  `^(?!${ANY_ORDINARY.source}|[诉与和及等案])\\p{Script=Han}(?=${ANY_ORDINARY.source})`,
  'u',
);

/** As long as the text. 〔2023〕 is (2023). */
const folded = (text: string) =>
  foldFullWidth(text)
    .replace(/[〔【[]/g, '(')
    .replace(/[〕】\]]/g, ')')
    .replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
/** 138-1234 5678 is 13812345678. */
const compact = (text: string) => folded(text).replace(/[\s-]+/g, '');

interface KnownName {
  mask: string;
  type: EntityType;
  isPseudonym: boolean;
  isRestorable: boolean;
  /** What a company deals in, of its name. */
  isTrade: boolean;
}

function tells(key: string, { type, isTrade }: KnownName, before: string, after: string): boolean {
  if (/^\d+$/.test(key)) return key.length > 4; // 2024
  if (ORDINARY.has(key)) return false;
  if (isTrade) return BEFORE_TRADE.test(before) || AFTER_TRADE.test(after);
  // 建设银行 names somebody where it is an organisation.
  if (type !== 'org_name' && !key.replace(type === 'other' ? ANY_ORDINARY : ANY_TRADE, '')) return false;
  return key.length > (HAN.test(key) ? 1 : 2) && key.replace(REGION, '') !== '';
}

function maskFor(match: NamedFinding): string {
  return match.masked.replace(/[*█]+/g, STARS).replace(UNFIT_FOR_NAMES, '_').trim() || STARS;
}

/** Of 北京华辰科技有限公司: 华辰, 华辰科 and 华辰科技, whichever the name of a file has. */
function shortNamesOf(organisation: string): { name: string; isTrade: boolean }[] {
  const [region, kind = ''] = maskOrgNameStarContext(organisation).split('**');
  const own = organisation
    .slice(region.length, organisation.length - kind.length)
    .replace(LEADING_REGION, '');
  const trades = LEADING_TRADES.exec(own)?.[0].length ?? 0;
  const shortest = HAN.test(own) ? 2 : 4;
  return Array.from({ length: Math.max(0, own.length - shortest + 1) }, (_, more) => ({
    name: own.slice(0, shortest + more),
    isTrade: shortest + more <= trades,
  }));
}

/** Finds all keys of a text at once, the longest first, however many there are. */
function createFinder(findings: readonly NamedFinding[]): (text: string) => NamedPlace[] {
  const known = new Map<string, KnownName>();
  /** Whether all who have it may be restored. */
  const surnames = new Map<string, boolean>();
  function add(text: string, mask: string, type: EntityType, isPseudonym: boolean, isTrade = false): void {
    if (text.length > LONGEST_NAME) return;
    const key = compact(text);
    const other = known.get(key);
    const isClear = (other?.mask ?? mask) === mask;
    // Whose name it is can't be told any more.
    known.set(key, {
      ...{ mask: isClear ? mask : STARS, type, isPseudonym: isClear && isPseudonym },
      isRestorable: isPseudonym && (other?.isRestorable ?? true),
      isTrade: isTrade && (other?.isTrade ?? true),
    });
  }
  for (const match of distinctFindings(findings)) {
    const type = normalizeEntityType(match.type);
    const { original } = match;
    if (!original) continue;
    const isPseudonym = leavesAsPseudonym(match);
    add(original, maskFor(match), type, isPseudonym);
    const surname = type === 'name_cn' && surnameOf(original);
    if (surname) surnames.set(surname, isPseudonym && (surnames.get(surname) ?? true));
    // 2023沪01民初123号
    if (type === 'case_number') add(folded(original).replace(/[()]/g, ''), maskFor(match), type, isPseudonym);
    if (type !== 'org_name') continue;
    for (const { name, isTrade } of shortNamesOf(original))
      add(name, isPseudonym ? maskFor(match) : STARS, type, isPseudonym, isTrade);
  }
  const lengths = [...new Set([...known.keys()].map(({ length }) => length))].sort((a, b) => b - a);

  function surnameAt(text: string, start: number): string | undefined {
    const before = text.charAt(start - 1);
    return [text.slice(start, start + 2), text.charAt(start)].find(
      (name) =>
        surnames.has(name) &&
        (!ORDINARY.has(text.slice(start, start + 2)) ||
          BEFORE_PARTY.test(before) ||
          AFTER_PARTY.test(text.slice(start + 1))) &&
        (name.length > 1 ||
          before === '诉' ||
          (BEFORE_SURNAME.test(before) && AFTER_SURNAME.test(text.slice(start + 1)))),
    );
  }

  return (text) => {
    const plain = compact(text);
    const places = [...folded(text).matchAll(/[^\s-]/g)].map(({ index }) => index);
    const isWithinWord = (at: number) =>
      LETTER.test(plain.charAt(at - 1)) && LETTER.test(plain.charAt(at)) && places[at] === places[at - 1] + 1;
    const found: NamedPlace[] = [];
    for (let at = 0; at < places.length; at++) {
      const length = lengths.find((each) => {
        if (at + each > plain.length) return false;
        const key = plain.slice(at, at + each);
        const finding = known.get(key);
        return (
          finding &&
          tells(key, finding, plain.slice(0, at), plain.slice(at + each)) &&
          !isWithinWord(at) &&
          !isWithinWord(at + each)
        );
      });
      const surname = length ? undefined : surnameAt(text, places[at]);
      const count = length ?? surname?.length;
      if (!count) continue;
      const name = length ? known.get(plain.slice(at, at + length)) : undefined;
      const { mask = STARS, isPseudonym = false } = name ?? {};
      const isRestorable = name?.isRestorable ?? surnames.get(surname ?? '') ?? false;
      const isCutShort =
        name?.type === 'name_cn' &&
        length === 2 &&
        plain[at - 1] === '诉' &&
        REST_OF_DEFENDANT.test(plain.slice(at + 2));
      const start = places[at];
      at += count - (isCutShort ? 0 : 1);
      found.push({ start, end: places[at] + 1, replacement: mask, isPseudonym, isRestorable });
    }
    return found;
  };
}

/** `inPaths` was found in the names themselves. */
export function createPartyFreeNames(
  findings: readonly NamedFinding[],
  inPaths: readonly NamedFinding[] = [],
): PartyFreeNames {
  const placesOfFindings = createFinder(findings);
  // Whom a document masks keeps the mask that he has there.
  const further = inPaths.filter(({ original }) => {
    const [place] = placesOfFindings(original);
    return place?.start !== 0 || place.end !== original.length;
  });
  const placesIn = further.length > 0 ? createFinder([...findings, ...further]) : placesOfFindings;
  const given = new Map<string, string>();
  const taken = new Set<string>();

  const textOf = (text: string) => replaceSpans(text, placesIn(text));

  function nameOf(path: string, extension: string): string {
    const known = given.get(path);
    if (known) return known;
    const slash = path.lastIndexOf('/');
    const folder = slash < 0 ? '' : `${nameOf(path.slice(0, slash), '')}/`;
    const own = path.slice(slash + 1, path.length - extension.length);
    const title = textOf(own);
    // 【原告张某】 is longer than 张三, also in the name of a folder.
    const nameWith = (ending: string) => folder + (title === own ? own + ending : fittingName(title, ending));
    let name = nameWith(extension);
    for (let number = 2; taken.has(name.toLowerCase()); number++) name = nameWith(` (${number})${extension}`);
    taken.add(name.toLowerCase());
    given.set(path, name);
    return name;
  }

  return {
    textOf,
    placesIn,
    pathOf(sourcePath) {
      const path = sourcePath.replaceAll('\\', '/');
      return nameOf(path, EXTENSION.exec(path)?.[0] ?? '');
    },
  };
}
