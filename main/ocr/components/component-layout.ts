// How components lie under their root: <safe id>/<version>/manifest.json, and work in progress in ".staging".
import { join, resolve } from 'node:path';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import { fieldsOf } from '#shared/unknown-values.ts';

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
  /** Both name files of the component: the command, and the script as first argument. */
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

/** A package brings its programs along. One that named a program of the machine could start anything. */
export function startsOwnProgram(entry: unknown, folder = resolve('component')): boolean {
  const { command, args } = fieldsOf(entry);
  const script: unknown = Array.isArray(args) ? args[0] : undefined;
  return typeof command === 'string' && [command, script ?? ''].every((path) => liesInside(folder, path));
}

function liesInside(folder: string, path: unknown): boolean {
  if (typeof path !== 'string') return false;
  return isInsideFolder(resolve(folder, path), folder);
}
