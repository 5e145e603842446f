// Runs a batch on the chosen engine. An optional engine never fails a task: whenever it can't be used or believed,
// the built-in one reads the whole batch, and every result says why.
import {
  boundsOfPoints,
  centreYOf,
  cornersOf,
  holdsCentre,
  intersectionOf,
} from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { OcrEngineId, OcrQualityPlan } from '#shared/ocr/engines.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { OcrImageResult, OcrLine, OcrRecognizeOptions } from '../ocr-result.ts';
import { rethrowCancellation, unlessCancelled } from '../runner/ocr-abort.ts';
import { FIRST_TRY_OCR_MS } from '../runner/ocr-timeout.ts';
import { MineruChannelRejection, OcrCommandError } from './command-runner.ts';
import { type OcrEngineService, resolveActiveOcrQualityPlan } from './engine-service.ts';

const MINERU_MIN_CHARS_PER_MP = 8;
const MINERU_MIN_MP_FLOOR = 0.25;

interface Channel {
  run: 'runRapidOcrChannel' | 'runGlmOcrChannel' | 'runMinerUChannel';
  /** Whether so little text can't be right for an image with ink. */
  isTooLittle(
    result: OcrImageResult,
    imagePath: string,
    service: OcrEngineService,
  ): boolean | Promise<boolean>;
  guardText: string;
}

const CHANNELS: Partial<Record<OcrEngineId, Channel>> = {
  rapidocr_torch: {
    run: 'runRapidOcrChannel',
    isTooLittle: isEmpty,
    guardText:
      'GPU_ZERO_RESULTS: 页面有墨迹但 RapidOCR-torch 通道 0 框（复用 R14-658 守卫；R14-674），已回退 CPU 内置引擎',
  },
  glm_ocr: {
    run: 'runGlmOcrChannel',
    isTooLittle: isEmpty,
    guardText:
      'GLMOCR_ZERO_RESULTS: 页面有墨迹但 GLM-OCR 通道 0 框（复用 R14-658 守卫；R14-680），已回退 CPU 内置引擎',
  },
  mineru: {
    run: 'runMinerUChannel',
    isTooLittle: isSparse,
    guardText:
      'MINERU_LOW_QUALITY: 页面有墨迹但 MinerU 通道 0 条目或文本量低于面积阈值（R14-659 守卫），已回退 CPU 内置引擎',
  },
};

export async function dispatchOcrEngineBatch(
  service: OcrEngineService,
  imagePaths: string[],
  { timeoutMs = FIRST_TRY_OCR_MS, charBoxes = true, cancelSignal }: OcrRecognizeOptions,
  recognizeWithCpu: () => Promise<OcrImageResult[]>,
): Promise<OcrImageResult[]> {
  if (imagePaths.length === 0) return recognizeWithCpu();
  const { engine, correctedFrom, reasonCode, message } = await unlessCancelled(
    service.resolveDispatchEngine(),
    cancelSignal,
  );
  const fallBack = async (from: OcrEngineId, reason: string) => {
    const engineFallback = service.recordEngineFallback(from, reason);
    return annotate(await recognizeWithCpu(), 'cpu_paddle', null).map((result) => ({
      ...result,
      engineFallback,
    }));
  };
  if (correctedFrom)
    return fallBack(correctedFrom, `${reasonCode ?? 'OCR_ENGINE_UNAVAILABLE'}: ${message ?? ''}`);
  const plan = await resolveActiveOcrQualityPlan(service);
  const channel = CHANNELS[engine];
  if (!channel) return annotate(await recognizeWithCpu(), engine, plan);

  let results: OcrImageResult[];
  try {
    results = await service[channel.run](imagePaths, timeoutMs, cancelSignal);
  } catch (error) {
    rethrowCancellation(error, cancelSignal);
    return fallBack(engine, diagnosticOf(error));
  }
  for (const [index, result] of results.entries()) {
    const path = imagePaths[index];
    const isDoubtful = (await channel.isTooLittle(result, path, service)) && (await service.pageHasInk(path));
    if (isDoubtful || !result.success) return fallBack(engine, channel.guardText);
  }
  if (!charBoxes || results.every(({ texts }) => texts.length === 0)) return annotate(results, engine, plan);
  const own = await recognizeWithCpu().catch((error): OcrImageResult[] => {
    rethrowCancellation(error, cancelSignal);
    return [];
  });
  const placed = results.map((result, index) => {
    const characters = characterPlaces(own[index]?.texts ?? []);
    return { ...result, texts: result.texts.map((line) => withCharBoxes(line, characters)) };
  });
  return annotate(placed, engine, plan);
}

