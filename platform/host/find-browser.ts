import { homedir } from 'node:os';
import { join } from 'node:path';
import { environment } from '../environment.ts';
import { isProgram, programFolders } from './system-command.ts';

// Debian's own launcher is a script that costs a moment; the program behind it is the same.
const DEBIAN_CHROMIUM = '/usr/lib/chromium/chromium';
const LINUX_NAMES = [['chromium'], ['google-chrome-stable', 'google-chrome'], ['microsoft-edge-stable']];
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

/** The browsers that could draw the windows, the preferred one first. */
export function findBrowsers(): string[] {
  const chosen = environment.MORVEK_BROWSER ? [[environment.MORVEK_BROWSER]] : [];
  return [...new Set([...chosen, ...candidates()].flatMap((files) => files.find(isProgram) ?? []))];
}

/** The browser that draws the windows, or nothing when none is installed. */
export function findBrowser(): string | undefined {
  return findBrowsers()[0];
}

/** For each browser the files in which it may lie. */
function candidates(): string[][] {
  if (process.platform === 'win32') {
    const { ProgramFiles, LOCALAPPDATA } = environment;
    const folders = [ProgramFiles, environment['ProgramFiles(x86)'], LOCALAPPDATA].filter((item) => !!item);
    return WINDOWS_PROGRAMS.map((file) => folders.map((folder) => join(folder!, file)));
  }
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(homedir(), 'Applications')];
    return MAC_PROGRAMS.map((file) => folders.map((folder) => join(folder, file)));
  }
  const inPath = (name: string) => programFolders().map((folder) => join(folder, name));
  const [chromium, ...others] = LINUX_NAMES.map((names) => names.flatMap(inPath));
  return [[DEBIAN_CHROMIUM, ...chromium], ...others];
}
