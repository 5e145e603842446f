// What the correction dialog shows and offers in each of its situations.
import { ENTITY_TYPE_IDS, type EntityType, isTextType } from '#shared/entities/entity-type.ts';

/** Of the marks, only a seal holds a text that could be corrected. A signature still is one when somebody tries. */
export const correctionTypes = ({ mode, targetType }: CorrectionInput): EntityType[] =>
  ENTITY_TYPE_IDS.filter(
    (type) => isTextType(type) || type === 'seal' || (mode !== 'manual' && type === targetType),
  );

export const CORRECTION_SCOPES = [
  { value: 'occurrence', title: '仅修改此处', note: '只修改当前高亮实体' },
  { value: 'document', title: '校正并补录当前文档', note: '校正相同识别结果，并补录文档中的同名内容' },
  {
    value: 'project',
    title: '校正并补录项目所有文档',
    note: '校正相同识别结果，并补录项目所有文档中的同名内容',
  },
] as const;

export const TEXT_FIRST = '请先输入文字';

export type CorrectionScope = (typeof CORRECTION_SCOPES)[number]['value'];

export interface CorrectionInput {
  /** "manual": a finding is added over a drawn region. Anything else: a highlight is corrected. */
  mode: string;
  recognizedText: string;
  correctedText: string;
  targetType: string;
  /** The drawn region is masked as it is, without a text. */
  directRegion?: boolean;
  /** The text of the drawn region is still being read. */
  recognizing?: boolean;
  allowProject?: boolean;
  /** Label of the action that repeats a region's mask on other pages or pictures. */
  regionBatchLabel?: string;
}

export interface CorrectionForm {
  isManual: boolean;
  isOtherType: boolean;
  isRegionOnly: boolean;
  isReady: boolean;
  subtitle: string;
  /** The ways to add a drawn region, narrowest first. */
  additions: {
    label: string;
    reach: CorrectionScope | 'region-batch';
    isPrimary?: boolean;
    blockedBy?: string;
  }[];
}

/** A drawn region is masked as it is when the user wants that, or when there is no text to mask. */
export const isBareRegion = ({ mode, correctedText, directRegion }: CorrectionInput): boolean =>
  mode === 'manual' && (!!directRegion || correctedText.trim() === '');

export function correctionForm(input: CorrectionInput): CorrectionForm {
  const isManual = input.mode === 'manual';
  const isSeal = isManual && input.targetType === 'seal';
  const isOtherType = isManual && input.targetType === 'other';
  const isRegionOnly = isSeal || (isOtherType && !!input.directRegion);
  const hasText = isRegionOnly || input.correctedText.trim() !== '';
  const isReady = isManual ? hasText || !input.recognizing : hasText && input.recognizedText.trim() !== '';
  let subtitle = isManual
    ? '确认OCR预填文字和敏感信息类型，再选择添加范围'
    : '修改OCR识别结果，不改变原高亮位置';
  if (isRegionOnly)
    subtitle = isSeal
      ? '印章无需录入或识别文字，请选择区域遮盖范围'
      : '直接按画框区域遮盖，并可添加到全文页面';
  return {
    isManual,
    isOtherType,
    isRegionOnly,
    isReady: isReady && input.targetType !== '',
    subtitle,
    additions: isRegionOnly ? regionAdditions(input, isSeal) : textAdditions(input),
  };
}

function textAdditions(input: CorrectionInput): CorrectionForm['additions'] {
  /** Other places can only be found by a text. */
  const blockedBy = isBareRegion(input) ? TEXT_FIRST : '';
  return [
    { label: '此处添加', reach: 'occurrence', isPrimary: true },
    { label: '全文添加', reach: 'document', blockedBy },
    ...(input.allowProject ? [{ label: '全项目添加', reach: 'project', blockedBy } as const] : []),
  ];
}

/** A press on the main button must not mask what the user hasn't looked at. */
function regionAdditions(
  { regionBatchLabel }: CorrectionInput,
  isSeal: boolean,
): CorrectionForm['additions'] {
  const here = { label: '仅遮盖此处', reach: 'occurrence', isPrimary: true } as const;
  if (!isSeal) return [here, { label: '全文添加', reach: regionBatchLabel ? 'region-batch' : 'document' }];
  return regionBatchLabel ? [here, { label: regionBatchLabel, reach: 'region-batch' }] : [here];
}
