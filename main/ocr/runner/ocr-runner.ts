/*
 * Decides in which order the ways of reading an image are tried, and when to move on to the next.
 * `recognizeImage` and `recognizeImagesBatch` go through an optional dispatch, which gets the
 * built-in engine as a callback. That engine first asks whether machine and installation can read
 * at all, then tries the daemon, then goes on to a process per image or to the completion of the
 * batch. A failed daemon call comes back as `undefined` and so doesn't fail the request, while a
 * cancellation goes to the caller. The recognition calls share one setup and one daemon.
 */
import { basename } from 'node:path';
import type { OcrAvailability, OcrDaemonStatus, OcrDiagnostic } from '#bridge/contract/ocr.ts';
import { collectOcrResourceFacts, evaluateOcrResourceGate } from '../engines/resource-tiers.ts';
import { failedOcrResult, type OcrImageResult, type OcrRecognizeOptions } from '../ocr-result.ts';
import { OcrDaemonClient } from './daemon-client.ts';
import { canLoadAnyEngine, collectDiagnosticInfo } from './diagnostics.ts';
import { rethrowCancellation, throwIfOcrAborted } from './ocr-abort.ts';
import { FIRST_TRY_OCR_MS } from './ocr-timeout.ts';
import { isUsableResult, resourceGateFailureResult } from './result-checks.ts';
import {
  daemonProgram,
  fallbackProgram,
  mainProgram,
  type OcrProgram,
  type OcrSetup,
} from './runner-setup.ts';
import { runOcrOnce, wantsCharBoxes } from './script-run.ts';

/**
 * The cap takes over at seven images: six give 1,080,000 ms, seven would give 1,260,000 and get
 * 1,200,000.
 */
const DAEMON_MS_PER_IMAGE = 180_000;
const DAEMON_MAX_MS = 1_200_000;
const UNAVAILABLE_CODE = 'OCR_RUNTIME_UNAVAILABLE';

/** Chooses the engine for a list of images; `recognizeWithCpu` is the built-in one. */
export type OcrDispatch = (
  imagePaths: string[],
  options: OcrRecognizeOptions,
  recognizeWithCpu: () => Promise<OcrImageResult[]>,
) => Promise<OcrImageResult[]>;

export type OcrRuntimeInfo = Pick<
  OcrSetup,
  'pythonPath' | 'scriptPath' | 'modelDir' | 'cpuFallbackPythonPath'
>;

/** Reads images with the daemon where it can, else with a process of their own, else with the fallback. */
export class OcrRunner {
  readonly #setup: OcrSetup;
  readonly #dispatch: OcrDispatch | null;
  readonly #daemon: OcrDaemonClient;
  /**
   * The engine check that is under way or has passed, shared by callers that ask at the same time.
   * `#tryEngines` clears it on failure, so a failed check isn't remembered.
   */
  #availability: Promise<boolean> | undefined;

  /** Without a dispatch the built-in engine is the only one. */
  constructor(setup: OcrSetup, dispatch: OcrDispatch | null) {
    this.#setup = setup;
    this.#dispatch = dispatch;
    this.#daemon = new OcrDaemonClient(daemonProgram(setup));
  }

