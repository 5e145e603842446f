// The options of a job: their defaults, what can't go together, and what one file of a batch overrides.

import type { AiCollabJob, AiFileSetting } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { sourceIdentityOf } from '#main/service/export/output/output-receipts.ts';
import {
  AI_ENTITY_TYPES,
  type AiCollabRedactionOptions,
  type AiPseudonymRule,
} from '#shared/aicollab/redaction-options.ts';
import { normalizeOutputDirectory } from '../named-paths.ts';
import type { AiCollabStartArgs } from './start-arguments.ts';

/**
 * Turns start arguments into a full set of redaction options, and derives from a job's options
 * those of a single file. Defaults are filled in first, preferUnified then settles a combined
 * report, and validateRedactionOptions completes the record in place or throws. For one file, its
 * own settings are laid over the job's and the merged record goes through the same validation, so
 * an override can't bring in a combination that the job itself would be refused.
 */
const COMBINED_REQUIRES_UNIFIED = '合并成稿须使用统一假名，避免不同文档的同名 Token 串表';

export function redactionOptions(args: AiCollabStartArgs): AiCollabRedactionOptions {
  const { advanced, ruleSet } = args;
  const sanitizedOutputDir = normalizeOutputDirectory(args.sanitizedOutputDir, '脱敏文件保存位置');
  const restoredOutputDir = normalizeOutputDirectory(args.restoredOutputDir, '还原文件保存位置');
  // useProfileModeDefault looks at the raw arguments, because maskingMode is filled with
  // 'pseudonym' either way and no longer shows whether anyone chose it. Repeated formats collapse:
  // md, md becomes md. Unified pseudonyms need a literal true.
  return {
    executionMode: args.executionMode ?? 'automatic',
    taskMode: args.taskMode ?? 'ai_process_restore',
    // The checks complete the record in place: the caller's own stays as it is.
    ...(advanced && { advanced: { ...advanced } }),
    useProfileModeDefault: !args.maskingMode && !advanced?.exportMode,
    documentType: args.documentType ?? 'auto',
    ...(ruleSet && { ruleSet: ruleSet.trim() }),
    maskingMode: args.maskingMode ?? 'pseudonym',
    outputFormats: args.outputFormats ? [...new Set(args.outputFormats)] : ['original', 'md'],
    unifiedPseudonyms: args.unifiedPseudonyms === true,
    batchResultMode: args.batchResultMode ?? 'individual',
    ...(sanitizedOutputDir && { sanitizedOutputDir }),
    ...(restoredOutputDir && { restoredOutputDir }),
  };
}

function requireMarkdown(options: AiCollabRedactionOptions): void {
  // Builds a new array instead of pushing, so a list shared with another record stays unchanged.
  // ['original'] becomes ['original', 'md'].
  if (!options.outputFormats.includes('md')) options.outputFormats = [...options.outputFormats, 'md'];
}

/** A report over all documents needs one token for one party, and every document as text. */
export function preferUnified(options: AiCollabRedactionOptions, chosen: boolean | undefined): void {
  if (options.batchResultMode !== 'combined') return;
  // Only an explicit false is a contradiction; undefined means the choice was left open and is
  // switched on below. This has to run before validateRedactionOptions, which refuses a combined
  // job without unified pseudonyms.
  if (chosen === false) throw new AiCollabError('COMBINED_REQUIRES_UNIFIED', COMBINED_REQUIRES_UNIFIED);
  options.unifiedPseudonyms = true;
  requireMarkdown(options);
}

/** Completes the options in place and refuses what contradicts itself. */
export function validateRedactionOptions(options: AiCollabRedactionOptions): AiCollabRedactionOptions {
  // advanced is the same object as options.advanced, so the export mode written to it below
  // reaches the caller's record.
  const { advanced, taskMode } = options;
  if (options.batchResultMode === 'combined') {
    if (!options.unifiedPseudonyms) {
      throw new AiCollabError('COMBINED_REQUIRES_UNIFIED', COMBINED_REQUIRES_UNIFIED);
    }
    requireMarkdown(options);
  }
  if (advanced?.pseudonymRules?.length) {
    const hasMask = advanced.pseudonymRules.some(({ action }) => action === 'mask');
    // One mask among the rules is enough: a pseudonym rule beside a mask rule gives
    // 'selective_pseudonym'.
    const implied = hasMask ? 'selective_pseudonym' : 'custom_pseudonym';
    // An equal mode passes, so options that were completed once can be validated again.
    if (advanced.exportMode && advanced.exportMode !== implied) {
      throw new AiCollabError(
        'CONFLICTING_PSEUDONYM_RULES',
        '自定义前缀使用自定义假名；混合遮罩与假名使用选择性假名，不可与其他导出模式冲突',
      );
    }
    advanced.exportMode = implied;
    // Has to be caught here: maskingModeOf turns 'selective_pseudonym' into 'pseudonym', which the
    // last check of this method would let through.
    if (hasMask && taskMode === 'ai_process_restore') {
      throw new AiCollabError(
        'PARTIALLY_IRREVERSIBLE_MASK',
        '选择性设置含不可逆遮罩，不能承诺完整还原；需要完整还原请全部使用假名，或选择不还原的 AI 处理',
      );
    }
  }
  // An export mode overrules the masking mode. This comes after the rules have set theirs and
  // before the check for irreversible masks, which reads the outcome.
  if (advanced?.exportMode) options.maskingMode = maskingModeOf(advanced.exportMode);
  // Leaving either setting out means removal; only an explicit false or another comment mode keeps
  // something.
  const keepsOriginalParts =
    advanced?.removeHeaderFooter === false || (advanced?.commentHandlingMode ?? 'remove') !== 'remove';
  if (options.executionMode === 'automatic' && keepsOriginalParts) {
    throw new AiCollabError(
      'MANUAL_REVIEW_REQUIRED',
      '自动流程删除页眉页脚和原批注；需要保留这些内容时请明确先人工复核',
    );
  }
  if (options.executionMode === 'automatic' && leavesTypesReadable(advanced)) {
    throw new AiCollabError(
      'MANUAL_REVIEW_REQUIRED',
      '自动流程识别全部敏感信息；只处理部分类别时，其余类别会以原文交付，请改为先人工复核',
    );
  }
  if (options.maskingMode !== 'pseudonym' && taskMode === 'ai_process_restore') {
    throw new AiCollabError('IRREVERSIBLE_MASK', '星号和遮罩不可逆；需要还原的任务请使用假名化');
  }
  return options;
}

