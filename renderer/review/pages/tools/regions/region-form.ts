// What the dialog about a drawn region or a misread finding holds, and the reading of a region into it.
import { computed, ref, shallowRef } from 'vue';
import {
  getEffectiveEntityText,
  getRecognizedEntityText,
} from '#renderer/review/model/entities/ocr-correction.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { detectBestType } from '#renderer/review/model/type-guess.ts';
import type { DrawnBox, ShapedBox } from '#renderer/review/pages/surface-contract.ts';
import type {
  OcrCorrectionSummary,
  OcrTextCorrectionRequest,
} from '#renderer/review/screen/view-contract.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { type RegionContent, SEAL_TEXT } from './drawn-region.ts';

export interface CorrectionForm extends RegionContent {
  mode: 'existing' | 'manual';
  scope: OcrTextCorrectionRequest['scope'];
  loading: boolean;
  recognizing: boolean;
  summary: OcrCorrectionSummary | null;
}

/** A frame around a name often takes in the comma behind it, by which its type is no longer known. */
const EDGE_PUNCTUATION = /^[\s，。、；：,.;:]+|[\s，。、；：,.;:]+$/g;
const NO_TEXTS = { recognizedText: '', correctedText: '' };
const EMPTY_FORM: CorrectionForm = {
  ...NO_TEXTS,
  mode: 'manual',
  targetType: 'name_cn',
  directRegion: false,
  scope: 'occurrence',
  loading: false,
  recognizing: false,
  summary: null,
};

export function useRegionForm(readText: (box: DrawnBox) => Promise<string | undefined>) {
  const form = ref<CorrectionForm | null>(null);
  /** The finding that is being corrected. */
  const source = shallowRef<ReviewEntity>();
  const shape = shallowRef<ShapedBox>();
  /** Earlier pieces of the same finding, with what the dialog said about them. */
  const pending = shallowRef<{ shapes: ShapedBox[]; content: RegionContent }>();
  let lastType = EMPTY_FORM.targetType;
  /** The user has chosen it for the box on screen. */
  let chosenType: string | undefined;

  /** As the user drew them: beside the text that was read in one may stand what OCR can't read, such as a signature. */
  const boxes = computed((): ShapedBox[] => [
    ...(pending.value?.shapes ?? []),
    ...(shape.value ? [shape.value] : []),
  ]);

  function close(): void {
    form.value = null;
    source.value = shape.value = pending.value = undefined;
  }

  function openFor(entity: ReviewEntity): void {
    close();
    source.value = entity;
    form.value = {
      ...EMPTY_FORM,
      mode: 'existing',
      recognizedText: getRecognizedEntityText(entity),
      correctedText: getEffectiveEntityText(entity),
      targetType: normalizeEntityType(entity.type),
    };
  }

  /** @param typedAs The user will type a text of this type, so nothing is read. */
  async function openForRegion(drawn: DrawnBox, typedAs?: string): Promise<void> {
    const targetType = typedAs ?? lastType;
    const { page, ...box } = drawn;
    shape.value = box;
    chosenType = undefined;
    form.value = { ...EMPTY_FORM, targetType, ...pending.value?.content };
    const current = form.value;
    if (current.targetType === 'seal') current.correctedText = SEAL_TEXT;
    if (typedAs || current.targetType === 'seal' || current.directRegion) return;
    current.recognizing = true;
    const read = await readText(drawn);
    if (form.value !== current || !current.recognizing) return;
    current.recognizing = false;
    const text = read?.replace(EDGE_PUNCTUATION, '');
    if (!text) return;
    current.recognizedText += text;
    current.correctedText += text;
    current.targetType = chosenType ?? detectBestType(current.correctedText) ?? current.targetType;
  }

  /** Whatever the user changes but the type, a reading that comes later is dropped. The last check no longer holds. */
  function change(fields: Partial<CorrectionForm>): void {
    if (form.value) Object.assign(form.value, fields, { summary: null, recognizing: false });
  }

  function setType(targetType: string): void {
    if (!form.value) return;
    if (shape.value) {
      if (targetType === 'seal') change({ ...NO_TEXTS, correctedText: SEAL_TEXT });
      else if (form.value.targetType === 'seal') change(NO_TEXTS);
      lastType = chosenType = targetType;
    }
    const directRegion = targetType === 'other' && form.value.directRegion;
    Object.assign(form.value, { targetType, directRegion, summary: null });
  }

  function setManualDirectRegion(directRegion: boolean): void {
    if (shape.value && form.value?.targetType === 'other')
      change({ directRegion, ...(directRegion && NO_TEXTS) });
  }

  /** Enter in the text of a drawn region adds it here, whatever reach was checked before. */
  function goBack(): void {
    change(shape.value ? { scope: 'occurrence' } : {});
  }

  /** The shape waits for the next one. */
  function keepShape(): void {
    if (!form.value || !shape.value) return;
    const { recognizedText, correctedText, targetType, directRegion } = form.value;
    pending.value = {
      shapes: [...(pending.value?.shapes ?? []), shape.value],
      content: { recognizedText, correctedText, targetType, directRegion },
    };
    form.value = null;
    shape.value = undefined;
  }

  /** Back to the dialog of the shapes that wait; false when there are none. */
  function reopen(): boolean {
    if (!pending.value || form.value) return false;
    const { shapes, content } = pending.value;
    shape.value = shapes.at(-1);
    pending.value = { shapes: shapes.slice(0, -1), content };
    form.value = { ...EMPTY_FORM, ...content };
    return true;
  }

  return {
    form,
    source,
    boxes,
    openFor,
    openForRegion,
    change,
    setType,
    setManualDirectRegion,
    goBack,
    keepShape,
    reopen,
    close,
  };
}

export type RegionForm = ReturnType<typeof useRegionForm>;
