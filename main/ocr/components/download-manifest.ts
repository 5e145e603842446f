// The artefacts of the optional components. Nothing is installed that is not named here.
import { COMPONENT_SOURCES, type ComponentSources } from './component-sources.ts';

/**
 * One file of a component that is fetched by itself from a model repository, instead of within a
 * package.
 */
export interface OcrPinnedFile {
  /** Inside the component's folder, with "/". */
  path: string;
  /**
   * Names a commit, so that a later change in the repository can't alter what is fetched. Without
   * a revision the commit's place stays empty ("…/resolve//config.json"), which the pattern for
   * pinned model files doesn't match.
   */
  url: string;
  /**
   * Empty as long as the sources hold no digest for this path.
   */
  sha256: string;
  sizeBytes: number;
}

/**
 * One run of pip against a single index. Steps are kept apart because torch and the other packages
 * come from different hosts.
 */
export interface OcrPipStep {
  step: string;
  indexUrl: string;
  noDeps: boolean;
  /**
   * Exact versions, as in "pillow==13.0.0", in the form that PINNED_REQUIREMENT_PATTERN accepts. A
   * range would let the same recipe install something else later.
   */
  requirements: readonly string[];
}

interface OcrBootstrapRecipe {
  torchBuild: string;
  channelScript: string;
  pipSteps: readonly OcrPipStep[];
}

/**
 * One build of a component for one platform and processor. An id may recur for another platform,
 * but within the same pair the lookup takes the first.
 */
export interface OcrComponentManifestEntry {
  id: string;
  displayName: string;
  version: string;
  platform: string;
  arch: string;
  url: string;
  sizeBytes: number;
  /** Empty until the package is published. */
  sha256: string;
  requires?: string;
  /**
   * Has no influence on the lookup or the sum of sizes below: a retired entry is still found and
   * still counted.
   */
  retired?: boolean;
  /**
   * Set together with the recipe, for a component that can be put together from single files and
   * pip packages.
   */
  files?: readonly OcrPinnedFile[];
  bootstrap?: OcrBootstrapRecipe;
}

/**
 * The names are used three times: folder and file name make the path in the component and the key
 * of its digest, repository and file name make the address, and the repository alone is the key of
 * its revision. Renaming one here loses the matching entry in the sources.
 */
const GLM_MODELS = [
  {
    folder: 'models/GLM-OCR',
    repository: 'zai-org/GLM-OCR',
    sizes: {
      'model.safetensors': 2_650_579_464,
      'chat_template.jinja': 4606,
      'config.json': 1737,
      'generation_config.json': 165,
      'preprocessor_config.json': 367,
      'processor_config.json': 1334,
      'tokenizer.json': 6_838_609,
      'tokenizer_config.json': 1138,
    },
  },
  {
    folder: 'models/PP-DocLayoutV3',
    repository: 'PaddlePaddle/PP-DocLayoutV3_safetensors',
    sizes: {
      'model.safetensors': 133_270_468,
      'config.json': 2460,
      'inference.yml': 1482,
      'preprocessor_config.json': 575,
    },
  },
];

/**
 * Built while the module loads. The functions below are hoisted and may stand anywhere, but
 * GLM_MODELS is a constant and has to stand above this line, or reading it would throw.
 */
export const OCR_COMPONENT_MANIFEST: readonly OcrComponentManifestEntry[] =
  buildOcrComponentManifest(COMPONENT_SOURCES);

