/** What the adapter offers the outside assistants, in the order in which they see it. */
export const MCP_TOOL_NAMES = [
  'start_morvek_redaction',
  'start_morvek_redaction_for_user_manual_review',
  'start_morvek_restoration',
  'check_document_delivery',
  'receive_sanitized_document',
  'submit_reviewed_document',
  'submit_workspace_result',
  'check_restore_completion',
  'resume_morvek_task',
  'get_morvek_capabilities',
  'list_morvek_saved_settings',
  'open_morvek_restore',
  'continue_current_document_review',
] as const;

export type McpToolName = (typeof MCP_TOOL_NAMES)[number];

/** What the adapter in turn may ask of the local gateway. */
export const GATEWAY_METHODS = [
  'gateway_ping',
  'get_configuration_catalog',
  'start_secure_review',
  'resume_secure_review',
  'start_local_restore',
  'get_review_status',
  'wait_review_delivery',
  'get_sanitized_artifact',
  'allocate_result_slot',
  'submit_pseudonymized_result',
  'request_local_restore',
  'continue_review',
  'get_completion_status',
  'wait_restore_completion',
] as const;

export type GatewayMethod = (typeof GATEWAY_METHODS)[number];
