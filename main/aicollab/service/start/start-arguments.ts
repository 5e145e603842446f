// What an assistant may ask for when it starts a job. It names paths and settings; content and passwords have no key.

import { type AiFileSetting, MAX_DOCUMENTS } from '#main/aicollab/jobs/job.ts';
import { JOB_ID, ROUND_ID } from '#shared/aicollab/job-ids.ts';
import {
  AI_BATCH_RESULT_MODES,
  AI_DOCUMENT_TYPES,
  AI_ENTITY_TYPES,
  AI_EXECUTION_MODES,
  AI_MASKING_MODES,
  AI_OUTPUT_FORMATS,
  AI_PURPOSES,
  AI_TASK_MODES,
  type AiCollabRedactionOptions,
  type AiPurpose,
} from '#shared/aicollab/redaction-options.ts';
import {
  COMMENT_HANDLING_MODES,
  EXPORT_MODES,
  MASK_STYLES,
} from '#shared/profiles/desensitization-profile.ts';
import { isOneOf, isRecord } from '#shared/unknown-values.ts';

export interface AiCollabStartArgs extends Partial<Omit<AiCollabRedactionOptions, 'useProfileModeDefault'>> {
  purpose: AiPurpose;
  sourcePath?: string;
  sourcePaths?: string[];
  fileSettings?: AiFileSetting[];
}

export interface AiCollabRestoreArgs {
  jobId?: string;
  roundId?: string;
  sourcePath?: string;
  restoredOutputDir?: string;
}

type Test = (value: unknown) => boolean;

const MAX_PATH = 1024;
const MAX_NAME = 120;
/** "客户_", "Party-A" */
const PREFIX = /^[\p{L}_-]{1,20}$/u;

const textUpTo =
  (length: number): Test =>
  (value) =>
    typeof value === 'string' && value.trim() !== '' && value.length <= length;
const oneOf =
  (allowed: readonly unknown[]): Test =>
  (value) =>
    isOneOf(value, allowed);
const listOf =
  (isItem: Test, most: number): Test =>
  (value) =>
    Array.isArray(value) && value.length > 0 && value.length <= most && value.every(isItem);
const isBoolean: Test = (value) => typeof value === 'boolean';
const isPath = textUpTo(MAX_PATH);

/** Every key that is there must be known and pass its test; an undefined one counts as absent. */
function hasOnly(tests: Record<string, Test>): Test {
  return (value) =>
    isRecord(value) &&
    Object.entries(value).every(
      ([key, field]) => Object.hasOwn(tests, key) && (field === undefined || tests[key]!(field)),
    );
}

const isPseudonymRule: Test = (value) =>
  hasOnly({
    entityType: oneOf(AI_ENTITY_TYPES),
    prefix: (prefix) => typeof prefix === 'string' && PREFIX.test(prefix),
    action: oneOf(['pseudonym', 'mask']),
  })(value) && (value as { entityType?: unknown }).entityType !== undefined;

function isWithoutRepeats(values: unknown[]): boolean {
  return new Set(values).size === values.length;
}

const arePseudonymRules: Test = (value) => {
  if (!listOf(isPseudonymRule, AI_ENTITY_TYPES.length)(value)) return false;
  const rules = value as { entityType: string; prefix?: string }[];
  const prefixes = rules.flatMap(({ prefix }) => (prefix === undefined ? [] : [prefix]));
  return isWithoutRepeats(rules.map(({ entityType }) => entityType)) && isWithoutRepeats(prefixes);
};

const OWN_SETTINGS: Record<string, Test> = {
  documentType: oneOf(AI_DOCUMENT_TYPES),
  ruleSet: textUpTo(MAX_NAME),
  maskingMode: oneOf(AI_MASKING_MODES),
  outputFormats: listOf(oneOf(AI_OUTPUT_FORMATS), AI_OUTPUT_FORMATS.length),
  advanced: hasOnly({
    profile: textUpTo(MAX_NAME),
    entityTypes: listOf(oneOf(AI_ENTITY_TYPES), AI_ENTITY_TYPES.length),
    exportMode: oneOf(EXPORT_MODES),
    maskStyle: oneOf(MASK_STYLES),
    removeImages: isBoolean,
    removeHeaderFooter: isBoolean,
    commentHandlingMode: oneOf(COMMENT_HANDLING_MODES),
    pseudonymRules: arePseudonymRules,
  }),
};

const isFileSetting: Test = (value) =>
  hasOnly({ ...OWN_SETTINGS, sourcePath: isPath })(value) &&
  (value as { sourcePath?: unknown }).sourcePath !== undefined;

const isStartRecord = hasOnly({
  ...OWN_SETTINGS,
  purpose: oneOf(AI_PURPOSES),
  sourcePath: isPath,
  sourcePaths: listOf(isPath, MAX_DOCUMENTS),
  executionMode: oneOf(AI_EXECUTION_MODES),
  taskMode: oneOf(AI_TASK_MODES),
  unifiedPseudonyms: isBoolean,
  batchResultMode: oneOf(AI_BATCH_RESULT_MODES),
  sanitizedOutputDir: isPath,
  restoredOutputDir: isPath,
  fileSettings: listOf(isFileSetting, MAX_DOCUMENTS),
});

export function validateStartArgs(args: unknown): args is AiCollabStartArgs {
  if (!isStartRecord(args)) return false;
  const { purpose, sourcePath, sourcePaths } = args as Partial<AiCollabStartArgs>;
  return purpose !== undefined && (sourcePath === undefined || sourcePaths === undefined);
}

const isRestoreRecord = hasOnly({
  jobId: (value) => typeof value === 'string' && JOB_ID.test(value),
  roundId: (value) => typeof value === 'string' && ROUND_ID.test(value),
  sourcePath: isPath,
  restoredOutputDir: isPath,
});

export function validateRestoreArgs(args: unknown): args is AiCollabRestoreArgs {
  return (
    isRestoreRecord(args) &&
    ((args as AiCollabRestoreArgs).roundId === undefined || (args as AiCollabRestoreArgs).jobId !== undefined)
  );
}
