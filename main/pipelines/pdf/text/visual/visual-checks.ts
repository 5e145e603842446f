// Looks at the pages of a PDF for seals, faces, QR codes and signatures, and records how that went for each page.
import { oneAhead, renderPageImages } from '#main/pdf/render/page-images.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import { visualCheckId } from '#main/visual/checks/visual-check-matrix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import { passOnCancellation } from '../text-pdf-run.ts';
import { runPageChecks } from './check-runner.ts';
import { MarkChecks } from './mark-checks.ts';
import { SealSearch } from './seal-search.ts';
import type { VisualStage, VisualSwitches } from './visual-stage.ts';

export interface VisualCheckRequest extends Pick<VisualStage, 'run' | 'switches' | 'visual'> {
  pages: readonly PdfSourcePage[];
  plans: readonly TextPdfImageOcrPlan[];
  textOnlyPages?: ReadonlySet<number>;
  repeatingPages?: ReadonlyMap<number, number>;
}

export async function runVisualChecks(
  {
    run,
    switches,
    visual,
    pages,
    plans,
    textOnlyPages = new Set(),
    repeatingPages = new Map(),
  }: VisualCheckRequest,
  renderImages = renderPageImages,
): Promise<PIIMatch[]> {
  const { cancelSignal, pageNumbers } = run.options;
  const wanted = new Set(pageNumbers);
  const task = visual.checks.startVisualCheckTask({
    docId: visualCheckId(run.bytes),
    parentSignal: cancelSignal,
    pageNumbers: pageNumbers?.length ? pageNumbers : undefined,
  });
  const byNumber = <T extends { pageNumber: number }>(items: readonly T[]) =>
    new Map(items.map((item) => [item.pageNumber, item]));
  try {
    return await checkPages({
      run,
      switches,
      visual,
      task,
      pages: byNumber(pages.filter(({ pageNumber }) => wanted.size === 0 || wanted.has(pageNumber))),
      plans: byNumber(plans),
      textOnlyPages,
      repeatingPages,
      dpi: resolutionFor(switches),
      render: (request) =>
        renderImages(run.bytes, { ...request, cancelSignal, mayShrink: true }, run.createRenderClient),
    });
  } finally {
    task.finish();
  }
}

/** A page is drawn while the one that it repeats is still looked at. */
async function* stillNeeded(
  images: AsyncIterable<PdfPageImage>,
  isNeeded: (pageNumber: number) => boolean,
): AsyncGenerator<PdfPageImage, void, undefined> {
  for await (const image of images) if (isNeeded(image.pageNumber)) yield image;
}

/** The lowest that the wanted checks can work with. In finer pictures the model is less sure of signatures. */
function resolutionFor({
  qrCodeDetectionEnabled,
  faceDetectionEnabled,
  sealDetectionEnabled,
}: VisualSwitches): number {
  if (qrCodeDetectionEnabled) return 150;
  return faceDetectionEnabled || sealDetectionEnabled ? 96 : 72;
}

async function checkPages(stage: VisualStage): Promise<PIIMatch[]> {
  const { run, switches, task } = stage;
  const { sealDetectionEnabled, sealTask } = switches;
  const pageNumbers = [...stage.pages.keys()];
  const message = sealDetectionEnabled ? '正在快速筛查印章页面' : '正在检查视觉信息';
  run.report({ totalPages: pageNumbers.length, currentPage: 0, percent: 72, stage: 'finalize', message });
  sealTask.setTargets(pageNumbers);

  const seals = new SealSearch(stage);
  const marks = new MarkChecks(stage, seals);
  const markChecks = marks.checks();
  const checks = sealDetectionEnabled ? [seals.firstCheck(), ...markChecks] : markChecks;
  const textOnly = pageNumbers.filter((pageNumber) => stage.textOnlyPages.has(pageNumber));
  for (const { type } of checks) for (const pageNumber of textOnly) task.ok(type, pageNumber, 0);
  if (sealDetectionEnabled) seals.passOver(textOnly);
  const toCheck = pageNumbers.filter((pageNumber) => !stage.textOnlyPages.has(pageNumber));
  if (checks.length === 0 || toCheck.length === 0) return [];
  if (sealDetectionEnabled) await seals.prescreen(toCheck);
  const isNeeded = (pageNumber: number) => {
    const repeated = stage.repeatingPages.get(pageNumber);
    if (repeated === undefined || !markChecks.every(({ type }) => task.isClean(type, repeated))) return true;
    if (sealDetectionEnabled && !seals.followPage(pageNumber, repeated)) return true;
    for (const { type } of markChecks) task.ok(type, pageNumber, 0);
    return false;
  };
  try {
    // Pausing the seals must not take pages from the other checks.
    const images = sealTask.whileActive(
      stage.render({ pageNumbers: toCheck, dpi: stage.dpi, isNeeded }),
      markChecks.length > 0,
    );
    await runPageChecks(run, task, checks, stillNeeded(oneAhead(images), isNeeded), toCheck);
  } catch (cause) {
    passOnCancellation(run, cause);
    if (switches.faceDetectionEnabled || switches.qrCodeDetectionEnabled) {
      throw new Error('视觉检查未完成，已停止识别，请重试', { cause });
    }
    seals.giveUp();
  }
  if (sealDetectionEnabled) {
    await seals.checkCandidates();
    seals.recordPages();
  }
  return [...marks.matches, ...seals.matches];
}
