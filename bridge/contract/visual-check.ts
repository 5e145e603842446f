export interface VisualCheckRequests {
  'visual-check:matrix:get'(request: unknown): unknown;
  'visual-check:cancel-type'(request: unknown): unknown;
  'visual-check:retry'(request: unknown): unknown;
}
