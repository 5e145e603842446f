// What can be imported follows from the table of kinds; so do the texts that say so.

import { DOCUMENT_KINDS } from '#renderer/workbench/kinds/document-kinds.ts';
import { pathExtensionOf } from '#shared/file-kinds.ts';

/**
 * The order of DOCUMENT_KINDS carries through to the labels, the format lines and the fallback
 * targets of unsupportedRefusal.
 */
const KINDS = Object.values(DOCUMENT_KINDS);
const MOST_NAMED_FILES = 3;

export const KIND_LABELS = KINDS.map(({ label }) => label);
export const SUPPORTED_FORMATS = KINDS.map(({ label, extensions }) => `${label}：${extensions.join(' / ')}`);

const OFFICE_PROGRAMS = 'Word、WPS 等本地办公软件';

/** What a program that reads the refused formats can write and we can read. */
const WAYS_IN = [
  {
    refused: ['.docm', '.dot', '.dotx', '.rtf', '.odt'],
    program: OFFICE_PROGRAMS,
    targets: '.docx 或 .pdf',
  },
  {
    refused: ['.xls', '.xlsm', '.xlsb', '.et', '.ods'],
    program: 'Excel、WPS 等本地办公软件',
    targets: '.xlsx',
  },
  {
    refused: ['.ppt', '.pptx', '.pps', '.ppsx', '.dps', '.odp'],
    program: 'PowerPoint、WPS 等本地办公软件',
    targets: '.pdf',
  },
  {
    refused: ['.bmp', '.gif', '.heic', '.tif', '.tiff', '.webp'],
    program: 'WPS 图片等本地看图软件',
    targets: '.jpg 或 .png',
  },
];

export interface FileRefusal {
  title: string;
  message: string;
  suggestion: string;
}

/**
 * The number given is the total, not the rest: 5 names give the first three and then 等 5 个文件,
 * while exactly 3 are listed in full.
 */
export function someNames(names: readonly string[]): string {
  const listed = names.slice(0, MOST_NAMED_FILES).join('、');
  return names.length > MOST_NAMED_FILES ? `${listed} 等 ${names.length} 个文件` : listed;
}

export function unsupportedRefusal(names: readonly string[]): FileRefusal {
  // An empty extension is kept out of the brackets in the message, yet still counts in the search
  // below, where it fits no group.
  const extensions = [...new Set(names.map(pathExtensionOf))];
  const listed = extensions.filter(Boolean).join('、');
  // One group has to cover all the extensions. A pick of .xls and .ppt fits none, so the advice
  // falls back to the office programs and the first extension of each kind.
  const { program, targets } = WAYS_IN.find(({ refused }) =>
    extensions.every((extension) => refused.includes(extension)),
  ) ?? { program: OFFICE_PROGRAMS, targets: KINDS.map(({ extensions: [first] }) => first).join(' 或 ') };
  return {
    title: '暂不支持该文件格式',
    message: `${someNames(names)}使用了当前暂不支持的格式${listed && `（${listed}）`}。`,
    suggestion: `建议使用 ${program}另存或导出为 ${targets} 后再次导入。为保护文档隐私，不建议使用在线格式转换网站。`,
  };
}

/**
 * The general message stands in only when no reason is passed at all; an empty string would be
 * shown as it is.
 */
export function unreadableRefusal(reason?: string): FileRefusal {
  return {
    title: '文件无法读取',
    message: reason ?? '软件暂时无法读取所选文件，文件可能已损坏、受到密码保护，或扩展名与实际格式不一致。',
    suggestion: '请确认文件可以在原办公软件中正常打开，并重新保存后再试。',
  };
}

/** "Word/WPS 文档 2", for each kind that occurs. */
export function kindCounts(kinds: readonly string[]): string {
  // Walking the table rather than the input gives a fixed order. Kinds that don't occur drop out,
  // and a string that is no key of the table is not counted.
  return Object.entries(DOCUMENT_KINDS)
    .map(([kind, { label }]) => ({ label, count: kinds.filter((other) => other === kind).length }))
    .flatMap(({ label, count }) => (count > 0 ? `${label} ${count}` : []))
    .join(' / ');
}

const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

/**
 * One decimal is shown below 10, none from 10 up and none for plain bytes: 512 gives 512 B, 1536
 * gives 1.5 KB and 10240 gives 10 KB.
 */
export function formatSize(bytes: number): string {
  let value = bytes;
  let unit = 0;
  // The bound on unit keeps the index inside SIZE_UNITS, so very large sizes stay in TB.
  for (; value >= 1024 && unit < SIZE_UNITS.length - 1; unit++) value /= 1024;
  return `${value.toFixed(value >= 10 || unit === 0 ? 0 : 1)} ${SIZE_UNITS[unit]}`;
}
