import { expect, it, vi } from 'vitest';
import { canvasModule, createCanvasAccess } from './native-canvas.ts';

it('loads the canvas on first use', () => {
  expect(canvasModule.isCanvasAvailable()).toBe(false);
  expect(canvasModule.getCanvasModule().createCanvas(2, 3).height).toBe(3);
  expect(canvasModule.isCanvasAvailable()).toBe(true);
  expect(canvasModule.getCanvasLoadError()).toBeNull();
});

it.each([
  ['The specified module could not be found.', /^系统缺少 Visual C\+\+ 运行库.*https:/],
  ['broken', /^Canvas 模块加载失败: broken$/],
])('after the failure "%s" every drawing says why, and nothing loads again', async (message, text) => {
  const load = vi.fn(() => {
    throw new Error(message);
  });
  const access = createCanvasAccess(load);
  access.getCanvasModule();
  const module = access.getCanvasModule();
  expect(load).toHaveBeenCalledTimes(1);
  expect(() => module.createCanvas(1, 1)).toThrow(text);
  await expect(module.loadImage('a.png')).rejects.toThrow(text);
  expect(() => new module.DOMMatrix()).toThrow(text);
  expect(module.GlobalFonts.registerFromPath('a.ttf')).toBe(false);
  expect(access.isCanvasAvailable()).toBe(false);
});
