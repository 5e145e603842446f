export interface ImageReviewRequests {
  'image-review:batch-search'(request: unknown): unknown;
  'image-review:get-ocr-page'(request: unknown): unknown;
  'image-review:ocr-region'(request: unknown): unknown;
  'image-review:clear-ocr-cache'(request?: unknown): unknown;
}
