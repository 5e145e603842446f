// Kelvora（科沃岚）: a firm's other name in brackets tells as much as the first, while （已注销） and （苏州） tell nothing.
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { typeInField } from '#main/entities/fields/field-values.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const IN_BRACKETS = /^(.*[^\s（(])\s*[（(]([^（）()]{2,20})[）)]\s*$/;

/** Behind employers in a list of medical costs: who pays them */
const INSURANCE = /^(?:公[疗费]|自费|劳保|新?农合|城[居职]|[居职]保|离休)$/;

const isFirm = (text: string) =>
  typeInField('机构名称', text) === 'org_name' &&
  !isDictionaryWord(text) &&
  !INSURANCE.test(text) &&
  !REGIONS.has(text.replace(/[省市区县]$/, ''));

/** Of the cells under a header of firms whose first name was found. */
export function secondNamesOfFirms({ spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const firms = new Set(
    findings.flatMap(({ type, position }) =>
      type === 'org_name' ? (spanAround(spans, position) ?? []) : [],
    ),
  );
  return [...firms].flatMap(({ field, isUnderHeader, value, start }): PIIMatch[] => {
    const original = (isUnderHeader && field === '机构名称' && IN_BRACKETS.exec(value)?.[2]) || '';
    if (!isFirm(original)) return [];
    const from = start + value.lastIndexOf(original);
    const position = { start: from, end: from + original.length };
    return [tableMatch('org_name', original, position)];
  });
}
