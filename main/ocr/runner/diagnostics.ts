// Whether the engine in use can be loaded, and a report for support that holds no path and no document text.

import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { OcrDiagnostic } from '#bridge/contract/ocr.ts';
import { type ProcessResult, runProcess } from '#main/base/child-process.ts';
import { appendCrashLog } from '#main/base/crash-log.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import { environment } from '#platform/environment.ts';
import { codedError } from '#shared/errors.ts';
import { buildOcrChildEnv } from './child-env.ts';
import {
  fallbackProgram,
  isOnnxScript,
  mainProgram,
  type OcrProgram,
  type OcrSetup,
} from './runner-setup.ts';

const PLAIN_REASON = /^[a-z0-9_-]{1,64}$/i;
const RUNTIME_DLLS = [
  'msvcp140.dll',
  'msvcp140_1.dll',
  'concrt140.dll',
  'vcruntime140.dll',
  'vcruntime140_1.dll',
];
const NATIVE_MODULES = [
  'paddle/base/libpaddle.pyd',
  'cv2/cv2.pyd',
  'numpy/_core/_multiarray_umath.cp311-win_amd64.pyd',
];
const PYTHON_PACKAGES = ['paddleocr', 'paddlex', 'huggingface_hub', 'pandas', 'modelscope'];

/** Prints "OK" when the engine has loaded. */
function loadEngine({ interpreter, script, modelDir }: OcrProgram, limitMs: number): Promise<ProcessResult> {
  const env = buildOcrChildEnv();
  const home = modelDir && join(modelDir, 'paddlex_home');
  if (home && existsSync(join(home, 'official_models'))) env.PADDLE_PDX_CACHE_HOME = home;
  const args = isOnnxScript(script)
    ? [script, '--check', '--model-dir', modelDir ?? '']
    : ['-c', 'import paddleocr; print("OK", getattr(paddleocr, "__version__", "unknown"))'];
  return runProcess(interpreter, args, { env, limitMs, graceMs: 5000 });
}

/** Fails when none was there in time: that says something of the machine, and nothing of the engine. */
export async function canLoadAnyEngine(setup: OcrSetup, limitMs = 60_000): Promise<boolean> {
  if (setup.packagedOcrUnavailable) return false;
  let isLate = false;
  const tried = new Set<string>();
  const candidates = { primary: mainProgram(setup), 'cpu-fallback': fallbackProgram(setup) };
  for (const [label, program] of Object.entries(candidates)) {
    if (!program) continue;
    const path = resolve(program.interpreter);
    const key = process.platform === 'win32' ? path.toLowerCase() : path;
    if (tried.has(key)) continue;
    tried.add(key);
    const { ending, exitCode, stdout } = await loadEngine(program, limitMs);
    if (exitCode === 0 && stdout.includes('OK')) return true;
    if (ending !== 'time-limit') continue;
    isLate = true;
    appendCrashLog(`OCR AVAILABILITY TIMEOUT (${label}): ${program.interpreter}`);
  }
  if (isLate) throw codedError('OCR_START_TIMEOUT', '文字识别启动超时：电脑可能正忙，请稍后重试');
  return false;
}

export async function collectDiagnosticInfo(
  setup: OcrSetup,
  reason: string,
  stderr?: string,
): Promise<OcrDiagnostic> {
  const time = new Date().toISOString();
  const { pythonPath, scriptPath, modelDir, cpuFallbackPythonPath } = setup;
  const isOnnx = isOnnxScript(scriptPath);
  const [runtime, engine] = isOnnx ? ['Node.js', 'onnxruntime'] : ['Python', 'paddleocr'];
  const version = await runProcess(pythonPath, ['--version'], { limitMs: 10_000 });
  const loading = await loadEngine(mainProgram(setup), 30_000);
  const sections = [
    [
      '=== OCR 诊断报告 ===',
      `时间: ${time}`,
      `触发原因: ${PLAIN_REASON.test(reason) ? reason : 'unknown'}`,
      `平台: ${process.platform} ${process.arch}`,
    ],
    [
      '--- 组件状态 ---',
      `${runtime} exists: ${existsSync(pythonPath)}`,
      `Script exists: ${existsSync(scriptPath)}`,
      ...(modelDir ? [`Model dir exists: ${existsSync(modelDir)}`] : []),
      ...(cpuFallbackPythonPath ? [`CPU fallback exists: ${existsSync(cpuFallbackPythonPath)}`] : []),
    ],
    [`--- ${runtime} 版本检测 ---`, ...outcomeLines(`${runtime} --version`, version)],
    [`--- import ${engine} 测试 ---`, ...outcomeLines(`import ${engine}`, loading)],
    ...(process.platform === 'win32' ? windowsSections(dirname(pythonPath), isOnnx) : []),
    ...(stderr ? [['额外错误输出: 有（内容未记录）']] : []),
  ];
  const summary = sections.flatMap((lines) => [...lines, '']).join('\n');
  const filePath = join(
    getUserDataPath(),
    'ocr_diagnostics',
    `ocr_diagnostic_${time.replace(/[:.]/g, '-')}.log`,
  );
  try {
    await mkdir(dirname(filePath), { recursive: true });
    await writeFile(filePath, summary);
    return { filePath, summary };
  } catch {
    return { filePath: '(未写入)', summary };
  }
}

function outcomeLines(check: string, { exitCode }: ProcessResult): string[] {
  return exitCode === 0 ? [`${check}: ✅`] : [`❌ ${check} 失败`, `  exit code: ${exitCode ?? 'N/A'}`];
}

function windowsSections(interpreterFolder: string, isOnnx: boolean): string[][] {
  const system = join(environment.SystemRoot || 'C:\\Windows', 'System32');
  const mark = (folder: string, name: string) => (existsSync(join(folder, name)) ? '✅' : '❌');
  const dlls = [
    '--- VC++ Runtime DLL 检测 ---',
    ...RUNTIME_DLLS.map(
      (name) => `  ${name}: pythonDir=${mark(interpreterFolder, name)}  System32=${mark(system, name)}`,
    ),
  ];
  if (isOnnx) return [dlls];
  const installed = (file: string) =>
    existsSync(join(interpreterFolder, 'Lib', 'site-packages', file)) ? '✅' : '❌ 缺失！';
  return [
    dlls,
    ['--- 关键 .pyd 文件检测 ---', ...NATIVE_MODULES.map((file) => `  ${file}: ${installed(file)}`)],
    [
      '--- 关键 Python 包检测 ---',
      ...PYTHON_PACKAGES.map((name) => `  ${name}: ${installed(`${name}/__init__.py`)}`),
    ],
  ];
}
