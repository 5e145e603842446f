import type { DetectionEvents, DetectionRequests } from './detection.ts';
import type { ExportRequests } from './export.ts';

export interface DesensitizationRequests extends DetectionRequests, ExportRequests {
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
  'desensitization:read-file'(request: unknown): unknown;
  'desensitization:process-files'(request: unknown): unknown;
  'desensitization:open-output-dir'(request: unknown): unknown;
  'desensitization:get-default-output-dir'(): unknown;
  'desensitization:generate-reports'(request: unknown): unknown;
}

export interface DesensitizationEvents extends DetectionEvents {}
