import { ENTITY_TYPE_IDS } from '#shared/entities/entity-type.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';

export const SYSTEM_PROFILE_ID = 'system-default';
/** Earlier versions had profiles for these kinds of cases; documents may still name them. */
export const RETIRED_SYSTEM_IDS: readonly string[] = ['system-civil-lawsuit', 'system-economic-criminal'];
/** The day on which the system profile got its present content. */
export const SYSTEM_PROFILE_DATE = '2026-07-16T00:00:00.000Z';

/** What every installation starts with; it ships with the application and is never stored. */
export const SYSTEM_PROFILE: Readonly<DesensitizationProfileV1> = {
  id: SYSTEM_PROFILE_ID,
  schemaVersion: 1,
  name: '系统默认',
  description: '适用于常规文档的完整识别与星号脱敏设置。',
  source: 'system',
  readonly: true,
  createdAt: SYSTEM_PROFILE_DATE,
  updatedAt: SYSTEM_PROFILE_DATE,
  enabledEntityTypeIds: [...ENTITY_TYPE_IDS],
  certNoPreferenceRecorded: true,
  pseudonymTypeActions: {},
  pseudonymTemplate: { kind: 'standard' },
  docx: {
    defaultMode: 'default_star',
    removeHeaderFooter: false,
    removeImages: false,
    commentHandlingMode: 'keep',
    exportMarkdown: false,
  },
  markdown: { defaultMode: 'default_star' },
  excel: { defaultMode: 'custom_pseudonym', outputFormat: 'xlsx', recognizeAmounts: false },
  pdf: { defaultMode: 'default_star', maskStyle: 'black', exportPdfAsDocx: false, exportMarkdown: false },
  image: { defaultMode: 'default_star', maskStyle: 'black', exportMarkdown: false },
  batch: {
    docxDefaultMode: 'default_star',
    markdownDefaultMode: 'default_star',
    pdfDefaultMode: 'default_star',
    imageDefaultMode: 'default_star',
    exportMarkdownByKind: { docx: false, pdf: false, image: false },
    pseudonymTableNameTemplates: {
      singleDocument: '{fileName}_假名表',
      unifiedBatch: '本次脱敏_统一假名表',
      independentBatch: '{fileName}_假名表',
    },
  },
};
