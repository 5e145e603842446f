// Tests at every start what document processing can't do without, writes it to "diagnostics.log" for support, and
// tells the user at once when a component failed to load.
import { existsSync, statSync, writeFileSync } from 'node:fs';
import { arch, release, totalmem } from 'node:os';
import { basename, join } from 'node:path';
import { getAppRoot, getUserDataPath } from '#main/base/paths.ts';
import { getCanvasLoadError, getCanvasModule, isCanvasAvailable } from '#main/base/pictures/native-canvas.ts';
import { type NerFastFailDiagnosis, readLastNerFastFail } from '#main/engine/ner/ner-runtime-log.ts';
import { app } from '#platform/app.ts';
import { showBlockingMessageBox } from '#platform/dialogs.ts';
import type { MessageBoxOptions } from '#platform/types.ts';
import { messageOf } from '#shared/errors.ts';

const MIB = 1024 * 1024;
const NER_PROBE_LIMIT_MS = 15_000;
const RUNTIME_LIBRARY_ADDRESS = 'aka.ms/vs/17/release/vc_redist.x64.exe';
const IMAGE_LIBRARY = 'sharp';
/** Failure texts that a missing system library leaves behind. */
const MISSING_LIBRARY_TEXT = /DLL|\.node\b|specified module|找不到指定的模块|Visual C\+\+/i;

const MODEL_FOLDER = ['support', 'models'];
const NER_MODEL = [...MODEL_FOLDER, 'ner-cn-v3', 'model_int8pc.onnx'];
const NER_VOCABULARY = [...MODEL_FOLDER, 'ner_base_bert', 'vocab.txt'];

/** What the text recognition says about this machine. */
export interface OcrReport {
  /** The script of the built-in engine that is in use. */
  scriptPath: string;
  getOcrPerfSetup(): {
    tier: string;
    params: { processThreads: number; batchConcurrency: number };
    facts: { totalMemBytes: number; cores: number };
  };
  getStatus(): {
    setting: string;
    tier: string;
    resolvedFrom: { basis: string; demotedByDisk?: boolean };
    minimum: { ok: boolean; reasonCode?: string };
    extensionPackages: readonly unknown[];
  };
}

export interface EnvironmentServices {
  ocrReport?: OcrReport;
  /** The shared name model, or nothing when it can't start. */
  getSharedNerService(): Promise<unknown>;
}

export interface ComponentFailure {
  name: string;
  detail: string;
}

export function ocrLines({ getOcrPerfSetup, getStatus }: Omit<OcrReport, 'scriptPath'>): string[] {
  const { tier, params, facts } = getOcrPerfSetup();
  const memory = Math.round(facts.totalMemBytes / 1024 / MIB);
  const status = getStatus();
  const basis = `${status.resolvedFrom.basis}${status.resolvedFrom.demotedByDisk ? '+磁盘压档' : ''}`;
  const minimum = status.minimum.ok ? '满足' : `不满足:${status.minimum.reasonCode}`;
  return [
    `OCR性能档: ${tier}（内存 ${memory}GB / ${facts.cores}核 → 进程${params.processThreads}线程×并发${params.batchConcurrency}；可用 MVK_OCR_PERF_TIER=low|mid|high 覆盖）`,
    `OCR资源档: ${status.tier}（设置 ${status.setting} / 依据 ${basis}；门槛 ${minimum}；扩展包 ${status.extensionPackages.length} 项登记）`,
  ];
}

/** What support and the user can read from the last failed start of the name model. */
export function nerDiagnosisLines(diagnosis: NerFastFailDiagnosis): string[] {
  const { reason, errorFirstLine, crtModules, externalModules } = diagnosis;
  const lines: string[] = [];
  if (reason) lines.push(`  失败原因: ${reason}`);
  if (errorFirstLine) lines.push(`  错误摘要: ${errorFirstLine}`);
  for (const { n, v, p } of crtModules) lines.push(`  已加载运行库: ${n} ${v ?? ''} <- ${p || '未知路径'}`);
  if (externalModules.length > 0) {
    lines.push('  \u26A0\uFE0F 进程内存在非系统目录模块（安全软件注入嫌疑，装 VC++ 无法修复）:');
    for (const { n, p } of externalModules) lines.push(`    ${n} <- ${p}`);
  }
  lines.push(`  处理建议: ${nerAdvice(diagnosis)}`);
  return lines;
}

function nerAdvice({ reason, errorFirstLine = '', externalModules }: NerFastFailDiagnosis): string {
  if (/DLL initialization routine failed/i.test(errorFirstLine)) {
    return externalModules.length > 0
      ? '退出/卸载上方模块所属的安全软件（或加入信任区）后重启应用重试'
      : `安装最新 VC++ 运行库（${RUNTIME_LIBRARY_ADDRESS}）后重启应用重试`;
  }
  return reason === 'model-missing'
    ? '模型文件缺失，请重新安装软件'
    : '拖入任意文件触发一次识别后重新导出诊断，并联系客服';
}

