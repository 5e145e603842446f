// Lists the documents of a folder tree, and everything else in it with the reason why it is left out.

import { lstat, readdir, realpath } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import type { FolderFile, FolderScanSummary, SkippedEntry, SkipReason } from '#bridge/contract/folders.ts';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import { fileKindOf } from '#shared/file-kinds.ts';
import { comparePinyin } from '#shared/pinyin-order.ts';

/**
 * The summary together with the folder it was taken from. findSourceChange needs that path to see
 * whether a file still lies inside.
 */
export interface FolderScan extends FolderScanSummary {
  sourceRootPath: string;
}

/**
 * Code and text for each reason. Several reasons share a code, 'unreadable' for one stands for
 * three of them, so only the text tells them apart.
 */
const SKIPPED = {
  unreadableFolder: ['unreadable', '无权读取该目录'],
  emptyFolder: ['empty_directory', '空文件夹未处理，也未在导出结果中创建'],
  outside: ['unreadable', '路径不在所选文件夹内'],
  hidden: ['hidden_or_system', '隐藏或系统条目'],
  unreadable: ['unreadable', '无法读取文件信息'],
  link: ['link_or_reparse_point', '快捷方式、符号链接或目录联接不参与扫描'],
  noFile: ['link_or_reparse_point', '不是普通文件'],
  temporary: ['temporary_file', '临时文件'],
  unsupported: ['unsupported_format', '格式暂不支持'],
} as const satisfies Record<string, readonly [SkipReason, string]>;

/**
 * Matches the whole name: anything that starts with a dot, and two system files in any case,
 * Thumbs.db as well as thumbs.db.
 */
const HIDDEN_OR_SYSTEM = /^(?:\..*|desktop\.ini|thumbs\.db)$/i;
// "~$合同.docx" stands beside a document that is open in a word processor.
const TEMPORARY = /^~\$|\.(?:tmp|temp|part|crdownload)$/i;

export async function scanFolder(folderPath: string): Promise<FolderScan> {
  const root = resolve(folderPath);
  // lstat looks at the link and not at its target, so a link to a folder is refused like a file. A
  // path that doesn't exist ends in the same message.
  if (!(await lstat(root).catch(() => undefined))?.isDirectory()) throw new Error('请选择一个普通文件夹');
  const realRoot = await realpath(root);
  const scan: FolderScan = {
    sourceRootPath: root,
    // The root of a drive has no name.
    sourceRootName: basename(root) || root,
    scannedAt: new Date().toISOString(),
    files: [],
    skipped: [],
    totalDiscovered: 0,
    supportedBytes: 0,
    counts: { docx: 0, pdf: 0, image: 0, markdown: 0, excel: 0 },
  };

  // Returns nothing, so that 'return skip(…)' can note the reason and leave the visit in one step.
  const skip = (relativePath: string, reason: keyof typeof SKIPPED) => {
    const [reasonCode, reasonText] = SKIPPED[reason];
    const extension = extname(relativePath).toLowerCase();
    scan.skipped.push({ relativePath, extension, reasonCode, reasonText });
  };

  const visitFolder = async (folder: string, relativeFolder: string): Promise<void> => {
    // The root has an empty relative path and is listed by its name instead. An empty root thus
    // gives one skipped entry and a totalDiscovered of 0.
    const shownName = relativeFolder || scan.sourceRootName;
    let names: string[];
    try {
      // The system may lead a folder elsewhere without calling it a link.
      if (!isInsideFolder(await realpath(folder), realRoot)) return skip(basename(folder), 'outside');
      // The try ends before the entries are visited, so an error further down is not taken for an
      // unreadable folder here.
      names = await readdir(folder);
    } catch {
      return skip(shownName, 'unreadableFolder');
    }
    if (names.length === 0) return skip(shownName, 'emptyFolder');
    // One entry after the other, so the shared scan is filled in a steady order. Folders and
    // skipped entries count as discovered too; what lies inside a hidden folder doesn't.
    for (const name of names.sort(comparePinyin)) {
      scan.totalDiscovered += 1;
      // The relative path is joined with '/' on every system. findSourceChange relies on that when
      // it looks a file up.
      await visitEntry(join(folder, name), name, relativeFolder ? `${relativeFolder}/${name}` : name);
    }
  };

  // The order of the questions decides the reason. Hidden names go before the file is looked at,
  // and links before folders, so the scan can't run in a circle. Folders come before the temporary
  // names: a folder called 'a.tmp' is entered.
  const visitEntry = async (path: string, name: string, relativePath: string): Promise<void> => {
    if (HIDDEN_OR_SYSTEM.test(name)) return skip(relativePath, 'hidden');
    const info = await lstat(path).catch(() => undefined);
    if (!info) return skip(relativePath, 'unreadable');
    if (info.isSymbolicLink()) return skip(relativePath, 'link');
    if (info.isDirectory()) return visitFolder(path, relativePath);
    if (!info.isFile()) return skip(relativePath, 'noFile');
    // Has to come before the format, since '~$甲.docx' would pass as a Word document.
    if (TEMPORARY.test(name)) return skip(relativePath, 'temporary');
    const kind = fileKindOf(name);
    if (kind === 'unsupported') return skip(relativePath, 'unsupported');
    // Cuts off the name and the slash before it. '乙/合同.PDF' has 8 characters and loses 7, which
    // leaves '乙'. '甲.docx' has 6 and would lose 7, which slice turns into ''.
    const relativeDirectory = relativePath.slice(0, -name.length - 1);
    const ext = extname(name).toLowerCase();
    const file: FolderFile = {
      path,
      name,
      relativePath,
      relativeDirectory,
      size: info.size,
      modifiedAt: info.mtimeMs,
      ext,
    };
    scan.files.push(file);
    scan.supportedBytes += info.size;
    scan.counts[kind] += 1;
  };

  await visitFolder(root, '');
  const byPath = (one: FolderFile | SkippedEntry, other: FolderFile | SkippedEntry) =>
    comparePinyin(one.relativePath, other.relativePath);
  // Visiting goes folder by folder, so the lists are put in order once more by the whole relative
  // path.
  scan.files.sort(byPath);
  scan.skipped.sort(byPath);
  return scan;
}

/** Why a file of the scan can't be processed any more, in words for the user; nothing when it can. */
export async function findSourceChange(scan: FolderScan, relativePath: string): Promise<string | undefined> {
  const plainPath = relativePath.replaceAll('\\', '/');
  // The request only picks a file from the scan; the path that is opened is the one noted then.
  const file = scan.files.find((item) => item.relativePath === plainPath);
  if (!file) return '文件不在本次文件夹扫描结果中';
  try {
    const info = await lstat(file.path);
    // Resolves both sides anew, because a folder on the way may have become a link since the scan.
    // lstat alone would not notice that.
    const isInPlace = isInsideFolder(await realpath(file.path), await realpath(scan.sourceRootPath));
    if (!info.isFile() || !isInPlace) return '源文件已不再是普通文件';
    // mtimeMs can hold fractions of a millisecond, and a difference of up to 1 passes. A changed
    // size is enough by itself.
    if (info.size !== file.size || Math.abs(info.mtimeMs - file.modifiedAt) > 1) {
      return '源文件在扫描后发生变化，请重新导入文件夹';
    }
    return undefined;
  } catch {
    return '源文件已删除或无法读取';
  }
}
