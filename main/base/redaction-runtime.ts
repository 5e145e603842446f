import { statSync } from 'node:fs';
import { join } from 'node:path';
import { getAppRoot, getResourcesPath } from './paths.ts';

/** The packaged word lists that extend the built-in rules; none in a copy that ships without them. */
export function findRedactionRuntimeDir(): string | undefined {
  const resources = getResourcesPath();
  const roots = resources ? [getAppRoot(), join(resources, 'app'), resources] : [getAppRoot()];
  return roots
    .map((root) => join(root, 'support', 'redaction-runtime'))
    .find((folder) => statSync(folder, { throwIfNoEntry: false })?.isDirectory());
}
