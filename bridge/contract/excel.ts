export interface ExcelRequests {
  'excel:cancel-operation'(request: unknown): unknown;
  'excel:operation-status'(request: unknown): unknown;
  'excel:recover'(request: unknown): unknown;
  'excel:read-cells'(request: unknown): unknown;
  'excel:search'(request: unknown): unknown;
  'excel:audit'(request: unknown): unknown;
  'excel:import'(request: unknown): unknown;
  'excel:release'(request: unknown): unknown;
  'excel:detect'(request: unknown): unknown;
  'excel:recognition-ui-timing'(request: unknown): unknown;
  'excel:cancel-detection'(request: unknown): unknown;
  'excel:formula-plan'(request: unknown): unknown;
  'excel:export'(request: unknown): unknown;
  'excel:save-workspace'(request: unknown): unknown;
  'excel:open-workspace'(request: unknown): unknown;
}

export interface ExcelEvents {
  'excel:operation-progress': unknown;
  'excel:recognition-progress': unknown;
}
