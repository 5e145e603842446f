import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';

export const AI_ENTITY_TYPES = [
  'name_cn',
  'org_name',
  'id_card',
  'phone',
  'bank_card',
  'address',
  'email',
  'website_url',
  'uscc',
  'wechat_id',
  'plate_cn',
  'securities_account',
  'case_number',
  'patent_no',
  'filing_no',
  'contract_amount',
  'seal',
  'face',
] as const;
export type AiEntityType = (typeof AI_ENTITY_TYPES)[number];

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
export const AI_EXPORT_MODES = [
  'default_star',
  'full_star',
  'default_pseudonym',
  'custom_pseudonym',
  'selective_pseudonym',
] as const satisfies readonly ExportMode[];
export const AI_MASK_STYLES = ['black', 'white', 'purple', 'lightGray'] as const;
export const AI_COMMENT_MODES = ['remove', 'anonymize', 'keep'] as const;
export const AI_PURPOSES = ['contract_review', 'general_analysis'] as const;

export type AiPurpose = (typeof AI_PURPOSES)[number];
export type AiExportMode = (typeof AI_EXPORT_MODES)[number];
export type AiOutputFormat = (typeof AI_OUTPUT_FORMATS)[number];

export interface AiPseudonymRule {
  entityType: AiEntityType;
  prefix?: string;
  action?: 'pseudonym' | 'mask';
}

export interface AiAdvancedOptions {
  /** Id or name of a saved profile. */
  profile?: string;
  entityTypes?: AiEntityType[];
  exportMode?: AiExportMode;
  maskStyle?: (typeof AI_MASK_STYLES)[number];
  removeImages?: boolean;
  removeHeaderFooter?: boolean;
  commentHandlingMode?: (typeof AI_COMMENT_MODES)[number];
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
