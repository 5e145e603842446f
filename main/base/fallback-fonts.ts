// For a font that a PDF doesn't embed, the library names a family such as "serif". A browser finds Chinese
// characters elsewhere by itself; the native canvas looks only in the families that it is told, and draws empty boxes.
import { threadId } from 'node:worker_threads';
import type { SKRSContext2D } from '@napi-rs/canvas';
import { lazily } from './lazily.ts';
import { getCanvasModule } from './pictures/native-canvas.ts';

const SERIF = ['SimSun', '宋体', 'Songti SC', 'Noto Serif CJK SC', 'Source Han Serif SC', 'AR PL UMing CN'];
const SANS_SERIF = [
  'Microsoft YaHei',
  '微软雅黑',
  'SimHei',
  'PingFang SC',
  'Heiti SC',
  'Noto Sans CJK SC',
  'Source Han Sans SC',
  'WenQuanYi Micro Hei',
  'WenQuanYi Zen Hei',
];
const KAI = ['KaiTi', '楷体', 'Kaiti SC', 'STKaiti', 'AR PL UKai CN'];
// The generic family at the end of: normal normal 16px "g_d0_f1", serif
const GENERIC_FAMILY = /(?:sans-serif|serif|monospace)$/;
const EMBEDDED_FAMILY = /"(g_d\d+_f\d+)"/;

/** All threads share the canvas's fonts, but in each of them the PDF library counts its documents from zero. */
export const embeddedFamily = (name: string): string => `${threadId}-${name}`;

const installedFamilies = lazily(() => {
  const { GlobalFonts } = getCanvasModule();
  const list = (families: string[]) =>
    families.flatMap((family) => (GlobalFonts.has(family) ? `, "${family}"` : [])).join('');
  return { serif: list([...SERIF, ...SANS_SERIF]), other: list([...SANS_SERIF, ...SERIF]) };
});

/** The names under which systems have a Chinese font of each style, as the canvas takes them. */
export const CHINESE_TYPEFACES = [SERIF, SANS_SERIF, KAI].map((families) =>
  families.map((name) => `"${name}"`).join(', '),
);

function withFallback(font: string): string {
  const generic = GENERIC_FAMILY.exec(font)?.[0];
  const own = font.replace(EMBEDDED_FAMILY, (_, name: string) => `"${embeddedFamily(name)}"`);
  return generic ? own + installedFamilies()[generic === 'serif' ? 'serif' : 'other'] : own;
}

export function addChineseFallbackFonts(context: SKRSContext2D): SKRSContext2D {
  const native: object = Object.getPrototypeOf(context);
  return Object.defineProperty(context, 'font', {
    configurable: true,
    get: () => Reflect.get(native, 'font', context),
    set: (font: string) => void Reflect.set(native, 'font', withFallback(font), context),
  });
}
