import type { OcrComponentFailure } from '#bridge/contract/ocr-components.ts';

export type FailureAdvice = Pick<OcrComponentFailure, 'offlineGuide' | 'suggestedAction' | 'failedStep'>;

export function failure(errorCode: string, message: string, advice?: FailureAdvice): OcrComponentFailure {
  return { ok: false, errorCode, message, ...advice };
}

/** Carries the answer for the user up from the step of an install that knows what went wrong. */
export class InstallFailure extends Error {
  override readonly name: string = 'InstallFailure';
  readonly failure: OcrComponentFailure;

  constructor(errorCode: string, message: string, advice?: FailureAdvice) {
    super(message);
    this.failure = failure(errorCode, message, advice);
  }
}

export class BootstrapFailure extends InstallFailure {
  override readonly name = 'BootstrapFailure';
}