async function nerLines(getSharedNerService: () => Promise<unknown>): Promise<string[]> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<'late'>((resolve) => {
    timer = setTimeout(() => resolve('late'), NER_PROBE_LIMIT_MS);
  });
  try {
    const client = await Promise.race([getSharedNerService(), limit]);
    if (client === 'late') return ['ONNX Runtime: ⏳ 自检超时（模型加载慢，非故障），可稍后重新导出诊断'];
    if (client) return ['ONNX Runtime: ✅ 可用（隔离 NER 子进程真实初始化通过）'];
    const failed = 'ONNX Runtime: ❌ 初始化失败（NER 人名/机构/地址识别不可用，已按安全策略停止处理）';
    return [failed, ...nerDiagnosisLines(readLastNerFastFail())];
  } catch (error) {
    return [`ONNX Runtime: ❌ 自检异常 ${messageOf(error).slice(0, 160)}`];
  } finally {
    clearTimeout(timer);
  }
}

function fileSize(parts: readonly string[]): number | undefined {
  return statSync(join(getAppRoot(), ...parts), { throwIfNoEntry: false })?.size;
}

function canvasLines(failures: ComponentFailure[]): string[] {
  const { createCanvas } = getCanvasModule();
  if (!isCanvasAvailable()) {
    failures.push({ name: 'Canvas', detail: getCanvasLoadError() ?? '' });
    return ['Canvas: ❌ 加载失败'];
  }
  try {
    const context = createCanvas(10, 10).getContext('2d');
    context.fillStyle = '#ffffff';
    context.fillRect(0, 0, 10, 10);
    return ['Canvas: ✅', 'Canvas健康检查: ✅'];
  } catch {
    return ['Canvas: ✅', 'Canvas健康检查: ❌ 绘制失败'];
  }
}

async function imageLibraryLine(failures: ComponentFailure[]): Promise<string> {
  try {
    await import('sharp');
    return `${IMAGE_LIBRARY}: ✅`;
  } catch (error) {
    failures.push({ name: IMAGE_LIBRARY, detail: messageOf(error) });
    return `${IMAGE_LIBRARY}: ❌ 加载失败`;
  }
}

function nerFileLines(failures: ComponentFailure[]): string[] {
  const model = fileSize(NER_MODEL);
  const hasVocabulary = fileSize(NER_VOCABULARY) !== undefined;
  if (model === undefined) failures.push({ name: 'NER模型(ner-cn-v3)', detail: join(...NER_MODEL) });
  if (!hasVocabulary) {
    failures.push({ name: 'NER tokenizer(ner_base_bert/vocab.txt)', detail: join(...NER_VOCABULARY) });
  }
  return [
    `NER模型(ner-cn-v3): ${model === undefined ? '❌ 缺失' : `✅ ${Math.round(model / MIB)}MB`}`,
    `NER tokenizer(vocab.txt): ${hasVocabulary ? '✅' : '❌ 缺失'}`,
  ];
}

function ocrScriptLine({ scriptPath }: OcrReport): string {
  const state = existsSync(scriptPath) ? '✅' : '\u26A0\uFE0F 缺失（扫描件OCR不可用）';
  return `OCR脚本(${basename(scriptPath)}): ${state}`;
}

export function runtimeWarning(failures: readonly ComponentFailure[]): MessageBoxOptions {
  const needsLibrary = failures.some(({ detail }) => MISSING_LIBRARY_TEXT.test(detail));
  const cause = needsLibrary
    ? `可能原因：系统缺少 Visual C++ Redistributable 2015-2022 (x64)。\n请下载安装后重启Tavrin：https://${RUNTIME_LIBRARY_ADDRESS}`
    : '文件处理功能可能无法正常使用，请尝试重新安装。';
  return {
    type: 'warning',
    title: 'Tavrin - 运行环境异常',
    message: `以下组件加载失败：${failures.map(({ name }) => name).join('、')}`,
    detail: `${cause}\n\n请重启软件；如仍出现此提示，请联系支持人员并说明失败的组件。`,
    buttons: ['我知道了'],
  };
}

/** Finishes when the user knows of every component that failed to load; the report itself follows. */
export async function reportEnvironment(services: EnvironmentServices): Promise<void> {
  const failures: ComponentFailure[] = [];
  const componentLines = [
    ...canvasLines(failures),
    await imageLibraryLine(failures),
    ...nerFileLines(failures),
  ];
  // The name model may take seconds to load, and the user's warning must not wait for it.
  void writeReport(componentLines, services);
  if (failures.length === 0) return;
  try {
    showBlockingMessageBox(runtimeWarning(failures));
  } catch {
    // Where no box can be shown, files fail with a message of their own.
  }
}

export async function writeReport(
  componentLines: readonly string[],
  { ocrReport, getSharedNerService }: EnvironmentServices,
): Promise<void> {
  const time = new Date().toISOString();
  const modelLines = await nerLines(getSharedNerService);
  const lines = [
    `时间: ${time}`,
    `版本: ${app.version}`,
    `浏览器: ${app.browserVersion || '未启动'}`,
    `V8: ${process.versions.v8}`,
    `Node.js: ${process.versions.node}`,
    `OS: ${process.platform} ${release()} (${arch()})`,
    `内存: ${Math.round(totalmem() / MIB)} MB`,
    ...(ocrReport ? ocrLines(ocrReport) : []),
    `packaged: ${app.isPackaged}`,
    ...componentLines,
    ...modelLines,
    ...(ocrReport ? [ocrScriptLine(ocrReport)] : []),
  ];
  try {
    writeFileSync(join(getUserDataPath(), 'diagnostics.log'), lines.map((line) => `${line}\n`).join(''));
  } catch {
    // The report serves support only.
  }
}
