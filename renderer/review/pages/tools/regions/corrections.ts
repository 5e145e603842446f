// Carries out what the dialog asks for: here, in the whole document, or in the project.
import { isBareRegion } from '#renderer/review/components/dialogs/ocr-correction-form.ts';
import { isPainted } from '#renderer/review/model/entities/conflicts/page-records.ts';
import {
  applyOcrTextCorrection,
  distinctCorrectionTexts,
  isOcrDerivedEntity,
} from '#renderer/review/model/entities/ocr-correction.ts';
import type { IncomingEntity, ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { withCopies } from '#renderer/review/pages/findings/listed-entities.ts';
import { boxesOnPages, toPageEntity } from '#renderer/review/pages/findings/page-entity.ts';
import type { ShapedBox } from '#renderer/review/pages/surface-contract.ts';
import { withTimeLimit } from '#renderer/review/pages/time-limit.ts';
import { nextManualRegionLabel } from '#renderer/review/screen/manual-region-label.ts';
import type { OcrTextCorrectionRequest } from '#renderer/review/screen/view-contract.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { messageOf } from '#shared/errors.ts';
import { intersectionArea } from '#shared/geometry/box-math.ts';
import type { TextFinder } from '../text/text-finder.ts';
import type { ToolContext } from '../tool-context.ts';
import { type OcrTextCorrectionPlan, planDocumentOcrCorrection } from './correction-plan.ts';
import { regionEntity } from './drawn-region.ts';
import type { CorrectionForm, RegionForm } from './region-form.ts';

/** While unread pages are being recognised a search waits for them, and the user's box must not wait with it. */
const LOCATING_LIMIT_MS = 1500;

interface Needs {
  region: RegionForm;
  finder: TextFinder;
  /** The dialog has done its work. */
  onApplied(): void;
}

export function useCorrections(
  { props, findings, surface, notify, select }: ToolContext,
  { region, finder, onApplied }: Needs,
) {
  const toast = useToastStore();

  /** Everything in a picture was read by OCR. */
  const canCorrect = (entity: ReviewEntity): boolean =>
    !entity.deleted && (!props.pdfType || isOcrDerivedEntity(entity, { pdfType: props.pdfType }));

  function buildOcrTextCorrectionRequest(form: CorrectionForm): OcrTextCorrectionRequest {
    const source = region.source.value;
    const box = source ? boxesOnPages(source)[0] : region.boxes.value.at(-1);
    return {
      recognizedText: form.recognizedText.trim() || form.correctedText.trim(),
      correctedText: form.correctedText.trim(),
      originalType: source?.type ?? form.targetType,
      targetType: form.targetType,
      scope: form.scope,
      source: source ? 'highlight-context-menu' : 'manual-draw',
      sourceEntityId: source?.id,
      sourceFileName: props.fileName,
      sourceAnchor: box && {
        pageNumber: box.pageNumber,
        x: box.x,
        y: box.y,
        width: box.width,
        height: box.height,
      },
    };
  }

  async function planOf(request: OcrTextCorrectionRequest): Promise<OcrTextCorrectionPlan> {
    const { recognizedText, correctedText, targetType: type, sourceEntityId } = request;
    const drawn = region.boxes.value;
    const texts = sourceEntityId ? [recognizedText] : distinctCorrectionTexts(recognizedText, correctedText);
    const found = await Promise.all(texts.map((text) => finder.collectTextOccurrences({ text, type })));
    finder.warnOfFailedPages(Math.max(...found.map(({ failedPages }) => failedPages)));
    const coverage = await finder.coverage();
    return planDocumentOcrCorrection(request, {
      texts,
      // The file's own text can't have been misread, but a drawn text is wanted wherever it stands.
      occurrences: found
        .flatMap(({ occurrences }) => occurrences)
        .filter(({ source }) => source === 'ocr' || !sourceEntityId),
      correctable: findings.kept.value.filter(canCorrect),
      coverage,
      drawn,
    });
  }

  /** A text that runs on beyond the drawn box gets boxes there too, as long as it is the one that was drawn. */
  async function withWrappedLines(text: string, boxes: ShapedBox[]): Promise<ShapedBox[]> {
    const [box] = boxes;
    if (boxes.length > 1 || box.shape === 'circle') return boxes;
    const locating = Promise.resolve(surface.value?.locateTextOnPage(text, box.y, box.pageNumber));
    const located = await withTimeLimit(locating, LOCATING_LIMIT_MS, '定位超时').catch(() => null);
    const lines = located?.boxes ?? [];
    const isDrawn = lines.some(
      (line) => line.pageNumber === box.pageNumber && intersectionArea(line, box) > 0,
    );
    if (lines.length < 2 || !isDrawn) return boxes;
    const beyond = lines.filter((line) => !isPainted(line, box));
    return [box, ...beyond.map((line): ShapedBox => ({ ...line, shape: 'rect' }))];
  }

  async function drawnEntity(
    form: CorrectionForm,
    request: OcrTextCorrectionRequest,
  ): Promise<IncomingEntity> {
    const wanted = { text: request.correctedText, type: request.targetType };
    const drawn = region.boxes.value;
    if (isBareRegion(form)) {
      const label = nextManualRegionLabel(findings.entities.value);
      return regionEntity({ ...wanted, type: 'other' }, drawn, { label });
    }
    if (wanted.type === 'seal') return regionEntity(wanted, drawn);
    const boxes = wanted.type === 'other' ? drawn : await withWrappedLines(wanted.text, drawn);
    const isRead = props.pdfType !== 'text' && form.recognizedText !== '';
    const entity = regionEntity(wanted, boxes, { textSource: isRead ? 'pdf_image_ocr' : 'pdf_native_text' });
    return applyOcrTextCorrection(toPageEntity(entity, `entity-manual-${crypto.randomUUID()}`), request);
  }

  function correct(ids: Iterable<string>, request: OcrTextCorrectionRequest): void {
    const chosen = [...ids].flatMap((id) => findings.liveEntity(id) ?? []);
    const entities = withCopies(chosen, findings.entities.value, false).filter(canCorrect);
    findings.replace(entities.map((entity) => applyOcrTextCorrection(entity, request)));
  }

  async function whileLoading(
    work: (form: CorrectionForm, request: OcrTextCorrectionRequest) => Promise<void>,
  ) {
    const form = region.form.value;
    if (!form || form.loading || !(isBareRegion(form) || form.correctedText.trim())) return;
    Object.assign(form, { loading: true, recognizing: false });
    try {
      await work(form, buildOcrTextCorrectionRequest(form));
    } catch (error) {
      toast.error(messageOf(error, '修改未完成，请重试'));
    } finally {
      form.loading = false;
    }
  }

  /** A mark has no text by which others could be found. */
  const isOnlyHere = (form: CorrectionForm) =>
    form.scope === 'occurrence' ||
    isBareRegion(form) ||
    (!!region.source.value && hasOnlyLabel(region.source.value));

  const projectHandlerFor = ({ scope }: CorrectionForm) =>
    scope === 'project' ? props.projectOcrTextCorrectionHandler : undefined;

  const preview = () =>
    whileLoading(async (form, request) => {
      form.summary = (await projectHandlerFor(form)?.(request, 'preview')) ?? (await planOf(request)).summary;
    });

  const commitOcrTextCorrection = () =>
    whileLoading(async (form, request) => {
      const isLocal = isOnlyHere(form);
      const handler = isLocal ? undefined : projectHandlerFor(form);
      const drawn = form.mode === 'manual' ? await drawnEntity(form, request) : undefined;
      // Made anew: more pages may have been recognised since the check.
      const plan = isLocal || handler ? undefined : await planOf(request);
      if (region.form.value !== form) return;

      const added = findings.add(drawn ? [drawn] : []);
      if (added[0]) select(added[0].id);
      let count = drawn ? added.length : (plan?.sameEntityIds.size ?? 1);
      if (handler) count = (await handler(request, 'apply')).affectedCount;
      else if (request.sourceEntityId) correct(plan?.sameEntityIds ?? [request.sourceEntityId], request);
      if (plan) {
        const wanted = { text: request.correctedText, type: request.targetType };
        count += finder.addOccurrenceEntities(plan.uncoveredMatches, wanted, request.source).length;
      }
      onApplied();
      if (!drawn) notify(`已修改 ${Math.max(1, count)} 处OCR识别结果`);
      else notify(count > 0 ? `已添加 ${count} 处敏感信息` : `“${drawn.text}”已在清单中，未新增敏感信息`);
    });

  function submitScope(scope: CorrectionForm['scope']): Promise<void> {
    region.change({ scope });
    return region.form.value && isOnlyHere(region.form.value) ? commitOcrTextCorrection() : preview();
  }

  return { canCorrect, preview, submitScope, commitOcrTextCorrection };
}
