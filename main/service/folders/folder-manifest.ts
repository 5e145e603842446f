// "脱敏处理清单.html": what became of the documents of a folder batch.
import type { FolderManifestEntry } from '#bridge/contract/folders.ts';
import { createFileAtomically } from '#main/base/atomic-file.ts';
import { codeOf } from '#shared/errors.ts';
import { escapeHtml } from '#shared/escape-html.ts';
import { groupBy } from '#shared/group-by.ts';
import { localChineseTime, renderPrintablePage } from '../reports/printable-page.ts';
import { resolveInsideResultFolder } from './result-folder.ts';

const MANIFEST_FILE = '脱敏处理清单.html';

const TITLE = '脱敏处理清单';
const NOTHING = '—';
const EMPTY_FOLDERS_LEFT = '空文件夹未处理，也未在导出结果中创建。';
const NOTICE =
  '本清单记录本次软件处理结果，不代表脱敏质量证明，也不能替代人工复核。未列为“成功”的文件没有进入已脱敏结果。';
/**
 * Makes an exception to the last sentence of NOTICE, and is therefore printed only when an
 * unfinished entry is listed.
 */
const UNFINISHED_LEFT = '例外是“待人工处理”的文件：它们已写入结果文件夹，处理完毕前请勿对外提供。';

type Status = NonNullable<FolderManifestEntry['status']>;

/**
 * The order here is the order of the counters above the table. count is the word for a counter,
 * label the one in a row, and style the class of the status cell. An entry with a status that is
 * not in this list gets a dash and is in no counter.
 */
const STATUSES: readonly { status: Status; count: string; label: string; style: string }[] = [
  { status: 'success', count: '成功', label: '成功', style: 'success' },
  { status: 'unfinished', count: '待人工处理', label: '待人工处理', style: 'error' },
  { status: 'failed', count: '失败', label: '失败', style: 'error' },
  { status: 'skipped', count: '跳过', label: '已跳过', style: 'warning' },
  { status: 'canceled', count: '取消', label: '已取消', style: 'warning' },
];

/**
 * One column of the table, for head and rows alike. style becomes the class of its cells; only
 * 'status' is replaced in a row, by the style of the status that the entry has.
 */
interface Column {
  title: string;
  style?: string;
  /** Nothing where an entry has none. */
  value(entry: FolderManifestEntry): string | number | undefined;
}

const statusOf = (entry: FolderManifestEntry) => STATUSES.find(({ status }) => status === entry.status);
const isEmptyFolder = (entry: FolderManifestEntry) => entry.entryType === 'empty_directory';

/**
 * Head and rows both run through this list, so a column added or moved here stays in step in both.
 */
const COLUMNS: readonly Column[] = [
  { title: '源相对路径', value: (entry) => entry.sourceRelativePath },
  { title: '输出相对路径', value: (entry) => entry.outputRelativePath },
  {
    title: '类型/格式',
    style: 'short',
    // An empty extension has to fall through to 文档 as well, which ?? would not do:
    // withoutSkippedNames sets it to '' where it can't be shown.
    value: (entry) => (isEmptyFolder(entry) ? '空文件夹' : entry.extension || '文档'),
  },
  { title: '状态', style: 'status', value: (entry) => statusOf(entry)?.label },
  { title: '处理方式', style: 'short', value: (entry) => entry.modeLabel },
  { title: '敏感信息', style: 'number', value: (entry) => entry.sensitiveCount },
  { title: '原因代码', style: 'code', value: (entry) => entry.reasonCode },
  { title: '说明', value: (entry) => entry.reason },
];

/**
 * What the list is made of. Writing it doesn't check the paths in the entries or correct a status,
 * so rows from a page go through checkManifestEntries and markUnfinished first.
 */
export interface FolderManifest {
  batchName: string;
  entries: readonly FolderManifestEntry[];
  completedAt: Date;
  appVersion: string;
}

/** The rows that a page sent, refused as a whole when one of them can't be true. */
export function checkManifestEntries(entries: unknown, resultFolder: string): FolderManifestEntry[] {
  // Anything but an array counts as no rows and gives a list with an empty table. The cast proves
  // nothing about the rows, which may even be null, hence the row?. below.
  const rows = (Array.isArray(entries) ? entries : []) as FolderManifestEntry[];
  for (const row of rows) {
    if (typeof row?.sourceRelativePath !== 'string') throw new Error('处理清单包含无效条目');
    // Called only because it throws for a path that leaves the result folder; the answer is not
    // needed. Skipped or failed files have no output path and pass.
    if (row.outputRelativePath) resolveInsideResultFolder(resultFolder, row.outputRelativePath);
  }
  return rows;
}

/** Whatever the page says of it, a file in which a confirmed finding still stands is no success. */
export function markUnfinished(
  entries: readonly FolderManifestEntry[],
  resultFolder: string,
  unmaskedByOutput: ReadonlyMap<string, number>,
): FolderManifestEntry[] {
  return entries.map((entry) => {
    const { status, outputRelativePath: path } = entry;
    // The key has to be resolved as it was for the map: 'a\\b.docx' and 'a/b.docx' lead to the
    // same place. The status is asked first, so a failed or skipped row is not looked up.
    const left =
      status === 'success' && path && unmaskedByOutput.get(resolveInsideResultFolder(resultFolder, path));
    // Covers every way to have nothing left: another status, no output path, an output that is not
    // in the map, or a count of 0.
    if (!left) return entry;
    const reason = `仍有 ${left} 处已确认的内容未能脱敏`;
    // Makes a new entry and leaves the one that was sent alone. A reason or code that came with it
    // is replaced.
    return { ...entry, status: 'unfinished', reasonCode: 'unmasked_findings', reason };
  });
}