function buildOcrComponentManifest(sources: ComponentSources): OcrComponentManifestEntry[] {
  // What the entries share, with the version written once for both folder and file name:
  // gpu-paddle 2.0.0 lies at "/gpu-paddle/2.0.0/gpu-paddle-2.0.0-win32-x64.zip" on the component
  // host. A digest that is missing becomes '', which isEntryDownloadReady takes as not yet
  // published.
  const artefact = (id: string, version: string, build = '') => ({
    id,
    version,
    platform: 'win32',
    arch: 'x64',
    url: `https://${sources.componentHost}/${id}/${version}/${id}-${version}-win32-x64${build}.zip`,
    sha256: sources.packageDigests[id] ?? '',
  });
  return [
    {
      ...artefact('gpu-paddle', '2.0.0'),
      displayName: 'GPU Paddle 识别组件',
      sizeBytes: 817_889_280,
      requires:
        'CUDA>=11.8（需 NVIDIA 驱动 + 4GB 以上显存；包内 manifest.json 声明执行入口与最低 CUDA 版本）',
    },
    { ...artefact('high-accuracy-ocr', '1.3.0'), displayName: '高精度 OCR 模型包', sizeBytes: 220_200_960 },
    {
      ...artefact('rapidocr-torch', '1.0.0', '-torch2.11.0cu128-rapidocr3.10.0'),
      displayName: 'RapidOCR-torch 识别组件（GPU/CPU 通用）',
      sizeBytes: 31_457_280,
      requires:
        'GPU 可选用（无 NVIDIA 驱动时组件内 torch 自动落 CPU 执行）；组件自带 venv：torch 2.11.0+cu128 + rapidocr 3.10.0 + PP-OCRv6 small 权重（Apache-2.0/BSD-3 可分发）',
      retired: true,
    },
    {
      ...artefact('glm-ocr', '1.0.0', '-torch2.11.0cu128-transformers5.23.0-glmocr0.1.5'),
      displayName: 'GLM-OCR 高精度识别组件（需 NVIDIA 显卡）',
      sizeBytes: 7_916_748_800,
      requires:
        '需 NVIDIA 显卡（CUDA，GLM-OCR 大模型推理 CPU 不可用）；组件自带 venv：python 3.11.9 + torch 2.11.0+cu128 + transformers 5.23.0 + glmocr SDK 0.1.5；GLM-OCR 权重（MIT）+ PP-DocLayoutV3 版面模型（Apache-2.0），两阶段管线（版面 CPU + 识别 GPU）',
      files: glmFiles(sources),
      bootstrap: glmRecipe(sources),
    },
  ];
}

/**
 * Gives twelve files, eight for the first model and four for the second. Missing revisions or
 * digests don't throw; they leave empty strings for whoever uses the list to check.
 */
function glmFiles({ modelHubHost, revisions, fileDigests }: ComponentSources): OcrPinnedFile[] {
  return GLM_MODELS.flatMap(({ folder, repository, sizes }) =>
    Object.entries(sizes).map(([name, sizeBytes]) => ({
      path: `${folder}/${name}`,
      url: `https://${modelHubHost}/${repository}/resolve/${revisions[repository] ?? ''}/${name}`,
      sha256: fileDigests[`${folder}/${name}`] ?? '',
      sizeBytes,
    })),
  );
}

/**
 * "cu128" appears as the build, in the index address and in the version of torch, and the three
 * have to change together. Torch stands first because accelerate depends on it: run in this order,
 * pip finds the pinned build in place and needn't choose one from the general index.
 */
function glmRecipe({ torchIndexHost, packageIndexHost }: ComponentSources): OcrBootstrapRecipe {
  return {
    torchBuild: 'cu128',
    channelScript: 'glmocr_torch.py',
    pipSteps: [
      {
        step: 'torch',
        indexUrl: `https://${torchIndexHost}/whl/cu128`,
        noDeps: true,
        requirements: ['torch==2.11.0+cu128'],
      },
      {
        step: 'pypi',
        indexUrl: `https://${packageIndexHost}/simple`,
        noDeps: false,
        requirements: ['transformers==5.23.0', 'accelerate==1.15.0', 'glmocr==0.1.5', 'pillow==13.0.0'],
      },
    ],
  };
}

/**
 * Whatever isn't "arm64" counts as x64, "ia32" included.
 */
export function componentArchOf(arch: string): 'arm64' | 'x64' {
  return arch === 'arm64' ? 'arm64' : 'x64';
}

/**
 * The platform must match literally, while the processor is mapped first. All entries are for
 * win32 and x64 at present, so other machines get an empty list.
 */
function artefactsFor(entries: readonly OcrComponentManifestEntry[], platform: string, arch: string) {
  return entries.filter((entry) => entry.platform === platform && entry.arch === componentArchOf(arch));
}

/**
 * Takes the list as an argument, so that a caller can search entries other than the built-in ones.
 * Undefined means that there is no build for this machine, even if the id is known elsewhere.
 */
export function findComponentArtefact(
  entries: readonly OcrComponentManifestEntry[],
  id: string,
  platform: string,
  arch: string,
): OcrComponentManifestEntry | undefined {
  return artefactsFor(entries, platform, arch).find((entry) => entry.id === id);
}

/** What all components of such a machine take together. */
export function requiredComponentBytes(platform: string, arch: string): number {
  // On win32 with x64 this gives 817,889,280 + 220,200,960 + 31,457,280 + 7,916,748,800 =
  // 8,986,296,320 bytes, the retired entry included. Without a matching entry the sum is 0.
  return artefactsFor(OCR_COMPONENT_MANIFEST, platform, arch).reduce(
    (sum, entry) => sum + entry.sizeBytes,
    0,
  );
}
