// When the model runtime doesn't load on Windows, the cause is nearly always a foreign or outdated library in the
// process. The list of them goes into the log, where the start-up diagnostics find it.
import { dirname } from 'node:path';
import { runProcess } from '#main/base/child-process.ts';
import { environment } from '#platform/environment.ts';
import { messageOf } from '#shared/errors.ts';

const TIMEOUT_MS = 8000;
const MOST_OUTPUT = 8 * 1024 * 1024;
/**
 * Only the beginning of the name counts, in any case: VCRUNTIME140.dll matches.
 */
const RUNTIME_LIBRARY = /^(?:msvcp|vcruntime|concrt|ucrtbase|onnxruntime|directml|dxcompiler|dxil)/i;
const MOST_RUNTIME_LIBRARIES = 16;
const MOST_EXTERNAL_MODULES = 30;

/**
 * The keys are those that the script below writes: module name, file version and path.
 */
interface ModuleRecord {
  n: string;
  v?: string;
  p?: string;
}

export type ModuleSnapshot =
  { crtModules: ModuleRecord[]; externalModules: ModuleRecord[] } | { error: string };

/**
 * The output is set to UTF-8 because the paths may hold any script. Errors are silenced, so a
 * module that can't be read doesn't spoil the list.
 */
function listScript(processId: number): string {
  return [
    '[Console]::OutputEncoding = [System.Text.Encoding]::UTF8',
    "$ErrorActionPreference = 'SilentlyContinue'",
    `(Get-Process -Id ${processId}).Modules | ForEach-Object { @{ n = $_.ModuleName; ` +
      'v = $_.FileVersionInfo.FileVersion; p = $_.FileName } } | ConvertTo-Json -Compress -Depth 2',
  ].join('; ');
}

/**
 * Failures come back as a short text instead of an exception, so the caller can log the result
 * either way.
 */
export async function takeModuleSnapshot(): Promise<ModuleSnapshot> {
  if (process.platform !== 'win32') return { error: 'non-win32' };
  try {
    const { ending, exitCode, stdout, stderr, startError } = await runProcess(
      'powershell.exe',
      ['-NoProfile', '-NonInteractive', '-Command', listScript(process.pid)],
      { limitMs: TIMEOUT_MS, stdout: { maxBytes: MOST_OUTPUT } },
    );
    if (exitCode !== 0) throw startError ?? new Error(`powershell ${ending} code=${exitCode}: ${stderr}`);
    const windowsFolder = environment.SystemRoot || 'C:\\Windows';
    return sortModules(JSON.parse(stdout.toString()), [windowsFolder, dirname(process.execPath)]);
  } catch (error) {
    return { error: messageOf(error).slice(0, 200) };
  }
}

/** `knownFolders` hold what belongs to the system or to the application itself. */
export function sortModules(listed: unknown, knownFolders: readonly string[]): ModuleSnapshot {
  // ConvertTo-Json writes a single module as a bare object, not as an array of one.
  const modules = (Array.isArray(listed) ? listed : [listed]).map(shortRecord);
  const comparable = (path: string) => path.toLowerCase().replaceAll('\\', '/');
  // The closing slash keeps C:\WindowsOld from passing as part of C:\Windows.
  const known = knownFolders.map((folder) => `${comparable(folder).replace(/\/$/, '')}/`);
  const isForeign = (module: ModuleRecord) => {
    const path = comparable(module.p ?? '');
    // A module without a path can't be placed, so it isn't reported as foreign.
    return path !== '' && !known.some((folder) => path.startsWith(folder));
  };
  // The lists are independent: a runtime library from a foreign folder stands in both. Each is
  // filtered first and cut afterwards.
  return {
    crtModules: modules.filter((module) => RUNTIME_LIBRARY.test(module.n)).slice(0, MOST_RUNTIME_LIBRARIES),
    externalModules: modules.filter(isForeign).slice(0, MOST_EXTERNAL_MODULES),
  };
}

/**
 * Accepts anything, null included, which becomes a record with an empty name. Empty versions and
 * paths are left out altogether.
 */
function shortRecord(module: unknown): ModuleRecord {
  const { n, v, p } = (module ?? {}) as Record<string, unknown>;
  const version = String(v ?? '').slice(0, 40);
  const path = String(p ?? '').slice(0, 180);
  return {
    n: String(n ?? '').slice(0, 64),
    ...(version ? { v: version } : {}),
    ...(path ? { p: path } : {}),
  };
}
