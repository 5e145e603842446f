// Every component of the text recognition that the application knows, built in or optional.
import type { OcrCatalogEntry } from '#bridge/contract/ocr-engines.ts';
import { HIGH_ACCURACY_OCR_PACKAGE_ID, RESOURCE_TIERS } from '../engines/resource-tiers.ts';

/**
 * For components without a build of their own for one system. The names are those of Node's
 * process.platform, so macOS is "darwin".
 */
const ALL_PLATFORMS = ['win32', 'darwin', 'linux'];

/**
 * Ids have to be unique, as the lookup below stops at the first match. A size of 0 marks the
 * built-in engine, which comes with the application and has nothing to fetch. These sizes are kept
 * apart from those of the download manifest: rapidocr-torch has 4,965,007,360 bytes here, measured
 * once installed, and 31,457,280 there.
 */
export const OCR_COMPONENT_CATALOG: readonly OcrCatalogEntry[] = [
  {
    id: 'paddle-ocr-onnx-cpu',
    displayName: 'PaddleOCR ONNX CPU 引擎（内置）',
    kind: 'builtin',
    sizeBytes: 0,
    platforms: ALL_PLATFORMS,
    applicableTiers: RESOURCE_TIERS,
    description: 'CPU 推理引擎及其检测、识别、方向分类 ONNX 模型，随应用提供，各档位共用，无需安装。',
  },
  {
    id: 'gpu-paddle',
    displayName: 'GPU Paddle 识别组件（可选扩展）',
    kind: 'extension',
    sizeBytes: 817_889_280,
    platforms: ['win32'],
    applicableTiers: RESOURCE_TIERS,
    description: 'GPU 推理组件，从官方源下载并经 SHA-256 校验，不随安装包分发；体积为暂定值。',
  },
  {
    id: HIGH_ACCURACY_OCR_PACKAGE_ID,
    displayName: '高精度 OCR 模型包（可选扩展）',
    kind: 'extension',
    sizeBytes: 220_200_960,
    platforms: ALL_PLATFORMS,
    applicableTiers: ['high'],
    description: '高精度识别模型，仅在高资源档位启用，需另行下载；体积为暂定值。',
  },
  {
    id: 'rapidocr-torch',
    displayName: 'RapidOCR-torch 识别组件（GPU/CPU 通用，可选扩展）',
    kind: 'extension',
    sizeBytes: 4_965_007_360,
    platforms: ['win32'],
    applicableTiers: RESOURCE_TIERS,
    description:
      '自带运行环境（torch 2.11.0+cu128、rapidocr 3.10.0）与 PP-OCRv6 small 权重；有 NVIDIA 显卡时使用显卡，否则使用处理器。从官方源获取并经 SHA-256 校验，不随安装包分发；体积为安装后的实测值。',
  },
  {
    id: 'glm-ocr',
    displayName: 'GLM-OCR 高精度识别组件（需 NVIDIA 显卡，可选扩展）',
    kind: 'extension',
    sizeBytes: 7_916_748_800,
    platforms: ['win32'],
    applicableTiers: RESOURCE_TIERS,
    description:
      '自带运行环境（torch 2.11.0+cu128、transformers 5.23.0、glmocr SDK 0.1.5）、GLM-OCR 权重（MIT）与 PP-DocLayoutV3 版面模型（Apache-2.0）；版面分析使用处理器，识别使用 NVIDIA 显卡。不随安装包分发。',
  },
];

/**
 * Ids are compared exactly, upper and lower case included.
 */
export function findOcrCatalogEntry(id: string): OcrCatalogEntry | undefined {
  // Hands out the shared entry itself and no copy, so callers must not change it. An unknown id
  // gives undefined.
  return OCR_COMPONENT_CATALOG.find((entry) => entry.id === id);
}
