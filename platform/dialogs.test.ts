/*
 * Runs the real dialog functions against shell scripts that take the place of zenity and kdialog
 * on PATH, on Linux only. Each test installs a script in a fresh temporary folder, calls a dialog,
 * and checks both the answer and the recorded working directory and arguments. The page's own
 * dialogs are mocked, so the fallback after a failed program can be told from the program's
 * answer.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { showBlockingMessageBox, showMessageBox, showOpenDialog, showSaveDialog } from './dialogs.ts';
import { askPathsInPage } from './page-dialogs.ts';

/**
 * The empty last item comes from splitting the record at its final line break, not from an
 * argument.
 */
const SAVING = ['--save', '--confirm-overwrite', ''];

// Vitest hoists this above the imports, so dialogs.ts gets the mocked functions from the start.
vi.mock('./page-dialogs.ts', () => ({
  askInPage: async () => 1,
  askPathsInPage: vi.fn(),
}));

// Programs that stand in for the system's own write down how they were called.
describe.skipIf(process.platform !== 'linux')('programs of the system', () => {
  let folder: string;

  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'system-programs-'));
    vi.stubEnv('DISPLAY', ':0');
    // The folder comes first, so a script installed there wins over a real program of the same
    // name.
    vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`);
  });

  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });

  function install(name: string, script: string): void {
    const file = join(folder, name);
    // Writes the working directory, then one argument a line, before the script's own part runs.
    // Each run overwrites the record, so only the last call can be read.
    writeFileSync(file, `#!/bin/sh\nprintf '%s\\n' "$PWD" "$@" > "${folder}/called"\n${script}\n`);
    chmodSync(file, 0o755);
  }
  const title = '选择原件';
  const called = () => readFileSync(join(folder, 'called'), 'utf8').split('\n');

  test('chosen files come back one by one, and no text of ours is read as an option or a command', async () => {
    // Two slashes part the paths and the third begins the second path. The space and the semicolon
    // must survive in the names.
    install('zenity', "printf '%s\\n' '/案卷/起诉状 1.docx///tmp/b;c.pdf'");
    const title = '--title $(reboot) "x"';
    const filters = [{ name: 'Word|WPS', extensions: ['doc', 'docx'] }];
    const answer = await showOpenDialog({ title, multiple: true, filters });
    expect(answer).toEqual({ canceled: false, filePaths: ['/案卷/起诉状 1.docx', '/tmp/b;c.pdf'] });
    expect(called()).toContain(`--title=${title}`);
    // The bar in "Word|WPS" becomes a space, because a bar also parts the filter's name from its
    // patterns.
    expect(called()).toContain('--file-filter=Word WPS | *.doc *.docx');
  });

  test('a document whose name looks like an option is saved like any other', async () => {
    // With no other folder on PATH, an installed zenity can't be found and kdialog has to serve.
    vi.stubEnv('PATH', folder);
    install('kdialog', 'echo /tmp/a.docx');
    expect(await showSaveDialog({ title, defaultPath: '-stylesheet.docx' })).toMatchObject({
      canceled: false,
    });
    expect(called().find((argument) => argument.endsWith('/-stylesheet.docx'))).toMatch(/^\//);
  });

  test('a dialog opens in the documents of the user, and the next where he chose last', async () => {
    const documents = join(folder, '文档');
    mkdirSync(documents);
    vi.stubEnv('XDG_CONFIG_HOME', folder);
    writeFileSync(join(folder, 'user-dirs.dirs'), `XDG_DOCUMENTS_DIR="${documents}"`);
    // A fresh import forgets the folder that earlier tests chose last; otherwise the first dialog
    // might not open in the documents.
    vi.resetModules();
    const { showOpenDialog, showSaveDialog } = await import('./dialogs.ts');
    const matter = join(folder, '甲诉乙');
    mkdirSync(matter);
    install('zenity', `echo "${matter}/起诉状.docx"`);
    await showOpenDialog({ title, select: 'folder' });
    expect(called()).toContain(`--filename=${documents}/`);
    await showSaveDialog({ title, defaultPath: '审查.qav' });
    // The file chosen before lay in this folder, so it is now the working directory and the name
    // is given relative to it.
    expect(called()).toEqual(expect.arrayContaining([matter, '--filename=./审查.qav']));
  });

  test('whoever lists the programs of the machine reads neither the name of a document nor of its folder', async () => {
    const matter = join(folder, '甲诉乙');
    mkdirSync(matter);
    writeFileSync(join(matter, '审查.qav'), '');
    vi.resetModules();
    const { showOpenDialog, showSaveDialog, showMessageBox } = await import('./dialogs.ts');
    install('zenity', 'if [ "$1" = --version ]; then echo 3.44.0; else exit 1; fi');
    const defaultPath = join(matter, '甲.qav');
    await showSaveDialog({ title, defaultPath, plainName: '审查.qav' });
    // 审查.qav exists already, so the plain name gets a number. The folder shows up only as the
    // working directory, not among the arguments.
    expect(called()).toEqual([
      matter,
      '--file-selection',
      `--title=${title}`,
      '--filename=./审查 (2).qav',
      ...SAVING,
    ]);
    await showOpenDialog({ title, select: 'folder', defaultPath: matter });
    expect(called()).toEqual([
      matter,
      '--file-selection',
      `--title=${title}`,
      '--filename=./-',
      '--directory',
      '',
    ]);
    await showMessageBox({ message: '替换“甲.docx”？', buttons: ['替换', '取消'], namesDocument: true });
    // The first entry is dropped because the working directory itself contains 甲.
    expect(called().slice(1).join()).not.toContain('甲');

    rmSync(join(folder, 'zenity'));
    vi.stubEnv('PATH', folder);
    install('kdialog', 'exit 1');
    await showSaveDialog({ title, defaultPath, plainName: '审查.qav' });
    expect(called().slice(1).join()).not.toContain('甲');
  });

  test('a dialog that was closed is a cancelled one', async () => {
    install('zenity', 'exit 1');
    expect(await showSaveDialog({ title, defaultPath: '/tmp/审查.qav' })).toEqual({ canceled: true });
    expect(called()).toEqual(expect.arrayContaining(['/tmp', '--filename=./审查.qav']));
    // Without a cancelId, closing answers the last button, here 2. Neither this nor the 0 below
    // could come from the mocked page, which answers 1.
    expect(await showMessageBox({ message: '?', buttons: ['保存', '不保存', '取消'] })).toBe(2);
    expect(await showMessageBox({ message: '?', buttons: ['重新加载', '关闭'], cancelId: 0 })).toBe(0);
  });

  test('a program that has failed is no user who cancelled: the page says so and asks for the path', async () => {
    const typed = join(folder, '起诉状.docx');
    writeFileSync(typed, '');
    // The first answer names a missing file, which forces a second question; all later ones get
    // the existing file.
    const ask = vi.mocked(askPathsInPage).mockResolvedValue([typed]).mockResolvedValueOnce(['/起诉.docx']);
    // Exit code 1 alone means cancelled, as in the test above; with this text on the error output
    // it counts as a failure.
    for (const failure of [
      'exit 255',
      'kill -9 $$',
      "echo 'Gtk-WARNING: cannot open display: :9' >&2; exit 1",
    ]) {
      install('zenity', failure);
      const chosen = await showOpenDialog({ title });
      expect(chosen.filePaths).toEqual([typed]);
      expect(await showMessageBox({ message: '?', buttons: ['保存', '取消', '关闭'] })).toBe(1);
      // The blocking box can't fall back to the page, so a failed program makes it throw.
      expect(() => showBlockingMessageBox({ message: '?', buttons: ['确定'] })).toThrow();
    }
    expect(ask.mock.calls.slice(0, 2)).toEqual([
      [{ title }, expect.stringContaining('未能打开')],
      [{ title, defaultPath: '/起诉.docx' }, expect.stringContaining('找不到 /起诉.docx')],
    ]);
  });

  test('the pressed button is answered by its place, also while the process waits', async () => {
    // The exit code is the same as for a closed box, so the printed label has to decide: 1, not
    // the cancelId 0.
    install('zenity', 'echo 关闭软件; exit 1');
    const options = { message: '页面进程意外退出', buttons: ['重新加载', '关闭软件'], cancelId: 0 };
    expect(await showMessageBox(options)).toBe(1);
    expect(showBlockingMessageBox(options)).toBe(1);
  });
});
