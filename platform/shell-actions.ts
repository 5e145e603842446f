import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isOutsideLink } from '#shared/outside-link.ts';
import { runCommand, type SystemCommand } from './host/system-command.ts';
import { getTestControl } from './test-control.ts';

/** Opens a link in the user's browser or mail program; one that isn't for them throws. */
export async function openLink(url: string): Promise<void> {
  if (!isOutsideLink(url)) throw new Error('Not a link for another program');
  const { href } = new URL(url);
  await open('open-link', href, {
    win32: { file: 'rundll32.exe', args: ['url.dll,FileProtocolHandler', href] },
    darwin: { file: '/usr/bin/open', args: [href] },
    linux: { file: 'xdg-open', args: [href] },
  });
}

/** Shows a file in its folder. */
export async function revealFile(file: string): Promise<void> {
  const items = `array:string:${pathToFileURL(file).href}`;
  const target = '--dest=org.freedesktop.FileManager1';
  const method = [
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    items,
    'string:',
  ];
  await open('reveal-file', file, {
    win32: { file: 'explorer.exe', args: [`/select,${file}`] },
    darwin: { file: '/usr/bin/open', args: ['-R', file] },
    linux: { file: 'dbus-send', args: ['--session', '--print-reply', target, ...method] },
  }).catch(() => openPath(dirname(file)));
}

/** Opens a folder, or a file with the program that the user has for it. */
export async function openPath(path: string): Promise<void> {
  await open('open-path', path, {
    win32: { file: 'explorer.exe', args: [path] },
    darwin: { file: '/usr/bin/open', args: [path] },
    linux: { file: 'xdg-open', args: [path] },
  });
}

async function open(
  kind: string,
  target: string,
  commands: Record<'win32' | 'darwin' | 'linux', SystemCommand>,
): Promise<void> {
  const testControl = getTestControl();
  if (testControl) return testControl.note(kind, { target });
  const system = process.platform === 'win32' || process.platform === 'darwin' ? process.platform : 'linux';
  const { exitCode } = await runCommand(commands[system]);
  // Explorer answers 1 although it has opened what it was told to.
  if (exitCode !== 0 && system !== 'win32') throw new Error(`${target} could not be opened.`);
}