  /** With the engine that the user chose. */
  async recognizeImage(imagePath: string, options: OcrRecognizeOptions = {}): Promise<OcrImageResult> {
    if (!this.#dispatch) return this.recognizeImageCpu(imagePath, options);
    // The dispatch deals in lists, so the one result is wrapped here and taken out again below.
    const withCpu = async () => [await this.recognizeImageCpu(imagePath, options)];
    return (await this.#dispatch([imagePath], options, withCpu))[0];
  }

  /** Several images in one call, with the engine that the user chose. */
  recognizeImagesBatch(imagePaths: string[], options: OcrRecognizeOptions = {}): Promise<OcrImageResult[]> {
    const withCpu = () => this.recognizeImagesBatchCpu(imagePaths, options);
    return this.#dispatch ? this.#dispatch(imagePaths, options, withCpu) : withCpu();
  }

  /** Always with the built-in engine. */
  async recognizeImages(
    imagePaths: readonly string[],
    options: OcrRecognizeOptions = {},
  ): Promise<OcrImageResult[]> {
    // A missing, zero, NaN or negative concurrency gives 1, and 2.7 gives 2. Five images with a
    // size of 2 run as 2, 2 and 1, each group starting when the one before has ended. The results
    // keep the order of the paths, but one rejection rejects the whole call.
    const size = Math.max(1, Math.floor(options.concurrency || 1));
    const results: OcrImageResult[] = [];
    for (let start = 0; start < imagePaths.length; start += size) {
      const group = imagePaths.slice(start, start + size);
      results.push(...(await Promise.all(group.map((path) => this.recognizeImageCpu(path, options)))));
    }
    return results;
  }

  /**
   * Tries the daemon, a process of the main script and the fallback in turn. Each attempt gets the
   * full time limit and not a share of it: without `timeoutMs` that is 60 s for the daemon and 120
   * s for each process, so about 300 s at worst besides the warm-up.
   */
  async recognizeImageCpu(imagePath: string, options: OcrRecognizeOptions = {}): Promise<OcrImageResult> {
    const { cancelSignal } = options;
    throwIfOcrAborted(cancelSignal);
    const refused = this.#refuse([imagePath]);
    if (refused) return refused[0];
    // The daemon call takes no progress listener, so a caller that wants progress goes straight to
    // a process, whose stderr lines carry it.
    if (!options.onProgress) {
      const answer = await this.#tryDaemon([imagePath], options);
      if (answer && isUsableResult(answer[0])) return answer[0];
    }
    let poor: OcrImageResult | undefined;
    let failure: unknown;
    try {
      const result = await this.#runOnce(mainProgram(this.#setup), imagePath, options);
      if (isUsableResult(result)) return result;
      poor = result;
    } catch (error) {
      rethrowCancellation(error, cancelSignal);
      failure = error;
    }
    // Reached after a throw and after an unusable result alike. The fallback's result is returned
    // without the usability check, since nothing is left to try after it.
    const fallback = fallbackProgram(this.#setup);
    try {
      if (fallback) return await this.#runOnce(fallback, imagePath, options);
    } catch (error) {
      // What the main engine said tells more than the fallback's failure.
      rethrowCancellation(error, cancelSignal);
    }
    // A poor result is preferred to an exception. `failure` is set only when the main script
    // threw, and then `poor` is unset.
    if (poor) return poor;
    throw failure;
  }

  /** The built-in engine behind `recognizeImagesBatch`. */
  async recognizeImagesBatchCpu(
    imagePaths: readonly string[],
    options: OcrRecognizeOptions = {},
  ): Promise<OcrImageResult[]> {
    throwIfOcrAborted(options.cancelSignal);
    if (imagePaths.length === 0) return [];
    const refused = this.#refuse(imagePaths);
    if (refused) return refused;
    const daemonMs = Math.min(DAEMON_MAX_MS, DAEMON_MS_PER_IMAGE * imagePaths.length);
    // Without this limit `#tryDaemon` would give the whole batch its default of 60 s. The
    // completion below gets the caller's own options, so the derived limit stays with the daemon.
    const read = await this.#tryDaemon(imagePaths, { ...options, timeoutMs: options.timeoutMs ?? daemonMs });
    const { completeBatch } = await import('./batch-run.ts');
    return completeBatch(this.#setup, imagePaths, read, options);
  }

  startDaemon(): Promise<void> {
    return this.#setup.packagedOcrUnavailable ? Promise.resolve() : this.#daemon.start();
  }

  stopDaemon(): Promise<void> {
    return this.#daemon.stop();
  }

  getDaemonStatus(): OcrDaemonStatus {
    return this.#daemon.status();
  }

  waitForDaemonWarmup(signal?: AbortSignal): Promise<void> {
    return this.#daemon.waitForStart(signal);
  }

  getRuntimeInfo(): OcrRuntimeInfo {
    const { pythonPath, scriptPath, modelDir, cpuFallbackPythonPath } = this.#setup;
    return { pythonPath, scriptPath, modelDir, cpuFallbackPythonPath };
  }

  getCacheVersionId(): string {
    return basename(this.#setup.scriptPath);
  }

  collectDiagnosticInfo(reason: string, stderr?: string): Promise<OcrDiagnostic> {
    return collectDiagnosticInfo(this.#setup, reason, stderr);
  }

  /** Asked before each picture, and found out once: an engine that has loaded in this run is there. */
  async checkAvailability(cancelSignal?: AbortSignal): Promise<boolean> {
    await this.waitForDaemonWarmup(cancelSignal);
    if (this.#daemon.isReady) return true;
    // The check takes no cancel signal, as several callers may wait for it; the signal serves only
    // the wait for the warm-up.
    this.#availability ??= this.#tryEngines();
    return this.#availability;
  }

  async checkAvailabilityWithDiagnostic(): Promise<OcrAvailability> {
    if (await this.checkAvailability().catch(() => false)) return { available: true };
    const diagnosticSummary = await this.collectDiagnosticInfo('health_check_failed').then(
      ({ summary }) => summary,
      () => 'OCR 诊断信息暂时无法收集，请稍后重试。',
    );
    return { available: false, diagnosticSummary };
  }

  /** Whether the built-in engine is there, and this machine strong enough for it. */
  canRecognize(): boolean {
    return this.#refuse(['']) === undefined;
  }

  /** Failures for all images when this machine or this installation can't read any. */
  #refuse(imagePaths: readonly string[]): OcrImageResult[] | undefined {
    const gate = evaluateOcrResourceGate(collectOcrResourceFacts());
    if (gate.mode === 'text-layer-only')
      return imagePaths.map((path) => resourceGateFailureResult(path, gate));
    const reason = this.#setup.packagedOcrUnavailable;
    if (!reason) return undefined;
    return imagePaths.map((path) =>
      failedOcrResult(path, `[${UNAVAILABLE_CODE}] ${reason}`, UNAVAILABLE_CODE),
    );
  }

  /** Nothing when the images must go another way. */
  async #tryDaemon(
    imagePaths: readonly string[],
    options: OcrRecognizeOptions,
  ): Promise<OcrImageResult[] | undefined> {
    const { lang, timeoutMs = FIRST_TRY_OCR_MS, cancelSignal } = options;
    // The daemon call has no parameter for a language, so any other than `ch` needs a process,
    // which gets `--lang`.
    if (lang && lang !== 'ch') return undefined;
    await this.waitForDaemonWarmup(cancelSignal);
    if (!this.#daemon.isReady) return undefined;
    try {
      const charBoxes = wantsCharBoxes(this.#setup.scriptPath, options);
      return await this.#daemon.recognize(imagePaths, timeoutMs, charBoxes, cancelSignal);
    } catch (error) {
      rethrowCancellation(error, cancelSignal);
      // From here the caller sees no difference between a failed daemon and one that isn't ready,
      // and goes on to the next way.
      this.#daemon.retireIfReady();
      return undefined;
    }
  }

  #runOnce(program: OcrProgram, imagePath: string, options: OcrRecognizeOptions): Promise<OcrImageResult> {
    return runOcrOnce(program, imagePath, options, (reason, stderr) => this.#reportAside(reason, stderr));
  }

  async #tryEngines(): Promise<boolean> {
    // Stays false when `canLoadAnyEngine` throws too, so the `finally` block treats an error and a
    // plain no alike.
    let isThere = false;
    try {
      isThere = await canLoadAnyEngine(this.#setup);
      return isThere;
    } finally {
      if (!isThere) {
        // The next picture tries again.
        this.#availability = undefined;
        this.#reportAside('check_availability_all_failed');
      }
    }
  }

  /** The caller has its own failure to tell, and doesn't wait for the report. */
  #reportAside(reason: string, stderr?: string): void {
    this.collectDiagnosticInfo(reason, stderr).catch(() => {});
  }
}
