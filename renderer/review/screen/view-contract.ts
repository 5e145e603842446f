// What the workbench gives every review view and hears from it, whatever the kind of document.

import type { NamePartTest } from '#shared/entities/name-parts.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { IssuedPseudonyms } from '#shared/workspace/pseudonyms.ts';
import type { RecognitionToolbarState } from '../components/recognition/recognition-state.ts';
import type { ToolbarStatusResult } from '../components/toolbar/toolbar-types.ts';
import type { OrgExemptionOverrides } from '../model/org-exemption.ts';
import type { ReviewEntity } from '../model/review-entity.ts';

/** A finding as detection reports it, or as an earlier review left it. */
export type Finding = PIIMatch | ReviewEntity;

export interface TypedText {
  text: string;
  type: string;
}

export type RuleScope = 'file' | 'project';

export interface OcrTextCorrectionRequest {
  recognizedText: string;
  correctedText: string;
  originalType: string;
  targetType: string;
  scope: 'occurrence' | 'document' | 'project';
  source: 'manual-draw' | 'highlight-context-menu';
  sourceEntityId?: string;
  sourceFileName: string;
  sourceAnchor?: Rect & { pageNumber: number };
}

export interface OcrCorrectionSummary {
  scope: 'document' | 'project';
  sameEntityCount: number;
  uncoveredCount: number;
  conflictCount: number;
  affectedCount: number;
}

export interface ReviewViewProps {
  fileName: string;
  /** Under which the session remembers what can be taken back. Without one that ends with the view. */
  documentId?: string;
  routeValue?: string;
  addTypeOptions?: { id: string; label: string }[];
  addTypeLoading?: boolean;
  addTypeStatus?: ToolbarStatusResult | null;
  processingBannerText?: string;
  /** Default true. */
  recognitionComplete?: boolean;
  unifiedMode?: boolean;
  /** Why the document can't leave as stars; '' when it can. */
  starsBlockedBy?: string;
  issuedPseudonyms?: IssuedPseudonyms;
  /** How often a text stands in the document with nothing masking it. */
  countReadable?: (text: string) => Promise<number>;
  /** Where the document is masked by text, the places that an export spares as mere words, unless the user objects. */
  findMereWords?: () => Promise<readonly TextSpan[]>;
  /** What the masks of names in the other documents hide. */
  namePartsElsewhere?: () => NamePartTest;
  /** Replace the record when it changes. */
  orgExemptionRun?: OrgExemptionOverrides | null;
  /** A kind of organisation can be exempted for good. */
  canPersistOrgExemption?: boolean;
  projectOcrTextCorrectionHandler?: (
    request: OcrTextCorrectionRequest,
    phase: 'preview' | 'apply',
  ) => Promise<OcrCorrectionSummary>;
  /** The detection that is told of texts which the user adds. */
  requestId?: string;
  runtimeSessionId?: string;
  runtimeRuleScope?: RuleScope;
  /** While given, it takes the toolbar's place and nothing can be edited. */
  recognition?: RecognitionToolbarState | null;
}

export interface ReviewViewEvents {
  'review-state-change': [];
  /** Only how the document is looked at: the preview, the selection, the search. */
  'review-view-change': [];
  'add-entity-types': [types: string[]];
  'open-bulk-cleaner': [];
  'project-add-entity': [entity: TypedText];
  'project-delete-entity': [entity: TypedText];
  'cache-dictionary-draft': [draft: TypedText & { ruleType: 'whitelist' }];
  'unified-token-update': [key: string, token: string];
  'unified-reset-all': [entries: { key: string; autoValue: string }[]];
  'unified-mapping-refresh-request': [];
  'pv-merge': [keys: string[], token: string];
  'pv-batch-delete': [keys: string[]];
  'recognition-retry': [request: { scope: string }];
  'recognition-enter-review': [request: { from: string }];
  'org-exemption-toggle': [change: { category: string; exempted: boolean }];
  'org-exemption-restore': [name: { normalized: string }];
  'org-exemption-persist': [change: { category: string; exempted: boolean }];
}

export type ReviewViewEmit = <Name extends keyof ReviewViewEvents>(
  name: Name,
  ...payload: ReviewViewEvents[Name]
) => void;
