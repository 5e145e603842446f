// The one way to the native 2D canvas. It can be missing, most often because the system lacks a runtime
// library: then importing still works, and whoever draws gets an error that says what to install.
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { messageOf } from '#shared/errors.ts';
import { getResourcesPath } from '../paths.ts';

type NativeCanvas = typeof import('@napi-rs/canvas');

export type CanvasModule = Pick<
  NativeCanvas,
  'createCanvas' | 'loadImage' | 'DOMMatrix' | 'ImageData' | 'Path2D'
> & {
  GlobalFonts: Pick<NativeCanvas['GlobalFonts'], 'has' | 'register' | 'remove'> & {
    registerFromPath(path: string, alias?: string): unknown;
  };
  clearAllCache?: NativeCanvas['clearAllCache'];
};

export interface CanvasAccess {
  /** The canvas module, loaded on first use, or a stand-in whose every drawing fails. */
  getCanvasModule(): CanvasModule;
  isCanvasAvailable(): boolean;
  getCanvasLoadError(): string | null;
}

const RUNTIME_DOWNLOAD = 'https://aka.ms/vs/17/release/vc_redist.x64.exe';
// What a system says when a library that the native module needs is absent.
const MISSING_LIBRARY = ['The specified module could not be found', '找不到指定的模块', 'DLL', '.node'];

function loadErrorText(error: unknown): string {
  const message = messageOf(error);
  return MISSING_LIBRARY.some((sign) => message.includes(sign))
    ? `系统缺少 Visual C++ 运行库，请安装后重启软件。下载地址：${RUNTIME_DOWNLOAD}`
    : `Canvas 模块加载失败: ${message}`;
}

function fallbackModule(loadError: string | null): CanvasModule {
  const refuse = (): never => {
    throw new Error(loadError ?? 'Canvas 原生模块不可用');
  };
  class Unavailable {
    constructor() {
      refuse();
    }
  }
  return {
    createCanvas: refuse,
    loadImage: async () => refuse(),
    DOMMatrix: Unavailable as unknown as CanvasModule['DOMMatrix'],
    ImageData: Unavailable as unknown as CanvasModule['ImageData'],
    Path2D: Unavailable as unknown as CanvasModule['Path2D'],
    GlobalFonts: {
      registerFromPath: () => false,
      register: () => null,
      remove: () => false,
      has: () => false,
    },
  };
}

export function createCanvasAccess(load: () => CanvasModule): CanvasAccess {
  let loaded: CanvasModule | undefined;
  let loadError: string | null = null;
  return {
    getCanvasModule() {
      if (loaded) return loaded;
      if (loadError !== null) return fallbackModule(loadError);
      try {
        loaded = load();
        return loaded;
      } catch (error) {
        loadError = loadErrorText(error);
        return fallbackModule(loadError);
      }
    },
    isCanvasAvailable: () => loaded !== undefined && loadError === null,
    getCanvasLoadError: () => loadError,
  };
}

function loadNativeCanvas(): CanvasModule {
  const resources = getResourcesPath();
  if (resources) {
    try {
      return createRequire(join(resources, 'app', 'package.json'))('@napi-rs/canvas') as CanvasModule;
    } catch {
      // An installation may keep its modules elsewhere: the ordinary search decides.
    }
  }
  return createRequire(import.meta.url)('@napi-rs/canvas') as CanvasModule;
}

export const canvasModule = createCanvasAccess(loadNativeCanvas);
export const { getCanvasModule, isCanvasAvailable, getCanvasLoadError } = canvasModule;

export function createCanvas(width: number, height: number) {
  return getCanvasModule().createCanvas(width, height);
}

/** Frees what the canvas module keeps between pages; nothing to do when it was never loaded. */
export function clearCanvasCache(): void {
  if (isCanvasAvailable()) getCanvasModule().clearAllCache?.();
}
