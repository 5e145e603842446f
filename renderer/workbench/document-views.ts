// The view of each kind. It stands apart from the other entries, so that the first screen needn't wait for the views.

import type { Component } from 'vue';
import ReviewModeContainer from '#renderer/views/document-review/ReviewModeContainer.vue';
import ImageReview from '#renderer/views/image-review/ImageReview.vue';
import PdfReviewContainer from '#renderer/views/pdf-review/PdfReviewContainer.vue';
import ExcelReviewView from '#renderer/views/sheet-review/ExcelReviewView.vue';
import type { ReviewableKind } from './documents/batch-item.ts';

export const DOCUMENT_VIEWS: Readonly<Record<ReviewableKind, Component>> = {
  docx: ReviewModeContainer,
  markdown: ReviewModeContainer,
  pdf: PdfReviewContainer,
  image: ImageReview,
  excel: ExcelReviewView,
};
