// Which of six kinds a document is, and which strategy reads it. Weighted phrases are counted over the text, a chain
// of decisions compares the scores, and a telling file name may overrule them.

import type { DocumentType, DocumentTypeScores } from '#shared/document-type.ts';
import { clamp } from '#shared/numbers.ts';
import type { DetectionStrategy } from '../strategies/base-strategy.ts';
import { countPhrases } from '../text/phrase-count.ts';
import { type DocumentEvidence, gatherEvidence, RULING_OR_MEDIATION } from './document-type-evidence.ts';

export interface DocumentTypeDetection {
  type: DocumentType;
  confidence: number;
  scores: DocumentTypeScores;
}

export function emptyScores(scores: Partial<DocumentTypeScores> = {}): DocumentTypeScores {
  return { complaint: 0, reply: 0, judgment: 0, contract: 0, official_letter: 0, other: 0, ...scores };
}

// ---- the decision ----

type Decision = (evidence: DocumentEvidence) => DocumentType | undefined;

const whether = (holds: boolean, type: DocumentType): DocumentType => (holds ? type : 'other');

/** The first decision that answers counts. */
const DECISIONS: readonly Decision[] = [
  ({ scores: { judgment }, hasReasoning, isProsecution }) =>
    judgment >= 15 && hasReasoning && !isProsecution ? 'judgment' : undefined,
  ({ scores: { judgment, contract, complaint }, hasReasoning, isProsecution }) =>
    judgment >= 10 && hasReasoning && !isProsecution
      ? whether(judgment >= contract && judgment >= complaint, 'judgment')
      : undefined,
  (evidence) => (hasJudgmentSigns(evidence) ? 'judgment' : undefined),
  ({ isTranscript }) => (isTranscript ? 'complaint' : undefined),
  (evidence) => (isLetter(evidence) ? 'official_letter' : undefined),
  ({ scores: { judgment, complaint, reply }, hasReasoning, isProsecution }) => {
    // A reply closes like a complaint and quotes it.
    if (complaint < 8 || reply > complaint) return undefined;
    const outweighs = complaint > 1.2 * judgment || (judgment > complaint && !hasReasoning);
    return whether(isProsecution || outweighs, 'complaint');
  },
  ({ scores: { judgment, complaint }, hasReasoning }) =>
    judgment >= 6 && hasReasoning && judgment > complaint ? 'judgment' : undefined,
  ({ scores: { reply, judgment }, text }) =>
    reply >= 3 ? whether(reply > 0.6 * judgment || /答辩状|答辩人|答辩称/.test(text), 'reply') : undefined,
  ({ scores: { contract, judgment }, text }) =>
    contract >= 5 &&
    (contract > 1.5 * judgment || countPhrases(text, ['协议书', '财产…协议', '许可协议']) > 0)
      ? 'contract'
      : undefined,
  ({ scores: { judgment }, hasReasoning, isProsecution }) =>
    judgment > 5 && hasReasoning && !isProsecution ? 'judgment' : undefined,
  ({ scores, text }) =>
    scores.official_letter > 6 && /律师事务所函|律函字第|特此函告|检察院函|法院函/.test(text)
      ? 'official_letter'
      : undefined,
  ({ scores: { complaint }, text }) =>
    complaint > 3 && /具状人|起诉状|诉讼请求/.test(text) ? 'complaint' : undefined,
  ({ scores: { contract, judgment }, text }) =>
    contract > judgment && /甲方|乙方|协议书/.test(text) ? 'contract' : undefined,
];

function hasJudgmentSigns(evidence: DocumentEvidence): boolean {
  const { judgment, complaint, contract } = evidence.scores;
  const { hasReasoning, isProsecution } = evidence;
  return (
    (evidence.fileType === 'judgment' && hasReasoning && judgment >= 5) ||
    (judgment >= 10 && hasReasoning && complaint < 0.5 * judgment) ||
    (evidence.hasJudgmentTitle && !isProsecution && judgment >= Math.max(5, 0.5 * complaint, contract))
  );
}

function isLetter({ fileType, scores, hasLetterLayout, isProsecution }: DocumentEvidence): boolean {
  if (fileType) return fileType === 'official_letter';
  const letter = scores.official_letter;
  return (
    letter >= (hasLetterLayout ? 8 : 12) &&
    letter > Math.max(1.5 * scores.judgment, 1.2 * scores.contract) &&
    scores.complaint < 0.6 * letter &&
    !isProsecution
  );
}

