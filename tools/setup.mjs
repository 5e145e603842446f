// @ts-check
// Brings a fresh machine to where the application and its tests run. Uses nothing but Node.js, because at that
// point there may be no packages yet. What stands already costs a few milliseconds.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const STAMP = '.cache/system-ready';

/**
 * A thing that the system has to offer: programs or files of which one is enough, and Debian's package for it.
 * An optional one is installed where we may, and its lack keeps nobody from starting.
 * @typedef {{ packageName: string, what: string, anyOf: string[], isOptional?: boolean }} Need
 */

/** @type {Need[]} */
const TO_RUN = [
  {
    packageName: 'chromium',
    what: 'Chromium or Google Chrome',
    anyOf: ['chromium', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable'],
  },
  {
    packageName: 'fonts-noto-cjk',
    what: 'a Chinese font',
    anyOf: [
      '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc',
      '/usr/share/fonts/google-noto-cjk',
      '/usr/share/fonts/google-noto-sans-cjk-vf-fonts',
      '/usr/share/fonts/noto-cjk',
      '/usr/share/fonts/truetype/wqy',
    ],
  },
  // Finds what a killed LibreOffice has left, and what a program takes of memory.
  { packageName: 'procps', what: 'ps', anyOf: ['ps'] },
  { packageName: 'zenity', what: 'zenity or kdialog', anyOf: ['zenity', 'kdialog'] },
  { packageName: 'libsecret-tools', what: 'secret-tool', anyOf: ['secret-tool'], isOptional: true },
  // Hears of sleep and of a locked screen.
  { packageName: 'libglib2.0-bin', what: 'gdbus', anyOf: ['gdbus'], isOptional: true },
];

/** @type {Need[]} */
const TO_TEST = [
  { packageName: 'libreoffice-writer-nogui', what: 'LibreOffice Writer', anyOf: ['soffice'] },
  {
    packageName: 'libreoffice-calc-nogui',
    what: 'LibreOffice Calc',
    anyOf: [
      '/usr/lib/libreoffice/program/libsclo.so',
      '/usr/lib64/libreoffice/program/libsclo.so',
      '/opt/libreoffice/program/libsclo.so',
    ],
  },
  { packageName: 'poppler-utils', what: 'pdftotext', anyOf: ['pdftotext'] },
  // Without its character maps pdftotext and pdftoppm leave out the Chinese of fonts that aren't embedded.
  { packageName: 'poppler-data', what: "Poppler's character maps", anyOf: ['/usr/share/poppler/cMap'] },
  { packageName: 'xvfb', what: 'Xvfb', anyOf: ['Xvfb'] },
  { packageName: 'gnome-keyring', what: 'GNOME Keyring', anyOf: ['gnome-keyring-daemon'] },
  { packageName: 'dbus', what: 'D-Bus', anyOf: ['dbus-run-session'] },
  // The scripts for further OCR engines are written in it.
  { packageName: 'python3', what: 'Python 3', anyOf: ['python3'], isOptional: true },
];

/** Ends the process with one sentence when something is missing that only the user can install.
 * @param {{ forTests?: boolean }} [options] */
export function setUp({ forTests = false } = {}) {
  // First, so that nobody waits for the packages only to hear that something else is missing.
  // Windows and macOS bring the fonts and dialogs, and the application itself looks for their browsers.
  if (process.platform === 'linux') installSystemPackages(forTests ? [...TO_RUN, ...TO_TEST] : TO_RUN);
  installPackages();
}

/** @param {string} message @returns {never} */
export function stop(message) {
  console.error(message);
  process.exit(1);
}

function installPackages() {
  if (packagesMatchLock()) return;
  console.log('Installing the packages of package-lock.json ...');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  const { status } = spawnSync(npm, ['ci', '--no-progress', '--loglevel=error'], {
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (status !== 0) stop('The packages could not be installed: see the message of npm ci above.');
}

/** npm notes in node_modules what it has installed; packages for other systems are missing there. */
function packagesMatchLock() {
  const installedFile = 'node_modules/.package-lock.json';
  if (!existsSync(installedFile)) return false;
  /** @type {Record<string, { version?: string, optional?: boolean, devOptional?: boolean }>} */
  const wanted = JSON.parse(readFileSync('package-lock.json', 'utf8')).packages;
  /** @type {Record<string, { version?: string }>} */
  const installed = JSON.parse(readFileSync(installedFile, 'utf8')).packages;
  const isWanted = Object.entries(installed).every(
    ([path, { version }]) => wanted[path]?.version === version,
  );
  const isComplete = Object.entries(wanted).every(
    ([path, { optional, devOptional }]) => path === '' || optional || devOptional || path in installed,
  );
  return isWanted && isComplete;
}

/** @param {Need[]} needs */
function installSystemPackages(needs) {
  const names = needs.map((need) => need.packageName).join(' ');
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8').includes(names)) return;
  const missing = needs.filter((need) => !need.anyOf.some(isThere));
  const problem = missing.length > 0 ? install(missing) : undefined;
  if (problem) {
    if (missing.some((need) => !need.isOptional)) stop(problem);
    console.warn(
      `Going on without ${missing.map(({ what }) => what).join(' and ')}, so stored data is protected less. ${problem}`,
    );
    return;
  }
  mkdirSync('.cache', { recursive: true });
  writeFileSync(STAMP, names);
}

/** Answers what to tell the user when it can't be done.
 * @param {Need[]} missing */
function install(missing) {
  const packages = missing.map((need) => need.packageName);
  if (process.getuid?.() !== 0 || !isThere('apt-get')) {
    const things = missing.map((need) => need.what).join(', ');
    return `Please install ${things} (on Debian: sudo apt-get install ${packages.join(' ')}) and try again.`;
  }
  console.log(`Installing ${packages.join(', ')} ...`);
  if (aptGet('update') && aptGet('install', '--no-install-recommends', ...packages)) return undefined;
  return `apt-get could not install ${packages.join(', ')}: see its message above.`;
}

/** @param {string[]} args */
function aptGet(...args) {
  const { status } = spawnSync('apt-get', ['-y', '-q', ...args], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
  return status === 0;
}

/** @param {string} thing The name of a program, or a path. */
function isThere(thing) {
  if (thing.startsWith('/')) return existsSync(thing);
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, thing), constants.X_OK);
      return folder !== '';
    } catch {
      return false;
    }
  });
}
