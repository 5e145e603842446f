import type { RuleSetList, RuleSetV1, StoredRuleSet } from '#shared/user-rules/rule-set.ts';
import type {
  ImportPreview,
  PromotionCandidate,
  PromotionPreview,
} from '#shared/user-rules/rule-transfer.ts';
import type { Envelope } from './envelope.ts';

export interface RuleSetRequests {
  'ruleset:list'(): Envelope<RuleSetList>;
  'ruleset:get'(request: { id: string }): Envelope<StoredRuleSet>;
  'ruleset:create'(request: {
    name: string;
    description?: string;
    applicability?: RuleSetV1['applicability'];
  }): Envelope<StoredRuleSet>;
  /** The revision is the one that the caller last read; another one on disk refuses the write. */
  'ruleset:update'(request: StoredRuleSet): Envelope<StoredRuleSet>;
  'ruleset:delete'(request: { id: string }): Envelope<null>;
  'ruleset:set-active'(request: { id: string | null }): Envelope<{ activeRuleSetId: string | null }>;
  'ruleset:import-excel'(request: { id: string }): Envelope<ImportPreview | null>;
  'ruleset:export-excel'(request: { id: string }): Envelope<{ filePath: string } | null>;
  'ruleset:download-excel-template'(): Envelope<{ filePath: string } | null>;
  'ruleset:preview-workspace-promotion'(request: {
    id: string;
    corrections: PromotionCandidate[];
  }): Envelope<PromotionPreview>;
}
