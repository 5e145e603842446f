import { File, FileText, Image, type LucideIcon } from '@lucide/vue';

export const UI_ICON_MAP = {
  file: File,
  fileText: FileText,
  image: Image,
} satisfies Record<string, LucideIcon>;

export type UiIconName = keyof typeof UI_ICON_MAP;
