// What the roads need of the detectors of faces and QR codes. Boxes are in pixels of the picture.
import type { Rect } from '#shared/geometry/boxes.ts';

export interface FaceBox extends Rect {
  confidence: number;
}

export interface FaceDetector {
  detect(image: Uint8Array): Promise<FaceBox[]>;
}

export interface QrCodeBox extends Rect {
  confidenceTier?: string;
}

export interface QrCodeDetector {
  isAvailable(): boolean;
  detect(image: Uint8Array): Promise<QrCodeBox[]>;
}
