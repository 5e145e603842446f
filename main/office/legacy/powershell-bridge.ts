// Word and WPS Office, steered by a PowerShell script.
import { existsSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type ProcessResult, runProcess } from '#main/base/child-process.ts';
import { packZip } from '#main/base/zip/zip-writer.ts';
import { isRecord } from '#shared/unknown-values.ts';
import {
  type BridgeRun,
  cancelledRun,
  failedRun,
  interruptedRun,
  jobFolderOf,
  KEPT_OUTPUT,
  linesOf,
  type OfficeBridgeResult,
  processStatePath,
} from './bridge-run.ts';

const CLEANUP_LIMIT_MS = 5000;
/**
 * PowerShell takes what follows -File as the script and its parameters, so -File stays last and
 * the script's path comes directly after this list.
 */
const RUN_FILE = ['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-File'];

const OPEN_XML = 'http://schemas.openxmlformats.org';
const XML_HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
/** An empty document. Its window tells the script which process it has got, before that sees the real one. */
const IDENTITY_DOCUMENT = Object.entries({
  '[Content_Types].xml':
    `<Types xmlns="${OPEN_XML}/package/2006/content-types">` +
    '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
    '<Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/>' +
    '</Types>',
  '_rels/.rels':
    `<Relationships xmlns="${OPEN_XML}/package/2006/relationships">` +
    `<Relationship Id="rId1" Type="${OPEN_XML}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/>` +
    '</Relationships>',
  'word/document.xml': `<w:document xmlns:w="${OPEN_XML}/wordprocessingml/2006/main"><w:body><w:p/><w:sectPr/></w:body></w:document>`,
}).map(([name, xml]) => ({ name, data: XML_HEAD + xml }));

/**
 * The folder of scriptPath has to hold legacy_office_cleanup.ps1 as well, since the cleanup is
 * looked up beside the script.
 */
export interface PowerShellSettings {
  powershellPath: string;
  scriptPath: string;
}

/**
 * Clears the old state, writes the identity document, runs the script and waits for it, then ends
 * the word processor if needed, and only after that reads the answer. Failures that it foresees
 * come back as a failed run with a code, not as an exception; errors from writing the files in the
 * job folder do reject.
 */
export async function runPowerShellBridge(
  run: BridgeRun,
  settings: PowerShellSettings,
): Promise<OfficeBridgeResult> {
  const { powershellPath, scriptPath } = settings;
  if (!existsSync(scriptPath)) {
    return failedRun(run, 'BRIDGE_SCRIPT_MISSING', '办公文档兼容组件不完整，请重新安装软件');
  }
  // Nothing has been started at this point, so a run that is already cancelled needs no cleanup.
  if (run.signal?.aborted) return cancelledRun(run);
  const statePath = processStatePath(jobFolderOf(run), run.engine);
  const identityPath = join(jobFolderOf(run), 'office-identity.docx');
  // A state file left by an earlier run of this engine in the same job folder would otherwise
  // count as one of this run, and the check after the script would start a cleanup for it.
  await rm(statePath, { force: true });
  await writeFile(identityPath, await packZip(IDENTITY_DOCUMENT));

  // Flattened to name, value, name, value: each becomes an argument of its own, so paths with
  // spaces need no quoting here.
  const parameters = Object.entries({
    '-Mode': run.mode,
    '-Engine': run.engine,
    '-InputPath': run.inputPath,
    '-OutputPath': run.outputPath,
    '-ProcessStatePath': statePath,
    '-IdentityPath': identityPath,
  }).flat();
  const finished = await runProcess(powershellPath, [...RUN_FILE, scriptPath, ...parameters], {
    stdout: KEPT_OUTPUT,
    stderr: KEPT_OUTPUT,
    limitMs: run.timeoutMs,
    signal: run.signal,
  });
  const interrupted = interruptedRun(run, finished);
  // The system starts the word processor, so it doesn't end with the script. One that crashed leaves its state too.
  if (interrupted || existsSync(statePath)) await terminateOwnedOfficeProcess(statePath, settings);
  // An interruption wins over whatever the script had printed before it was stopped.
  return interrupted ?? answerOf(run, finished);
}

/**
 * Looks for the answer from the last line of the output backwards, so that lines logged before it
 * don't matter. Without a start there is no output to search, which is why startError comes first.
 */
function answerOf(run: BridgeRun, { startError, stdout, stderr }: ProcessResult): OfficeBridgeResult {
  if (startError) {
    // ENOENT means that the program wasn't found; other start errors, such as missing rights, get
    // the general code.
    const code = startError.code === 'ENOENT' ? 'POWERSHELL_MISSING' : 'BRIDGE_START_FAILED';
    return failedRun(run, code, startError.message);
  }
  for (const line of linesOf(stdout).reverse()) {
    try {
      const answer: unknown = JSON.parse(line);
      // A line such as 12 is valid JSON too, but no record, so the search goes on to the line
      // before it.
      if (isRecord(answer)) return answer as unknown as OfficeBridgeResult;
    } catch {
      // A line of an add-in's log.
    }
  }
  return failedRun(run, 'BRIDGE_INVALID_RESPONSE', linesOf(stderr).at(-1) ?? '办公软件转换未返回有效结果');
}

/** Ends the process that the state file names, if it still is that process. */
export async function terminateOwnedOfficeProcess(
  statePath: string,
  { powershellPath, scriptPath }: PowerShellSettings,
): Promise<void> {
  const cleanup = join(dirname(scriptPath), 'legacy_office_cleanup.ps1');
  // It has a time limit of its own and doesn't get the run's signal: after a cancelled run that
  // signal is already aborted, and the cleanup still has to run.
  await runProcess(powershellPath, [...RUN_FILE, cleanup, '-StatePath', statePath], {
    limitMs: CLEANUP_LIMIT_MS,
  });
}
