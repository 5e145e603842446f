// Brings profiles of earlier versions to today's form. Nothing here may rely on a field: what comes is whatever a
// file held, and it is validated afterwards.

import { typesNewerThan } from '#shared/entities/entity-type.ts';
import { type Fields, isRecord, textOf } from '#shared/unknown-values.ts';

const KINDS_WITH_MODE = ['docx', 'markdown', 'excel', 'pdf', 'image'];
const BATCH_MODES = ['docxDefaultMode', 'markdownDefaultMode', 'pdfDefaultMode', 'imageDefaultMode'];

/** The order matters: later upgrades see what earlier ones have added. */
const UPGRADES: readonly ((profile: Fields, now: string) => void)[] = [
  addSpreadsheets,
  splitCertificatesFromCaseNumbers,
  addNewTypes,
  addTypeActions,
  addMarkdown,
  replaceRetiredMode,
  replacePartySlots,
];

export function upgradeProfile<Profile extends object>(profile: Profile, now: string): Profile {
  const upgraded = structuredClone(profile);
  for (const upgrade of UPGRADES) upgrade(upgraded as Fields, now);
  return upgraded;
}

function addSpreadsheets(profile: Fields): void {
  profile.excel ??= { defaultMode: 'custom_pseudonym', outputFormat: 'xlsx', recognizeAmounts: false };
  if (isRecord(profile.excel)) delete profile.excel.columnSchemes;
}

/** Certificate numbers once counted as case numbers: who wanted those wants both, unless he has chosen since. */
function splitCertificatesFromCaseNumbers(profile: Fields): void {
  const { certNoPreferenceRecorded, enabledEntityTypeIds: types } = profile;
  if (certNoPreferenceRecorded === true || !Array.isArray(types)) return;
  if (types.includes('case_number') && !types.includes('cert_no')) types.push('cert_no');
  profile.certNoPreferenceRecorded = true;
}

/** Else whoever edits an old profile would turn a type down that he has never seen. */
function addNewTypes({ updatedAt, enabledEntityTypeIds: types }: Fields): void {
  // An empty list is a fault, and has to stay one.
  if (!Array.isArray(types) || types.length === 0) return;
  const newer = typesNewerThan(Date.parse(textOf(updatedAt)));
  types.push(...newer.filter((type) => !types.includes(type)));
}

function addTypeActions(profile: Fields): void {
  if (!isRecord(profile.pseudonymTypeActions)) profile.pseudonymTypeActions = {};
}

function addMarkdown(profile: Fields): void {
  const { batch } = profile;
  if (!isRecord(batch)) return;
  batch.markdownDefaultMode ??= 'default_star';
  profile.markdown ??= { defaultMode: batch.markdownDefaultMode };
}

function replaceRetiredMode(profile: Fields): void {
  const replaceIn = (record: unknown, keys: readonly string[]) => {
    if (!isRecord(record)) return;
    for (const key of keys) if (record[key] === 'default_pseudonym') record[key] = 'custom_pseudonym';
  };
  for (const kind of KINDS_WITH_MODE) replaceIn(profile[kind], ['defaultMode']);
  replaceIn(profile.batch, BATCH_MODES);
}

function replacePartySlots(profile: Fields, now: string): void {
  const { pseudonymTemplate, docx, batch } = profile;
  if (!isRecord(pseudonymTemplate) || pseudonymTemplate.kind !== 'party_slots') return;
  profile.pseudonymTemplate = { kind: 'standard' };
  if (isRecord(docx) && docx.defaultMode === 'selective_pseudonym') docx.defaultMode = 'default_star';
  if (isRecord(batch) && batch.docxDefaultMode === 'selective_pseudonym')
    batch.docxDefaultMode = 'default_star';
  profile.updatedAt = now;
}
