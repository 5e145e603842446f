// A profile is a reusable set of choices: which kinds of data are looked for, and how each kind of document is
// exported. Profiles travel in review files too, so every reader checks what it gets.
import { ENTITY_TYPE_IDS, type EntityType } from '../entities/entity-type.ts';
import { type AmountDisplayOptions, normalizeAmountDisplayOptions } from '../export-gate/amount-display.ts';
import { type Fields, isOneOf, isRecord } from '../unknown-values.ts';

const VISUAL_EXPORT_MODES = [
  'default_star',
  'default_pseudonym',
  'custom_pseudonym',
  'selective_pseudonym',
] as const;
export const EXPORT_MODES = [...VISUAL_EXPORT_MODES, 'full_star'] as const;
export const MASK_STYLES = ['black', 'white', 'purple', 'lightGray'] as const;
const TASK_SCENARIOS = ['general', 'civil_lawsuit', 'economic_criminal'] as const;
export const COMMENT_HANDLING_MODES = ['remove', 'anonymize', 'keep'] as const;
const EXCEL_OUTPUT_FORMATS = ['xlsx', 'md', 'both', 'values'] as const;
export const AMOUNT_ACTIONS = ['amount_range', 'amount_fuzz', 'amount_fuzz_fine'] as const;
export const PSEUDONYM_TYPE_ACTIONS = [
  'mask',
  'pseudonym',
  'partial_star',
  'full_star',
  ...AMOUNT_ACTIONS,
] as const;
const ORG_EXEMPTIONS = ['judicial', 'government', 'financial', 'institution'] as const;
const ROLE_ALIAS_STYLES = ['role_token', 'de_surname', 'keep_surname'] as const;
const ROLE_ALIAS_NUMBERINGS = ['cn', 'heavenly', 'digit'] as const;
const ROLE_ALIAS_TOKEN_MODES = ['role_pseudonym', 'plain_code'] as const;
const AMOUNT_TIER_MODES = ['code', 'semantic'] as const;
const AMOUNT_DISPLAY_KEYS: readonly (keyof AmountDisplayOptions)[] = [
  'starChar',
  'starLength',
  'rangeSeparator',
  'rangeMarker',
  'approxPrefix',
  'significantDigits',
  'thousandsGroup',
];

/** Text recognition is set up for the machine that it runs on; a profile goes from machine to machine. */
const MACHINE_LOCAL_PROFILE_KEYS = ['machine', 'machine_app_settings', 'machineApplication'] as const;

export type ExportMode = (typeof EXPORT_MODES)[number];
export type VisualExportMode = (typeof VISUAL_EXPORT_MODES)[number];
export type MaskStyle = (typeof MASK_STYLES)[number];
export type PseudonymTypeAction = (typeof PSEUDONYM_TYPE_ACTIONS)[number];

export interface ProfilePseudonymSettings {
  amountDisplay?: Partial<AmountDisplayOptions>;
  roleAlias?: {
    enabled: boolean;
    defaultStyle?: (typeof ROLE_ALIAS_STYLES)[number];
    numbering?: (typeof ROLE_ALIAS_NUMBERINGS)[number];
    tokenMode?: (typeof ROLE_ALIAS_TOKEN_MODES)[number];
  };
  amountTier?: { mode: (typeof AMOUNT_TIER_MODES)[number] };
}

export interface DesensitizationProfileV1 {
  schemaVersion: 1;
  id: string;
  name: string;
  description: string;
  source: 'system' | 'user';
  readonly: boolean;
  createdAt: string;
  updatedAt: string;
  enabledEntityTypeIds: EntityType[];
  certNoPreferenceRecorded?: boolean;
  pseudonymTypeActions?: Partial<Record<EntityType, PseudonymTypeAction>>;
  pseudonym?: ProfilePseudonymSettings;
  orgExemption?: Partial<Record<(typeof ORG_EXEMPTIONS)[number], boolean>>;
  taskScenario?: { scenario: (typeof TASK_SCENARIOS)[number]; defaultTemplate: string };
  visual?: { detectQrCode: boolean };
  docx: {
    defaultMode: ExportMode;
    removeHeaderFooter: boolean;
    removeImages: boolean;
    commentHandlingMode: (typeof COMMENT_HANDLING_MODES)[number];
    exportMarkdown: boolean;
  };
  pdf: {
    defaultMode: VisualExportMode;
    maskStyle: MaskStyle;
    exportPdfAsDocx: boolean;
    exportMarkdown: boolean;
  };
  image: { defaultMode: VisualExportMode; maskStyle: MaskStyle; exportMarkdown: boolean };
  markdown?: { defaultMode: ExportMode };
  excel?: {
    defaultMode: ExportMode;
    outputFormat: (typeof EXCEL_OUTPUT_FORMATS)[number];
    recognizeAmounts: boolean;
  };
  pseudonymTemplate?: { kind: 'standard' } | { kind: 'party_slots'; slots: { id: string; label: string }[] };
  batch: {
    docxDefaultMode: ExportMode;
    markdownDefaultMode?: ExportMode;
    pdfDefaultMode: VisualExportMode;
    imageDefaultMode: VisualExportMode;
    exportMarkdownByKind: { docx: boolean; pdf: boolean; image: boolean };
    pseudonymTableNameTemplates: { singleDocument: string; unifiedBatch: string; independentBatch: string };
  };
}

