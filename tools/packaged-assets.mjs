// @ts-check
// Writes config/packaged-assets.manifest.json, by which an installed copy checks itself at every start. Run it
// after changing a packaged model or word list: node tools/packaged-assets.mjs
import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';

const ALL = ['win', 'mac-x64', 'mac-arm64', 'linux'];
const VISUAL = 'support/models/visual-sensitive-v1';

/** @type {[id: string, path: string, leastBytes: number][]} */
const OCR_MODELS = [
  ['ocr-onnx-det', 'ch_PP-OCRv4_det_infer.onnx', 1_000_000],
  ['ocr-onnx-rec', 'ch_PP-OCRv4_rec_infer.onnx', 1_000_000],
  ['ocr-onnx-charset', 'ppocr_keys_v1.txt', 1_024],
  ['ocr-onnx-cls', 'ch_ppocr_mobile_v2.0_cls_infer.onnx', 500_000],
];

/**
 * Files that a damaged installation can lose. "exact" takes size and digest from the file as it is now; a number
 * is the least size in bytes. "app-files" is the folder that holds the program and its packages, "app-root" that of the
 * built programs, "ocr-models" the package with the models of the text recognition.
 * @type {{
 *   id: string, path: string, contract: 'exact' | 'present' | number, platforms?: string[], location?: string,
 *   groupId?: string
 * }[]}
 */
const ASSETS = [
  { id: 'ner-cn-v3-int8pc', path: 'support/models/ner-cn-v3/model_int8pc.onnx', contract: 'exact' },
  { id: 'ner-cn-v3-vocab', path: 'support/models/ner-cn-v3/vocab.txt', contract: 'exact' },
  { id: 'ner-base-bert-vocab', path: 'support/models/ner_base_bert/vocab.txt', contract: 'exact' },
  { id: 'visual-face-yunet', path: `${VISUAL}/face_yunet.onnx`, contract: 'exact' },
  { id: 'visual-signature-seal', path: `${VISUAL}/rtdetr_signature.onnx`, contract: 'exact' },
  { id: 'visual-model-metadata', path: `${VISUAL}/model_metadata.json`, contract: 'present' },
  {
    id: 'ocr-script-onnx',
    path: 'scripts/ocr/ocr_onnx.js',
    contract: 10_240,
    location: 'app-root',
    groupId: 'ocr',
  },
  ...OCR_MODELS.map(([id, path, contract]) => ({
    id,
    path,
    contract,
    location: 'ocr-models',
    groupId: 'ocr',
  })),
  {
    id: 'docx-script-redact',
    path: 'scripts/docx/redact_docx_inplace.js',
    contract: 10_240,
    location: 'app-root',
  },
  {
    id: 'markdown-bridge-script',
    path: 'scripts/markdown/convert_markitdown.js',
    contract: 1_024,
    location: 'app-root',
  },
  {
    id: 'model-runtime-win-x64',
    path: 'node_modules/onnxruntime-node/bin/napi-v6/win32/x64/onnxruntime_binding.node',
    contract: 200_000,
    platforms: ['win'],
    location: 'app-files',
  },
  {
    id: 'model-runtime-mac-arm64',
    path: 'node_modules/onnxruntime-node/bin/napi-v6/darwin/arm64/onnxruntime_binding.node',
    contract: 200_000,
    platforms: ['mac-arm64'],
    location: 'app-files',
  },
];

/** @param {(typeof ASSETS)[number]} asset */
function contractOf({ path, contract }) {
  if (contract === 'present') return { type: 'present' };
  if (typeof contract === 'number') return { type: 'min', minBytes: contract };
  const bytes = readFileSync(path);
  return { type: 'exact', sizeBytes: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') };
}

const manifest = {
  schemaVersion: 1,
  revision: JSON.parse(readFileSync('package.json', 'utf8')).version,
  name: 'packaged-assets',
  description: 'Files that an installed copy needs, with what each must look like.',
  lines: ALL,
  assets: ASSETS.map((asset) => ({
    id: asset.id,
    platforms: asset.platforms ?? ALL,
    package: { location: asset.location ?? 'resources', path: asset.path },
    contract: contractOf(asset),
    severity: 'blocker',
    groupId: asset.groupId,
  })),
};

writeFileSync('config/packaged-assets.manifest.json', `${JSON.stringify(manifest, null, 2)}\n`);

// The face detector holds its model to this record before it loads it.
const models = Object.fromEntries(
  ['face_yunet.onnx', 'rtdetr_signature.onnx'].map((name) => {
    const { sizeBytes, sha256 } = contractOf({ id: name, path: `${VISUAL}/${name}`, contract: 'exact' });
    return [name, { fileSizeBytes: sizeBytes, sha256 }];
  }),
);
writeFileSync(`${VISUAL}/model_metadata.json`, `${JSON.stringify({ models }, null, 2)}\n`);
