// What the tools take, as the assistants read it. They name paths and settings; for a document's text or a password
// there is no parameter.
import {
  AI_COLLAB_DELIVERABLES,
  AI_COLLAB_PERSPECTIVES,
  AI_COLLAB_TASK_PURPOSES,
  RESULT_FORMATS,
  RESULT_KINDS,
} from '#main/aicollab/diagnostics/vocabulary.ts';
import { ARTIFACT_ID, JOB_ID, ROUND_ID, SLOT_ID } from '#shared/aicollab/job-ids.ts';
import {
  AI_BATCH_RESULT_MODES,
  AI_DOCUMENT_TYPES,
  AI_ENTITY_TYPES,
  AI_MASKING_MODES,
  AI_OUTPUT_FORMATS,
  AI_PURPOSES,
  AI_TASK_MODES,
} from '#shared/aicollab/redaction-options.ts';
import {
  COMMENT_HANDLING_MODES,
  EXPORT_MODES,
  MASK_STYLES,
} from '#shared/profiles/desensitization-profile.ts';

/**
 * Builds the JSON Schemas of the tool arguments from small helpers that return plain objects. The
 * helpers' results are joined into FILE_OPTIONS and then REDACTION_PARAMETERS, which both start
 * tools use, and into the smaller exported pieces that tool-definitions.ts combines for the
 * others. Everything is computed once on loading and shared by reference, so a piece must be
 * spread into a new object rather than changed in place.
 */
type Schema = Record<string, unknown>;

/** The one form of schema that a tool may have. */
export interface ObjectSchema {
  /**
   * Lets a record stand where a Schema is expected, for instance as the items of a list; an
   * interface without an index signature is not assignable to a Record.
   */
  [key: string]: unknown;
  type: 'object';
  properties: Record<string, Schema>;
  required: string[];
  additionalProperties: false;
}

/**
 * Limits source_paths and file_settings alike. get_morvek_capabilities reports its own literal 100
 * as filesPerTask, so the two have to change together.
 */
const MOST_FILES = 100;
/** "/home/li/合同.docx", "C:\合同.docx", "\\server\合同.docx" */
const ABSOLUTE_PATH = '^(?:/|[A-Za-z]:[\\\\/]|\\\\\\\\)';

/**
 * With no `required` given, all properties are optional. Keys that are not listed are refused,
 * also in nested records.
 */
export function record(properties: Record<string, Schema>, required: string[] = []): ObjectSchema {
  return { type: 'object', properties, required, additionalProperties: false };
}

/**
 * When a value is not in the enum, faultText lists these values back to the assistant.
 */
const choice = (values: readonly string[], description: string) => ({
  type: 'string',
  enum: [...values],
  description,
});
const flag = (description: string) => ({ type: 'boolean', description });
/**
 * `source` leaves out the flags, so the expression must work without them. It also needs its own
 * anchors, because a JSON Schema pattern may match anywhere in the text.
 */
const id = (form: RegExp, description: string) => ({ type: 'string', pattern: form.source, description });
const name = (description: string) => ({ type: 'string', minLength: 1, maxLength: 120, description });
/**
 * Checks only how the path begins: "C:\合同.docx" passes, "docs/合同.docx" does not. Whether the file
 * exists is not looked at here.
 */
const path = (description: string) => ({
  type: 'string',
  pattern: ABSOLUTE_PATH,
  maxLength: 1024,
  description,
});
/**
 * An empty list would fail on minItems, but withoutEmptyLists has removed it before the check.
 */
const list = (items: Schema, maxItems: number, description: string) => ({
  type: 'array',
  items,
  minItems: 1,
  maxItems,
  description,
});

const ADVANCED = record({
  profile: name('已保存配置方案的标识或名称，见 list_morvek_saved_settings'),
  entity_types: list(
    choice(AI_ENTITY_TYPES, '实体类别'),
    AI_ENTITY_TYPES.length,
    '只处理这些类别的敏感信息，其余以原文交付；须使用人工复核的任务',
  ),
  export_mode: choice(EXPORT_MODES, '替换方式；使用 pseudonym_rules 时不必填写'),
  mask_style: choice(MASK_STYLES, 'PDF 与图片的遮罩颜色'),
  remove_images: flag('是否删除文档中的图片'),
  remove_header_footer: flag('是否删除页眉页脚；需要保留时请改用人工复核的任务'),
  comment_handling_mode: choice(COMMENT_HANDLING_MODES, '原有批注的处理；除 remove 外须使用人工复核的任务'),
  pseudonym_rules: list(
    record(
      {
        entity_type: choice(AI_ENTITY_TYPES, '实体类别，每类最多一条'),
        prefix: { type: 'string', pattern: '^[\\p{L}_-]{1,20}$', description: '假名前缀，各类别不得相同' },
        action: choice(['pseudonym', 'mask'], 'mask 为不可还原的遮罩'),
      },
      ['entity_type'],
    ),
    AI_ENTITY_TYPES.length,
    '按类别设置假名前缀或遮罩',
  ),
});

/**
 * Used twice, for the whole task and for each entry of file_settings, so an option added here
 * appears in both.
 */
const FILE_OPTIONS = {
  document_type: choice(AI_DOCUMENT_TYPES, '文档类型，默认 auto 自动判断'),
  rule_set: name('已保存规则集的标识或名称，见 list_morvek_saved_settings'),
  masking_mode: choice(AI_MASKING_MODES, '默认 pseudonym 假名；其余方式不可还原'),
  output_formats: list(
    choice(AI_OUTPUT_FORMATS, '输出格式'),
    AI_OUTPUT_FORMATS.length,
    '脱敏稿的格式，默认原格式与 Markdown',
  ),
  advanced: { ...ADVANCED, description: '进阶设置，仅在用户明确要求时填写' },
};