/** Against a strong judgment score only these words in a file name hold their ground. */
const TELLING_NAMES: Partial<Record<DocumentType, RegExp>> = {
  reply: /答辩状|辩护词/,
  complaint: /起诉状|上诉状|申请书|刑事起诉书|笔录/,
  contract: /法律意见书|核查意见|财务顾问报告/,
};

/** Whether the file name wins against the text. */
function overrules({ fileType, fileName, scores }: DocumentEvidence): boolean {
  if (fileType === 'judgment' || scores.judgment < 20) return true;
  if (!fileType || !TELLING_NAMES[fileType]?.test(fileName)) return false;
  return fileType === 'contract' || !RULING_OR_MEDIATION.test(fileName);
}

/** The size of the best score and its share of all scores say how sure the answer is. */
function confidenceOf(scores: DocumentTypeScores): number {
  const values = Object.values(scores);
  const top = Math.max(...values);
  const share =
    top /
    Math.max(
      1,
      values.reduce((sum, value) => sum + value, 0),
    );
  if (top >= 30) return Math.min(0.98, 1.1 * share);
  if (top >= 20) return Math.min(0.92, 1.05 * share);
  if (top >= 10) return Math.min(0.85, share);
  if (top >= 5) return Math.min(0.75, 0.95 * share);
  return Math.min(0.65, 0.9 * share);
}

export function classifyDocumentType(text: string, fileName = ''): DocumentTypeDetection {
  const evidence = gatherEvidence(text, fileName);
  if (!evidence) return { type: 'other', confidence: 0.9, scores: emptyScores({ other: 10 }) };
  const { fileType, scores } = evidence;
  let type = firstDecision(evidence);
  let leastConfidence = 0;
  if (fileType && fileType !== type && overrules(evidence)) {
    type = fileType;
    if (type === 'judgment' || type === 'contract') leastConfidence = 0.72;
  }
  if (evidence.isDisclosure) type = 'contract';
  if (fileType === 'judgment' && type === 'judgment') leastConfidence = 0.78;
  return { type, confidence: clamp(confidenceOf(scores), leastConfidence, 1), scores };
}

function firstDecision(evidence: DocumentEvidence): DocumentType {
  for (const decide of DECISIONS) {
    const type = decide(evidence);
    if (type) return type;
  }
  return 'other';
}

// ---- routing ----

export interface RouterStrategies {
  judgment?: DetectionStrategy;
  contract?: DetectionStrategy;
  complaint?: DetectionStrategy;
  reply?: DetectionStrategy;
  officialLetter?: DetectionStrategy;
  default: DetectionStrategy;
}

export interface StrategySelection {
  strategy: DetectionStrategy;
  detection: DocumentTypeDetection;
}

export class StrategyRouter {
  private readonly strategies = new Map<DocumentType, DetectionStrategy>();
  private readonly defaultStrategy: DetectionStrategy;
  private readonly docThreshold: number;

  /** A classification that is less certain than `docThreshold` leaves the document to the default strategy. */
  constructor(strategies: RouterStrategies, { docThreshold = 0.5 } = {}) {
    const { judgment, contract, complaint, reply, officialLetter } = strategies;
    const given = { judgment, contract, complaint, reply, official_letter: officialLetter };
    for (const [type, strategy] of Object.entries(given)) {
      if (strategy) this.strategies.set(type as DocumentType, strategy);
    }
    this.defaultStrategy = strategies.default;
    this.docThreshold = docThreshold;
  }

  /** The type that the user chose wins without a look at the text. */
  selectStrategy(text: string, fileName?: string, overrideType?: string): StrategySelection {
    if (overrideType) {
      const strategy = this.strategies.get(overrideType as DocumentType);
      return strategy
        ? {
            strategy,
            detection: { type: overrideType as DocumentType, confidence: 1, scores: emptyScores() },
          }
        : {
            strategy: this.defaultStrategy,
            detection: { type: 'other', confidence: 1, scores: emptyScores({ other: 1 }) },
          };
    }
    const detection = classifyDocumentType(text, fileName);
    const isSure = detection.confidence >= this.docThreshold;
    const strategy = isSure ? this.strategies.get(detection.type) : undefined;
    if (strategy) return { strategy, detection };
    return { strategy: this.defaultStrategy, detection: { ...detection, type: 'other' } };
  }
}
