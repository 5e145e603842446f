import { CircleCheck, CircleX, Info, Lock, type LucideIcon, RotateCw, TriangleAlert, X } from '@lucide/vue';

export const SVG_ICONS = {
  lock: Lock,
  info: Info,
  warning: TriangleAlert,
  error: CircleX,
  close: X,
  check: CircleCheck,
  refresh: RotateCw,
} satisfies Record<string, LucideIcon>;

export type SvgIconName = keyof typeof SVG_ICONS;
