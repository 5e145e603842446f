/*
 * Picks the person names out of a matched list. Each run of Chinese characters is stripped of
 * function words at both ends and then has to pass as a name, for which the document type matters
 * just with two characters. The result carries no positions: cutPieces searches the names again
 * from left to right, so their order and repeats must be kept.
 */
import { beginsWithCommonSurname } from '#shared/entities/surnames.ts';
import type { SplitDocumentType } from './split-document-type.ts';

const LEADING_WORDS =
  '配合 因 与 债 向 至 给 对 为 被 由 经 在 从 到 和 及 或 等 即 前妻 妻子 丈夫 先生 女士'.split(' ');
const TRAILING_WORDS = '的 地 之 配合 债权 债务 利益 权利 义务 责任 前妻 妻子 丈夫 先生 女士'.split(' ');

const PARTICLES = /[的了和为等在于是]/;
const INSTITUTION_WORDS = /法院|检察院|公安|司法|银行|公司|企业|事务所|委员会|政府/;
/**
 * The global flag lets match count every numeral. Neither match nor search depends on a lastIndex
 * left by an earlier call, as test would.
 */
const NUMERALS = /[0-9零一二三四五六七八九十百千万亿]/g;

const NOT_NAMES: ReadonlySet<string> = new Set(
  [
    '施压 档案 显示 这些 那些 如果 所以 因为 但是 可以 应该 需要 已经 还是 或者 并且 以及 根据 按照',
    '依据 关于 对于 属于 认为 表示 证明 说明 要求 主张 请求 申请 提出 提供 同意 确认 否认 承认 反驳',
    '答辩 辩称 陈述 声明 指出 指控 控告 起诉 上诉 抗诉 申诉 复议 仲裁 调解 和解 撤诉 撤销 驳回 维持',
    '改判 发回 中止 终止 执行 强制 保全 查封 扣押 冻结 拍卖 变卖 支付 给付 返还 赔偿 补偿 违约 利息',
    '诉讼 案件 纠纷 争议 事实 理由 证据 法律 法规 条例 规定 解释 意见 通知 决定 裁定 判决 裁决 协议',
    '合同 契约 文件 材料 书面 口头 电话 邮件 传真 快递 邮寄 送达 公告 登报 通告 告知 催告 催收 清偿',
    '债务 债权 借款 贷款 欠款 还款 本金 担保 抵押 质押 保证 连带 共同 单独 个人 夫妻 家庭 父母 子女',
    '兄弟 姐妹 亲属 朋友 同事 同学 邻居 单位',
  ].flatMap((line) => line.split(' ')),
);

const NOT_SHORT_NAMES_IN_LEGAL_PROSE: ReadonlySet<string> = new Set(
  [
    '的了 和为 等在 于是 之前 之后 以及 但是 所以 因为 如果 已经 可以 应该 需要 还是 或者 省市 市区',
    '区县 县镇 镇村 法院 公司 银行 政府 依照 根据 按照 关于 对于 属于 认为 表示 证明 说明 要求 主张',
    '请求 申请 提出',
  ].flatMap((line) => line.split(' ')),
);

const PLACE_CHARACTERS = /[省市区县镇村路街道巷弄号楼室层栋单元]/;

const LEGAL_TYPES: ReadonlySet<SplitDocumentType> = new Set(['judgment', 'complaint', 'reply']);

/** The person names in a list such as 张三、李四, in their order. */
export function splitPersonTokens(list: string, documentType: SplitDocumentType): string[] {
  // A longer run is read in stretches of six, and a single character left over is dropped.
  const runs = list.match(/[\u4e00-\u9fa5]{2,6}/g) ?? [];
  return runs.map(cleanToken).filter((token) => isName(token, documentType));
}

function cleanToken(run: string): string {
  let token = run;
  // Repeated, since words can stand in a row; 向张三的 becomes 张三的 here and 张三 in the next loop. A run
  // of nothing but such words ends up empty, and isName rejects it.
  for (let word = first(token); word; word = first(token)) token = token.slice(word.length);
  for (let word = last(token); word; word = last(token)) token = token.slice(0, -word.length);
  return token;
}

function first(token: string): string | undefined {
  return LEADING_WORDS.find((word) => token.startsWith(word));
}

function last(token: string): string | undefined {
  return TRAILING_WORDS.find((word) => token.endsWith(word));
}

function isName(token: string, documentType: SplitDocumentType): boolean {
  if (token.length < 2 || token.length > 4 || NOT_NAMES.has(token)) return false;
  if (PARTICLES.test(token) || INSTITUTION_WORDS.test(token) || isQuantity(token)) return false;
  return token.length > 2 || isShortName(token, documentType);
}

/** 三十万 and 约三年, but not 张三 and 李四光: behind a surname one numeral is part of a name. */
function isQuantity(token: string): boolean {
  // The first character is left out so that a surname which is itself a numeral does not count.
  const numerals = token.slice(1).match(NUMERALS)?.length ?? 0;
  return beginsWithCommonSurname(token) ? numerals > 1 : token.search(NUMERALS) >= 0;
}

/** Two characters are as often a word as a name; how strict to be depends on the prose around them. */
function isShortName(token: string, documentType: SplitDocumentType): boolean {
  if (LEGAL_TYPES.has(documentType)) return !NOT_SHORT_NAMES_IN_LEGAL_PROSE.has(token);
  if (beginsWithCommonSurname(token)) return true;
  // Reached without a common surname: a contract then rejects the token, and other prose accepts
  // it unless it holds a place character.
  return documentType !== 'contract' && !PLACE_CHARACTERS.test(token);
}
