export interface McpConnectorRequests {
  'mcp-connectors:retry'(): unknown;
  'mcp-connectors:get-status'(): unknown;
  'mcp-connectors:update-automation'(request: unknown): unknown;
  'mcp-connectors:choose-folder'(request: { kind: string }): unknown;
  'mcp-connectors:copy-setup'(request: { id: string }): unknown;
  'mcp-connectors:open'(request: { id: string }): unknown;
}