/** Throws with the first fault that it finds. */
export function validateDesensitizationProfileV1(
  profile: unknown,
): asserts profile is DesensitizationProfileV1 {
  check(isRecord(profile) && profile.schemaVersion === 1, 'DesensitizationProfileV1.schemaVersion must be 1');
  for (const key of MACHINE_LOCAL_PROFILE_KEYS) {
    const reason =
      'OCR 引擎/模型包/资源档位为本机设置（machine.application），不得进可复用方案（strategyModelContract §2.3）';
    check(!Object.hasOwn(profile, key), `Profile contains machine-local field '${key}'：${reason}`);
  }
  checkIdentity(profile);
  checkEntityTypes(profile);
  checkAmountDisplay(profile);
  checkRecognition(profile);
  checkPseudonyms(profile);
  checkExportDefaults(profile);
  checkTemplate(profile);
  checkBatch(profile.batch as Fields);
}

function check(isValid: boolean, message: string): asserts isValid {
  if (!isValid) throw new Error(message);
}

function isAbsentOr(isValid: (value: unknown) => boolean, value: unknown): boolean {
  return value === undefined || isValid(value);
}

const isBoolean = (value: unknown) => typeof value === 'boolean';
const isFilledText = (value: unknown) => typeof value === 'string' && value.trim() !== '';

function checkIdentity(profile: Fields): void {
  for (const field of ['id', 'name', 'description', 'createdAt', 'updatedAt']) {
    check(typeof profile[field] === 'string', `DesensitizationProfileV1.${field} must be a string`);
  }
  const { source, readonly } = profile;
  check(isOneOf(source, ['system', 'user']), 'DesensitizationProfileV1.source is invalid');
  check(isBoolean(readonly), 'DesensitizationProfileV1.readonly must be boolean');
  check(source !== 'system' || readonly === true, 'System profiles must be readonly');
}

function checkEntityTypes(profile: Fields): void {
  const { enabledEntityTypeIds: types, certNoPreferenceRecorded, pseudonymTypeActions: actions } = profile;
  check(
    Array.isArray(types) && types.length > 0,
    'DesensitizationProfileV1.enabledEntityTypeIds cannot be empty',
  );
  check(
    types.every((type) => isOneOf(type, ENTITY_TYPE_IDS)),
    'DesensitizationProfileV1 contains unsupported entity types',
  );
  check(new Set(types).size === types.length, 'DesensitizationProfileV1 contains duplicate entity types');
  check(
    isAbsentOr(isBoolean, certNoPreferenceRecorded),
    'DesensitizationProfileV1.certNoPreferenceRecorded must be boolean',
  );
  if (actions === undefined) return;
  check(isRecord(actions), 'Profile pseudonymTypeActions is invalid');
  for (const [type, action] of Object.entries(actions)) {
    check(
      isOneOf(type, ENTITY_TYPE_IDS) && isOneOf(action, PSEUDONYM_TYPE_ACTIONS),
      'Profile pseudonymTypeActions contains an unsupported rule',
    );
    check(
      type === 'contract_amount' || !isOneOf(action, AMOUNT_ACTIONS),
      'Amount actions are only supported for amounts',
    );
  }
}

function checkAmountDisplay({ pseudonym }: Fields): void {
  if (!isRecord(pseudonym) || pseudonym.amountDisplay === undefined) return;
  const fault = amountDisplayFault(pseudonym.amountDisplay);
  check(!fault, `Profile pseudonym.amountDisplay is invalid: ${fault}`);
}

function amountDisplayFault(value: unknown): string | undefined {
  if (!isRecord(value)) return 'amountDisplay must be an object';
  const { significantDigits } = value;
  if (significantDigits !== undefined && !isOneOf(significantDigits, [1, 2])) {
    return 'amountDisplay.significantDigits must be 1 or 2';
  }
  const normal = normalizeAmountDisplayOptions(value);
  const key = AMOUNT_DISPLAY_KEYS.find(
    (name) => value[name] !== undefined && String(value[name]) !== String(normal[name]),
  );
  return key && `amountDisplay.${key} is outside the allowed range`;
}

function checkRecognition({ orgExemption, taskScenario, visual }: Fields): void {
  if (orgExemption !== undefined) {
    check(isRecord(orgExemption), 'Profile orgExemption is invalid');
    for (const key of ORG_EXEMPTIONS) {
      check(isAbsentOr(isBoolean, orgExemption[key]), `Profile orgExemption.${key} must be boolean`);
    }
    const others = Object.keys(orgExemption).filter((key) => !isOneOf(key, ORG_EXEMPTIONS));
    check(others.length === 0, `Profile orgExemption contains unsupported categories: ${others.join(', ')}`);
  }
  const isScenario = (value: unknown) =>
    isRecord(value) && isOneOf(value.scenario, TASK_SCENARIOS) && isFilledText(value.defaultTemplate);
  check(isAbsentOr(isScenario, taskScenario), 'Profile taskScenario is invalid');
  const isVisual = (value: unknown) => isRecord(value) && isBoolean(value.detectQrCode);
  check(isAbsentOr(isVisual, visual), 'Profile visual entity settings are invalid');
}

