// Windows replaces no open file, and none that another program holds.
import { writeFile } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { projectOf, scanDocument } from '#tests/helpers/review-files.ts';
import { contentOf, createTestWorkspaces } from '#tests/helpers/workspaces.ts';

const busy = vi.hoisted(() => {
  const { platform } = process;
  // Modules ask for the system when they load, and for its temporary folder.
  process.env.TEMP ??= process.getBuiltinModule('node:os').tmpdir();
  Object.defineProperty(process, 'platform', { value: 'win32' });
  return { platform, path: '' };
});
vi.mock('#shared/sleep.ts', () => ({ sleep: async () => {} }));
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const rename: typeof real.rename = async (from, to) => {
    if (to === busy.path) throw Object.assign(new Error('busy'), { code: 'EBUSY' });
    await real.rename(from, to);
  };
  return { ...real, default: real, rename };
});
Object.defineProperty(process, 'platform', { value: busy.platform });

test('a save that meets a busy file keeps all documents readable, and the next one succeeds', async () => {
  const { service, pathOf, bytesOf, register } = await createTestWorkspaces();
  const filePath = pathOf('a.qav');
  const registered = async (name: string) => {
    await writeFile(pathOf(name), name);
    return register({ filePath: pathOf(name) });
  };
  const first = { ...contentOf(projectOf([scanDocument('a')])), sources: {}, filePath };
  const saved = await service.save({ ...first, sourceRefs: { a: await registered('a.pdf') } });
  const request = {
    ...contentOf(projectOf([scanDocument('a'), scanDocument('b')])),
    sources: {},
    sourceRefs: { ...saved.sourceRefs, b: await registered('b.pdf') },
    filePath,
  };
  const contents = { a: Buffer.from('a.pdf'), b: Buffer.from('b.pdf') };
  busy.path = filePath;
  await expect(service.save(request)).rejects.toMatchObject({ code: 'QAV_V2_REPLACE_FAILED' });
  expect(await bytesOf(request)).toEqual(contents);
  busy.path = '';
  expect(await bytesOf(await service.save(request))).toEqual(contents);
});
