// What the assistants are told of the tools. The texts steer them: they see nothing else of how the work goes on.
import type { McpToolName } from '#shared/aicollab/tool-names.ts';
import {
  ARTIFACT,
  JOB,
  type ObjectSchema,
  REDACTION_PARAMETERS,
  RESTORED_FOLDER,
  RESULT_CHOICE,
  RESULT_PATH,
  ROUND,
  record,
  SHA256,
  SLOT,
  SOURCE_PATH,
  SUBMISSION,
  WAIT_SECONDS,
} from './tool-parameters.ts';

/**
 * Holds the texts and argument schemas that a client is shown, with no logic of its own.
 * openToolbox joins each entry with its tool name, server.ts turns isReadOnly into a hint for the
 * client, and checkedArguments compiles the same inputSchema to check the calls. A change to a
 * schema therefore alters both what assistants are told and what is accepted. GUIDE goes out as
 * the server's instructions and gives the order of calls across the tools, while each description
 * covers one tool and often names the one to call next.
 */
export interface ToolDefinition {
  title: string;
  /**
   * Other tools, parameters and answer fields are named here as plain text, which the type checker
   * does not follow: renaming one means searching these strings as well.
   */
  description: string;
  /**
   * Property names must be in snake_case. checkedArguments turns every given key into that form
   * before it validates, so a property declared as waitSeconds could never match: the client's key
   * would arrive as wait_seconds and be refused. The operation then receives it as waitSeconds.
   */
  inputSchema: ObjectSchema;
  /** It changes nothing, so that a client may call it without asking. */
  isReadOnly?: true;
}

/**
 * Sent before the first tool is used. The field names in it have to match what the operations
 * return, such as slotPath from withSlot and the userMessage and instructions that server.ts
 * places first in an answer.
 */
export const GUIDE = `Tavrin在用户本机把文档脱敏，只把用户授权的假名稿交给你；原文、密码和假名对照表始终留在本机。
流程：start_morvek_redaction（用户要求先人工审查时用 start_morvek_redaction_for_user_manual_review）→ 提示用户在Tavrin授权 → 反复调用 check_document_delivery 直到交付 → receive_sanitized_document 领取假名稿和结果槽 → 按路径读取假名稿，完成用户的要求，把成果写入 slotPath → submit_reviewed_document → 需要还原时反复调用 check_restore_completion。
多份文档要写进同一份成果（对比、综述、时间线）时，用 source_paths 作为一批交付，再用批次的 jobId 和 result_kind=derived_report 领取。分开交付的任务各有自己的假名，同一个假名可能指不同的人，不得混写。
规则：只传本机路径，不要自行读取或转述原文；假名（如【姓名001】）须原样保留；结果中的 userMessage 请用中文完整转述给用户，并遵照 instructions；不要索取还原密码，也不要读取还原后的文件。`;

/**
 * The Record type demands an entry for each tool name, as it does for OPERATIONS, so a new tool
 * needs both. The order in which clients see the tools comes from MCP_TOOL_NAMES, not from here.
 * `required` covers only what a schema can say by itself; that source_path and source_paths
 * exclude each other is checked in startReview.
 */
