/*
 * Builds the command that shows a file dialog or message box on the current system, paired with a
 * function that reads its result, but runs no dialog itself. Windows and macOS get a script fed
 * with a JSON request; Linux gets arguments for zenity or else kdialog, and undefined means that
 * neither can be used. A cancel and a crash can both leave the output empty, which reads as no
 * paths or as the cancel button, so `hasFailed` is what tells them apart. On Linux the folder of
 * the last choice is kept for the next file dialog.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, extname, isAbsolute, join, sep } from 'node:path';
import { hasDisplay } from '../settings.ts';
import type { FileFilter, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from '../types.ts';
import { userFolder } from '../user-folders.ts';
import {
  type CommandResult,
  isInstalled,
  macScript,
  powerShell,
  runBlocking,
  type SystemCommand,
} from './system-command.ts';

/** A dialog of this system, and how to read its answer. */
export interface SystemDialog<Answer> {
  command: SystemCommand;
  read(result: CommandResult): Answer;
}

/** Programs of Linux end with 1 when the user cancels, and also when they find no display. */
export function hasFailed({ exitCode, errors }: CommandResult): boolean {
  // The scripts for Windows and macOS turn a cancelled file dialog into empty output and still end
  // with 0, so another code is a real failure.
  if (process.platform !== 'linux') return exitCode !== 0;
  // A 1 without that message counts as a cancel. Higher codes fail, including the 128 that stands
  // for an end by signal.
  return exitCode > 1 || (exitCode === 1 && errors.includes('cannot open display'));
}

export interface FileDialogRequest extends OpenDialogOptions, Pick<SaveDialogOptions, 'plainName'> {
  isSave?: boolean;
}

/**
 * Both Windows scripts begin with this. The owner form is never shown; being topmost, it keeps the
 * file dialog above other windows.
 */
const WINDOWS_OWNER = `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false }`;

/**
 * Prints a JSON array, or nothing on cancel. `@(...)` with `-InputObject` keeps a single path in
 * an array; piped, it would come out as a bare string.
 */
const WINDOWS_FILES = `${WINDOWS_OWNER}
if ($request.select -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $request.title }
  if ($request.folder) { $dialog.SelectedPath = $request.folder }
} else {
  $dialog = if ($request.isSave) { New-Object Windows.Forms.SaveFileDialog } else { New-Object Windows.Forms.OpenFileDialog }
  $dialog.Title = $request.title
  $dialog.Filter = $request.filter
  $dialog.FileName = $request.name
  if ($request.folder) { $dialog.InitialDirectory = $request.folder }
  if (-not $request.isSave) { $dialog.Multiselect = $request.multiple }
}
if ($dialog.ShowDialog($owner) -eq 'OK') {
  $paths = if ($request.select -eq 'folder') { $dialog.SelectedPath } else { $dialog.FileNames }
  ConvertTo-Json -Compress -InputObject @($paths)
}`;

/**
 * A form of its own, because the labels are free. The choice starts as `cancelId`, so closing the
 * window answers that. Buttons are added last to first into a right-to-left row, which shows them
 * in their given order, while `Tag` keeps the original index.
 */
const WINDOWS_BOX = `${WINDOWS_OWNER}
$font = [Drawing.SystemFonts]::MessageBoxFont
$form = New-Object Windows.Forms.Form -Property @{
  Text = $request.title; TopMost = $true; StartPosition = 'CenterScreen'; FormBorderStyle = 'FixedDialog'
  MaximizeBox = $false; MinimizeBox = $false; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; Font = $font
}
$rows = New-Object Windows.Forms.TableLayoutPanel -Property @{ AutoSize = $true; ColumnCount = 2; Padding = 12 }
$icon = New-Object Windows.Forms.PictureBox -Property @{ SizeMode = 'AutoSize'; Margin = 8 }
$icon.Image = ([Drawing.SystemIcons]::($request.icon)).ToBitmap()
$texts = New-Object Windows.Forms.Label -Property @{ AutoSize = $true; MaximumSize = '460,0'; Margin = 8; Text = $request.text }
$buttons = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; FlowDirection = 'RightToLeft'; Dock = 'Fill' }
$script:choice = $request.cancelId
for ($index = $request.buttons.Count - 1; $index -ge 0; $index--) {
  $button = New-Object Windows.Forms.Button -Property @{ Text = $request.buttons[$index]; Tag = $index; AutoSize = $true }
  $button.Add_Click({ $script:choice = $this.Tag; $form.Close() })
  $buttons.Controls.Add($button)
  if ($index -eq $request.defaultId) { $form.AcceptButton = $button }
}
$rows.Controls.Add($icon, 0, 0); $rows.Controls.Add($texts, 1, 0); $rows.Controls.Add($buttons, 1, 1)
$form.Controls.Add($rows)
[void]$form.ShowDialog()
$script:choice`;

/**
 * Pasted into the `run` functions below, whose parameter must therefore be called `text`.
 */
