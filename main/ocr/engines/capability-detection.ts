// One look at everything that the optional engines need on this machine.
import type { OcrEngineCapabilities, TorchComponentCapability } from '#bridge/contract/ocr-engines.ts';
import { componentFolder } from '../components/component-layout.ts';
import type { OcrCommandRunner } from './command-runner.ts';
import { detectMinerUSnapshot, type MineruSearch } from './mineru/discovery.ts';
import {
  detectComponentSnapshot,
  type InstalledComponent,
  listVersionFolders,
  resolveGpuEntryCommand,
} from './torch/component-snapshot.ts';
import { detectCudaSnapshot, probeRapidOcrTorch } from './torch/probes.ts';

export interface Detection {
  capabilities: OcrEngineCapabilities;
  /** What the channels start. */
  rapidocr?: InstalledComponent;
  glm?: InstalledComponent;
  mineruExe?: string;
}

export async function detectCapabilities(
  runner: OcrCommandRunner,
  componentRoot: string,
  mineruSearch: MineruSearch,
): Promise<Detection> {
  const [cuda, gpu, { exeRef, ...mineru }, rapidocr, glm] = await Promise.all([
    detectCudaSnapshot(runner),
    inspect(componentRoot, 'gpu-paddle'),
    detectMinerUSnapshot(runner, mineruSearch),
    inspectWithTorch(runner, componentRoot, 'rapidocr-torch'),
    inspectWithTorch(runner, componentRoot, 'glm-ocr'),
  ]);
  const minCudaVersion = gpu.installed?.manifest.cudaMinVersion;
  const component = {
    ...gpu,
    installed: gpu.installed !== undefined,
    ...(gpu.installed && { sha256Verified: true }),
    ...(minCudaVersion && { minCudaVersion }),
  };
  return {
    capabilities: {
      detectedAt: new Date().toISOString(),
      cpu: { available: true },
      gpu: { cuda, component },
      mineru,
      rapidocr: rapidocr.capability,
      glm: glm.capability,
    },
    rapidocr: rapidocr.installed,
    glm: glm.installed,
    mineruExe: exeRef,
  };
}

async function inspect(root: string, id: string) {
  const folder = componentFolder(root, id);
  const [newest = folder] = await listVersionFolders(folder);
  return detectComponentSnapshot(newest, id);
}

async function inspectWithTorch(runner: OcrCommandRunner, root: string, id: string) {
  const { installed, version, error } = await inspect(root, id);
  const capability: TorchComponentCapability = {
    componentInstalled: installed !== undefined,
    ...(version !== undefined && { componentVersion: version }),
    ...(error && { error }),
  };
  if (installed) {
    const { dir, manifest } = installed;
    if (manifest.torchBuild) capability.torchBuild = manifest.torchBuild;
    capability.torch = await probeRapidOcrTorch(resolveGpuEntryCommand(dir, manifest.entry.command), runner);
  }
  return { installed, capability };
}
