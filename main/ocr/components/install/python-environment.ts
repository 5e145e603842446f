// The private Python environment of a component, which no setting of the user or the machine may reach.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { OcrBootstrapPhase } from '#bridge/contract/ocr-components.ts';
import { runProcess } from '#main/base/child-process.ts';
import { OCR_CHILD_PYTHON_UTF8_ENV } from '#main/ocr/engines/command-runner.ts';
import type { OcrPipStep } from '../download-manifest.ts';
import { BootstrapFailure } from './install-failure.ts';
import { removePath } from './install-files.ts';

/**
 * Creates a component's venv, installs packages into it with pip, and sorts failures by what the
 * programs print. `ensureVenv` has to come first, as `installEnvironment` needs the Python path it
 * answers. Both start programs only through the `exec` they are given, where the caller brings in
 * the variables from `childEnv` and the cancel checks. `runProgram` reports even a program that
 * couldn't start as ordinary output, so callers judge by exit code and text.
 */
const IS_WINDOWS = process.platform === 'win32';
/**
 * Relative to the component's folder and written with forward slashes, because it also goes into
 * the component's manifest as the start command.
 */
export const VENV_PYTHON = IS_WINDOWS ? 'venv/Scripts/python.exe' : 'venv/bin/python';

/**
 * Keeps the end of each stream, where pip prints its error after a long log.
 */
const KEPT_OUTPUT = { keepLastBytes: 16_384 };
const KEPT_END_CHARS = 300;
/** PIP_INDEX_URL, PythonPath */
const FOREIGN_VARIABLE = /^(?:PIP_.*|PYTHONHOME|PYTHONPATH|VIRTUAL_ENV)$/i;
/**
 * Split at spaces before use, so no argument in it may contain one. `--no-input` keeps pip from
 * waiting for an answer that nobody can give.
 */
const PIP_INSTALL = '-m pip install --no-cache-dir --no-input --disable-pip-version-check --progress-bar off';

const DISK_FULL =
  /no space left on device|not enough space|insufficient disk space|disk (?:is )?full|errno 28|enospc|winerror (?:112|39)|error_disk_full|磁盘空间不足|磁盘已满/i;
const NO_SUCH_VERSION = /no matching distribution found|could not find a version that satisfies/i;
const NETWORK_TROUBLE =
  /connection (?:broken by|refused|aborted|reset|timed out)|connection(?:reset)?error|failed to (?:connect to|establish)|(?:read|connect)(?: timed out|timeouterror)|protocolerror|remote end closed|getaddrinfo failed|errno 1100[12]|name or service not known|temporary failure in name resolution|network is unreachable|no route to host|proxyerror|cannot connect to proxy|ssl: |certificate_verify_failed|max retries exceeded/i;

export interface ProgramOutput {
  code: number;
  stdout: string;
  stderr: string;
}

export type ProgramRunner = (
  command: string,
  args: readonly string[],
  options: { env: NodeJS.ProcessEnv; signal?: AbortSignal },
) => Promise<ProgramOutput>;

export interface EnvironmentSteps {
  componentDir: string;
  /** Fails when the install is cancelled. */
  exec(command: string, args: readonly string[], writesBytecode?: boolean): Promise<ProgramOutput>;
  announce(phase: OcrBootstrapPhase): void;
}

export const runProgram: ProgramRunner = async (command, args, options) => {
  const { exitCode, stdout, stderr, startError } = await runProcess(command, args, {
    ...options,
    stdout: KEPT_OUTPUT,
    stderr: KEPT_OUTPUT,
  });
  // Without an exit code the result is -1, so that `code !== 0` holds for it too. The start error
  // joins stderr, the only place where callers would see it.
  return { code: exitCode ?? -1, stdout: `${stdout}`, stderr: `${stderr}${startError?.message ?? ''}` };
};

/** A variable that the child must not inherit is there as undefined. */
export function childEnv(
  base: NodeJS.ProcessEnv,
  tempDir?: string,
  writesBytecode = false,
): NodeJS.ProcessEnv {
  const own: NodeJS.ProcessEnv = {
    ...OCR_CHILD_PYTHON_UTF8_ENV,
    // Exactly Python's name of the null device: only then does pip read no configuration file at all.
    PIP_CONFIG_FILE: IS_WINDOWS ? 'nul' : '/dev/null',
    ...(tempDir && { TEMP: tempDir, TMP: tempDir }),
    ...(!writesBytecode && { PYTHONDONTWRITEBYTECODE: '1' }),
  };
  // Compares without regard to case, since Windows does so with variable names: a "Temp" from the
  // base beside our "TEMP" would leave two values for one variable.
  const removed = Object.keys(base).filter(
    (name) => FOREIGN_VARIABLE.test(name) || name.toUpperCase() in own,
  );
  // The order matters. A "TEMP" in the base is first set to undefined with the removed names and
  // then gets our value; with `own` earlier it would be lost.
  return { ...base, ...Object.fromEntries(removed.map((name) => [name, undefined])), ...own };
}

