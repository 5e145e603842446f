// Which of six kinds a document is, and which strategy reads it. Weighted phrases are counted over the text, a chain
// of decisions compares the scores, and a telling file name may overrule them.

import type { DocumentType, DocumentTypeScores } from '#shared/document-type.ts';
import { clamp } from '#shared/numbers.ts';
import type { DetectionStrategy } from '../strategies/base-strategy.ts';
import { countPhrases } from '../text/phrase-count.ts';
import { type DocumentEvidence, gatherEvidence, RULING_OR_MEDIATION } from './document-type-evidence.ts';

/**
 * The type need not be the one with the highest score: the decisions, the file name or the signs
 * of a disclosure may settle on another, and the scores stay as they were counted.
 */
export interface DocumentTypeDetection {
  type: DocumentType;
  confidence: number;
  scores: DocumentTypeScores;
}

export interface PageTypeDetection {
  /** Counted from 1. */
  pageNumber: number;
  type: DocumentType;
  confidence: number;
}

/**
 * Returns a new object each time, which callers may count in. The order of the keys matters: it
 * settles ties between pages in a mixed document.
 */
export function emptyScores(scores: Partial<DocumentTypeScores> = {}): DocumentTypeScores {
  return { complaint: 0, reply: 0, judgment: 0, contract: 0, official_letter: 0, other: 0, ...scores };
}

// ---- the decision ----

type Decision = (evidence: DocumentEvidence) => DocumentType | undefined;

/**
 * "other" is an answer and ends the chain, whereas undefined passes the document on to the next
 * decision. Replacing one with the other changes which later decisions get a say.
 */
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
    // The complaint needs a clear lead: against a judgment score of 10, 12 is not more than 1.2 *
    // 10 and the answer is "other", but 13 is enough. A higher judgment score without the
    // reasoning of a court also leaves it a complaint, since a complaint may use many of the same
    // words.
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

/**
 * Three separate ways to a judgment, of which the last does without the court's reasoning but
 * needs a title and parties. With 30 for the complaint and 10 for the contract, that one asks for
 * a judgment score of at least 15.
 */
function hasJudgmentSigns(evidence: DocumentEvidence): boolean {
  const { judgment, complaint, contract } = evidence.scores;
  const { hasReasoning, isProsecution } = evidence;
  return (
    (evidence.fileType === 'judgment' && hasReasoning && judgment >= 5) ||
    (judgment >= 10 && hasReasoning && complaint < 0.5 * judgment) ||
    (evidence.hasJudgmentTitle && !isProsecution && judgment >= Math.max(5, 0.5 * complaint, contract))
  );
}

/**
 * A file name that fits a rule settles the question either way. Otherwise the score must reach 8
 * with a letter's layout or 12 without, and must stand out from the others: a letter score of 12
 * passes against a judgment score of 7 (10.5), but not against 8 (12).
 */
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
  // The name of a judgment wins over any text. Other names win without further conditions while
  // the judgment score is below 20. The caller has already made sure that there is a file type.
  if (fileType === 'judgment' || scores.judgment < 20) return true;
  if (!fileType || !TELLING_NAMES[fileType]?.test(fileName)) return false;
  // 起诉状及判决书 names both kinds of document, so the text decides. The words for a contract are
  // specific enough to stand beside a ruling title.
  return fileType === 'contract' || !RULING_OR_MEDIATION.test(fileName);
}

