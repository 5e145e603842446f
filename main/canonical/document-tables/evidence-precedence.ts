import type { EvidenceType } from './visual/table-evidence.ts';

/** What the structure of a table proves decides against what the text alone seemed to be. */
const OUTRANKED: Readonly<Record<EvidenceType, readonly string[]>> = {
  org_name: ['org_name', 'name_cn'],
  address: ['address'],
  patent_no: ['bank_card', 'bank_account', 'contract_amount'],
  cert_no: ['bank_card', 'bank_account', 'contract_amount'],
};

export interface ComparedText {
  type: string;
  /** In the form in which the caller compares texts. */
  text: string;
}

/** Whether a proven entity takes the place of one whose text is a part of it. An address may also run on too far. */
export function outranks(proven: ComparedText, other: ComparedText): boolean {
  if (!other.text || !OUTRANKED[proven.type as EvidenceType]?.includes(other.type)) return false;
  return (
    proven.text.includes(other.text) || (proven.type === 'address' && other.text.startsWith(proven.text))
  );
}