/**
 * startReview keeps this out of its request. It goes into the journal, and declaredModel takes the
 * model's name and version from it.
 */
const TASK_SUMMARY = {
  ...record({
    goals: list(choice(AI_COLLAB_TASK_PURPOSES, '目标'), AI_COLLAB_TASK_PURPOSES.length, '用户的任务目标'),
    perspective: choice(AI_COLLAB_PERSPECTIVES, '审查立场：甲方、乙方或中立'),
    output_kinds: list(
      choice(AI_COLLAB_DELIVERABLES, '成果'),
      AI_COLLAB_DELIVERABLES.length,
      '用户要求的成果类型',
    ),
    output_format: choice(RESULT_FORMATS, '用户要求的成果格式'),
    restoration_requested: flag('用户是否要求还原'),
    model_name: name('你的模型名称，不确定时省略'),
    model_version: name('你的模型版本，不确定时省略'),
  }),
  description: '任务概况，只写入本机诊断记录，不得包含文档内容、姓名或文件名',
};

/** The assistant reads all of this in each conversation, so nothing is told twice. */
function withoutDescriptions<Value>(value: Value): Value {
  // A replacer that returns undefined drops the key at any depth, so a parameter that was itself
  // called "description" would vanish too. The result is a copy, and FILE_OPTIONS keeps its texts.
  return JSON.parse(JSON.stringify(value, (key, item) => (key === 'description' ? undefined : item)));
}

/**
 * Nothing is required: a call without a path is valid and leaves the choice of file to the user.
 * Only an entry of file_settings must have source_path, which tells what file it is for.
 */
export const REDACTION_PARAMETERS = record({
  source_path: path('一份文件或一个文件夹的本机绝对路径；用户没有给出路径时省略，由用户在Tavrin中选择'),
  source_paths: list(path('绝对路径'), MOST_FILES, '多份文件或文件夹的绝对路径，与 source_path 二选一'),
  purpose: choice(AI_PURPOSES, '合同审查用 contract_review，其余用 general_analysis（默认）'),
  task_mode: choice(
    AI_TASK_MODES,
    'redact_only 仅脱敏并保存到本机，不交付给你；ai_process 脱敏后由你处理，暂不还原；ai_process_restore 处理后在本机还原（默认）',
  ),
  ...FILE_OPTIONS,
  unified_pseudonyms: flag('多份文件中的同一主体是否使用同一假名，多份文件时默认为 true'),
  batch_result_mode: choice(
    AI_BATCH_RESULT_MODES,
    'individual 逐份交付（默认）；combined 合并为一份，须统一假名',
  ),
  sanitized_output_dir: path('脱敏文件的保存文件夹，仅在用户指定时填写，须由用户在Tavrin批准'),
  restored_output_dir: path('还原文件的保存文件夹，仅在用户指定时填写，须由用户在Tavrin批准'),
  file_settings: list(
    record({ source_path: path('本批中一份文件的绝对路径'), ...withoutDescriptions(FILE_OPTIONS) }, [
      'source_path',
    ]),
    MOST_FILES,
    '个别文件的单独设置，各项含义与本任务的同名参数相同',
  ),
  task_summary: TASK_SUMMARY,
});

/**
 * The patterns come from the shared id forms, so a malformed id is refused before the application
 * is asked.
 */
export const JOB = id(JOB_ID, '任务编号 jobId');
export const ROUND = id(ROUND_ID, '审查轮次编号 roundId');
export const SLOT = id(SLOT_ID, '结果槽编号 slotId');
export const ARTIFACT = id(ARTIFACT_ID, '交换件编号 artifactId，省略时为当前交付的版本');
export const SOURCE_PATH = path('待还原文档的本机绝对路径');
export const RESULT_PATH = path('你已写好的成果文件的本机绝对路径');
export const RESTORED_FOLDER = path('还原文件的保存文件夹，仅在用户指定时填写');

/**
 * The maximum must stay below CALL_MS in tools.ts: of its 55 seconds, a wait of 45 leaves 10 for
 * the other requests of the call.
 */
export const WAIT_SECONDS = {
  type: 'integer',
  minimum: 0,
  maximum: 45,
  description: '最多等待的秒数，0 至 45；省略时等待到有进展或约 45 秒',
};

/**
 * Leaving one out has a meaning: withSlot then keeps what was chosen for the earlier slot of the
 * same document, if there is one.
 */
export const RESULT_CHOICE = {
  output_format: choice(RESULT_FORMATS, '成果格式，省略时与脱敏稿相同'),
  result_kind: choice(
    RESULT_KINDS,
    'reviewed_document 为在原稿上修改的返回稿；derived_report 为另写的报告，PDF、图片与综合报告只能用它',
  ),
};

export const SUBMISSION = {
  job_id: JOB,
  round_id: ROUND,
  slot_id: SLOT,
  suggested_name: name('成果文件名，须与成果格式的扩展名一致，不得包含姓名等敏感信息'),
};

/**
 * Capital letters are refused, not converted.
 */
export const SHA256 = {
  type: 'string',
  pattern: '^[0-9a-f]{64}$',
  description: '成果文件的 SHA-256（小写十六进制），可省略',
};
