// Converts ".doc" and ".wps" files to DOCX and back, one job at a time, through the word processor of the machine.
import { existsSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inDataFolder } from '#main/base/data-folder.ts';
import { getAppRoot, getSafeTempDir } from '#main/base/paths.ts';
import { inWorkFolder, removeWorkOfEndedRuns } from '#main/base/work-folders.ts';
import { environment } from '#platform/environment.ts';
import { createAbortError, isAbortError, throwIfAborted } from '#shared/abort-error.ts';
import { numberOf, textOf } from '#shared/unknown-values.ts';
import { isCompoundFile } from '../reading/compound-file.ts';
import {
  type BridgeRun,
  type OfficeBridgeResult,
  type OfficeEngine,
  processStatePath,
} from './bridge-run.ts';
import { isDocxPackage, openDocxParts } from './docx-parts.ts';
import { formatNameOf, type LegacyOfficeExtension } from './legacy-extension.ts';
import {
  type EngineFailure,
  LegacyOfficeError,
  LostPartsError,
  noEngineSucceeded,
} from './legacy-office-error.ts';
import { endAbandonedLibreOffice, findLibreOffice, runLibreOffice } from './libreoffice-bridge.ts';
import { libreOfficeSnapshot, withFixedFields } from './libreoffice-forms.ts';
import { type OfficeSourcePage, readPageMap, showsPageNumbers } from './page-map.ts';
import {
  type PowerShellSettings,
  runPowerShellBridge,
  terminateOwnedOfficeProcess,
} from './powershell-bridge.ts';
import { differingParts, docxRoundTripSnapshot } from './round-trip.ts';
import { convertVmlPicturesToDrawing } from './vml-pictures.ts';

const WINDOWS_ENGINES = ['word', 'wps'] as const;
const NOT_WRITTEN = '本次未写入目标文件';
const SAVE_AS_DOCX = '请在 Word 等办公软件中打开它，另存为 .docx 后再导入';
/** What a word processor writes for itself beside a short document. */
const LEAST_ROOM_BYTES = 4 * 1024 * 1024;

export interface LegacyOfficeSettings extends PowerShellSettings {
  /** Where the folders of the jobs stand, if not with the others. */
  tempRoot?: string;
  /** Converts where `powershellPath` doesn't exist. */
  libreOfficePath: string;
  /** Also for reading an export back, and for page maps. */
  importTimeoutMs: number;
  exportTimeoutMs: number;
}

export interface ConversionOptions {
  /** For an export: the engine of the import. */
  preferredEngine?: string;
  signal?: AbortSignal;
}

export interface ImportOptions extends ConversionOptions {
  /** Refuses at once what could not be written back after all the work on it, and warns of what has to be left out. */
  isForReview?: boolean;
}

interface Conversion {
  engine: OfficeEngine;
  engineVersion: string;
  durationMs: number;
}

export interface LegacyOfficeImport extends Conversion {
  buffer: Uint8Array;
  sourcePages?: OfficeSourcePage[];
  /** For the user: what the file can't get back, and how it is exported without. */
  warning?: string;
}

export interface LegacyOfficeExport extends Conversion {
  buffer: Uint8Array;
  verificationDurationMs: number;
}