/** Nobody would see what a narrower search leaves in the text. */
function leavesTypesReadable(advanced: AiCollabRedactionOptions['advanced']): boolean {
  const asked = advanced?.entityTypes;
  // Undefined means no restriction, but an empty list leaves out every type and so counts as
  // narrower.
  return asked !== undefined && !AI_ENTITY_TYPES.every((type) => asked.includes(type));
}

function maskingModeOf(exportMode: string): AiCollabRedactionOptions['maskingMode'] {
  // Both 'custom_pseudonym' and 'selective_pseudonym' match here. A mode that is neither of these
  // nor 'full_star' falls to 'default_mask'.
  if (exportMode.includes('pseudonym')) return 'pseudonym';
  return exportMode === 'full_star' ? 'full_star' : 'default_mask';
}

function advancedFor(
  { advanced }: AiCollabRedactionOptions,
  setting: AiFileSetting | undefined,
): AiCollabRedactionOptions['advanced'] {
  if (!advanced && !setting?.advanced) return undefined;
  // A shallow merge into a new object: the file's values win, a list such as pseudonymRules is
  // replaced whole, and the deletions below don't touch the job's record.
  const merged = { ...advanced, ...setting?.advanced };
  if (setting?.advanced?.exportMode) return merged;
  // The job's export mode may contradict what the file asks for.
  if (setting?.maskingMode) {
    // The job's rules must go along with its mode, or validation would derive a mode from them
    // again. With job rules and a file asking for 'full_star', both are dropped and 'full_star'
    // stands.
    delete merged.exportMode;
    merged.pseudonymRules = setting.advanced?.pseudonymRules;
  } else if (setting?.advanced?.pseudonymRules) {
    // Validation then derives the mode from the file's rules. A job on 'custom_pseudonym' would
    // otherwise clash with a file whose rules contain a mask.
    delete merged.exportMode;
  }
  return merged;
}

/** The options of one file, checked as a whole. */
export function optionsForSource(
  { redactionOptions: options, fileSettings = [] }: Pick<AiCollabJob, 'redactionOptions' | 'fileSettings'>,
  path: string,
): AiCollabRedactionOptions {
  if (!options) throw new AiCollabError('INVALID_STATE', '任务缺少脱敏设置');
  const identity = sourceIdentityOf(path);
  // Both paths are compared by their identity and not as raw text; the first matching setting is
  // used.
  const setting = fileSettings.find(({ sourcePath }) => sourceIdentityOf(sourcePath) === identity);
  const hasOwnMode = Boolean(setting?.maskingMode || setting?.advanced?.exportMode);
  const advanced = advancedFor(options, setting);
  // Validation changes what it is given, so it gets a new record with its own format list. An
  // empty format list in the file's setting falls back to the job's.
  return validateRedactionOptions({
    ...options,
    documentType: setting?.documentType || options.documentType,
    ruleSet: setting?.ruleSet ?? options.ruleSet,
    maskingMode: setting?.maskingMode || options.maskingMode,
    outputFormats: [...(setting?.outputFormats?.length ? setting.outputFormats : options.outputFormats)],
    useProfileModeDefault: options.useProfileModeDefault && !hasOwnMode,
    advanced,
  });
}

/** The prefixes that a set of options gives its tokens, as a text that can be compared. */
export function prefixesOf(rules: readonly AiPseudonymRule[] = []): string {
  // Sorted, so the order of the rules doesn't matter: b with prefix X and a with prefix Y give
  // 'a:Y|b:X'. Rules without a prefix are left out.
  return rules
    .flatMap(({ entityType, prefix }) => (prefix ? [`${entityType}:${prefix}`] : []))
    .sort()
    .join('|');
}
