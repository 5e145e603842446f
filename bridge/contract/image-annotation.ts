import type { Rect } from '#shared/geometry/boxes.ts';
import type { Failure } from './envelope.ts';

export interface AnnotatedBox extends Rect {
  id?: string;
  text?: string;
  shape?: string;
  type?: string;
  confidence?: number;
  source?: string;
}

export interface ImageAnnotationRequests {
  'image:save-annotations'(request: {
    imagePath: string;
    bboxes: AnnotatedBox[];
  }): { success: true; path: string; entityCount: number } | Failure;
  'image:export-labels'(request: {
    imagePath: string;
    imageWidth: number;
    imageHeight: number;
    bboxes: AnnotatedBox[];
  }): { success: true; outputPath: string; entityCount: number } | Failure;
}
