const DOCUMENT_TYPES = ['complaint', 'reply', 'judgment', 'contract', 'official_letter', 'other'] as const;

/**
 * "complaint" holds everything that a party or a prosecutor files, transcripts included; "contract" also holds the
 * disclosures of listed companies and legal opinions.
 */
export type DocumentType = (typeof DOCUMENT_TYPES)[number];

export type DocumentTypeScores = Record<DocumentType, number>;

/** As what a document was read, and how surely. */
export interface MaterialRouteRecord {
  type: DocumentType;
  confidence: number;
  scores: Record<DocumentType, number>;
  /** The request named a type, "other" included. */
  forced: boolean;
  hint?: string;
  reason: string;
}
