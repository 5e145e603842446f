// The dialog that corrects what was read in a picture, and that says what a drawn rectangle hides.
import { computed, ref } from 'vue';
import { isBareRegion } from '#renderer/review/components/dialogs/ocr-correction-form.ts';
import {
  applyOcrTextCorrection,
  getEffectiveEntityText,
  getRecognizedEntityText,
} from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { ReviewSelection } from '#renderer/review/model/units/review-selection.ts';
import type {
  OcrCorrectionSummary,
  OcrTextCorrectionRequest,
} from '#renderer/review/screen/view-contract.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { entityTypeLabel, normalizeEntityType } from '#shared/entities/entity-type.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { messageOf } from '#shared/errors.ts';
import { regionRectContains } from '#shared/pdf/region-amount-rules.ts';
import {
  manualPictureFinding,
  nextDocxManualRegionMarker,
  type RegionContent,
} from '../docx-preview/manual-region.ts';
import { planDocumentOcrTextCorrection } from '../findings/correction-plan.ts';
import { idStamp } from '../findings/missed-findings.ts';
import type { DocumentReviewProps } from '../review-contract.ts';
import type { DrawnPictureRegion } from '../surface-contract.ts';
import { auditMissesOf } from './audit.ts';
import type { Findings } from './findings.ts';
import type { Pane } from './pane.ts';

const SEAL_TEXT = '印章';

type Scope = OcrTextCorrectionRequest['scope'];

interface CorrectionForm {
  mode: 'existing' | 'manual';
  recognizedText: string;
  correctedText: string;
  targetType: string;
  directRegion: boolean;
  scope: Scope;
  loading: boolean;
  summary: OcrCorrectionSummary | null;
}

const EMPTY_FORM: CorrectionForm = {
  mode: 'manual',
  recognizedText: '',
  correctedText: '',
  targetType: 'name_cn',
  directRegion: false,
  scope: 'occurrence',
  loading: false,
  summary: null,
};

