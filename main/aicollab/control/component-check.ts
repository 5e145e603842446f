// Looks at what ships beside the application for outside assistants, before any of them is let in: is everything
// there, undamaged, and of this version.
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { runProcess } from '#main/base/child-process.ts';
import { hashFile } from '#main/base/sha256.ts';
import { environment } from '#platform/environment.ts';
import { codeOf } from '#shared/errors.ts';
import { type Fields, fieldsOf, isRecord } from '#shared/unknown-values.ts';
import type { ComponentCheck } from './service-controller.ts';

const PROBE_LIMIT_MS = 10_000;
const PROBE_MAX_BYTES = 65_536;
const PROBE =
  'JSON.stringify({ version: process.versions.node, platform: process.platform, arch: process.arch })';

const MESSAGES = {
  MCP_VERSION_MISMATCH: 'AI 协作组件与当前版本不匹配，请重新安装当前版本。',
  MCP_COMPONENT_CORRUPT: 'AI 协作组件不完整或已损坏，请修复安装。',
  MCP_RUNTIME_MISMATCH: 'AI 协作运行组件版本不匹配，请修复安装。',
  MCP_COMPONENT_MISSING: 'AI 协作组件缺失，请修复安装。',
  MCP_COMPONENT_UNAVAILABLE: '无法启动 AI 协作运行组件，请重试；如仍失败，请修复安装。',
};
const SYSTEM_NAMES: Record<string, string> = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' };

export interface ComponentSetup {
  isInstalled: boolean;
  resourcesPath: string;
  appVersion: string;
}

/** What this version of the application was built with; its records on the disk have to agree. */
interface PackageContract {
  platform: string;
  arch: string;
  protocolVersion: number;
  nodeVersion: string;
  nodeSha256: string;
  serviceFiles: string[];
  pluginFiles: string[];
}

export async function checkComponents(setup: ComponentSetup): Promise<ComponentCheck> {
  // A development run takes the parts as they stand in the sources.
  if (!setup.isInstalled) return { allowed: true };
  try {
    return await checkInstalled(setup);
  } catch (error) {
    return refused(codeOf(error) === 'ENOENT' ? 'MCP_COMPONENT_MISSING' : 'MCP_COMPONENT_UNAVAILABLE');
  }
}

function refused(code: keyof typeof MESSAGES): ComponentCheck {
  return { allowed: false, code, message: MESSAGES[code] };
}

async function checkInstalled({ resourcesPath, appVersion }: ComponentSetup): Promise<ComponentCheck> {
  const contract = (await readRecord(resourcesPath, 'mcp-package-contract.json')) as Fields & PackageContract;
  const { platform, arch, protocolVersion, nodeVersion } = contract;
  if (platform !== process.platform || arch !== process.arch) {
    const supported = `${SYSTEM_NAMES[platform] ?? platform} ${arch}`;
    return { allowed: false, code: 'UNSUPPORTED_PLATFORM', message: `当前版本的 AI 协作支持 ${supported}。` };
  }

  const manifest = await readRecord(resourcesPath, 'mcp-manifest.json');
  const expected: Fields = { schemaVersion: 1, appVersion, protocolVersion, nodeVersion, platform, arch };
  if (Object.entries(expected).some(([name, value]) => manifest[name] !== value)) {
    return refused('MCP_VERSION_MISMATCH');
  }

  const runtime = `mcp-runtime/${platform === 'win32' ? 'node.exe' : 'node'}`;
  const entries = fieldsOf(manifest.files);
  for (const path of componentFiles(contract, runtime)) {
    const { size, sha256 } = fieldsOf(entries[path]);
    const digest = await digestOf(join(resourcesPath, path), size);
    const isWhole = digest === sha256 && (path !== runtime || digest === contract.nodeSha256);
    if (!digest || !isWhole) return refused('MCP_COMPONENT_CORRUPT');
  }
  return (await runsAs(join(resourcesPath, runtime), contract))
    ? { allowed: true }
    : refused('MCP_RUNTIME_MISMATCH');
}

async function readRecord(resourcesPath: string, name: string): Promise<Fields> {
  const record: unknown = JSON.parse(await readFile(join(resourcesPath, name), 'utf8'));
  if (!isRecord(record)) throw new TypeError(`${name} holds no record.`);
  return record;
}

function componentFiles({ serviceFiles, pluginFiles }: PackageContract, runtime: string): string[] {
  return [
    ...[...serviceFiles, 'buildInfo.js'].map((name) => `morvek-mcp/${name}`),
    ...pluginFiles.map((name) => `morvek-zuv/${name}`),
    'branding/logo02.png',
    runtime,
    'mcp-runtime/LICENSE',
  ];
}

/** None for a file that is empty or of another size, which saves reading it. */
async function digestOf(path: string, size: unknown): Promise<string | undefined> {
  const status = await stat(path);
  return status.size > 0 && status.size === size ? hashFile(path) : undefined;
}

/** Whether the runtime starts here, and is what the contract says. */
async function runsAs(runtime: string, { nodeVersion }: PackageContract): Promise<boolean> {
  // Such as NODE_OPTIONS: they would load code of somebody else's into it.
  const loaders = Object.keys(environment).filter((name) => /^NODE_/i.test(name));
  const { ending, exitCode, stdout } = await runProcess(runtime, ['-p', PROBE], {
    env: Object.fromEntries(loaders.map((name) => [name, undefined])),
    limitMs: PROBE_LIMIT_MS,
    stdout: { maxBytes: PROBE_MAX_BYTES },
  });
  if (ending !== 'exited' || exitCode !== 0)
    throw new Error(`The runtime did not answer: ${ending}, ${exitCode}.`);
  const { version, platform, arch } = fieldsOf(JSON.parse(stdout.toString()));
  return version === nodeVersion && platform === process.platform && arch === process.arch;
}
