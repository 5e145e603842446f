export interface DesensitizationRequests {
  'desensitization:select-files'(): unknown;
  'desensitization:select-folder'(): unknown;
  'desensitization:scan-dropped-folder'(request: unknown): unknown;
  'desensitization:create-folder-output'(request: unknown): unknown;
  'desensitization:validate-folder-source'(request: unknown): unknown;
  'desensitization:resolve-folder-output-path'(request: unknown): unknown;
  'desensitization:write-folder-manifest'(request: unknown): unknown;
  'desensitization:select-output-dir'(): unknown;
  'desensitization:select-save-path'(request: unknown): unknown;
  'desensitization:unlock-source'(request: unknown): unknown;
  'desensitization:get-resource-diagnostics'(): unknown;
  'desensitization:get-markdown-export-stats'(): unknown;
  'desensitization:read-file'(request: unknown): unknown;
  'desensitization:process-files'(request: unknown): unknown;
  'desensitization:save-file'(request: unknown): unknown;
  'desensitization:get-markdown-draft-result'(request: unknown): unknown;
  'desensitization:save-markdown-draft'(request: unknown): unknown;
  'desensitization:save-report'(request: unknown): unknown;
  'desensitization:open-output-dir'(request: unknown): unknown;
  'desensitization:get-default-output-dir'(): unknown;
  'desensitization:process-file-main'(request: unknown): unknown;
  'desensitization:detect-only'(request: unknown): unknown;
  'desensitization:pause-seals'(request: unknown): unknown;
  'desensitization:recognize-docx-images'(request: unknown): unknown;
  'desensitization:cancel'(request: unknown): unknown;
  'desensitization:update-runtime-rules'(request: unknown): unknown;
  'desensitization:cleanup-paths'(request: unknown): unknown;
  'desensitization:detect-route-only'(request: unknown): unknown;
  'desensitization:apply'(request: unknown): unknown;
  'desensitization:get-apply-result'(request: unknown): unknown;
  'desensitization:generate-reports'(request: unknown): unknown;
}

export interface DesensitizationEvents {
  'desensitization:progress': unknown;
  'desensitization:page-processed': unknown;
}
