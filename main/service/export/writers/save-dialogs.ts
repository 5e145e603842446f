// A Markdown file that can't go where it should is never lost: the user says where it goes instead.
import { extname, resolve } from 'node:path';
import type { MarkdownCommitOptions } from '#main/markdown/markdown-commit.ts';
import { askSavePath } from '#main/service/save-path.ts';
import { showMessageBox } from '#platform/dialogs.ts';
import type { DesktopWindow } from '#platform/types.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { codeOf } from '#shared/errors.ts';
import { isSameFile } from '../output/output-file.ts';
import type { ApplyTask } from './task.ts';

const SAVE_AS = 0;
const GO_AHEAD = 1;
const BACK_TO_REVIEW = 2;

export function parentWindow({ page }: ApplyTask): DesktopWindow | undefined {
  return page.isGone ? undefined : page.window;
}

/** How the writer of a Markdown file deals with a name that is taken and a place that refuses the file. */
export function markdownCommitOptions(task: ApplyTask): MarkdownCommitOptions {
  const { _nonInteractiveSave, outputPath, replaceExisting } = task.request;
  // An assistant looks for its file under the very name that was given.
  if (_nonInteractiveSave && outputPath) return { existingDestination: 'reject' };
  return {
    ...(replaceExisting
      ? { onConflict: (path) => replaceWhatIsThere(task, path) }
      : { existingDestination: 'stable-suffix' }),
    ...(!_nonInteractiveSave && { onWriteError: (error, path) => askAfterFailedWrite(task, error, path) }),
  };
}

/** The dialog in which the name was given has asked about the file, but can't know that it is the source. */
async function replaceWhatIsThere(task: ApplyTask, path: string): Promise<string | undefined> {
  throwIfAborted(task.signal);
  if (task.sourcePath && (await isSameFile(path, task.sourcePath))) return askAboutSource(task, path);
  task.replacedFiles.add(resolve(path));
  return 'replace';
}

async function askAboutSource(task: ApplyTask, path: string): Promise<string | undefined> {
  const choice = await showMessageBox({
    type: 'warning',
    title: '文件已存在',
    message: '要覆盖源文件吗？',
    detail: `${path}\n覆盖后，旧文件内容将被替换。也可以另存到其他位置。`,
    buttons: ['另存为', '覆盖', '返回审查'],
    defaultId: SAVE_AS,
    cancelId: BACK_TO_REVIEW,
    namesDocument: true,
    parent: parentWindow(task),
  });
  if (choice === SAVE_AS) return askForPath(task, path);
  if (choice !== GO_AHEAD) return undefined;
  task.replacedFiles.add(resolve(path));
  return 'replace';
}

async function askAfterFailedWrite(
  task: ApplyTask,
  error: unknown,
  path: string,
): Promise<string | undefined> {
  throwIfAborted(task.signal);
  const code = codeOf(error) || 'WRITE_FAILED';
  const choice = await showMessageBox({
    type: 'warning',
    title: '文件尚未保存',
    message: '正文已生成，但文件未能写入。',
    detail: `错误代码：${code}。请关闭占用文件的程序、检查磁盘空间或选择其他目录。重试使用同一份正文，不会重新生成。`,
    buttons: ['另存为', '重试', '返回审查'],
    defaultId: SAVE_AS,
    cancelId: BACK_TO_REVIEW,
    parent: parentWindow(task),
  });
  if (choice === SAVE_AS) return askForPath(task, path);
  return choice === GO_AHEAD ? path : undefined;
}

function askForPath(task: ApplyTask, path: string): Promise<string | undefined> {
  const extension = extname(path).slice(1) || 'md';
  const filters = [{ name: 'Markdown 文档', extensions: [extension] }];
  return askSavePath({ title: '保存 Markdown', defaultPath: path, filters, parent: parentWindow(task) }, [
    extension,
  ]);
}
