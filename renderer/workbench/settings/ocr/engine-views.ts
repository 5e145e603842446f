// What the settings of the text recognition show of the back end's records.
import type { OcrEngineFallback, OcrQualityTierStatus } from '#bridge/contract/ocr.ts';
import type { OcrComponentProgress } from '#bridge/contract/ocr-components.ts';
import { buildOcrQualityPlan, evaluateSelectability } from '#shared/ocr/engine-choice.ts';

/**
 * The order of the keys counts: engineCardsOf walks them, so the cards appear in this order.
 * OfferedEngine is derived from them too, so a new key adds a card as well as a permitted id.
 */
export const OCR_ENGINE_CHOICE_LABELS = {
  cpu_paddle: 'Paddle OCR（CPU）',
  mineru: 'MinerU（识别本机安装即可选择）',
  glm_ocr: 'GLM OCR（可选下载）',
};
// Its folder outlives the documents, and other programs can read it.
const MINERU_NOTE = 'MinerU 会把识别出的文字留在它自己的数据文件夹（.mineru）中，Tavrin不会清除。';
/**
 * Names for the engines in fallback records, including some that are no choice of their own. An id
 * without an entry is shown as it stands.
 */
const OCR_ENGINE_LABELS: Record<string, string | undefined> = {
  cpu_paddle: 'CPU Paddle（内置）',
  gpu_paddle: 'GPU Paddle',
  mineru: 'MinerU',
  rapidocr_torch: 'RapidOCR',
  glm_ocr: 'GLM-OCR',
};
const BASIS_NOTES: Record<string, string | undefined> = {
  'env-override': '。排障环境变量 MVK_OCR_QUALITY_TIER 覆盖中，此处更改暂不生效。',
  'migrated-from-engine': '。由旧版本设置迁移而来，选择新档后按新档生效。',
};
const SHOWN_FALLBACKS = 5;

export type OfferedEngine = keyof typeof OCR_ENGINE_CHOICE_LABELS;

export const tierLabel = (tier: string): string => (tier === 'high' ? '高精' : '快速');

/**
 * While `quality` is null nothing is evaluated, and the cards come without a reason.
 */
export function engineCardsOf(quality: OcrQualityTierStatus | null) {
  return (Object.keys(OCR_ENGINE_CHOICE_LABELS) as OfferedEngine[]).map((id) => {
    const verdict = quality && evaluateSelectability(id, quality.capabilities);
    // Just an explicit `selectable: false` counts as a refusal. Its message becomes the reason on
    // the card and its code picks the badge.
    const refusal = verdict?.selectable === false ? verdict : undefined;
    return {
      id,
      label: OCR_ENGINE_CHOICE_LABELS[id],
      reason: refusal?.message ?? '',
      note: id === 'mineru' ? MINERU_NOTE : '',
      badge: badgeOf(id, refusal?.reasonCode),
    };
  });
}

function badgeOf(id: OfferedEngine, refusal: string | undefined): string {
  if (id === 'glm_ocr') return refusal ? '未安装' : '';
  if (id !== 'mineru') return '';
  if (!refusal) return '本机可用';
  // A refusal for another cause gets no badge; the card's reason has to explain it.
  return refusal === 'MINERU_NOT_INSTALLED' ? '未检测到' : '';
}

export function describeHighTierPlan({ effective, plan, capabilities }: OcrQualityTierStatus) {
  // When the high tier is in effect, `plan` already describes it. Otherwise `plan` belongs to
  // another tier, so the high one is worked out from the same capabilities to tell whether it
  // could be chosen.
  const high = effective === 'high' ? plan : buildOcrQualityPlan('high', capabilities);
  return [
    { id: 'fast', description: '150dpi·不做版面分析·速度优先', selectable: true },
    {
      id: 'high',
      description: high.engine
        ? '300dpi·版面分析+表格2×裁图'
        : '需要 MinerU 或 GLM OCR，两者当前均不可用，原因见上方“识别引擎”',
      selectable: high.engine !== null,
    },
  ];
}

export function effectiveTierLine({ effective, basis, plan }: OcrQualityTierStatus) {
  // A reason without a code still takes its place in the tooltip, for instance 'A|UNKNOWN' for two
  // reasons of which the second has none.
  const codes = plan.unavailableReasons.map(({ reasonCode }) => reasonCode ?? 'UNKNOWN');
  return {
    text: `当前精度档：${tierLabel(effective)}${BASIS_NOTES[basis] ?? ''}`,
    tooltip: plan.engine ? undefined : codes.join('|'),
  };
}

export function installPhaseText({ phase, receivedBytes, totalBytes }: OcrComponentProgress): string {
  // An unknown total of 0 gives 0 instead of a division by zero. Rounding down keeps 999 of 1000
  // bytes at 99%, and the cap holds when more arrives than was announced.
  const percent = totalBytes > 0 ? Math.min(100, Math.floor((100 * receivedBytes) / totalBytes)) : 0;
  const texts = {
    'bootstrap-venv': '正在创建运行环境…',
    'bootstrap-pip': '正在从官方源下载并安装运行环境…',
    'bootstrap-weights': `正在下载模型权重 ${percent}%`,
    'bootstrap-layout': `正在下载版面模型 ${percent}%`,
    'bootstrap-verify': '正在校验已下载文件…',
    'bootstrap-manifest': '正在写入组件清单…',
  };
  return phase ? texts[phase] : '';
}

function formatFallbackTime(at: string): string {
  const time = new Date(at);
  // A time that can't be parsed is shown as it was recorded, not as NaN.
  if (Number.isNaN(time.getTime())) return at;
  const parts = [time.getMonth() + 1, time.getDate(), time.getHours(), time.getMinutes()];
  // Local time with two digits each, the month counted from 1: 5 March, 9:07 becomes '03-05
  // 09:07'.
  const [month, day, hours, minutes] = parts.map((part) => `${part}`.padStart(2, '0'));
  return `${month}-${day} ${hours}:${minutes}`;
}

/** Newest first. */
export function recentFallbackRows(fallbacks: readonly OcrEngineFallback[]) {
  // The records are taken as oldest first. `slice` makes a copy, so `reverse` leaves the caller's
  // array alone: of seven records, the seventh to the third are shown.
  return fallbacks
    .slice(-SHOWN_FALLBACKS)
    .reverse()
    .map(({ from, to, reason, at }) => ({
      time: formatFallbackTime(at),
      arc: [from, to].map((id) => OCR_ENGINE_LABELS[id] ?? id).join(' → '),
      reason,
    }));
}