export const TOOL_DEFINITIONS: Record<McpToolName, ToolDefinition> = {
  start_morvek_redaction: {
    title: '开始脱敏（自动）',
    description:
      '把本机文档交给Tavrin自动脱敏，完成后向你交付假名稿。只传路径，不传内容。任务建立后须由用户在Tavrin授权，再用返回的 jobId 调用 check_document_delivery。',
    inputSchema: REDACTION_PARAMETERS,
  },
  start_morvek_redaction_for_user_manual_review: {
    title: '开始脱敏（用户先人工复核）',
    description:
      '与 start_morvek_redaction 相同，但用户先在Tavrin逐项复核并导出，之后才交付。仅在用户要求亲自审查脱敏结果，或需要保留页眉页脚、批注时使用。',
    inputSchema: REDACTION_PARAMETERS,
  },
  start_morvek_restoration: {
    title: '还原文档',
    description:
      '请Tavrin在本机把文档中的假名还原为原文。还原本次任务的成果时传原 job_id 和 round_id；还原其他带假名的文档时只传 source_path。之后调用 check_restore_completion。还原后的文件只给用户，不得读取。',
    inputSchema: record({
      job_id: JOB,
      round_id: ROUND,
      source_path: SOURCE_PATH,
      restored_output_dir: RESTORED_FOLDER,
    }),
  },
  check_document_delivery: {
    title: '等待脱敏稿交付',
    description:
      '等待任务有进展并返回当前状态。wait.retry 为 true 时请再次调用，等待用户授权或人工复核可能需要数分钟；为 false 或已交付时停止。批量任务的各份文件列在 documents。',
    inputSchema: record({ job_id: JOB, wait_seconds: WAIT_SECONDS }, ['job_id']),
    isReadOnly: true,
  },
  receive_sanitized_document: {
    title: '领取脱敏稿',
    description:
      '领取已交付的假名稿（exchangePath）和写入成果的结果槽（slotPath）。批量任务请逐份领取：传该文件自己的 jobId；要写一份综合报告时，传批次的 jobId 和 result_kind=derived_report。尚未提交时想改换格式或用途，传 replace_slot_id。',
    inputSchema: record({ job_id: JOB, artifact_id: ARTIFACT, ...RESULT_CHOICE, replace_slot_id: SLOT }, [
      'job_id',
    ]),
  },
  submit_reviewed_document: {
    title: '提交成果',
    description: '成果已写入 slotPath 后调用。Tavrin会校验并保存，并按用户的授权在本机还原。',
    inputSchema: record({ ...SUBMISSION, sha256: SHA256 }, ['job_id', 'round_id', 'slot_id']),
  },
  submit_workspace_result: {
    title: '提交工作区中的成果',
    description:
      '无法直接写入 slotPath 时使用：把你工作区里的成果文件复制到结果槽并提交。文件不超过 20 MB，格式须与结果槽一致。',
    inputSchema: record({ ...SUBMISSION, result_path: RESULT_PATH }, [
      'job_id',
      'round_id',
      'slot_id',
      'result_path',
    ]),
  },
  check_restore_completion: {
    title: '等待还原完成',
    description:
      '等待本机还原结束。wait.retry 为 true 时请再次调用。用户可能需要在Tavrin输入密码，不要代为索取。',
    inputSchema: record({ job_id: JOB, round_id: ROUND, wait_seconds: WAIT_SECONDS }, ['job_id']),
    isReadOnly: true,
  },
  resume_morvek_task: {
    title: '接续先前的任务',
    description:
      '在新对话中接续以前已交付的任务，须由用户在Tavrin重新授权。省略 job_id 时接续最近的一个。之后调用 check_document_delivery。',
    inputSchema: record({ job_id: JOB }),
  },
  get_morvek_capabilities: {
    title: '查看能力与状态',
    description: '返回Tavrin是否正在运行、识别引擎是否就绪，以及支持的格式和上限。',
    inputSchema: record({}),
    isReadOnly: true,
  },
  list_morvek_saved_settings: {
    title: '查看已保存的设置',
    description:
      '列出用户保存的配置方案和规则集，供 profile 和 rule_set 使用。用户自建的设置，在用户授权本对话的任务之后才提供名称与标识，此前只提供数量。',
    inputSchema: record({}),
    isReadOnly: true,
  },
  open_morvek_restore: {
    title: '打开本机还原',
    description:
      '成果已通过校验、尚未还原时，请Tavrin打开本机还原（nextAction 为 open_morvek_restore，或还原中断后用户要求重试时使用）。之后调用 check_restore_completion。',
    inputSchema: record({ job_id: JOB, round_id: ROUND }, ['job_id', 'round_id']),
  },
  continue_current_document_review: {
    title: '继续审查当前文档',
    description: '在上一轮成果的基础上开始新一轮审查，返回最新的假名稿和新的结果槽。',
    inputSchema: record({ job_id: JOB, ...RESULT_CHOICE }, ['job_id']),
  },
};
