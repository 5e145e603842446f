export interface OcrRequests {
  'ocr:health-check'(): unknown;
  'ocr:collect-diagnostic'(request: unknown): unknown;
  'ocr:daemon-status'(): unknown;
  'ocr:daemon-warmup'(): unknown;
  'ocr:engine:get'(): unknown;
  'ocr:engine:set'(request: unknown): unknown;
  'ocr:engine:detect'(request: unknown): unknown;
  'ocr:quality:get'(): unknown;
  'ocr:quality:set'(request: unknown): unknown;
  'ocr:engine-override:get'(): unknown;
  'ocr:engine-override:set'(request: unknown): unknown;
  'ocr:component:list'(): unknown;
  'ocr:component:download'(request: unknown): unknown;
  'ocr:component:cancel'(request: unknown): unknown;
  'ocr:component:import-offline'(request: unknown): unknown;
  'ocr:component:uninstall'(request: unknown): unknown;
  'ocr:component:root:get'(): unknown;
  'ocr:component:root:choose'(): unknown;
  'ocr:component:root:reset'(): unknown;
  'ocr:resource-status'(request?: unknown): unknown;
  'ocr:set-resource-tier'(request: unknown): unknown;
  'ocr:extension-package-transition'(request: unknown): unknown;
}

export interface OcrEvents {
  'ocr:component:progress': unknown;
}
