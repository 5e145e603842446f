// How components lie under their root: <safe id>/<version>/manifest.json, and work in progress in ".staging".
import { join } from 'node:path';

export const COMPONENT_MANIFEST_FILE = 'manifest.json';
const STAGING_FOLDER = '.staging';

/** At the top of every package and of every installed version. */
export interface OcrComponentPackageManifest {
  schemaVersion: 1;
  id: string;
  version: string;
  platform?: string;
  torchBuild?: string;
  cudaMinVersion?: string;
  /** The command is absolute, or relative to the component's folder. */
  entry: { command: string; args?: string[] };
  files: { path: string; sizeBytes: number; sha256: string }[];
}

function safeComponentId(id: string): string {
  return id.replace(/[^\w.-]/g, '_');
}

export function componentFolder(root: string, id: string): string {
  return join(root, safeComponentId(id));
}

export function componentVersionFolder(root: string, id: string, version: string): string {
  return join(componentFolder(root, id), version);
}

export function stagingPath(
  root: string,
  id: string,
  version: string,
  ending: '.zip' | '.zip.part' | '-extract' | '-bootstrap-tmp',
): string {
  return join(root, STAGING_FOLDER, `${safeComponentId(id)}-${version}${ending}`);
}
