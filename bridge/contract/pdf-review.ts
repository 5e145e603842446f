export interface PdfReviewRequests {
  'pdf-review:region-amounts'(request: unknown): unknown;
  'pdf-review:cancel-region-amounts'(request: unknown): unknown;
}
