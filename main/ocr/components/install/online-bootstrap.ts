// Puts a component together on this machine from pinned parts. Its manifest comes last: without one, a half-built
// folder is no component. Whatever goes wrong is raised as a `BootstrapFailure`.
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { getResourcesPath } from '#main/base/paths.ts';
import { sha256 } from '#main/base/sha256.ts';
import { environment } from '#platform/environment.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { messageOf } from '#shared/errors.ts';
import { COMPONENT_MANIFEST_FILE, type OcrComponentPackageManifest } from '../component-layout.ts';
import type { OcrComponentManifestEntry } from '../download-manifest.ts';
import { type BootstrapEntry, isEntryBootstrapReady } from './entry-readiness.ts';
import { BootstrapFailure, type FailureAdvice } from './install-failure.ts';
import { discardPath } from './install-files.ts';
import { type BootstrapContext, FILE_GROUPS, fetchGroup } from './pinned-files.ts';
import {
  childEnv,
  compactOutput,
  type EnvironmentSteps,
  ensureVenv,
  installEnvironment,
  type ProgramRunner,
  runProgram,
  VENV_PYTHON,
  venvFailure,
} from './python-environment.ts';
import type { StreamOpener } from './resumable-fetch.ts';

/**
 * Installs a component in two stages. `preflight` checks that the entry is ready and that the
 * shipped Python and the channel script can be used, and hands back a plan; `run` carries that
 * plan out. A run sets up the venv, lets pip fill it, fetches the model files group by group and
 * then commits the manifest. The folders and the cancel signal come from the caller's context, and
 * one `EnvironmentSteps` object carries them to the Python helpers. A working venv and verified
 * model files are used again by a later run, whereas the pip steps are run each time.
 */
const SHIPPED_PYTHON = `ocr_runtime/python/${process.platform === 'win32' ? 'python.exe' : 'bin/python'}`;
/**
 * Imports both modules that `-m venv` needs, since some builds of Python lack them; the printed
 * version shows that the imports went through.
 */
const PROBE = 'import venv, ensurepip; print(ensurepip.version())';
/** 24.0 */
const PIP_VERSION = /^\d+(?:\.\d+)+/;
const CANCELLED_TEXT = '在线安装已取消';

export interface BootstrapOptions {
  /** Holds the Python and the channel scripts that come with the application. */
  resourcesPath?: string;
  runProgram?: ProgramRunner;
  openStream?: StreamOpener;
  /**
   * The variables a child starts from; `childEnv` still filters them and adds its own.
   */
  baseEnv?: NodeJS.ProcessEnv;
}

export interface BootstrapPlan {
  entry: BootstrapEntry;
  pythonPath: string;
  scriptPath: string;
}

export class OcrOnlineBootstrap {
  readonly #options: BootstrapOptions;

  constructor(options: BootstrapOptions = {}) {
    this.#options = options;
  }

  /** Changes nothing. Never turns to a Python of the system, whose version nobody has pinned. */
  async preflight(entry: OcrComponentManifestEntry): Promise<BootstrapPlan> {
    // Each refusal advises the offline import. `failedStep` stays undefined for an entry that
    // isn't ready, as no step has been tried.
    const refuse = (code: string, message: string, failedStep?: FailureAdvice['failedStep']) =>
      new BootstrapFailure(code, message, { failedStep, suggestedAction: 'import-offline' });
    // Narrows the type too: `entry.bootstrap` and the returned plan depend on it.
    if (!isEntryBootstrapReady(entry)) {
      const message = `组件 ${entry.id} 的官方源引导安装登记未就绪（登记面缺失或含非官方源）`;
      throw refuse('OCR_BOOTSTRAP_NOT_READY', message);
    }
    const pythonPath = this.#findResource(SHIPPED_PYTHON);
    if (!pythonPath) {
      const message =
        '在线安装需要应用自带的 Python 运行时（ocr_runtime/python），当前应用内未找到；可重试，或导入离线包';
      throw refuse('OCR_BOOTSTRAP_RUNTIME_MISSING', message, 'runtime');
    }
    const script = `scripts/ocr/${entry.bootstrap.channelScript}`;
    const scriptPath = this.#findResource(script);
    if (!scriptPath) {
      const message = `在线安装需要的通道脚本（${script}）不在应用内；可重试，或导入离线包`;
      throw refuse('OCR_BOOTSTRAP_SCRIPT_MISSING', message, 'runtime');
    }
    // Runs without a context, so with no temporary folder and no way to cancel. Bytecode stays
    // off, which keeps the probe from adding cache files to the application's own Python.
    const output = await this.#runPython(pythonPath, ['-c', PROBE]);
    // Looks at the last line alone, so a notice printed earlier does no harm: "note\n24.0\n" is
    // trimmed and split, and "24.0" passes. Empty output fails even with exit code 0.
    if (output.code !== 0 || !PIP_VERSION.test(output.stdout.trim().split('\n').at(-1) ?? '')) {
      const message = `应用自带的 Python 不支持创建虚拟环境（探针 import venv, ensurepip 失败：${compactOutput(output)}）；在线安装不会改用系统 Python，请导入离线包`;
      throw refuse('OCR_BOOTSTRAP_VENV_UNSUPPORTED', message, 'venv');
    }
    return { entry, pythonPath, scriptPath };
  }

