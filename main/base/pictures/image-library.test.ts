import { expect, it, vi } from 'vitest';
import { createImageLibrary, imageLibrary } from './image-library.ts';

it('passes calls and properties on to the image module', async () => {
  const picture = await imageLibrary({
    create: { width: 3, height: 2, channels: 3, background: 'red' },
  })
    .png()
    .toBuffer();
  expect(await imageLibrary(picture).metadata()).toMatchObject({ width: 3, height: 2 });
  expect(imageLibrary.versions.vips).toMatch(/^\d/);
  expect(() => imageLibrary('a.png', { density: -1 })).toThrow(/^图片处理模块调用失败: /);
});

it('says what to do when the image module cannot be loaded', () => {
  const load = vi.fn((): never => {
    throw new Error('no such library');
  });
  const library = createImageLibrary(load);
  expect(load).not.toHaveBeenCalled();
  expect(library.versions).toBeUndefined();
  expect(() => library('a.png')).toThrow(/加载失败: no such library.*Microsoft/);
});