export function useCorrections(
  props: DocumentReviewProps,
  { findings, pane, selection }: { findings: Findings; pane: Pane; selection: ReviewSelection },
) {
  const confirmStore = useConfirmStore();
  const toast = useToastStore();
  const form = ref<CorrectionForm | null>(null);
  let source: ReviewEntity | undefined;
  /** What the next rectangle hides too. */
  let continued: Partial<CorrectionForm> | undefined;
  let drawn: DrawnPictureRegion | undefined;

  const copies = computed(() => {
    const surface = pane.surface.value;
    return form.value && drawn && surface && 'copiesOfPicture' in surface
      ? surface.copiesOfPicture(drawn.imagePath)
      : [];
  });

  function openFor(entity: ReviewEntity): void {
    [source, drawn] = [entity, undefined];
    const texts = {
      recognizedText: getRecognizedEntityText(entity),
      correctedText: getEffectiveEntityText(entity),
    };
    form.value = { ...EMPTY_FORM, ...texts, mode: 'existing', targetType: normalizeEntityType(entity.type) };
  }

  function openForRegion(region: DrawnPictureRegion): void {
    [source, drawn] = [undefined, region];
    form.value = { ...EMPTY_FORM, ...continued };
    continued = undefined;
  }

  function close(): void {
    form.value = null;
  }

  /** Whatever changes, the counts of the last check no longer hold. */
  function change(fields: Partial<CorrectionForm>): void {
    if (form.value) Object.assign(form.value, fields, { summary: null });
  }

  function setType(targetType: string): void {
    if (drawn && form.value?.targetType === 'seal') change({ correctedText: '' });
    if (drawn && targetType === 'seal') change({ correctedText: SEAL_TEXT });
    change({ targetType, directRegion: targetType === 'other' && !!form.value?.directRegion });
  }

  function buildOcrTextCorrectionRequest({
    recognizedText,
    correctedText,
    targetType,
    scope,
  }: CorrectionForm): OcrTextCorrectionRequest {
    const box = source?.meta.imageBbox ?? drawn?.bbox;
    return {
      recognizedText: recognizedText.trim() || correctedText.trim(),
      correctedText: correctedText.trim(),
      originalType: source?.type ?? targetType,
      targetType,
      scope,
      source: drawn ? 'manual-draw' : 'highlight-context-menu',
      sourceEntityId: source?.id,
      sourceFileName: props.fileName,
      sourceAnchor: box && {
        pageNumber: source?.meta.pageNumber ?? 1,
        x: box.x,
        y: box.y,
        width: box.width,
        height: box.height,
      },
    };
  }

  const planOf = (request: OcrTextCorrectionRequest) =>
    planDocumentOcrTextCorrection(request, findings.entities.value, findings.document.value, drawn);

  function contentOf(current: CorrectionForm): RegionContent {
    const { targetType, correctedText } = current;
    if (targetType === 'seal') return { kind: 'seal' };
    if (isBareRegion(current))
      return { kind: 'region', marker: nextDocxManualRegionMarker(findings.entities.value) };
    return { kind: 'text', type: targetType, correctedText };
  }

  function findingsAt(regions: readonly DrawnPictureRegion[], content: RegionContent): ReviewEntity[] {
    const added: ReviewEntity[] = [];
    for (const region of regions) {
      const finding = manualPictureFinding(
        region,
        content,
        [...findings.entities.value, ...added],
        props.documentText,
      );
      if (finding) added.push(finding);
    }
    return added;
  }

  async function whileLoading(work: (current: CorrectionForm) => Promise<void>): Promise<void> {
    const current = form.value;
    if (!current || current.loading || !(isBareRegion(current) || current.correctedText.trim())) return;
    current.loading = true;
    try {
      await work(current);
    } catch (error) {
      toast.error(messageOf(error, '修改未完成，请重试'));
    } finally {
      current.loading = false;
    }
  }

  /** A mark has no text by which others could be found. */
  const isOnlyHere = (current: CorrectionForm) =>
    current.scope === 'occurrence' || isBareRegion(current) || (!!source && hasOnlyLabel(source));

  const projectHandlerFor = ({ scope }: CorrectionForm) =>
    scope === 'project' ? props.projectOcrTextCorrectionHandler : undefined;

  const preview = () =>
    whileLoading(async (current) => {
      const request = buildOcrTextCorrectionRequest(current);
      current.summary = (await projectHandlerFor(current)?.(request, 'preview')) ?? planOf(request).summary;
    });

  function correct(ids: ReadonlySet<string | undefined>, request: OcrTextCorrectionRequest): void {
    findings.edit(
      findings.entities.value.map((entity) =>
        ids.has(entity.id) && !entity.deleted ? applyOcrTextCorrection(entity, request) : entity,
      ),
    );
  }

  const apply = () =>
    whileLoading(async (current) => {
      const request = buildOcrTextCorrectionRequest(current);
      const isLocal = isOnlyHere(current);
      const handler = isLocal ? undefined : projectHandlerFor(current);
      const plan = isLocal || handler ? undefined : planOf(request);
      const added = findingsAt(drawn ? [drawn] : [], contentOf(current));
      findings.add(added);
      if (added[0]) selection.selectEntity(added[0].id, { source: 'doc' });

      let count = plan?.summary.affectedCount ?? 1;
      if (handler) count = (await handler(request, 'apply')).affectedCount;
      else if (plan) {
        correct(plan.sameEntityIds, request);
        const misses = auditMissesOf(findings.document.value, plan.uncoveredMatches, {
          type: request.targetType,
        });
        findings.add(misses.map((entity) => applyOcrTextCorrection(entity, request)));
      } else if (source) correct(new Set([source.id]), request);
      close();
      const places = Math.max(1, count);
      pane.notice.value = drawn ? `已添加 ${places} 处敏感信息` : `已修改 ${places} 处OCR识别结果`;
    });

  function submitScope(scope: Scope): Promise<void> {
    change({ scope });
    return form.value && isOnlyHere(form.value) ? apply() : preview();
  }

  /** For a text that runs over several lines: this box is added, and the next one starts with its text. */
  async function continueDraw(): Promise<void> {
    if (!form.value) return;
    const { correctedText, targetType, directRegion } = form.value;
    if (!directRegion && !correctedText.trim()) return void toast.info('请先填写这一处的文字');
    await submitScope('occurrence');
    continued = { correctedText, targetType, directRegion };
  }

  /** A mark belongs to the stored picture, and so lies on every copy of it. */
  const isMasked = ({ imagePath, bbox }: DrawnPictureRegion) =>
    findings.masked.value.some(
      ({ meta }) =>
        meta.imagePath === imagePath && !!meta.imageBbox && regionRectContains(meta.imageBbox, bbox),
    );

  /** The drawn box on every copy of its picture. */
  const addRepeatedImageRegions = () =>
    whileLoading(async (current) => {
      const region = drawn;
      if (!region) return;
      if (isMasked(region)) {
        close();
        pane.notice.value = '相同图片的这一区域均已遮盖，无需重复添加';
        return;
      }
      const content = contentOf(current);
      const added = findingsAt(
        copies.value.map((copy) => ({ ...region, ...copy })),
        content,
      );
      if (added.length === 0) return;
      const answer = await confirmStore.open({
        title: '重复图片批量补录',
        description: `文档中共有 ${added.length} 个位置复用了同一图片。确认在这些图片的相同相对位置补录“${added[0].text}”？`,
        confirmText: '确认全部添加',
        cancelText: '取消',
        details: [
          { label: '敏感类型', value: entityTypeLabel(current.targetType) },
          { label: '影响图片', value: `${added.length} 个` },
        ],
      });
      if (answer !== true) return;
      const batch = {
        source: 'manual_docx_repeated_image_region' as const,
        repeatedImageBatchId: `docx-repeated-image-${idStamp()}`,
      };
      findings.add(added.map((entity) => ({ ...entity, meta: { ...entity.meta, ...batch } })));
      close();
      pane.notice.value = `已在 ${added.length} 个重复图片位置完成补录`;
    });

  return {
    form,
    regionBatchLabel: computed(() =>
      copies.value.length > 1 ? `同图全部遮盖（${copies.value.length}）` : '',
    ),
    openFor,
    openForRegion,
    close,
    change,
    setType,
    preview,
    apply,
    submitScope,
    continueDraw,
    addRepeatedImageRegions,
  };
}
