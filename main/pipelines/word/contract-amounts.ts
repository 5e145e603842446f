import { isPlausibleCellValueForType } from '#main/canonical/document-tables/cells/cell-values.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

// 合同总价款, 不含税总价, 费用合计
const AMOUNT_LABEL =
  /合同总?(?:价款|金额|总价|价格)|费用(?:金额|合计)?|合计|小计|总计|含税总?(?:价款|金额|价格|总价)/g;
// The value can stand in the next table cell.
const AFTER_LABEL = /[：:\s]*(?:[为是][：:\s]*)?/y;
// ￥1,234,567.00元整
const WRITTEN_AMOUNT = /[¥￥]?[\d \t,，.]{4,40}[亿万千百]?元[整正]?/y;

/** Amounts that the text announces by their label, as 合同总价款为：¥1,234,567元 does. */
export function detectLabeledContractAmounts(bodyText: string): PIIMatch[] {
  const matches: PIIMatch[] = [];
  for (const label of bodyText.matchAll(AMOUNT_LABEL)) {
    AFTER_LABEL.lastIndex = label.index + label[0].length;
    AFTER_LABEL.exec(bodyText);
    const start = AFTER_LABEL.lastIndex;
    WRITTEN_AMOUNT.lastIndex = start;
    const written = WRITTEN_AMOUNT.exec(bodyText)?.[0];
    if (!written) continue;
    const original = withoutSpace(normalizeForMatch(written));
    if (!isPlausibleCellValueForType('contract_amount', original)) continue;
    matches.push({
      type: 'contract_amount',
      original,
      position: { start, end: start + written.length },
      confidence: 0.92,
      meta: { source: 'docx_labeled_amount', region: 'body', matchMode: 'narrative_label' },
    });
  }
  return matches;
}
