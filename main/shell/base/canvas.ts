import { createRequire } from 'node:module';

type CanvasModule = typeof import('@napi-rs/canvas');

let loaded: CanvasModule | undefined;

/** The native module is loaded on first use, so that processes without pictures never pay for it. */
function canvasModule(): CanvasModule {
  loaded ??= createRequire(import.meta.url)('@napi-rs/canvas') as CanvasModule;
  return loaded;
}

export function createCanvas(width: number, height: number) {
  return canvasModule().createCanvas(width, height);
}

/** Frees what the canvas module keeps between pages; nothing to do when it was never loaded. */
export function clearCanvasCache(): void {
  loaded?.clearAllCache?.();
}