/**
 * Up to 600 characters are returned whole. Of 1,000 the first 300 and the last 300 remain, joined
 * by " … ", which makes 603.
 */
export function compactOutput({ stdout, stderr }: ProgramOutput): string {
  const text = `${stdout}\n${stderr}`.replace(/\s+/g, ' ').trim();
  if (text.length <= 2 * KEPT_END_CHARS) return text;
  return `${text.slice(0, KEPT_END_CHARS)} … ${text.slice(-KEPT_END_CHARS)}`;
}

export function venvFailure(problem: string): BootstrapFailure {
  return new BootstrapFailure('OCR_BOOTSTRAP_VENV_FAILED', `${problem}；可重试，或导入离线包`, {
    failedStep: 'venv',
    suggestedAction: 'retry',
  });
}

/** Answers the environment's Python. */
export async function ensureVenv(shippedPython: string, steps: EnvironmentSteps): Promise<string> {
  const folder = join(steps.componentDir, 'venv');
  const python = join(steps.componentDir, VENV_PYTHON);
  // Starts pip instead of looking for its files, because an interrupted setup can leave a Python
  // that has no working pip.
  const pipWorks = async () => (await steps.exec(python, ['-m', 'pip', '--version'])).code === 0;
  if (existsSync(python) && (await pipWorks())) return python;
  // Clears the whole folder, so that nothing of a broken environment mixes with the new one.
  await removePath(folder);
  steps.announce('bootstrap-venv');
  const output = await steps.exec(shippedPython, ['-m', 'venv', folder]);
  // Exit code 0 isn't enough; the interpreter must also be where the manifest will point.
  if (output.code !== 0 || !existsSync(python)) {
    throw venvFailure(`创建运行环境（venv）失败：${compactOutput(output)}`);
  }
  if (!(await pipWorks())) throw venvFailure('运行环境（venv）已创建但 pip 不可用');
  return python;
}

export async function installEnvironment(
  pipSteps: readonly OcrPipStep[],
  python: string,
  steps: EnvironmentSteps,
): Promise<void> {
  steps.announce('bootstrap-pip');
  // Steps run in their listed order and the first failure ends the install, with earlier packages
  // left in place. In a reused venv pip passes over requirements that are already met.
  for (const step of pipSteps) {
    // `--index-url` takes the place of pip's default index. With foreign PIP_ variables and
    // configuration files shut out by `childEnv`, nothing else adds a source.
    const source = ['--index-url', step.indexUrl, ...(step.noDeps ? ['--no-deps'] : [])];
    // The `true` lets pip's Python write bytecode, which the other calls here leave off.
    const output = await steps.exec(
      python,
      [...PIP_INSTALL.split(' '), ...source, ...step.requirements],
      true,
    );
    if (output.code !== 0) throw pipFailure(step, output);
  }
}

function pipFailure({ step, indexUrl, requirements }: OcrPipStep, output: ProgramOutput): BootstrapFailure {
  // The patterns search all the kept output, not `shown`: the telling line may lie in the middle
  // that `compactOutput` cuts out.
  const text = `${output.stdout}\n${output.stderr}`;
  const shown = compactOutput(output);
  const { host } = new URL(indexUrl);
  const fail = (
    code: string,
    suggestedAction: 'retry' | 'import-offline' | 'free-disk-space',
    reason: string,
  ) =>
    new BootstrapFailure(
      code,
      `环境安装失败（${step === 'torch' ? '运行框架 torch' : '环境包'}）：${reason}`,
      {
        failedStep: 'pip',
        suggestedAction,
      },
    );
  // Tested first, so output that also mentions a broken connection still leads to the advice to
  // free space.
  if (DISK_FULL.test(text)) {
    const reason = `安装位置所在盘空间不足（${shown}）；请清理空间或更改安装位置后重试`;
    return fail('OCR_BOOTSTRAP_DISK_FULL', 'free-disk-space', reason);
  }
  // Before the version: an index that can't be reached offers none either.
  if (NETWORK_TROUBLE.test(text)) {
    const reason = `无法连接官方源 ${host}（${shown}）；请检查网络后重试，或导入离线包`;
    return fail('OCR_BOOTSTRAP_PIP_NETWORK', 'import-offline', reason);
  }
  if (NO_SUCH_VERSION.test(text)) {
    const reason = `钉版 ${requirements.join('、')} 在官方源 ${host} 无匹配发行版（${shown}）；可重试`;
    return fail('OCR_BOOTSTRAP_PIP_VERSION_UNAVAILABLE', 'retry', reason);
  }
  // No pattern fitted, so the shortened output itself serves as the reason.
  return fail('OCR_BOOTSTRAP_PIP_FAILED', 'retry', `${shown}；可重试，或导入离线包`);
}