const MAC_START = `const request = JSON.parse(text)
const app = Application.currentApplication()
app.includeStandardAdditions = true
app.activate()`;

/**
 * Error -128 is the user's cancel and becomes empty output; others end the script with a failure.
 * `[].concat` makes a list of one path as well as of several.
 */
const MAC_FILES = `function run([text]) {
${MAC_START}
const options = { withPrompt: request.title }
if (request.folder) options.defaultLocation = Path(request.folder)
try {
  if (request.isSave) return JSON.stringify([String(app.chooseFileName({ ...options, defaultName: request.name }))])
  options.multipleSelectionsAllowed = request.multiple
  if (request.select !== 'folder' && request.extensions.length > 0) options.ofType = request.extensions
  const chosen = request.select === 'folder' ? app.chooseFolder(options) : app.chooseFile(options)
  return JSON.stringify([].concat(chosen).map(String))
} catch (error) {
  if (error.errorNumber === -128) return ''
  throw error
}
}`;

/**
 * An alert holds at most three buttons, so more of them become a list, which gives false on
 * cancel. Either way the label is turned back into its index.
 */
const MAC_BOX = `function run([text]) {
${MAC_START}
const { title, message, detail, buttons, cancelId, defaultId, kind } = request
if (buttons.length > 3) {
  const chosen = app.chooseFromList(buttons, { withTitle: title, withPrompt: message + '\\n\\n' + detail })
  return String(chosen ? buttons.indexOf(chosen[0]) : cancelId)
}
const options = { message: detail, as: kind, buttons, defaultButton: buttons[defaultId] }
return String(buttons.indexOf(app.displayAlert(message, options).buttonReturned))
}`;

/** Without a Chinese locale zenity would refuse every Chinese argument; this names their encoding to it. */
const ZENITY = { file: 'zenity', env: { CHARSET: 'UTF-8' } };

/** Where the last file was chosen: Windows and macOS remember it themselves, the programs of Linux don't. */
let lastFolder: string | undefined;

/**
 * The home folder steps in where the documents folder doesn't exist.
 */
function firstFolder(): string {
  const documents = userFolder('documents');
  return existsSync(documents) ? documents : homedir();
}

function remembering(paths: string[]): string[] {
  // A cancel gives no paths and leaves the remembered folder as it was.
  if (paths[0]) lastFolder = dirname(paths[0]);
  return paths;
}

/** The user may take the proposal without looking, and two reviews have the same plain name. */
function freeName(folder: string, plainName: string): string {
  const extension = extname(plainName);
  // With `Act.docx` and `Act (2).docx` present, the loop ends at `Act (3).docx`.
  let name = plainName;
  for (let number = 2; existsSync(join(folder, name)); number++)
    name = `${basename(plainName, extension)} (${number})${extension}`;
  return name;
}

/**
 * Undefined until first needed; the version is then asked once, blocking, and kept.
 */
let isOldZenity: boolean | undefined;

/**
 * All users of the machine can read the arguments of a program, and folders are named after parties. So zenity starts in
 * the folder and is given the rest. Without a name it would open an empty list of recent files, in which no typed path
 * can be confirmed; to open something any name does. From version 4 on it takes that for an address.
 */
function zenityStart(folder: string, name: string, isSave: boolean): string {
  // Relative to the folder in which zenity starts, so this holds only together with `cwd` in
  // `fileDialog`.
  if (isSave && name) return `./${name}`;
  isOldZenity ??= runBlocking({ ...ZENITY, args: ['--version'] }).output.startsWith('3.');
  // The separator at the end makes zenity open the folder itself rather than select it in its
  // parent.
  return isOldZenity ? './-' : join(folder, sep);
}

