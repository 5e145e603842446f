// A line may end in the middle of "有限公司"; the name model then stops at the line's end.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

const CROSS_LINE_ORG_SUFFIXES = (
  '有限责任公司 股份有限公司 有限公司 集团有限公司 集团公司 总公司 分公司 子公司 有限合伙 合伙企业 工作室 ' +
  '住房和城乡建设委员会 人民政府 人民法院 高级人民法院 中级人民法院 基层人民法院 人民检察院 高级人民检察院 ' +
  '司法鉴定中心 鉴定中心 物证鉴定所 鉴定所 律师事务所 法律服务所 仲裁委员会 仲裁委 委员会 管理局 监督管理局 ' +
  '监督局 公安局 司法局 分局 派出所 公证处 交易所 商会 联合会 协会 中心 研究院 医院 大学 学院 学校 银行 支行 ' +
  '分行 信用合作社联合社 信用合作社 信用社 联合社 保险公司 证券公司 基金管理公司 监管司 便利店 超市 驾校 ' +
  '考试场 公司 研究所'
).split(' ');
const COMPLETE_ENDINGS = [...CROSS_LINE_ORG_SUFFIXES, '厅', '部', '集团', '企业'];

const NAME_LENGTH = { min: 3, max: 40 };
const MAX_REST = 6;
const CONTEXT_LENGTH = 20;
const IDEOGRAPH = /[\u4e00-\u9fa5]/;

export function completeCrossLineOrgSuffix(
  matches: readonly PIIMatch[],
  text: string,
  pageStarts: readonly number[],
  isWithinSameCell: (start: number, end: number) => boolean,
): { matches: PIIMatch[]; extendedCount: number } {
  let extendedCount = 0;
  const completed = matches.map((match) => {
    const end = match.type === 'org_name' ? findSuffixEnd(match, text) : undefined;
    if (end === undefined) return match;
    const { start, end: cut } = match.position;
    const turnsPage = pageStarts.some((pageStart) => pageStart > cut && pageStart <= end);
    if (turnsPage || !isWithinSameCell(start, end)) return match;
    extendedCount += 1;
    return {
      ...match,
      original: withoutSpace(text.slice(start, end)),
      position: { start, end },
      context: text.slice(Math.max(0, start - CONTEXT_LENGTH), end + CONTEXT_LENGTH),
      meta: { ...match.meta, crossLineSuffixCompleted: true },
    };
  });
  return { matches: completed, extendedCount };
}

/** Where the shortest suffix that the line break cuts ends on the next line. */
function findSuffixEnd({ original, position }: PIIMatch, text: string): number | undefined {
  if (text[position.end] !== '\n') return undefined;
  const name = withoutSpace(original);
  if (name.length < NAME_LENGTH.min || name.length > NAME_LENGTH.max) return undefined;
  if (COMPLETE_ENDINGS.some((ending) => name.endsWith(ending))) return undefined;
  let rest = '';
  for (let at = position.end + 1; at < text.length && rest.length < MAX_REST; at++) {
    if (text[at] === ' ') continue;
    if (!IDEOGRAPH.test(text[at])) break;
    rest += text[at];
    const completes = (suffix: string) => suffix.length > rest.length && (name + rest).endsWith(suffix);
    if (CROSS_LINE_ORG_SUFFIXES.some(completes)) return at + 1;
  }
  return undefined;
}