/** 证言.贺兰芝 has no extension. */
const EXTENSION = /^\.[a-z\d]{1,8}$/i;

/**
 * What was left out stays with the user, and its name may say what it is: 与举报人通话.m4a. The list goes with the results,
 * and so it only says how many there were of a kind.
 */
function withoutSkippedNames(entries: readonly FolderManifestEntry[]): FolderManifestEntry[] {
  // Only the fields picked here survive. Source path, output path and whatever else an entry holds
  // are dropped, so a new field stays out of the list until it is named here.
  const skipped = entries
    .filter(({ status }) => status === 'skipped')
    .map(({ entryType, extension = '', status, reasonCode, reason }) => ({
      ...{ entryType, status, reasonCode, reason },
      extension: EXTENSION.test(extension) ? extension.toLowerCase() : '',
    }));
  // The JSON text serves as the key, which works because every entry was built with its fields in
  // the same order. Two .m4a files skipped for different reasons make two rows; with the same
  // reason they make one, '共 2 个'.
  const kinds = groupBy(skipped, (entry) => JSON.stringify(entry));
  return [
    ...entries.filter(({ status }) => status !== 'skipped'),
    ...[...kinds.values()].map((alike) => ({ ...alike[0], sourceRelativePath: `共 ${alike.length} 个` })),
  ];
}

/**
 * Builds the page from the full entries and shortens only the table. Titles and labels are
 * constants and go in as they are; batch name, version and cell values come from elsewhere and are
 * escaped.
 */
function renderFolderManifest({ batchName, entries, completedAt, appVersion }: FolderManifest): string {
  const facts = [
    ['批次：', batchName],
    ['完成时间：', localChineseTime(completedAt)],
    ['应用版本：', appVersion],
  ];
  const hasUnfinished = entries.some(({ status }) => status === 'unfinished');
  // Counts the entries as they came, before skipped ones are merged: four skipped files in three
  // rows still count as 4. The counter for unfinished files is left out when there are none.
  const counts = STATUSES.filter(({ status }) => hasUnfinished || status !== 'unfinished').map(
    ({ status, count }) => ({
      count,
      total: entries.filter((entry) => entry.status === status).length,
    }),
  );
  const emptyFolders = entries.filter(isEmptyFolder).length;
  // An empty folder that was skipped is in the counter for skipped entries too, so the counters
  // need not add up to the number of entries.
  if (emptyFolders > 0) counts.push({ count: '空文件夹未处理', total: emptyFolders });

  const body = `<h1>${TITLE}</h1>
<div class="facts">${facts.map(([label, value]) => `<div><b>${label}</b>${escapeHtml(value)}</div>`).join('')}</div>
<div class="counts">${counts.map(({ count, total }) => `<div><span>${count} </span><b>${total}</b></div>`).join('')}</div>
<table>
<thead><tr>${COLUMNS.map(({ title, style }) => `<th${classOf(style)}>${title}</th>`).join('')}</tr></thead>
<tbody>
${withoutSkippedNames(entries).map(renderRow).join('\n')}
</tbody>
</table>
<p class="notice">${NOTICE}${hasUnfinished ? UNFINISHED_LEFT : ''}${emptyFolders > 0 ? EMPTY_FOLDERS_LEFT : ''}</p>
<footer>清单仅记录相对路径，不包含源文件夹的绝对路径。</footer>`;
  return renderPrintablePage({ title: TITLE, body, orientation: 'landscape' });
}

function classOf(style: string | undefined): string {
  return style ? ` class="${style}"` : '';
}

function renderRow(entry: FolderManifestEntry): string {
  const cells = COLUMNS.map(({ style, value }) => {
    // Only a missing or empty value becomes the dash. A count of 0 is a result and is printed.
    const text = value(entry) ?? '';
    const cellStyle = style === 'status' ? statusOf(entry)?.style : style;
    return `<td${classOf(cellStyle)}>${escapeHtml(text === '' ? NOTHING : text)}</td>`;
  });
  return `<tr>${cells.join('')}</tr>`;
}

/** Never takes the place of a list that is there: it tells what an earlier run did. */
export async function writeFolderManifest(resultFolder: string, manifest: FolderManifest): Promise<string> {
  // Goes through the same check as the outputs, so a link that bears the name of the list is
  // refused and not followed.
  const path = resolveInsideResultFolder(resultFolder, MANIFEST_FILE);
  try {
    await createFileAtomically(path, renderFolderManifest(manifest));
  } catch (error) {
    // EEXIST means that a list is there already, which the user is told in plain words. Any other
    // failure, such as a full disk, is passed on unchanged.
    if (codeOf(error) !== 'EEXIST') throw error;
    throw new Error(`结果文件夹中已有“${MANIFEST_FILE}”，原清单保持不变`);
  }
  return path;
}
