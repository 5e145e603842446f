/*
 * Takes out of a contract the findings that come from its standard wording: pieces of sentences
 * taken for names, form labels and issuing authorities taken for parties, and bare short numbers
 * taken for sums. It first decides whether the text is a contract, then once for the whole text
 * whether it is a model form, which only the test for organisations uses. Forced findings skip
 * these tests, and findings of other types pass through in their order.
 */
import { isForcedFinding, isIntroducedPerson, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { endsWithAny, words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { followsMoneyLabel } from '../amounts/amount-vetting.ts';

const CONTRACT_WORDS = /合同|甲方|乙方|价款|签章/;
const TEMPLATE_WORDS = /示范文本|使用说明|制定|发布|市场监督管理局|住房和城乡建设厅|房屋管理局|体育局/;

/** Where the cover and the instructions of a model contract end. */
const TEMPLATE_HEAD_LENGTH = 1400;
const TEMPLATE_TEXT_END = 1800;

const NOT_NAMES: ReadonlySet<string> = new Set(
  words(`
    接待 空调 何款项 多人时 可相应增 付违约金 支票 查阅 成损失 不再作 不再持有 全体业主 技防等涉
    及时扶正 费标准 监控系统 紧急出口 余款分别 后其他 解不成时 销售商品 旅行社 性别 民族 出生日期
    身体状况 备注 参照本合 对本合 教育部门 订立的合 另行签订 标准文本 进行检查 乙双方 合同变更
    居间服务 操作培训 合同双方 解除本合 不当行 长或次数 余额计算 会决定 改本合 涂塑线 会计准 全职工
    应考虑 何员工 合资公 继承人 经允许 于本合 何时候 计入 章程 会会议 何人士 何会议 包括接 会批准
    应立即
  `),
);

/**
 * Anchored at both ends, so a longer name that merely holds such a label doesn't match.
 */
const FORM_LABELS = [
  /^(?:资金监管银行|快递包装政府|邮政编码)$/,
  /^法定代表人或其委托代理人[（(]签章[）)]?$/,
  /^[甲乙丙丁]方代理人[（(]签字[）)]?[：:]?$/,
];

const TEMPLATE_ISSUER = /(?:市场监督管理局|房屋管理局|住房和城乡建设厅|体育局|市场监督管理局办公室)$/;
const TEMPLATE_MARKER =
  /服务窗口|醒目位置|购物活动|购物场|品目分类目录|合同主体|表格格式|信息应按上表|注[：:]|使用说明|示范文本|联合体|代理人[（(](?:签字|签章)[）)]|邮政编码|开户名称|拥有者|制定|发布/;
const ORG_ENDINGS = words(`
  公司 集团 银行 事务所 研究院 研究所 基金会 协会 学会 委员会 中心 合作社 医院 学校 大学 学院 厂 院 局 厅
`);

const CURRENCY_SIGN = /[¥￥人民币万萬亿億元圆]/;
const AMOUNT_LABEL = /金额|费用|价款|价格|单价|合计|总计/;

/** Removes what a contract's template text looks like to the detectors. */
export function dropContractNoise(matches: PIIMatch[], text: string, documentType: string): PIIMatch[] {
  // Without the type, one contract word in the first 1600 characters is enough; else the same
  // array comes back untouched.
  if (documentType !== 'contract' && !CONTRACT_WORDS.test(text.slice(0, 1600))) return matches;
  const isTemplate = TEMPLATE_WORDS.test(text.slice(0, TEMPLATE_HEAD_LENGTH));
  return matches.flatMap((match) => {
    if (isForcedFinding(match)) return [match];
    if (match.type === 'name_cn')
      return NOT_NAMES.has(match.original.trim()) && !isIntroducedPerson(match) ? [] : [match];
    if (match.type === 'org_name') return isOrgNoise(match, isTemplate) ? [] : [match];
    return match.type === 'contract_amount' && isAmountNoise(match, text) ? [] : [match];
  });
}

function isOrgNoise(match: PIIMatch, isTemplate: boolean): boolean {
  const {
    original,
    position: { start },
  } = match;
  const name = original.trim();
  if (FORM_LABELS.some((label) => label.test(name))) return true;
  if (!isTemplate) return false;
  // Stands before the check for sure findings, so that an issuer in the head goes even if it is
  // one.
  if (start < TEMPLATE_HEAD_LENGTH && TEMPLATE_ISSUER.test(name)) return true;
  if (isSureFinding(match)) return false;
  if (start >= TEMPLATE_TEXT_END || name.length < 8 || !TEMPLATE_MARKER.test(name)) return false;
  // 开户名称青禾公司 has 8 characters and ends in 公司, so it stays; with such an ending it takes 14 to be
  // noise.
  return !endsWithAny(name, ORG_ENDINGS) || name.length >= 14;
}

/** A lone number of up to three digits is a clause or a term, unless it says what it is. */
function isAmountNoise(match: PIIMatch, text: string): boolean {
  const { original, meta, position } = match;
  const digits = countDigits(original);
  // Digits count, not the value: 1.50 has three and may go, 1,000 has four and stays. A sum
  // written without digits stays, too.
  if (digits < 1 || digits > 3 || CURRENCY_SIGN.test(original)) return false;
  if (meta?.source === 'contract_amount:listed') return false;
  return !isStatementAmount(match) && !isTableAmount(meta) && !followsMoneyLabel(text, position.start);
}

function isStatementAmount({ meta }: PIIMatch): boolean {
  if (!meta?.source?.startsWith('table_financial_amount_')) return false;
  return meta.amountKind === 'financial_statement' || meta.amountKind === 'per_share';
}

function isTableAmount(meta: PIIMatch['meta'] | undefined): boolean {
  if (meta?.region !== 'table' || !meta.source?.startsWith('table_engine_')) return false;
  return AMOUNT_LABEL.test(meta.label ?? '');
}

function countDigits(text: string): number {
  return text.match(/\d/g)?.length ?? 0;
}