  async run(plan: BootstrapPlan, context: BootstrapContext): Promise<{ manifestSha256: string }> {
    const { files, bootstrap } = plan.entry;
    const { componentDir, tempDir, signal } = context;
    const steps: EnvironmentSteps = {
      componentDir,
      announce: (phase) =>
        context.onProgress({ phase, receivedBytes: 0, totalBytes: 0, resumedFromBytes: 0 }),
      // The signal is checked on both sides. Before, so that no program starts after a cancel;
      // after, because a program that the cancel stopped may come back with a mere exit code,
      // which would be reported as a venv or pip failure.
      exec: async (command, args, writesBytecode) => {
        throwIfAborted(signal, CANCELLED_TEXT);
        const output = await this.#runPython(command, args, context, writesBytecode);
        throwIfAborted(signal, CANCELLED_TEXT);
        return output;
      },
    };
    try {
      // The temporary folder has to exist before the first child starts, because `childEnv` points
      // TEMP and TMP at it.
      for (const folder of [componentDir, tempDir]) await mkdir(folder, { recursive: true });
      // `ensureVenv` is awaited as an argument and so finishes first; pip then runs under the
      // Python it answers, not under the shipped one.
      await installEnvironment(bootstrap.pipSteps, await ensureVenv(plan.pythonPath, steps), steps);
      for (const group of FILE_GROUPS) {
        const members = files.filter(({ path }) => path.startsWith(group.prefix));
        await fetchGroup(members, group, context, this.#options.openStream);
      }
      // The last point at which a cancel stops the run; `commitManifest` doesn't look at the
      // signal.
      throwIfAborted(signal, CANCELLED_TEXT);
      steps.announce('bootstrap-manifest');
      return { manifestSha256: await commitManifest(plan, componentDir) };
    } catch (error) {
      // Asks the signal, not the error, since a cancel can surface as whatever the interrupted
      // step throws, even as a `BootstrapFailure` about a download.
      if (signal.aborted) {
        const message = `${CANCELLED_TEXT}；已下载并校验的文件保留，再次安装会跳过它们并续传未完成的部分`;
        throw new BootstrapFailure('OCR_DOWNLOAD_CANCELED', message, { suggestedAction: 'retry' });
      }
      // A failure that already names its step goes on unchanged; a plain error, such as a folder
      // that can't be created, is wrapped.
      throw error instanceof BootstrapFailure ? error : writeFailure('在线安装落盘失败', error);
    } finally {
      // Takes away the temporary folder only. Partial downloads lie in the component's folder and
      // survive for the next attempt.
      await discardPath(tempDir);
    }
  }

  #findResource(name: string): string | undefined {
    const folder = this.#options.resourcesPath ?? getResourcesPath();
    return folder && existsSync(join(folder, name)) ? join(folder, name) : undefined;
  }

  #runPython(command: string, args: readonly string[], context?: BootstrapContext, writesBytecode?: boolean) {
    const { runProgram: run = runProgram, baseEnv = environment } = this.#options;
    return run(command, args, {
      env: childEnv(baseEnv, context?.tempDir, writesBytecode),
      signal: context?.signal,
    });
  }
}

/** Answers the digest of what it wrote. */
async function commitManifest({ entry, scriptPath }: BootstrapPlan, componentDir: string): Promise<string> {
  const { torchBuild, channelScript } = entry.bootstrap;
  // The same bytes serve for the copy, the size and the digest, so the manifest describes exactly
  // what was written.
  const script = await readFile(scriptPath);
  await writeFile(join(componentDir, channelScript), script);
  // Checked before the manifest is written, because its start command names this very file.
  if (!existsSync(join(componentDir, VENV_PYTHON))) throw venvFailure('运行环境（venv）在环境安装后不在场');
  // The model files are listed with their registered sizes and digests and aren't hashed again:
  // `fetchGroup` has already compared them.
  const manifest: OcrComponentPackageManifest = {
    schemaVersion: 1,
    id: entry.id,
    version: entry.version,
    platform: entry.platform,
    torchBuild,
    entry: { command: VENV_PYTHON, args: [channelScript] },
    files: [
      { path: channelScript, sizeBytes: script.length, sha256: sha256(script) },
      ...entry.files.map((file) => ({ path: file.path, sizeBytes: file.sizeBytes, sha256: file.sha256 })),
    ],
  };
  // The returned digest covers this exact text, final newline included, so a change of indentation
  // changes the digest too.
  const text = `${JSON.stringify(manifest, null, 2)}\n`;
  await replaceFileAtomically(join(componentDir, COMPONENT_MANIFEST_FILE), text).catch((error) => {
    throw writeFailure('写入组件清单失败', error);
  });
  return sha256(text);
}

function writeFailure(what: string, error: unknown): BootstrapFailure {
  const message = `${what}：${messageOf(error)}；已下载部分保留，可重试`;
  return new BootstrapFailure('OCR_BOOTSTRAP_WRITE_FAILED', message, {
    failedStep: 'manifest',
    suggestedAction: 'retry',
  });
}