/** The size of the best score and its share of all scores say how sure the answer is. */
function confidenceOf(scores: DocumentTypeScores): number {
  // Scores of 20, 12 and 1 have a share of 20 / 33, about 0.61, and give a confidence of about
  // 0.64. The caps keep thin evidence down: a best score below 5 cannot exceed 0.65 and so stays
  // under the default threshold for documents, however one-sided it is.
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

/**
 * Gathers the evidence, lets the first decision answer, and then corrects the answer by file name
 * and disclosure, in that order. The confidence is worked out from the scores and not from the
 * path that led to the type.
 */
export function classifyDocumentType(text: string, fileName = ''): DocumentTypeDetection {
  const evidence = gatherEvidence(text, fileName);
  // A licence agreement is left without scoring. The certainty is high, but "other" has no
  // strategy of its own, so the router still takes the default.
  if (!evidence) return { type: 'other', confidence: 0.9, scores: emptyScores({ other: 10 }) };
  const { fileType, scores } = evidence;
  let type = firstDecision(evidence);
  let leastConfidence = 0;
  // The name matters here only when it contradicts the text. The floor of 0.72 is below the
  // default threshold of 0.75, so a contract known by its name needs support from the scores to
  // get its own strategy.
  if (fileType && fileType !== type && overrules(evidence)) {
    type = fileType;
    if (type === 'judgment' || type === 'contract') leastConfidence = 0.72;
  }
  // Comes after the file name so that it has the last word on the type.
  if (evidence.isDisclosure) type = 'contract';
  // Raises the floor above the default threshold of 0.75: a file named as a judgment and
  // classified as one reaches the strategy for judgments even when its text says little.
  if (fileType === 'judgment' && type === 'judgment') leastConfidence = 0.78;
  return { type, confidence: clamp(confidenceOf(scores), leastConfidence, 1), scores };
}

/**
 * Asks the decisions in their order and stops at the first answer. A document that none of them
 * claims is "other".
 */
function firstDecision(evidence: DocumentEvidence): DocumentType {
  for (const decide of DECISIONS) {
    const type = decide(evidence);
    if (type) return type;
  }
  return 'other';
}

const SHORT_PAGE = 500;

/**
 * The type is judged by the full confidence, and the reduction for a short page comes afterwards.
 * At 0.7 a short page keeps its type but reports 0.56, which is below the default page threshold,
 * so the router gives it to the default strategy.
 */
export function classifyPageType(text: string, pageNumber: number): PageTypeDetection {
  const { type, confidence } = classifyDocumentType(text);
  return {
    pageNumber,
    type: confidence < 0.6 ? 'other' : type,
    confidence: text.length < SHORT_PAGE ? confidence * 0.8 : confidence,
  };
}

// ---- routing ----

export interface RouterConfig {
  /** A less certain classification of a document, or of a page, leaves it to the default strategy. */
  docThreshold: number;
  /**
   * Lower than the one for documents by default, as a page has less text to go by.
   */
  pageThreshold: number;
  /**
   * While this is off, pages are not classified at all.
   */
  enablePageRouting: boolean;
}

const DEFAULT_ROUTER_CONFIG: Readonly<RouterConfig> = {
  docThreshold: 0.75,
  pageThreshold: 0.6,
  enablePageRouting: false,
};

/**
 * The default is the one strategy that must be given. A type without its own falls back to it.
 */
export interface RouterStrategies {
  judgment?: DetectionStrategy;
  contract?: DetectionStrategy;
  complaint?: DetectionStrategy;
  reply?: DetectionStrategy;
  officialLetter?: DetectionStrategy;
  default: DetectionStrategy;
}

/**
 * The detection is that of a document or of a page, and its type says "other" whenever the default
 * strategy was chosen for lack of certainty or of a registered strategy.
 */
export interface StrategySelection<Detection = DocumentTypeDetection> {
  strategy: DetectionStrategy;
  detection: Detection;
}

export interface MixedDocumentAnalysis {
  /** Its scores are numbers of pages. */
  overall: DocumentTypeDetection;
  /**
   * In the order of the texts given; empty when no analysis was made.
   */
  pages: PageTypeDetection[];
  recommendation: 'use_default' | 'use_doc_strategy' | 'use_page_routing';
}

/** The application routes whole documents. Pages, settings and further strategies are for callers outside it. */
export class StrategyRouter {
  /**
   * Never holds "other", so a lookup for it finds nothing and leads to the default strategy.
   */
  private readonly strategies = new Map<DocumentType, DetectionStrategy>();
  private defaultStrategy: DetectionStrategy;
  private config: RouterConfig;

  constructor(strategies: RouterStrategies, config: Partial<RouterConfig> = {}) {
    const { judgment, contract, complaint, reply, officialLetter } = strategies;
    // The key is renamed here because the map is looked up by document type, which is written with
    // an underscore.
    const given = { judgment, contract, complaint, reply, official_letter: officialLetter };
    for (const [type, strategy] of Object.entries(given)) {
      if (strategy) this.strategies.set(type as DocumentType, strategy);
    }
    this.defaultStrategy = strategies.default;
    this.config = { ...DEFAULT_ROUTER_CONFIG, ...config };
  }

  /** The type that the user chose wins without a look at the text. */
  selectStrategy(text: string, fileName?: string, overrideType?: string): StrategySelection {
    if (overrideType) {
      // The cast checks nothing. A string that is no document type simply has no entry, and the
      // default strategy is used.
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
    return this.select(classifyDocumentType(text, fileName), this.config.docThreshold);
  }

  selectStrategyForPage(text: string, pageNumber: number): StrategySelection<PageTypeDetection> {
    // The confidence of 0 says that nobody looked at the page, not that the look was inconclusive.
    if (!this.config.enablePageRouting) {
      return { strategy: this.defaultStrategy, detection: { pageNumber, type: 'other', confidence: 0 } };
    }
    return this.select(classifyPageType(text, pageNumber), this.config.pageThreshold);
  }

  /**
   * Classifies each page, takes the most frequent type as the overall one and averages the
   * confidence of its pages alone. Two judgment pages at 0.9 and 0.7 give 0.8, which meets the
   * default document threshold and recommends the strategy for the document.
   */
  analyzeMixedDocument(pageTexts: readonly string[]): MixedDocumentAnalysis {
    if (!this.config.enablePageRouting || pageTexts.length === 0) {
      const overall = { type: 'other', confidence: 0, scores: emptyScores() } as const;
      return { overall, pages: [], recommendation: 'use_default' };
    }
    const pages = pageTexts.map((text, index) => classifyPageType(text, index + 1));
    const scores = emptyScores();
    for (const { type } of pages) scores[type] += 1;
    const most = Math.max(...Object.values(scores));
    // On a tie the type that comes first in the scores wins. The maximum is taken from these same
    // values, so a match is certain.
    const type = (Object.keys(scores) as DocumentType[]).find((candidate) => scores[candidate] === most)!;
    const confidences = pages.filter((page) => page.type === type).map((page) => page.confidence);
    // At least one page has the winning type, since there is at least one page, so the divisor is
    // not 0.
    const confidence = confidences.reduce((sum, value) => sum + value, 0) / confidences.length;
    // A single page of type "other" prevents routing by page: two judgments and one such page are
    // not mixed, and the confidence of the judgments decides.
    const isMixed = pages.some((page) => page.type !== type) && scores.other === 0;
    const isCertain = !isMixed && confidence >= this.config.docThreshold;
    return {
      overall: { type, confidence, scores },
      pages,
      recommendation: isMixed ? 'use_page_routing' : isCertain ? 'use_doc_strategy' : 'use_default',
    };
  }

  updateConfig(config: Partial<RouterConfig>): void {
    // Merges into a new object, so settings that are not named keep their values. The next
    // selection already uses the result.
    this.config = { ...this.config, ...config };
  }

  getConfig(): RouterConfig {
    // A copy, so that changing it does not change the router.
    return { ...this.config };
  }

  /** "other" has no entry of its own: it is what the default strategy is for. */
  registerStrategy(type: DocumentType, strategy: DetectionStrategy): void {
    // Replaces a strategy registered earlier for the same type.
    if (type === 'other') this.defaultStrategy = strategy;
    else this.strategies.set(type, strategy);
  }

  getRegisteredStrategies(): DocumentType[] {
    // In the order of first registration. The default strategy is not included.
    return [...this.strategies.keys()];
  }

  /**
   * Shared by documents and pages; the type parameter keeps the scores of the one and the page
   * number of the other.
   */
  private select<Detection extends { type: DocumentType; confidence: number }>(
    detection: Detection,
    threshold: number,
  ): StrategySelection<Detection> {
    // A confidence equal to the threshold is enough.
    const strategy = detection.confidence >= threshold ? this.strategies.get(detection.type) : undefined;
    if (strategy) return { strategy, detection };
    // Reached when the classification is too uncertain or its type has no strategy. The type is
    // changed in a copy to match the strategy used, while the confidence and the other fields
    // still show what was measured.
    return { strategy: this.defaultStrategy, detection: { ...detection, type: 'other' } };
  }
}
