import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { findRedactionRuntimeDir } from './redaction-runtime.ts';

afterEach(() => vi.unstubAllEnvs());

it('finds the word lists of an installed copy, and none where it ships without them', async () => {
  const resources = await temporaryFolder();
  vi.stubEnv('MORVEK_RESOURCES_PATH', resources);
  expect(findRedactionRuntimeDir()).toBeUndefined();
  const runtime = join(resources, 'app', 'support', 'redaction-runtime');
  await mkdir(runtime, { recursive: true });
  expect(findRedactionRuntimeDir()).toBe(runtime);
});
