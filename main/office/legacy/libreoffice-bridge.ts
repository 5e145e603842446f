// LibreOffice, for machines without PowerShell. Its profile and its temporary files lie in the job folder, so it never
// meets a copy that the user has open and leaves nothing of the document elsewhere.
import { existsSync } from 'node:fs';
import { mkdir, rename, stat, writeFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { pathToFileURL } from 'node:url';
import { runProcess, startProcess } from '#main/base/child-process.ts';
import { endProcessTree } from '#main/base/process-tree.ts';
import { temporaryFilesIn } from '#main/base/work-folders.ts';
import { environment } from '#platform/environment.ts';
import {
  type BridgeRun,
  failedRun,
  interruptedRun,
  jobFolderOf,
  KEPT_OUTPUT,
  linesOf,
  type OfficeBridgeResult,
} from './bridge-run.ts';

const MACOS_PROGRAM = '/Applications/LibreOffice.app/Contents/MacOS/soffice';
const DOC = { extension: 'doc', filter: 'MS Word 97' };
const DOCX = { extension: 'docx', filter: 'MS Word 2007 XML' };
const PROBE_LIMIT_MS = 10_000;

/** Nothing listens on this port: what the other settings let through ends on this machine. */
const DEAD_PROXY = { name: '127.0.0.1', port: 1 };

type Settings = Record<string, Record<string, string | number | boolean>>;

/** A profile that no version has used yet makes it try out its graphics first, which takes longer than a conversion. */
const KNOWN_PROFILE: Settings = { 'Setup/Product': { ooSetupLastVersion: '99.9' } };

const SETTINGS: Settings = {
  ...KNOWN_PROFILE,
  'Office.Common/Security/Scripting': {
    DisableMacrosExecution: true,
    MacroSecurityLevel: 3,
    DisableActiveContent: true,
    BlockUntrustedRefererLinks: true,
  },
  // The masking can't look into macros, so they don't come along.
  'Office.Writer/Filter/Import/VBA': { Load: false, Executable: false, Save: false },
  // 2 is "never".
  'Office.Writer/Content/Update': { Link: 2, Field: false, Chart: false },
  'Office.Common/Save/Document': { GenerateThumbnail: false },
  'Office.Common/Misc': { UseLocking: false, CrashReport: false },
  'Inet/Settings': {
    ooInetProxyType: 2,
    ooInetNoProxy: '',
    ...Object.fromEntries(
      ['HTTP', 'HTTPS', 'FTP'].flatMap((scheme) => [
        [`ooInet${scheme}ProxyName`, DEAD_PROXY.name],
        [`ooInet${scheme}ProxyPort`, DEAD_PROXY.port],
      ]),
    ),
  },
};

export function findLibreOffice(): string {
  return environment.MORVEK_SOFFICE || (existsSync(MACOS_PROGRAM) ? MACOS_PROGRAM : 'soffice');
}

export async function runLibreOffice(run: BridgeRun, program: string): Promise<OfficeBridgeResult> {
  const started = performance.now();
  const job = jobFolderOf(run);
  const home = join(job, 'libreoffice');
  const [from, to] = run.mode === 'export' ? [DOCX, DOC] : [DOC, DOCX];
  await writeProfile(home, SETTINGS);
  const options = [
    profileOption(job),
    '--headless',
    '--norestore',
    '--nolockcheck',
    // Left to guess, it would take a damaged file for plain text.
    `--infilter=${from.filter}`,
    '--convert-to',
    `${to.extension}:${to.filter}`,
    '--outdir',
    home,
    run.inputPath,
  ];
  const { stdin, finished } = startProcess(program, options, {
    cwd: job,
    env: temporaryFilesIn(home),
    stdout: KEPT_OUTPUT,
    stderr: KEPT_OUTPUT,
    limitMs: run.timeoutMs,
    signal: run.signal,
  });
  stdin?.end();
  const result = await finished;

  const interrupted = interruptedRun(run, result);
  if (interrupted) return interrupted;
  if (result.startError) return failedRun(run, 'CLIENT_MISSING', result.startError.message);
  // It exits with 0 also when it could not open the file.
  const written = join(home, `${parse(run.inputPath).name}.${to.extension}`);
  if (result.exitCode !== 0 || !(await stat(written).catch(() => undefined))?.size) {
    const message = linesOf(result.stderr).at(-1) ?? 'The Office client did not create an output file.';
    return failedRun(run, 'CONVERSION_FAILED', message);
  }
  await rename(written, run.outputPath);
  const durationMs = Math.round(performance.now() - started);
  // Its version would take another start of the whole program.
  return { success: true, engine: run.engine, version: '', durationMs, errorCode: '', message: '' };
}

function profileOption(job: string): string {
  return `-env:UserInstallation=${pathToFileURL(join(job, 'libreoffice'))}`;
}

/** Without settings: a plain one for whoever only wants a quick start. */
export async function writeProfile(home: string, settings = KNOWN_PROFILE): Promise<void> {
  const items = Object.entries(settings).flatMap(([path, values]) =>
    Object.entries(values).map(
      ([name, value]) =>
        `<item oor:path="/org.openoffice.${path}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`,
    ),
  );
  await mkdir(join(home, 'user'), { recursive: true });
  await writeFile(
    join(home, 'user', 'registrymodifications.xcu'),
    `<?xml version="1.0" encoding="UTF-8"?><oor:items xmlns:oor="http://openoffice.org/2001/registry">${items.join('')}</oor:items>`,
  );
}

/** For the job of a back end that was killed, maybe before it knew the number of the process. The profile tells. */
export async function endAbandonedLibreOffice(job: string): Promise<void> {
  if (!existsSync(join(job, 'libreoffice'))) return;
  const columns = ['-o', 'pgid=', '-o', 'args='];
  const { stdout } = await runProcess('ps', ['-ww', '-A', ...columns], { limitMs: PROBE_LIMIT_MS });
  for (const line of linesOf(stdout))
    if (line.includes(profileOption(job))) endProcessTree(Number.parseInt(line, 10));
}
