/*
 * Sifts name findings: a person is held against a fixed list of labels, an organisation against
 * two patterns, and other types pass untouched.
 */
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const PERSON_LABELS: ReadonlySet<string> = new Set([
  '姓名',
  '法人',
  '法定代表',
  '法定代表人',
  '联系人',
  '负责人',
  '经办人',
  '委托代理人',
  '代理人',
  '签署人',
  '审核人',
  '批准人',
]);
const CONTACT_CUE = /常驻办公室|(?<![理法工])姓名(?![单机部])|联系方式|联系人(?!单位)|总协调人/;
const ORG_WORD = /有限|股份|集团|公司|事务所|研究院|研究所|基金|银行|保险|信托|交易所|委员会|协会|学会/;

/** Drops form labels that were taken for names. */
export function dropDocxLabelMatches(matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.filter(({ type, original, meta }) => {
    if (type !== 'name_cn' && type !== 'org_name') return true;
    // A form may space its labels out, so 姓 名 has to become 姓名 before the exact lookup.
    const text = normalizeForMatch(original ?? '').replace(/\s+/g, '');
    if (type === 'name_cn') return meta?.source === 'table_context_ner_docx' || !PERSON_LABELS.has(text);
    // Outside a table 项目联系人 goes, while 联系人服务公司 stays because of its 公司.
    return meta?.region === 'table' || !CONTACT_CUE.test(text) || ORG_WORD.test(text);
  });
}
