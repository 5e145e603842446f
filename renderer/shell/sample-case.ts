/**
 * Describes a lending case as plain data and supplies one filled-in sample of it. A case record
 * holds two parties, the loan, the evidence with what text recognition found in each item, and
 * dated notes. Nothing here computes or validates: kinds, stages and statuses are plain strings,
 * so the compiler won't catch a misspelt one. The sample is a single module-level object shared by
 * its importers, so whoever wants to edit it needs a copy first.
 */
interface EvidenceItem {
  id: string;
  type: string;
  name: string;
  description: string;
  /**
   * The sample's paths begin with a literal `${CASE_ROOT}` in single quotes, which JavaScript
   * leaves as it stands; the path can't be opened before that part is replaced.
   */
  sourcePath: string;
  /**
   * The sample has labels such as "sha256:sample-0001" here, which match no computed digest.
   */
  hash: string;
  collectedAt: string;
  /**
   * In the sample, "pending-review" goes with `manualReviewed: false` and "validated" with true,
   * but no type ties the two together.
   */
  status: string;
  ocr: {
    recognizedNames: string[];
    recognizedIdNumbers: string[];
    /**
     * Absent, not empty, where the sample names no amounts, as for the chat and the identity card;
     * the two lists above are there even when empty.
     */
    amounts?: number[];
    /**
     * A fraction, not a percentage: the sample ranges from 0.71 to 0.94.
     */
    confidence: number;
    manualReviewed: boolean;
  };
}

/**
 * The optional fields differ between the sample's two parties: the plaintiff has a phone number
 * but no address, the defendant an address but neither `nameMasked` nor `idMasked`. Readers must
 * cope with either gap.
 */
interface CaseParty {
  name: string;
  nameMasked?: string;
  idNumber: string;
  idMasked?: string;
  contactPhone?: string;
  address?: string;
  addressMasked?: string;
}

export interface CaseRecord {
  caseId: string;
  caseTitle: string;
  workflowType: string;
  courtName: string;
  caseStage: string;
  createdAt: string;
  updatedAt: string;
  plaintiff: CaseParty;
  defendant: CaseParty;
  loan: {
    principal: number;
    currency: string;
    /**
     * A bare date without time or offset, unlike `createdAt`, which carries +08:00.
     */
    startDate: string;
    dueDate: string;
    interestRate: number;
    repaymentSummary: string;
    debtAcknowledgement: string;
  };
  evidence: EvidenceItem[];
  notes: { id: string; content: string; createdAt: string; author: string }[];
}

/**
 * One array shared by the first two evidence items: changing it in place through one changes the
 * other.
 */
const PARTIES = ['原告A', '被告B'];
/**
 * Used for the plaintiff and for the evidence that shows this number, so that the two agree. It is
 * masked already, which is why `idNumber` and `idMasked` can both hold it.
 */
const PLAINTIFF_ID = '************1234';

/** A private-lending dispute without a real person in it, with which the store begins. */
export const SAMPLE_CASE_RECORD: CaseRecord = {
  caseId: 'MJ2023-MJ-0001',
  caseTitle: '原告A诉被告B民间借贷纠纷',
  workflowType: 'private-lending-financial-dispute',
  courtName: '上海市浦东新区人民法院',
  caseStage: 'pre-filing',
  createdAt: '2025-09-25T09:30:00+08:00',
  updatedAt: '2025-09-25T09:30:00+08:00',
  plaintiff: {
    name: '原告A',
    nameMasked: '原告A',
    idNumber: PLAINTIFF_ID,
    idMasked: PLAINTIFF_ID,
    contactPhone: '138****0000',
  },
  defendant: {
    name: '被告B',
    idNumber: '************5678',
    address: '上海市浦东新区***',
    addressMasked: '上海市浦东新区***',
  },
  loan: {
    principal: 15000000,
    currency: 'CNY',
    startDate: '2021-05-10',
    dueDate: '2022-01-10',
    interestRate: 0.12,
    repaymentSummary: '截至2022-01-01已还款50000元',
    debtAcknowledgement: '2021-12-01微信承认欠款150000元',
  },
  evidence: [
    {
      id: 'evidence-0001',
      type: 'wechat-chat',
      name: '聊天记录_20210510_01',
      description: '2021年5月10日双方达成借款意向的聊天截图',
      // biome-ignore lint/suspicious/noTemplateCurlyInString: the placeholder is part of the record
      sourcePath: '${CASE_ROOT}/raw/wechat/chat_20210510_01.png',
      hash: 'sha256:sample-0001',
      collectedAt: '2025-09-25T09:40:00+08:00',
      status: 'validated',
      ocr: { recognizedNames: PARTIES, recognizedIdNumbers: [], confidence: 0.87, manualReviewed: true },
    },
    {
      id: 'evidence-0002',
      type: 'wechat-transfer',
      name: '转账记录_20210510_01',
      description: '微信转账150000元截图',
      // biome-ignore lint/suspicious/noTemplateCurlyInString: the placeholder is part of the record
      sourcePath: '${CASE_ROOT}/raw/wechat/transfer_20210510_01.png',
      hash: 'sha256:sample-0002',
      collectedAt: '2025-09-25T09:42:00+08:00',
      status: 'validated',
      ocr: {
        recognizedNames: PARTIES,
        recognizedIdNumbers: [],
        amounts: [150000],
        confidence: 0.82,
        manualReviewed: true,
      },
    },
    {
      id: 'evidence-0003',
      type: 'bank-statement',
      name: '银行流水_202105',
      description: '2021年5月银行流水，显示借款入账',
      // biome-ignore lint/suspicious/noTemplateCurlyInString: the placeholder is part of the record
      sourcePath: '${CASE_ROOT}/raw/bank/statement_202105.pdf',
      hash: 'sha256:sample-0003',
      collectedAt: '2025-09-25T09:45:00+08:00',
      status: 'pending-review',
      ocr: {
        recognizedNames: ['原告A'],
        recognizedIdNumbers: [PLAINTIFF_ID],
        amounts: [150000],
        confidence: 0.71,
        manualReviewed: false,
      },
    },
    {
      id: 'evidence-0004',
      type: 'id-card',
      name: '身份证_原告A',
      description: '原告A 身份证正反面扫描件',
      // biome-ignore lint/suspicious/noTemplateCurlyInString: the placeholder is part of the record
      sourcePath: '${CASE_ROOT}/raw/id/plaintiff_a.png',
      hash: 'sha256:sample-0004',
      collectedAt: '2025-09-25T09:50:00+08:00',
      status: 'validated',
      ocr: {
        recognizedNames: ['原告A'],
        recognizedIdNumbers: [PLAINTIFF_ID],
        confidence: 0.94,
        manualReviewed: true,
      },
    },
  ],
  notes: [
    {
      id: 'note-0001',
      content: '2022-01-15 与被告电话沟通确认仍未还款。',
      createdAt: '2022-01-15T14:20:00+08:00',
      author: 'lawyer-001',
    },
  ],
};