function defaultSettings(): LegacyOfficeSettings {
  const windows = environment.SystemRoot || environment.WINDIR || 'C:\\Windows';
  return {
    scriptPath: join(getAppRoot(), 'scripts', 'docx', 'legacy_office_bridge.ps1'),
    powershellPath: join(windows, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    libreOfficePath: findLibreOffice(),
    importTimeoutMs: 120_000,
    exportTimeoutMs: 180_000,
  };
}

export class LegacyOfficeService {
  readonly #settings: LegacyOfficeSettings;
  /** One for each job that runs or waits. */
  readonly #jobs = new Set<AbortController>();
  #queue: Promise<unknown> = Promise.resolve();
  #sweep: Promise<number> | undefined;

  constructor(settings: Partial<LegacyOfficeSettings> = {}) {
    this.#settings = { ...defaultSettings(), ...settings };
  }

  async importLegacyToDocx(
    bytes: Uint8Array,
    fileName: string,
    extension: LegacyOfficeExtension,
    options: ImportOptions = {},
  ): Promise<LegacyOfficeImport> {
    if (!isCompoundFile(bytes)) {
      // Databases and courts hand out web pages and RTF under this name, which Word opens all the same.
      const message = `${fileName} 不是有效的 ${formatNameOf(extension)} 文档，内容可能是网页或 RTF。${SAVE_AS_DOCX}；打不开则文件已损坏`;
      throw new LegacyOfficeError('LEGACY_OFFICE_INPUT_INVALID', message);
    }
    const imported = await this.#import(bytes, extension, options);
    // Word keeps its own documents, and would take much longer.
    if (!options.isForReview || imported.engine !== 'libreoffice') return imported;
    const warning = await this.#tryExport(imported.buffer, fileName, extension, options);
    return { ...imported, ...(warning && { warning }) };
  }

  /** Answers what the user has to know. */
  async #tryExport(
    ...request: Parameters<LegacyOfficeService['exportDocxToLegacy']>
  ): Promise<string | undefined> {
    const error = await this.exportDocxToLegacy(...request).catch((error: unknown) => error);
    if (isAbortError(error)) throw error;
    // What else went wrong may go well the next time.
    if (!(error instanceof LostPartsError)) return undefined;
    const [, fileName, extension] = request;
    const { code, failures, parts } = error;
    const format = formatNameOf(extension);
    if (parts.every((part) => REMOVABLE_PARTS.includes(part)))
      return `${parts.join('、')}无法存回 ${format} 格式，导出前请在“元素删除”中${removalOf(parts)}。如需保留，${SAVE_AS_DOCX}`;
    throw new LegacyOfficeError(
      code,
      `${fileName} 审查后将无法存回 ${format} 格式（${failures[0].message}）。${SAVE_AS_DOCX}`,
      failures,
    );
  }

  #import(
    bytes: Uint8Array,
    extension: LegacyOfficeExtension,
    options: ConversionOptions,
  ): Promise<LegacyOfficeImport> {
    return this.#job(options, async (folder, signal) => {
      const inputPath = join(folder, `source${extension}`);
      const outputPath = join(folder, 'converted.docx');
      await writeFile(inputPath, bytes);
      const run = { inputPath, outputPath, timeoutMs: this.#settings.importTimeoutMs, signal };
      const conversion = await this.#convertWithCandidates('import', extension, run, options.preferredEngine);
      const docx = await readOutput(outputPath);
      if (!isDocxPackage(docx)) {
        const message = '本机办公软件生成的中间文档无效，本次未进入审查';
        throw new LegacyOfficeError('LEGACY_OFFICE_OUTPUT_INVALID', message);
      }
      const { buffer: rewritten } = await convertVmlPicturesToDrawing(docx);
      // The word processor has put the time into it, by which the same file would come out differently every time.
      const buffer = rewritten === docx ? await openDocxParts(docx).repack(new Map()) : rewritten;
      const sourcePages = await readPageMap(`${outputPath}.pages.json`);
      return { ...conversion, buffer, ...(sourcePages && { sourcePages }) };
    });
  }

  /** Answers only a file that was opened again and had the text of the DOCX. */
  async exportDocxToLegacy(
    docx: Uint8Array,
    fileName: string,
    extension: LegacyOfficeExtension,
    options: ConversionOptions = {},
  ): Promise<LegacyOfficeExport> {
    if (!isDocxPackage(docx)) {
      throw new LegacyOfficeError(
        'LEGACY_OFFICE_DOCX_INVALID',
        `脱敏后的内部 Word 文档校验失败，${NOT_WRITTEN}`,
      );
    }
    return this.#job(options, async (folder, signal) => {
      const inputPath = join(folder, 'redacted.docx');
      const outputPath = join(folder, `redacted${extension}`);
      await writeFile(inputPath, this.#hasPowerShell() ? docx : await withFixedFields(docx));
      const run = { inputPath, outputPath, timeoutMs: this.#settings.exportTimeoutMs, signal };
      const conversion = await this.#convertWithCandidates('export', extension, run, options.preferredEngine);
      const buffer = await readOutput(outputPath);
      if (!isCompoundFile(buffer)) {
        const message = `本机办公软件没有生成有效的 ${formatNameOf(extension)} 文件`;
        throw new LegacyOfficeError('LEGACY_OFFICE_OUTPUT_INVALID', message);
      }
      const started = performance.now();
      await this.#checkRoundTrip(docx, fileName, {
        mode: 'import',
        engine: conversion.engine,
        inputPath: outputPath,
        outputPath: join(folder, 'roundtrip.docx'),
        timeoutMs: this.#settings.importTimeoutMs,
        signal,
      });
      return { ...conversion, buffer, verificationDurationMs: Math.round(performance.now() - started) };
    });
  }

  /** None from LibreOffice: its pages aren't those that the author saw. */
  async readDocxSourcePages(
    docx: Uint8Array,
    options: ConversionOptions = {},
  ): Promise<OfficeSourcePage[] | undefined> {
    if (!this.#hasPowerShell() || !isDocxPackage(docx) || !showsPageNumbers(docx)) return undefined;
    return this.#job(options, async (folder, signal) => {
      const inputPath = join(folder, 'original.docx');
      const outputPath = join(folder, 'source-pages.json');
      await writeFile(inputPath, docx);
      const run = { inputPath, outputPath, timeoutMs: this.#settings.importTimeoutMs, signal };
      for (const engine of this.#candidates('.doc', options.preferredEngine)) {
        const { success } = await this.#runBridge({ ...run, mode: 'source-pages', engine });
        if (success) return readPageMap(outputPath);
      }
      return undefined;
    });
  }

  /**
   * Removes the work folders that earlier runs of the application left, with the word processors that they left in
   * them: no job can begin beside those. It happens once.
   */
  removeWorkOfEndedRuns(): Promise<number> {
    this.#sweep ??= removeWorkOfEndedRuns((folder) => this.endPrograms(folder), this.#settings.tempRoot);
    return this.#sweep;
  }

  /** Those that a run of the application left in one of its work folders. */
  async endPrograms(folder: string): Promise<void> {
    await endAbandonedLibreOffice(folder);
    for (const statePath of WINDOWS_ENGINES.map((engine) => processStatePath(folder, engine))) {
      if (existsSync(statePath)) await terminateOwnedOfficeProcess(statePath, this.#settings);
    }
  }

  /** For the end of the application. */
  cancelAll(): void {
    for (const job of this.#jobs) job.abort();
  }

  #job<Result>(
    { signal }: ConversionOptions,
    work: (folder: string, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    throwIfAborted(signal);
    const job = new AbortController();
    const cancel = () => job.abort();
    signal?.addEventListener('abort', cancel);
    this.#jobs.add(job);
    return new Promise<Result>((resolve, reject) => {
      // While it waits it has nothing to clear away, and need not sit out another document's conversion.
      const leaveQueue = () => reject(createAbortError());
      job.signal.addEventListener('abort', leaveQueue);
      this.#queue = this.#queue
        .then(async () => {
          await this.removeWorkOfEndedRuns();
          job.signal.removeEventListener('abort', leaveQueue);
          throwIfAborted(job.signal);
          const root = this.#settings.tempRoot ?? getSafeTempDir();
          const workIn = (folder: string) =>
            work(folder, job.signal).catch((error) => demandRoom(folder, error));
          return inDataFolder(() => inWorkFolder(workIn, root), root);
        })
        .then(resolve, reject);
    }).finally(() => {
      signal?.removeEventListener('abort', cancel);
      this.#jobs.delete(job);
    });
  }

  #hasPowerShell(): boolean {
    return existsSync(this.#settings.powershellPath);
  }

  #candidates(extension: LegacyOfficeExtension, preferredEngine?: string): readonly OfficeEngine[] {
    if (!this.#hasPowerShell()) return ['libreoffice'];
    if (extension === '.wps') return ['wps'];
    return preferredEngine === 'wps' ? ['wps', 'word'] : WINDOWS_ENGINES;
  }

  async #convertWithCandidates(
    mode: 'import' | 'export',
    extension: LegacyOfficeExtension,
    run: Omit<BridgeRun, 'mode' | 'engine'>,
    preferredEngine?: string,
  ): Promise<Conversion> {
    const failures: EngineFailure[] = [];
    for (const engine of this.#candidates(extension, preferredEngine)) {
      for (const path of [run.outputPath, `${run.outputPath}.pages.json`]) await rm(path, { force: true });
      const { success, version, durationMs, errorCode, message } = await this.#runBridge({
        ...run,
        mode,
        engine,
      });
      if (success) return { engine, engineVersion: textOf(version), durationMs: numberOf(durationMs) };
      failures.push({
        engine,
        code: errorCode || 'LEGACY_OFFICE_CONVERSION_FAILED',
        message: message || '转换失败',
      });
    }
    throw noEngineSucceeded(mode, extension, failures);
  }

  /** Fails only when it is cancelled. */
  async #runBridge(run: BridgeRun): Promise<OfficeBridgeResult> {
    const result = await (run.engine === 'libreoffice'
      ? runLibreOffice(run, this.#settings.libreOfficePath)
      : runPowerShellBridge(run, this.#settings));
    if (run.signal?.aborted || result.errorCode === 'CANCELED') throw createAbortError();
    return result;
  }

  async #checkRoundTrip(docx: Uint8Array, fileName: string, run: BridgeRun): Promise<void> {
    const { engine } = run;
    const { success, errorCode, message } = await this.#runBridge(run);
    const reopened = await readOutput(run.outputPath);
    if (!success || !isDocxPackage(reopened)) {
      throw new LegacyOfficeError(
        'LEGACY_OFFICE_ROUNDTRIP_FAILED',
        `${fileName} 已转换但无法重新打开校验，${NOT_WRITTEN}`,
        [{ engine, code: errorCode || 'ROUNDTRIP_FAILED', message: message || '回读校验失败' }],
      );
    }
    const snapshot = engine === 'libreoffice' ? libreOfficeSnapshot : docxRoundTripSnapshot;
    const parts = differingParts(snapshot(docx), snapshot(reopened));
    if (parts.length === 0) return;
    const lost = `${fileName} 转换后回读发现内容不一致（${parts.join('、')}），${NOT_WRITTEN}。${wayAround(parts)}`;
    throw new LostPartsError(lost, engine, parts);
  }
}

const REMOVABLE_PARTS = ['页眉', '页脚', '批注'];

/** What is left out can't differ. Empty when nothing of it can be left out. */
function removalOf(parts: readonly string[]): string {
  const choices = [
    parts.some((part) => part === '页眉' || part === '页脚') && '勾选“页眉页脚”',
    parts.includes('批注') && '选择“移除批注”',
  ];
  return choices.filter((choice) => choice !== false).join('并');
}

function wayAround(parts: readonly string[]): string {
  const removal = removalOf(parts);
  return removal
    ? `请返回审查，在“元素删除”中${removal}后重新导出；也可先将原文档另存为 DOCX 再处理`
    : '请先将原文档另存为 DOCX，再重新处理';
}

/** No word processor says that it failed for want of room. Throws the error of a full disk, or else its own. */
async function demandRoom(folder: string, error: unknown): Promise<never> {
  if (error instanceof LegacyOfficeError)
    await writeFile(join(folder, 'room'), Buffer.alloc(LEAST_ROOM_BYTES));
  throw error;
}

/** A file that was never written is as invalid as an empty one. */
function readOutput(path: string): Promise<Buffer> {
  return readFile(path).catch(() => Buffer.alloc(0));
}
