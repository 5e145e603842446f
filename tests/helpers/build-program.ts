import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'rolldown';
import { afterAll } from 'vitest';

/** Makes one file of a source and its imports, which a real process or thread can load. Call it outside a test. */
export async function buildProgram(source: string): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-program-'));
  afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  const file = join(folder, 'program.mjs');
  await build({ input: source, platform: 'node', output: { file, codeSplitting: false, format: 'esm' } });
  return file;
}
