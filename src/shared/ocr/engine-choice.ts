// Which engine may be chosen on a machine with given capabilities, and what each quality tier means there.

import { isOneOf, trimmedTextOf } from '../unknown-values.ts';
import type {
  MineruCapability,
  OcrEngineCapabilities,
  OcrEngineId,
  OcrEngineOverride,
  OcrEngineResolution,
  OcrQualityPlan,
  OcrQualityTier,
  OcrUnavailableReason,
  TorchComponentCapability,
} from './engines.ts';

const OCR_ENGINE_IDS: readonly OcrEngineId[] = [
  'cpu_paddle',
  'gpu_paddle',
  'mineru',
  'rapidocr_torch',
  'glm_ocr',
];
export const OCR_ENGINE_OVERRIDES: readonly OcrEngineOverride[] = ['auto', 'cpu_paddle', 'mineru', 'glm_ocr'];
export const OCR_QUALITY_TIERS: readonly OcrQualityTier[] = ['fast', 'high'];
export const DEFAULT_OCR_ENGINE = 'cpu_paddle';
export const DEFAULT_OCR_QUALITY_TIER = 'fast';
const SUPPORTED_MINERU = '4.2.2';

export type OcrEngineSelectability =
  { selectable: true } | { selectable: false; reasonCode: string; message: string };

type Capabilities = Pick<OcrEngineCapabilities, 'mineru' | 'rapidocr' | 'glm'>;

const SELECTABLE = { selectable: true } as const;

function refuse(reasonCode: string, message: string): OcrEngineSelectability {
  return { selectable: false, reasonCode, message };
}

export function isOcrEngineId(value: unknown): value is OcrEngineId {
  return isOneOf(value, OCR_ENGINE_IDS);
}

export function describeInvalidEngine(value: unknown): string {
  return `非法引擎设置：${JSON.stringify(value)}（合法值 ${OCR_ENGINE_IDS.join('/')}）`;
}

function describeBrokenTorch(name: string, error: string | undefined): string {
  const cause = error ? `（探测异常：${error}）` : '';
  return `${name} 组件已安装但组件内 torch 不可用${cause}，组件可能损坏，请卸载后重新安装`;
}

function evaluateRapidOcrSelectability(found?: TorchComponentCapability): OcrEngineSelectability {
  if (!found?.componentInstalled) {
    return refuse(
      'RAPIDOCR_COMPONENT_MISSING',
      'RapidOCR-torch 组件尚未下载安装（GPU/CPU 通用 OCR 组件，可选下载、不随包分发，需在设置页安装）',
    );
  }
  if (found.torch?.available) return SELECTABLE;
  return refuse('RAPIDOCR_TORCH_UNAVAILABLE', describeBrokenTorch('RapidOCR-torch', found.torch?.error));
}

function evaluateGlmOcrSelectability(found?: TorchComponentCapability): OcrEngineSelectability {
  if (!found?.componentInstalled) {
    return refuse(
      'GLMOCR_COMPONENT_MISSING',
      'GLM-OCR 组件尚未下载安装（高精度 OCR 组件，可选下载、不随包分发，需在设置页安装）',
    );
  }
  if (!found.torch?.available) {
    return refuse('GLMOCR_TORCH_UNAVAILABLE', describeBrokenTorch('GLM-OCR', found.torch?.error));
  }
  if (found.torch.cudaAvailable) return SELECTABLE;
  return refuse(
    'GLMOCR_NO_CUDA',
    'GLM-OCR 引擎需要 NVIDIA 显卡（CUDA）——大模型推理在 CPU 上不可用；无 CUDA 环境请使用内置或其他引擎',
  );
}

function evaluateMineruSelectability(found: MineruCapability): OcrEngineSelectability {
  if (!found.present) {
    return refuse(
      'MINERU_NOT_INSTALLED',
      '未检测到本机已安装的 MinerU（该引擎由本机安装，不在产品分发范围内）',
    );
  }
  const version = trimmedTextOf(found.version);
  if (version === SUPPORTED_MINERU) return SELECTABLE;
  const only = `仅支持 ${SUPPORTED_MINERU}（本机实测版本）`;
  return version
    ? refuse(
        'MINERU_VERSION_UNSUPPORTED',
        `MinerU 版本不受支持：本机 ${version}，${only}——其它版本的 CLI 与输出协议未验证`,
      )
    : refuse(
        'MINERU_VERSION_UNKNOWN',
        `MinerU 版本未能确定（已检测到安装但 --version 无版本读数），${only}，不可启用`,
      );
}

export function evaluateSelectability(engine: OcrEngineId, found: Capabilities): OcrEngineSelectability {
  switch (engine) {
    case 'cpu_paddle':
      return SELECTABLE;
    case 'gpu_paddle':
      return refuse('GPU_ENGINE_RETIRED', 'GPU 加速已下线，请改用 RapidOCR / MinerU');
    case 'rapidocr_torch':
      return evaluateRapidOcrSelectability(found.rapidocr);
    case 'glm_ocr':
      return evaluateGlmOcrSelectability(found.glm);
    case 'mineru':
      return evaluateMineruSelectability(found.mineru);
  }
}

export function resolveOcrEngine(
  asked: unknown,
  found: Capabilities,
  env: { readonly MVK_OCR_ENGINE?: string },
): OcrEngineResolution {
  const forced = trimmedTextOf(env.MVK_OCR_ENGINE).toLowerCase();
  const requested = isOcrEngineId(forced) ? forced : asked;
  if (!isOcrEngineId(requested)) {
    const message = `${describeInvalidEngine(requested)}，已回退默认 CPU 内置引擎`;
    return { engine: DEFAULT_OCR_ENGINE, reasonCode: 'OCR_ENGINE_INVALID', message };
  }
  const verdict = evaluateSelectability(requested, found);
  if (verdict.selectable) return { engine: requested, requested };
  const { reasonCode, message } = verdict;
  return { engine: DEFAULT_OCR_ENGINE, requested, correctedFrom: requested, reasonCode, message };
}

export function buildOcrQualityPlan(tier: OcrQualityTier, found: Capabilities): OcrQualityPlan {
  const isHigh = tier !== 'fast';
  const preferred: OcrEngineId[] = isHigh ? ['mineru', 'glm_ocr'] : ['rapidocr_torch', 'cpu_paddle'];
  const unavailableReasons: OcrUnavailableReason[] = [];
  let engine: OcrEngineId | null = null;
  for (const candidate of preferred) {
    const verdict = evaluateSelectability(candidate, found);
    if (verdict.selectable) {
      engine = candidate;
      break;
    }
    unavailableReasons.push({ engine: candidate, reasonCode: verdict.reasonCode, message: verdict.message });
  }
  return {
    tier,
    engineChain: isHigh ? preferred : preferred.slice(unavailableReasons.length),
    engine,
    dpi: isHigh ? 300 : 150,
    layout: isHigh,
    tableUpscale: isHigh,
    unavailableReasons,
  };
}

export function describeQualityTierUnavailable(reasons: readonly OcrUnavailableReason[]): string {
  const texts = reasons.map(
    ({ engine, message, reasonCode }) => `${engine}：${message || '不可用'}（${reasonCode || 'UNKNOWN'}）`,
  );
  return texts.join('；') || '高精档当前不可用';
}
