import type { Rect } from '../geometry/boxes.ts';

export type RegionAmountReason = 'format' | 'confidence' | 'boundary' | 'geometry' | 'conflict';

export interface RegionAmountCandidate {
  key: string;
  text: string;
  /** In points of the page. */
  bbox: Rect;
  confidence: number;
  /** Text of the page, a stored OCR line, or OCR of a fresh crop. */
  source: 'native' | 'cache' | 'crop';
  /** True when the match starts and ends exactly on character boxes. */
  precise: boolean;
  /** Why the user has to confirm it. */
  reason?: RegionAmountReason;
}
