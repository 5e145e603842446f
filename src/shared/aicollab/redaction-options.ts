import { ENTITY_TYPE_IDS, type EntityType } from '#shared/entities/entity-type.ts';
import type {
  COMMENT_HANDLING_MODES,
  EXPORT_MODES,
  MASK_STYLES,
} from '#shared/profiles/desensitization-profile.ts';
import { isOneOf } from '#shared/unknown-values.ts';

/** An assistant can't ask for these on their own. */
const NOT_OFFERED = ['cert_no', 'signature', 'qr_code', 'other'] as const;
export type AiEntityType = Exclude<EntityType, (typeof NOT_OFFERED)[number]>;
export const AI_ENTITY_TYPES = ENTITY_TYPE_IDS.filter(
  (type): type is AiEntityType => !isOneOf(type, NOT_OFFERED),
);

export const AI_DOCUMENT_TYPES = [
  'auto',
  'general',
  'contract',
  'disclosure',
  'judgment',
  'pleading',
  'official_letter',
  'screenshot',
] as const;
export const AI_EXECUTION_MODES = ['automatic', 'human_review'] as const;
export const AI_TASK_MODES = ['redact_only', 'ai_process', 'ai_process_restore'] as const;
export const AI_MASKING_MODES = ['pseudonym', 'default_mask', 'full_star', 'purple_overlay'] as const;
export const AI_OUTPUT_FORMATS = ['original', 'md'] as const;
export const AI_BATCH_RESULT_MODES = ['individual', 'combined'] as const;
export const AI_PURPOSES = ['contract_review', 'general_analysis'] as const;

export type AiPurpose = (typeof AI_PURPOSES)[number];
type AiExportMode = (typeof EXPORT_MODES)[number];
/** An assistant can name it in the words of the export, too. */
export type AiAskedMask = AiExportMode | (typeof AI_MASKING_MODES)[number];
type AiOutputFormat = (typeof AI_OUTPUT_FORMATS)[number];

export interface AiPseudonymRule {
  entityType: AiEntityType;
  prefix?: string;
  action?: 'pseudonym' | 'mask';
}

interface AiAdvancedOptions {
  /** Id or name of a saved profile. */
  profile?: string;
  entityTypes?: AiEntityType[];
  exportMode?: AiExportMode;
  maskStyle?: (typeof MASK_STYLES)[number];
  removeImages?: boolean;
  removeHeaderFooter?: boolean;
  commentHandlingMode?: (typeof COMMENT_HANDLING_MODES)[number];
  pseudonymRules?: AiPseudonymRule[];
}

/** How the documents of a job are to be masked and handed over. */
export interface AiCollabRedactionOptions {
  executionMode: (typeof AI_EXECUTION_MODES)[number];
  taskMode: (typeof AI_TASK_MODES)[number];
  advanced?: AiAdvancedOptions;
  /** The caller named no way of masking: the profile's own one applies. */
  useProfileModeDefault: boolean;
  documentType: (typeof AI_DOCUMENT_TYPES)[number];
  /** Id or name of a saved rule set. */
  ruleSet?: string;
  maskingMode: (typeof AI_MASKING_MODES)[number];
  outputFormats: AiOutputFormat[];
  unifiedPseudonyms: boolean;
  batchResultMode: (typeof AI_BATCH_RESULT_MODES)[number];
  sanitizedOutputDir?: string;
  restoredOutputDir?: string;
}
