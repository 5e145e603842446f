import { followsMoneyLabel } from '#main/engine/amounts/amount-vetting.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { openToDoubt } from './doubt.ts';

const CONTRACT_WORDS = /合同|甲方|乙方|价款|签章/;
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

const FORM_LABELS = [
  /^(?:资金监管银行|快递包装政府|邮政编码)$/,
  /^法定代表人或其委托代理人[（(]签章[）)]?$/,
  /^[甲乙丙丁]方代理人[（(]签字[）)]?[：:]?$/,
];

const CURRENCY_SIGN = /[¥￥人民币万萬亿億元圆]/;
const AMOUNT_LABEL = /金额|费用|价款|价格|单价|合计|总计/;

/** Removes what a contract's template text looks like to the detectors. */
export function dropContractNoise(matches: PIIMatch[], text: string, documentType: string): PIIMatch[] {
  if (documentType !== 'contract' && !CONTRACT_WORDS.test(text.slice(0, 1600))) return matches;
  const isDoubtful = openToDoubt(matches);
  return matches.filter((match) => {
    const name = match.original.trim();
    if (match.type === 'name_cn') return !NOT_NAMES.has(name) || !isDoubtful(match);
    if (match.type === 'org_name')
      return !FORM_LABELS.some((label) => label.test(name)) || !isDoubtful(match);
    return match.type !== 'contract_amount' || isForcedFinding(match) || !isAmountNoise(match, text);
  });
}

/** A lone number of up to three digits is a clause or a term, unless it says what it is. */
function isAmountNoise(match: PIIMatch, text: string): boolean {
  const { original, meta, position } = match;
  const digits = countDigits(original);
  if (digits < 1 || digits > 3 || CURRENCY_SIGN.test(original)) return false;
  if (/:(?:listed|currency|before_words)$/.test(meta?.source ?? '')) return false;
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
