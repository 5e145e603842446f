// Which program reads images on this installation, what runs it, and with which models.
import { existsSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { entryFile } from '#main/base/app-entry.ts';
import { findOcrModelFolder } from '#main/base/ocr-models.ts';
import { getAppRoot, getResourcesPath } from '#main/base/paths.ts';
import { type Environment, environment } from '#platform/environment.ts';

/**
 * `resolveOcrSetup` fills this in, and `mainProgram`, `daemonProgram` and `fallbackProgram` pick
 * from it what a command line needs. `modelDir` equals `onnxModelDir` with the ONNX script and
 * `paddleModelDir` with a Paddle script.
 */
export interface OcrSetup {
  /** What runs the main script: Node.js for the ONNX script, Python for the Paddle scripts. */
  pythonPath: string;
  scriptPath: string;
  modelDir: string | null;
  paddleModelDir: string | null;
  onnxModelDir: string | null;
  cpuFallbackPythonPath: string | null;
  cpuFallbackScriptPath: string | null;
  /** An installed build has no fallback at all. */
  cpuFallbackClosed: boolean;
  /** Why an installed build can't read images, for the user. */
  packagedOcrUnavailable: string | null;
}

/** A script with all that its command line needs. */
export interface OcrProgram {
  interpreter: string;
  script: string;
  /**
   * With null, `runScript` leaves out `--model-dir`.
   */
  modelDir: string | null;
}

/**
 * Takes `ocr_onnx.js` and `ocr_onnx_daemon.js` but not `ocr_onnx.min.js`, as just one extension is
 * allowed.
 */
const ONNX_SCRIPT = /^ocr_onnx(?:_daemon)?\.\w+$/;
const MIN_WEIGHT_BYTES = 1024 * 1024;
const MODEL_SIZES = ['PP-OCRv4_mobile', 'PP-OCRv5_mobile', 'PP-OCRv4_server', 'PP-OCRv5_server'];
const DETECTION_MODELS = MODEL_SIZES.map((name) => `${name}_det`);
const RECOGNITION_MODELS = ['en_PP-OCRv4_mobile', 'en_PP-OCRv3_mobile', ...MODEL_SIZES].map(
  (name) => `${name}_rec`,
);

export function isOnnxScript(script: string | undefined): boolean {
  return ONNX_SCRIPT.test(basename(script ?? ''));
}

/**
 * Goes by the script and not by the setup as a whole: in development an ONNX main script may have
 * a Paddle fallback, and each must get the models of its own engine.
 */
function resolveOcrModelDir(setup: OcrSetup, script: string | undefined): string | null {
  return isOnnxScript(script) ? setup.onnxModelDir : (setup.paddleModelDir ?? setup.modelDir);
}

function programOf(setup: OcrSetup, interpreter: string, script: string): OcrProgram {
  return { interpreter, script, modelDir: resolveOcrModelDir(setup, script) };
}

export function mainProgram(setup: OcrSetup): OcrProgram {
  return programOf(setup, setup.pythonPath, setup.scriptPath);
}

export function fallbackProgram(setup: OcrSetup): OcrProgram | undefined {
  const { cpuFallbackPythonPath: interpreter, cpuFallbackScriptPath: script } = setup;
  return interpreter && script ? programOf(setup, interpreter, script) : undefined;
}

/**
 * The daemon script is looked for beside the main script and runs with the same interpreter and
 * models. `paddle_ocr.py` and `paddle_ocr_27.py` share one daemon script.
 */
export function daemonProgram(setup: OcrSetup): OcrProgram {
  const name = isOnnxScript(setup.scriptPath) ? 'ocr_onnx_daemon.js' : 'paddle_ocr_daemon.py';
  return programOf(setup, setup.pythonPath, join(dirname(setup.scriptPath), name));
}

/**
 * ONNX is chosen when the environment asks for it or names no engine, and both its model folder
 * and its script are found. Otherwise development goes on with Paddle, while an installed build
 * gets a reason that makes `OcrRunner` refuse the images.
 */
export function resolveOcrSetup(isPackaged: boolean, env: Environment = environment): OcrSetup {
  const paddle = isPackaged ? installedSetup(env) : developmentSetup(env);
  const engine = (env.MORVEK_OCR_ENGINE || 'onnx').trim();
  const scriptPath = entryFile('scripts/ocr/ocr_onnx');
  const modelDir = findOcrModelFolder(env);
  if (engine.toLowerCase() === 'onnx' && modelDir && existsSync(scriptPath)) {
    // The spread comes first so that these four fields win. What they don't name is kept, such as
    // the Paddle models and the CPU fallback of a development setup.
    return { ...paddle, pythonPath: process.execPath, scriptPath, modelDir, onnxModelDir: modelDir };
  }
  return isPackaged ? { ...paddle, packagedOcrUnavailable: unavailableText(engine) } : paddle;
}

function unavailableText(engine: string): string {
  switch (engine.toLowerCase()) {
    case 'onnx':
      return '安装包内的文字识别组件（ONNX）不完整：缺少识别脚本 ocr_onnx.js 或模型文件（det / rec / cls / charset）。本版本不再附带旧版识别引擎兜底，暂时无法识别图片中的文字。请重新安装应用；若仍出现，请联系技术支持。';
    case 'paddle':
      return '当前安装包只附带 ONNX 文字识别引擎，不再附带旧版 PaddleOCR 引擎及其模型，无法按 MORVEK_OCR_ENGINE=paddle 运行。请删除该环境变量后重启应用。';
    default:
      return `无法识别环境变量 MORVEK_OCR_ENGINE=${engine.slice(0, 32)}。当前安装包只支持 onnx（默认），不再附带旧版 PaddleOCR 引擎。请删除该环境变量或改为 onnx 后重启应用。`;
  }
}

/**
 * A base that `resolveOcrSetup` completes: it either puts the ONNX program over these paths or
 * adds the text that says why nothing can be read.
 */
function installedSetup(env: Environment): OcrSetup {
  const resources = getResourcesPath() ?? join(getAppRoot(), 'resources');
  const runtime = join(
    resources,
    'ocr_runtime',
    'python',
    process.platform === 'win32' ? 'python.exe' : 'bin/python',
  );
  return {
    pythonPath: env.MORVEK_OCR_PYTHON || (existsSync(runtime) ? runtime : 'python'),
    scriptPath: join(resources, 'scripts', 'ocr', 'paddle_ocr.py'),
    modelDir: null,
    paddleModelDir: null,
    onnxModelDir: null,
    cpuFallbackPythonPath: null,
    cpuFallbackScriptPath: null,
    cpuFallbackClosed: true,
    packagedOcrUnavailable: null,
  };
}

function developmentSetup(env: Environment): OcrSetup {
  const root = getAppRoot();
  const interpreterIn = (...environments: string[]) =>
    environments
      .map((name) => join(root, name, process.platform === 'win32' ? 'Scripts/python.exe' : 'bin/python'))
      .find((path) => existsSync(path));
  const mode = env.MORVEK_OCR_MODE?.toLowerCase();
  const project = interpreterIn('.venv');
  // `ocr27` forces the old engine and `ocr3` the new one. With another value, or none, the
  // project's `.venv` decides: with it the new engine runs, without it the old one.
  const isOldEngine = mode === 'ocr27' || (mode !== 'ocr3' && !project);
  const found = isOldEngine ? interpreterIn('.venv_ocr2', '.venv_ocr_gpu27') : project;
  const scriptPath = join(root, 'scripts', 'ocr', isOldEngine ? 'paddle_ocr_27.py' : 'paddle_ocr.py');
  const folders = [env.MORVEK_OCR_MODEL_DIR, join(root, '.paddleocr_models')];
  // A folder without complete models is passed over, even the one from the environment variable.
  const modelDir = folders.find((folder) => folder && holdsPaddleModels(folder)) ?? null;
  return {
    pythonPath: env.MORVEK_OCR_PYTHON || found || 'python',
    scriptPath,
    modelDir,
    paddleModelDir: modelDir,
    onnxModelDir: null,
    cpuFallbackPythonPath: env.MORVEK_OCR_CPU_PYTHON || interpreterIn('.venv_ocr_cpu') || null,
    cpuFallbackScriptPath: scriptPath,
    cpuFallbackClosed: false,
    packagedOcrUnavailable: null,
  };
}

/**
 * Needs a detection and a recognition model, in either of two layouts. A model under
 * `official_models` must also have both its description files non-empty; `det` and `rec` need only
 * weights of at least 1 MiB.
 */
function holdsPaddleModels(folder: string): boolean {
  // A missing file counts as size 0 and so fails both the 1 MiB test and the test for more than 0.
  const sizeOf = (...path: string[]) => statSync(join(folder, ...path), { throwIfNoEntry: false })?.size ?? 0;
  const hasWeights = (model: string) => sizeOf(model, 'inference.pdiparams') >= MIN_WEIGHT_BYTES;
  const isPresent = (name: string) => {
    const model = join('paddlex_home', 'official_models', name);
    return hasWeights(model) && sizeOf(model, 'inference.json') > 0 && sizeOf(model, 'inference.yml') > 0;
  };
  return (
    (DETECTION_MODELS.some(isPresent) && RECOGNITION_MODELS.some(isPresent)) ||
    (hasWeights('det') && hasWeights('rec'))
  );
}
