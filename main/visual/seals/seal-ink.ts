// The reds and blues of seal ink, by hue.
import type { RgbImage } from '../pixels.ts';

const MIN_INK_PIXELS = 8;

export type SealColor = 'red' | 'blue';

export function inkColorOf(red: number, green: number, blue: number): SealColor | undefined {
  const value = Math.max(red, green, blue);
  const spread = value - Math.min(red, green, blue);
  if (value < 70 || 255 * spread < 60 * value) return undefined;
  let sixths = (red - green) / spread + 4;
  if (value === red) sixths = (green - blue) / spread;
  else if (value === green) sixths = (blue - red) / spread + 2;
  const degrees = sixths * 60 + (sixths < 0 ? 360 : 0);
  if (degrees <= 40 || degrees >= 340) return 'red';
  return degrees >= 190 && degrees <= 270 ? 'blue' : undefined;
}

export function holdsSealInk({ data }: RgbImage): boolean {
  let count = 0;
  for (let at = 0; at < data.length; at += 3) {
    if (inkColorOf(data[at], data[at + 1], data[at + 2]) && ++count === MIN_INK_PIXELS) return true;
  }
  return false;
}
