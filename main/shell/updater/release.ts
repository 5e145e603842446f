import { valid } from 'semver';
import type { SoftwareUpdateRelease } from '#bridge/contract/software-update.ts';

const MAX_NAME_LENGTH = 200;
const MAX_NOTE_LENGTH = 400;
const MAX_NOTES = 20;
const LIST_MARK = /^\s*[-*•]\s*/;

/** What is introduced to the user of a version; it goes before the notes that come with a release. */
export const RELEASE_NOTES: Readonly<Record<string, readonly string[]>> = {
  '0.6.1': [
    '黑白名单可以导出为 Excel 工作簿，也可以从工作簿导入。',
    '脱敏方案保存常用的识别类型和导出设置，并可设为默认。',
    '同一信息在全文中的处理结果更加一致。',
    '软件更新可以选择手动、提醒或自动完成。',
  ],
};

/** A release as the page shows it, or nothing when it has no valid version. */
export function toRelease(input: unknown): SoftwareUpdateRelease | undefined {
  const { version: given, releaseDate, releaseName, releaseNotes } = Object(input) as Record<string, unknown>;
  const version = typeof given === 'string' ? valid(given) : null;
  if (!version) return undefined;
  const release: SoftwareUpdateRelease = { version, releaseNotes: notesOf(version, releaseNotes) };
  if (typeof releaseDate === 'string' && !Number.isNaN(Date.parse(releaseDate))) {
    release.releaseDate = releaseDate;
  }
  const name = typeof releaseName === 'string' ? releaseName.trim().slice(0, MAX_NAME_LENGTH) : '';
  if (name) release.releaseName = name;
  return release;
}

function notesOf(version: string, notes: unknown): string[] {
  const own = RELEASE_NOTES[version];
  if (own) return [...own];
  const lines =
    typeof notes === 'string' ? notes.split('\n').map((line) => line.replace(LIST_MARK, '')) : notes;
  if (!Array.isArray(lines)) return [];
  return lines
    .filter((line) => typeof line === 'string')
    .map((line) => line.trim().slice(0, MAX_NOTE_LENGTH))
    .filter(Boolean)
    .slice(0, MAX_NOTES);
}
