import type {
  AiJobIndexStatus,
  McpAutomationSettings,
  McpConnectorSnapshot,
} from '#shared/aicollab/connectors.ts';
import type { Failure } from './envelope.ts';

export interface McpConnectorStatus extends McpConnectorSnapshot {
  /** While the service is ready and the stored jobs need attention. */
  taskStorage?: AiJobIndexStatus;
}

export type McpSettingsAnswer =
  | { success: true; settings: McpAutomationSettings }
  | Failure
  | { success: false; canceled: true; error?: undefined };

/** Other windows than the main one get no status. */
export interface McpConnectorRequests {
  'mcp-connectors:retry'(): McpConnectorStatus | undefined;
  'mcp-connectors:get-status'(): McpConnectorStatus | undefined;
  'mcp-connectors:update-automation'(request: {
    sanitizedOutputDir?: string;
    restoredOutputDir?: string;
    shareRestorePassword?: boolean;
  }): McpSettingsAnswer;
  'mcp-connectors:choose-folder'(request: { kind: string }): McpSettingsAnswer;
  'mcp-connectors:copy-setup'(request: {
    id: string;
  }): { success: true; snapshot: McpConnectorSnapshot } | Failure;
  'mcp-connectors:open'(request: { id: string }): { success: true } | Failure;
}
