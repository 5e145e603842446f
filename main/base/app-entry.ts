import { join } from 'node:path';
import { environment } from '#platform/environment.ts';
import { getAppRoot } from './paths.ts';

/** The built program to start as a process or thread, named as its source stands: `main/workers/ner-process`. */
export function entryFile(name: string): string {
  return join(environment.MORVEK_DIST ?? join(getAppRoot(), 'dist'), `${name}.js`);
}
