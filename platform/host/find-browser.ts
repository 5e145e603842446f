import { homedir } from 'node:os';
import { join } from 'node:path';
import { environment } from '../environment.ts';
import { isProgram, programFolders } from './system-command.ts';

// Debian's own launcher is a script that costs a moment; the program behind it is the same.
const LINUX_FILES = ['/usr/lib/chromium/chromium'];
const LINUX_NAMES = ['chromium', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable'];
const MAC_PROGRAMS = [
  'Google Chrome.app/Contents/MacOS/Google Chrome',
  'Chromium.app/Contents/MacOS/Chromium',
  'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
];
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/** The browser that draws the windows, or nothing when none is installed. */
export function findBrowser(): string | undefined {
  return candidates().find(isProgram);
}

function candidates(): string[] {
  const chosen = environment.MORVEK_BROWSER ? [environment.MORVEK_BROWSER] : [];
  if (process.platform === 'win32') {
    const { ProgramFiles, LOCALAPPDATA } = environment;
    const folders = [ProgramFiles, environment['ProgramFiles(x86)'], LOCALAPPDATA].filter((item) => !!item);
    return [...chosen, ...WINDOWS_PROGRAMS.flatMap((file) => folders.map((folder) => join(folder!, file)))];
  }
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(homedir(), 'Applications')];
    return [...chosen, ...MAC_PROGRAMS.flatMap((file) => folders.map((folder) => join(folder, file)))];
  }
  return [
    ...chosen,
    ...LINUX_FILES,
    ...LINUX_NAMES.flatMap((name) => programFolders().map((folder) => join(folder, name))),
  ];
}
