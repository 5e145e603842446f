import { environment } from '#platform/environment.ts';
import { VisualCheckRegistry } from './checks/visual-check-registry.ts';
import { FaceDetector } from './models/face-detector.ts';
import { SignatureSealDetector } from './models/signature-seal-detector.ts';
import { QrCodeDetector } from './qr-code-detector.ts';
import { SealDetector } from './seals/seal-detector.ts';

/**
 * The detectors hold nothing of a document, so all tasks share them and each model is loaded once, on first use.
 * What belongs to one task is its `SealCheckTask` and its numbering of signatures.
 */
export interface VisualServices {
  faceDetector: FaceDetector;
  signatureDetector: SignatureSealDetector;
  qrCodeDetector: QrCodeDetector;
  sealDetector: SealDetector;
  checks: VisualCheckRegistry;
}

export function createVisualServices(): VisualServices {
  return {
    faceDetector: new FaceDetector(),
    signatureDetector: new SignatureSealDetector(),
    qrCodeDetector: new QrCodeDetector(),
    sealDetector: new SealDetector(),
    checks: new VisualCheckRegistry(),
  };
}

/** Otherwise seals are found by the rules of `SealDetector`. */
export function isSealModelActive({
  signatureDetector,
}: {
  signatureDetector: Pick<SignatureSealDetector, 'isAvailable'>;
}): boolean {
  return environment.MORVEK_SEAL_RULES !== '1' && signatureDetector.isAvailable();
}