export function fileDialog(request: FileDialogRequest): SystemDialog<string[]> | undefined {
  const { title, isSave = false, select = 'file', multiple = false, filters = [] } = request;
  const { folder, name } = splitPath(request.defaultPath, select);
  if (process.platform === 'win32') {
    // Name and patterns alternate, as in `Images|*.png;*.jpg|All|*`.
    const filter = filters.map((item) => `${item.name}|${patterns(item).join(';')}`).join('|');
    const command = powerShell(WINDOWS_FILES, { title, isSave, select, multiple, folder, name, filter });
    return { command, read: readPaths };
  }
  if (process.platform === 'darwin') {
    // Apple's dialog knows no named filters: it offers what any of them allows.
    const all = filters.flatMap((item) => item.extensions);
    // A single `*` lifts the restriction for all: the script sets no types when the list is empty.
    const extensions = all.includes('*') ? [] : all;
    const command = macScript(MAC_FILES, { title, isSave, select, multiple, folder, name, extensions });
    return { command, read: readPaths };
  }
  if (!hasDisplay()) return undefined;
  // The requested folder comes first, then the last one used. Each must exist, since a program
  // can't be started in a missing folder.
  const start = [folder, lastFolder].find((path) => path && existsSync(path)) ?? firstFolder();
  const shownName = request.plainName ? freeName(start, request.plainName) : name;
  if (isInstalled('zenity')) {
    const args = [
      '--file-selection',
      `--title=${title}`,
      `--filename=${zenityStart(start, shownName, isSave)}`,
    ];
    if (isSave) args.push('--save', '--confirm-overwrite');
    if (select === 'folder') args.push('--directory');
    // No path holds two slashes in a row, and each begins with one.
    if (multiple) args.push('--multiple', '--separator=//');
    for (const item of filters) {
      // A bar divides the name from its patterns, so one within the name becomes a space.
      args.push(`--file-filter=${item.name.replaceAll('|', ' ')} | ${patterns(item).join(' ')}`);
    }
    // Of `/a/x///a/y` the first two slashes are the separator; the lookahead leaves the third to
    // `/a/y`.
    const read = ({ output }: CommandResult) => remembering(splitPaths(output, /\/\/(?=\/)/));
    return { command: { ...ZENITY, args, cwd: start }, read };
  }
  if (isInstalled('kdialog')) {
    // It takes only whole paths.
    const path = join(firstFolder(), shownName || sep);
    const action = isSave ? '--getsavefilename' : '--getopenfilename';
    const args = ['--title', title, select === 'folder' ? '--getexistingdirectory' : action, path];
    // One filter per line, such as `Images (*.png *.jpg)`.
    if (select === 'file')
      args.push(filters.map((item) => `${item.name} (${patterns(item).join(' ')})`).join('\n'));
    if (multiple) args.push('--multiple', '--separate-output');
    const read = ({ output }: CommandResult) => remembering(splitPaths(output, '\n'));
    return { command: { file: 'kdialog', args }, read };
  }
  return undefined;
}

export function messageBox(options: MessageBoxOptions): SystemDialog<number> | undefined {
  const { type = 'info', title = '', message, detail = '', buttons } = options;
  const { defaultId = 0, cancelId = buttons.length - 1 } = options;
  const text = detail ? `${message}\n\n${detail}` : message;
  // Anything but a plain number, such as the empty output of a cancelled menu, counts as the
  // cancel button.
  const readNumber = ({ output }: CommandResult) => (/^\d+\s*$/.test(output) ? Number(output) : cancelId);
  if (process.platform === 'win32') {
    // These are member names of `SystemIcons`, which the script looks up.
    const icon = { info: 'Information', warning: 'Warning', error: 'Error', question: 'Question' }[type];
    const command = powerShell(WINDOWS_BOX, { title, text, buttons, defaultId, cancelId, icon });
    return { command, read: readNumber };
  }
  if (process.platform === 'darwin') {
    // Alerts have no kind for questions, so these appear as informational.
    const kind = { info: 'informational', warning: 'warning', error: 'critical', question: 'informational' }[
      type
    ];
    const command = macScript(MAC_BOX, { title, message, detail, buttons, defaultId, cancelId, kind });
    return { command, read: readNumber };
  }
  if (!hasDisplay()) return undefined;
  if (isInstalled('zenity')) {
    // `--switch` leaves only the extra buttons, and `--no-markup` keeps `<` and `&` in the text
    // literal.
    const args = [
      '--question',
      '--no-markup',
      '--switch',
      '--width=420',
      `--title=${title}`,
      `--text=${text}`,
    ];
    const command = { ...ZENITY, args: [...args, ...buttons.map((label) => `--extra-button=${label}`)] };
    const read = ({ output }: CommandResult) => {
      // Zenity prints the label, not an index, so of two equal labels the first is answered.
      const index = buttons.indexOf(output.replace(/\n$/, ''));
      return index < 0 ? cancelId : index;
    };
    return { command, read };
  }
  if (isInstalled('kdialog')) {
    // kdialog prints the tag before the chosen label: `Yes`, `No` become `0 Yes 1 No`, and
    // `readNumber` gets the index.
    const choices = buttons.flatMap((label, index) => [String(index), label]);
    return {
      command: { file: 'kdialog', args: ['--title', title, '--menu', text, ...choices] },
      read: readNumber,
    };
  }
  return undefined;
}

function splitPath(path: string | undefined, select: 'file' | 'folder'): { folder: string; name: string } {
  if (!path) return { folder: '', name: '' };
  if (select === 'folder') return { folder: path, name: '' };
  // A relative path is kept whole as the name, without a folder.
  return isAbsolute(path) ? { folder: dirname(path), name: basename(path) } : { folder: '', name: path };
}

function patterns({ extensions }: FileFilter): string[] {
  return extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`));
}

function readPaths({ output }: CommandResult): string[] {
  // Empty output must be caught first, as `JSON.parse` would throw on it.
  return output.trim() === '' ? [] : (JSON.parse(output) as string[]);
}

function splitPaths(output: string, separator: string | RegExp): string[] {
  // Cancelled output splits into one empty string, which the filter removes.
  return output
    .replace(/\n$/, '')
    .split(separator)
    .filter((path) => path !== '');
}
