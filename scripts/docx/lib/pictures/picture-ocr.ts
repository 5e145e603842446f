/*
 * Starts the text recognition for pictures on first demand and hands the same engine to later
 * callers. A start checks the model folder, then its files, then loads the program and creates the
 * engine; the first step that fails records its reason, logs a warning and yields null instead of
 * throwing.
 */
import { missingOcrModelFiles } from '#main/base/ocr-models.ts';
import type { OnnxOcrEngine } from '#scripts/ocr/lib/onnx/engine.ts';
import { logInfo, logWarning } from '../progress.ts';

export type OcrEngine = Pick<OnnxOcrEngine, 'recognizeImage'>;

/** Makes the engine from a folder with the models. Loading the program behind it and starting it are apart. */
export type OcrEngineLoader = () => Promise<(modelFolder: string) => Promise<OcrEngine>>;

export type OcrUnavailableReason =
  'OFFLINE_MODEL_DIR_MISSING' | 'OFFLINE_MODELS_INCOMPLETE' | 'ONNX_IMPORT_FAILED' | 'ONNX_INIT_FAILED';

/** The engine of one run: made when the first picture needs it, and never tried again after a failure. */
export class PictureOcr {
  /**
   * Null means only that no start has failed; it is also null before the first call of engine().
   */
  reason: OcrUnavailableReason | null = null;
  readonly #modelFolder: string | undefined;
  readonly #loadEngine: OcrEngineLoader;
  #engine: OcrEngine | null = null;

  constructor(modelFolder: string | undefined, loadEngine: OcrEngineLoader) {
    this.#modelFolder = modelFolder;
    this.#loadEngine = loadEngine;
  }

  async engine(): Promise<OcrEngine | null> {
    // Both fields stay null until a start settles, so calls are to be awaited one after another.
    if (!this.#engine && !this.reason) this.#engine = await this.#start();
    return this.#engine;
  }

  async #start(): Promise<OcrEngine | null> {
    const folder = this.#modelFolder;
    if (!folder) {
      return this.#giveUp(
        'OFFLINE_MODEL_DIR_MISSING',
        '--model-dir is required (ONNX models det/rec/cls.onnx + charset.txt); skip DOCX image OCR.',
      );
    }
    const missing = missingOcrModelFiles(folder);
    if (missing.length > 0) {
      return this.#giveUp('OFFLINE_MODELS_INCOMPLETE', `missing in ${folder}: ${missing.join(', ')}`);
    }
    // Declared outside the try so that failures of loading and of creating reach separate catches,
    // each with its own reason.
    let createEngine: Awaited<ReturnType<OcrEngineLoader>>;
    try {
      createEngine = await this.#loadEngine();
    } catch (error) {
      return this.#giveUp('ONNX_IMPORT_FAILED', String(error));
    }
    try {
      // Awaited inside the try: returned as a bare promise, a rejection would slip past the catch
      // and leave the reason unset.
      const engine = await createEngine(folder);
      logInfo(`DOCX image OCR ONNX models: ${folder}`);
      return engine;
    } catch (error) {
      return this.#giveUp('ONNX_INIT_FAILED', String(error));
    }
  }

  /**
   * Setting the reason is what bars any later start.
   */
  #giveUp(reason: OcrUnavailableReason, detail: string): null {
    this.reason = reason;
    logWarning(`Offline OCR: ${detail}`);
    return null;
  }
}
