import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';

export const EXPORT_MODE_LABELS: Readonly<Record<ExportMode, string>> = {
  default_pseudonym: '假名脱敏',
  custom_pseudonym: '假名脱敏',
  selective_pseudonym: '混合脱敏',
  default_star: '半 * 号脱敏',
  full_star: '全 * 号脱敏',
};

/** For PDF files and pictures, where the star mode means painted masks. */
export const MASK_ONLY_EXPORT_MODE_LABELS: Readonly<Partial<Record<ExportMode, string>>> = {
  default_star: '仅遮罩脱敏',
  default_pseudonym: '假名脱敏',
  custom_pseudonym: '假名脱敏',
  selective_pseudonym: '混合脱敏',
};