function checkPseudonyms({ pseudonym }: Fields): void {
  if (pseudonym === undefined) return;
  check(isRecord(pseudonym), 'Profile pseudonym settings are invalid');
  const isRoleAlias = (value: unknown) =>
    isRecord(value) &&
    isBoolean(value.enabled) &&
    isOneOf(value.defaultStyle, [undefined, ...ROLE_ALIAS_STYLES]) &&
    isOneOf(value.numbering, [undefined, ...ROLE_ALIAS_NUMBERINGS]) &&
    isOneOf(value.tokenMode, [undefined, ...ROLE_ALIAS_TOKEN_MODES]);
  check(isAbsentOr(isRoleAlias, pseudonym.roleAlias), 'Profile pseudonym roleAlias settings are invalid');
  const isAmountTier = (value: unknown) => isRecord(value) && isOneOf(value.mode, AMOUNT_TIER_MODES);
  check(isAbsentOr(isAmountTier, pseudonym.amountTier), 'Profile pseudonym amountTier is invalid');
}

function checkExportDefaults(profile: Fields): void {
  for (const key of ['docx', 'pdf', 'image', 'batch']) {
    check(isRecord(profile[key]), `DesensitizationProfileV1.${key} is required`);
  }
  const { docx, pdf, image } = profile as Record<string, Fields>;
  const hasMode = (value: unknown) => isRecord(value) && isOneOf(value.defaultMode, EXPORT_MODES);
  check(hasMode(docx), 'Profile docx.defaultMode is invalid');
  check(isAbsentOr(hasMode, profile.markdown), 'Profile markdown.defaultMode is invalid');
  const isExcel = (value: unknown) =>
    isRecord(value) &&
    hasMode(value) &&
    isOneOf(value.outputFormat, EXCEL_OUTPUT_FORMATS) &&
    isBoolean(value.recognizeAmounts);
  check(isAbsentOr(isExcel, profile.excel), 'Profile excel settings are invalid');
  for (const { defaultMode } of [pdf, image]) {
    check(isOneOf(defaultMode, VISUAL_EXPORT_MODES), 'Profile visual defaultMode is invalid');
  }
  for (const { maskStyle } of [pdf, image]) {
    check(isOneOf(maskStyle, MASK_STYLES), 'Profile maskStyle is invalid');
  }
  const booleans = {
    'docx.removeHeaderFooter': docx.removeHeaderFooter,
    'docx.removeImages': docx.removeImages,
    'docx.exportMarkdown': docx.exportMarkdown,
    'pdf.exportPdfAsDocx': pdf.exportPdfAsDocx,
    'pdf.exportMarkdown': pdf.exportMarkdown,
    'image.exportMarkdown': image.exportMarkdown,
  };
  for (const [field, value] of Object.entries(booleans)) {
    check(isBoolean(value), `Profile ${field} must be boolean`);
  }
  check(isOneOf(docx.commentHandlingMode, COMMENT_HANDLING_MODES), 'Profile commentHandlingMode is invalid');
}

function checkTemplate({ pseudonymTemplate: template }: Fields): void {
  if (template === undefined) return;
  check(
    isRecord(template) && isOneOf(template.kind, ['standard', 'party_slots']),
    'Profile pseudonymTemplate is invalid',
  );
  if (template.kind === 'standard') return;
  const { slots } = template;
  check(Array.isArray(slots) && slots.length >= 2, 'Party-slot profile requires at least two slots');
  check(
    slots.every((slot) => isRecord(slot) && isFilledText(slot.id) && isFilledText(slot.label)),
    'Party-slot profile contains an invalid slot',
  );
  check(
    new Set(slots.map(({ id }) => id)).size === slots.length,
    'Party-slot profile contains duplicate slot ids',
  );
}

function checkBatch(batch: Fields): void {
  check(isOneOf(batch.docxDefaultMode, EXPORT_MODES), 'Profile batch.docxDefaultMode is invalid');
  check(
    isOneOf(batch.markdownDefaultMode, [undefined, ...EXPORT_MODES]),
    'Profile batch.markdownDefaultMode is invalid',
  );
  for (const mode of [batch.pdfDefaultMode, batch.imageDefaultMode]) {
    check(isOneOf(mode, VISUAL_EXPORT_MODES), 'Profile batch visual mode is invalid');
  }
  const { exportMarkdownByKind: markdown, pseudonymTableNameTemplates: names } = batch;
  check(isRecord(markdown), 'Profile batch exportMarkdownByKind is required');
  for (const kind of ['docx', 'pdf', 'image']) {
    check(isBoolean(markdown[kind]), `Profile batch ${kind} markdown default is required`);
  }
  check(isRecord(names), 'Profile pseudonym table templates are required');
  for (const name of ['singleDocument', 'unifiedBatch', 'independentBatch']) {
    check(isFilledText(names[name]), `Profile pseudonym table template ${name} is required`);
  }
}