const characterPlaces = (lines: readonly OcrLine[]): Rect[] =>
  lines
    .flatMap(({ charBoxes = [] }) => charBoxes)
    .filter(({ char }) => char.trim())
    .map(({ bbox }) => boundsOfPoints(bbox));

/**
 * The optional engines tell only where a line stands. A mask that is placed by the usual width of its characters leaves
 * the first of a name or a number readable, so their places are taken from what the built-in engine has read there.
 */
function withCharBoxes(line: OcrLine, characters: readonly Rect[]): OcrLine {
  const place = boundsOfPoints(line.bbox);
  const boxes = characters.filter((box) => holdsCentre(place, box));
  const count = [...withoutSpace(line.text)].length;
  // A paragraph in one box is taken apart elsewhere.
  const isOneRow = boxes.every((box) => Math.abs(centreYOf(box) - centreYOf(place)) < box.height / 2);
  // A character that was read as another one has its place all the same.
  if (line.charBoxes?.length || count === 0 || boxes.length !== count || !isOneRow) return line;
  let next = 0;
  const charBoxes = [...line.text].map((char) => {
    const box = boxes[char.trim() ? next++ : Math.max(0, next - 1)];
    return { char, bbox: cornersOf(intersectionOf(place, box) ?? place) };
  });
  return { ...line, charBoxes };
}

export async function dispatchOcrEngineSingle(
  service: OcrEngineService,
  imagePath: string,
  options: OcrRecognizeOptions,
  recognizeOneWithCpu: () => Promise<OcrImageResult>,
): Promise<OcrImageResult> {
  const withCpu = async () => [await recognizeOneWithCpu()];
  return (await dispatchOcrEngineBatch(service, [imagePath], options, withCpu))[0];
}

function isEmpty({ texts }: OcrImageResult): boolean {
  return texts.length === 0;
}

async function isSparse(
  { texts }: OcrImageResult,
  imagePath: string,
  service: OcrEngineService,
): Promise<boolean> {
  const size = await service.imagePixelSize(imagePath).catch(() => undefined);
  if (!size) return true;
  const megapixels = Math.max(MINERU_MIN_MP_FLOOR, (size.width * size.height) / 1_000_000);
  return texts.reduce((sum, { text }) => sum + text.length, 0) < MINERU_MIN_CHARS_PER_MP * megapixels;
}

function annotate(results: OcrImageResult[], effectiveEngine: OcrEngineId, plan: OcrQualityPlan | null) {
  const quality = plan && { qualityTier: plan.tier, qualityDpi: plan.dpi, qualityLayout: plan.layout };
  return results.map((result) => ({ ...result, meta: { ...result.meta, effectiveEngine, ...quality } }));
}

/** Never an outside program's own words: they may quote the document, and this text is shown and kept. */
function diagnosticOf(error: unknown): string {
  if (error instanceof MineruChannelRejection) return error.diagnostic;
  if (error instanceof OcrCommandError) {
    return error.exitCode === null ? error.failureCode : `${error.failureCode} exit=${error.exitCode}`;
  }
  return `OTHER:${error instanceof Error ? error.name : 'unknown'}`;
}
