// Installs and removes the optional components. It keeps two operations from meeting on one component, and keeps the
// stored state true to what happens; the three ways of getting the files stand beside it.
import { existsSync } from 'node:fs';
import { readdir, rmdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { OcrAnswer } from '#bridge/contract/ocr.ts';
import type {
  OcrComponentFailure,
  OcrComponentProgress,
  OcrComponentView,
  OcrInstallAnswer,
  OcrUninstallAnswer,
} from '#bridge/contract/ocr-components.ts';
import { hashFile } from '#main/base/sha256.ts';
import { detectComponentSnapshot } from '#main/ocr/engines/torch/component-snapshot.ts';
import { messageOf } from '#shared/errors.ts';
import type { OcrPackageState } from '#shared/ocr/engines.ts';
import { componentFolder, componentVersionFolder, stagingPath } from '../component-layout.ts';
import {
  componentArchOf,
  findComponentArtefact,
  OCR_COMPONENT_MANIFEST,
  type OcrComponentManifestEntry,
} from '../download-manifest.ts';
import type { OcrPackageChange, OcrResourceService } from '../resource-service.ts';
import { isEntryBootstrapReady, isEntryDownloadReady } from './entry-readiness.ts';
import { failure, InstallFailure } from './install-failure.ts';
import {
  checkInstallSpace,
  discardPath,
  type FreeSpaceQuery,
  removePath,
  requiredBytesForPackage,
} from './install-files.ts';
import {
  type OfflinePackage,
  offlineRequiredBytes,
  requireRegistered,
  stageOfflinePackage,
  withOfflinePackage,
} from './offline-package.ts';
import { type BootstrapOptions, OcrOnlineBootstrap } from './online-bootstrap.ts';
import { materializeInstall } from './package-archive.ts';
import { downloadPackage, offlineGuideFor } from './package-download.ts';

export interface OcrComponentDownloaderOptions {
  /** Asked once for each operation, since the user may change it while one runs. */
  componentRoot: () => string;
  stateStore: OcrResourceService;
  manifestEntries?: readonly OcrComponentManifestEntry[];
  platform?: string;
  arch?: string;
  onProgress?: (id: string, progress: OcrComponentProgress) => void;
  freeSpace?: FreeSpaceQuery;
  bootstrapOptions?: BootstrapOptions;
}

/**
 * What occupies a component. The label goes into the message that refuses a second operation, so
 * it is worded for the user.
 */
interface Operation {
  label: '下载' | '离线导入' | '卸载';
  /** Only downloads can be cancelled. */
  canceller?: AbortController;
}

export class OcrComponentDownloader {
  readonly #options: OcrComponentDownloaderOptions;
  readonly #store: OcrResourceService;
  readonly #entries: readonly OcrComponentManifestEntry[];
  readonly #platform: string;
  readonly #arch: string;
  /**
   * Keyed by component id, with at most one operation each. It lives in memory only, so after a
   * restart it is empty while the stored state may still read "installing"; that difference is how
   * an interrupted install is recognised.
   */
  readonly #busy = new Map<string, Operation>();

  constructor(options: OcrComponentDownloaderOptions) {
    this.#options = options;
    this.#store = options.stateStore;
    this.#entries = options.manifestEntries ?? OCR_COMPONENT_MANIFEST;
    this.#platform = options.platform ?? process.platform;
    this.#arch = componentArchOf(options.arch ?? process.arch);
  }

  /**
   * Gives one row for each id, in manifest order, taken from the artefact that fits this machine.
   * If none fits, the id's first entry supplies version, address and size, and the row counts as
   * pending with no install mode.
   */
  listComponents(): OcrComponentView[] {
    const { extensionPackages, installed } = this.#store.readSettings().machine.application.ocr;
    const firstOfEach = this.#entries.filter((entry) => this.#entriesOf(entry.id)[0] === entry);
    return firstOfEach.map((first) => {
      const { id, displayName } = first;
      const artefact = this.#artefactOf(id);
      const { version, platform, arch, url, sizeBytes } = artefact ?? first;
      const installMode = artefact && installModeOf(artefact);
      const state = extensionPackages[id]?.state ?? 'not_installed';
      return {
        id,
        displayName,
        version,
        platform,
        arch,
        url,
        sizeBytes,
        ...(artefact?.requires && { requires: artefact.requires }),
        entryPending: !installMode,
        ...(installMode && { installMode }),
        // An install that the application didn't outlive.
        state: state === 'installing' && !this.#busy.has(id) ? 'failed' : state,
        installed: installed[id] ?? null,
      };
    });
  }

  /**
   * Answers with a failure for an `InstallFailure` and rejects for other errors. Nothing is
   * awaited between the look at `#busy` and `#occupy`, so two calls in a row can't both get
   * through; an await put in between would break that.
   */
  async download(id: string): Promise<OcrInstallAnswer> {
    const running = this.#busy.get(id);
    if (running) return failure('OCR_PKG_STATE', `组件 ${id} 已有${running.label}任务进行中`);
    const entry = this.#artefactOf(id);
    if (!entry) {
      if (this.#entriesOf(id).length === 0) return unknownComponent(id);
      const message = `组件 ${id} 无 ${this.#platform}/${this.#arch} 制品（当前机器平台不适用）`;
      return failure('OCR_COMPONENT_NOT_AVAILABLE', message);
    }
    const mode = installModeOf(entry);
    if (!mode) {
      const message = `组件 ${id} 的在线下载通道未定（整包登记值待发布渠道定稿回填），暂不可在线下载；请导入离线包`;
      return failure('OCR_COMPONENT_ENTRY_PENDING', message, offlineGuideFor(entry));
    }
    const canceller = new AbortController();
    const { signal } = canceller;
    return this.#occupy(id, { label: '下载', canceller }, () =>
      mode === 'zip' ? this.#downloadInstall(entry, signal) : this.#bootstrapInstall(entry, signal),
    ).catch(asAnswer);
  }

  /**
   * Only signals the running download and returns before it has stopped. The outcome arrives
   * through the answer of `download`, and the id stays occupied until then. Imports and uninstalls
   * carry no canceller, so they get the same refusal as an idle component.
   */
  cancel(id: string): OcrAnswer<{ id: string }> {
    const canceller = this.#busy.get(id)?.canceller;
    if (!canceller) return failure('OCR_DOWNLOAD_NOT_RUNNING', `组件 ${id} 当前没有进行中的下载`);
    canceller.abort();
    return { ok: true, id };
  }

  /**
   * The id is known only once the manifest has been read, so registration, space and `#busy` are
   * checked inside the callback, while the package is open. The root is asked for once and handed
   * on, so the space is measured where the files will go.
   */
  importOffline(packagePath: string): Promise<OcrInstallAnswer> {
    return withOfflinePackage(packagePath, async (offline) => {
      const { id } = offline.manifest;
      const root = this.#options.componentRoot();
      requireRegistered(offline.manifest, this.#versionsOf(id), this.#platform);
      const refusal = this.#checkSpace(id, root, offlineRequiredBytes(offline, this.#registeredBytes(id)));
      if (refusal) return refusal;
      if (this.#busy.has(id)) return failure('OCR_PKG_STATE', `组件 ${id} 已有下载或离线导入任务进行中`);
      return this.#occupy(id, { label: '离线导入' }, () => this.#offlineInstall(offline, root));
    }).catch(asAnswer);
  }

  /**
   * Also serves a component that isn't stored as installed but has a folder, such as the remains
   * of a failed install. That one is reconciled instead of put through the ordinary transition,
   * and `registryCorrected` tells the caller so.
   */
  async uninstall(id: string): Promise<OcrUninstallAnswer> {
    if (this.#entriesOf(id).length === 0) return unknownComponent(id);
    const running = this.#busy.get(id);
    if (running) return failure('OCR_PKG_STATE', `组件 ${id} 已有${running.label}任务进行中`);
    const folder = componentFolder(this.#options.componentRoot(), id);
    return this.#occupy(id, { label: '卸载' }, async () => {
      const removedVersions = await installedVersionDirs(folder);
      const registryCorrected = this.#stateOf(id) !== 'installed' && existsSync(folder);
      requireAccepted(
        registryCorrected
          ? this.#store.reconcileUninstalledExtensionPackage(id)
          : this.#store.transitionExtensionPackage(id, 'uninstall'),
      );
      // The store is changed first and the files go last. If the removal fails, the installed
      // record is already cleared, and a later call can reconcile the folder that is left.
      this.#store.clearInstalledComponent(id);
      await removePath(folder);
      return { ok: true as const, id, removedVersions, registryCorrected };
    }).catch(asAnswer);
  }

  async #downloadInstall(entry: OcrComponentManifestEntry, signal: AbortSignal): Promise<OcrInstallAnswer> {
    const { id } = entry;
    const root = this.#options.componentRoot();
    const download = { entry, versions: this.#versionsOf(id), root, signal, onProgress: this.#reporter(id) };
    // The space check yields null when there is room, and only then does `??` go on to `#install`.
    // A refusal for space leaves the stored state untouched.
    return this.#checkSpace(id, root) ?? this.#install(id, root, () => downloadPackage(download));
  }

  async #bootstrapInstall(entry: OcrComponentManifestEntry, signal: AbortSignal): Promise<OcrInstallAnswer> {
    const { id, version } = entry;
    const root = this.#options.componentRoot();
    const bootstrap = new OcrOnlineBootstrap(this.#options.bootstrapOptions);
    // Runs before `#install` moves the state, so a machine whose Python has no venv module keeps
    // "not_installed" instead of turning to "failed".
    const plan = await bootstrap.preflight(entry);
    const context = {
      componentDir: componentVersionFolder(root, id, version),
      tempDir: stagingPath(root, id, version, '-bootstrap-tmp'),
      signal,
      onProgress: this.#reporter(id),
    };
    // This way has no single package whose digest could be recorded, so the digest of the manifest
    // is recorded instead.
    const run = async () => ({ version, sha256: (await bootstrap.run(plan, context)).manifestSha256 });
    return this.#checkSpace(id, root) ?? this.#install(id, root, run);
  }

  /**
   * Unpacks and verifies in the staging folder before `#install` starts, so a package with a wrong
   * digest doesn't change the stored state. Only hashing the package and filling the version
   * folder happen under "installing".
   */
  async #offlineInstall(offline: OfflinePackage, root: string): Promise<OcrInstallAnswer> {
    const { id, version } = offline.manifest;
    const unpacked = stagingPath(root, id, version, '-extract');
    // Noted before anything is created, so that only folders new since then are removed again. The
    // inner one comes first, since `rmdir` takes only empty folders and the root isn't empty while
    // it holds the other.
    const newFolders = [dirname(unpacked), root].filter((folder) => !existsSync(folder));
    try {
      await stageOfflinePackage(offline, unpacked);
      return await this.#install(id, root, async () => {
        try {
          const sha256 = await hashFile(offline.path);
          await materializeInstall(offline.manifest, unpacked, componentVersionFolder(root, id, version));
          return { version, sha256 };
        } catch (error) {
          // Turned into an `InstallFailure` so that `asAnswer` can hand it to the user; a bare
          // file system error would reject the whole call.
          throw new InstallFailure('OCR_DOWNLOAD_FAILED', `离线安装落盘失败：${messageOf(error)}`);
        }
      });
    } finally {
      await discardPath(unpacked);
      // Fails for a folder that holds something by now, which is to stay.
      for (const folder of newFolders) await rmdir(folder).catch(() => undefined);
    }
  }

  /** Holds the stored state at "installing" while `putInPlace` runs. */
  async #install(
    id: string,
    root: string,
    putInPlace: () => Promise<{ version: string; sha256: string }>,
  ): Promise<OcrInstallAnswer> {
    const fire = (event: string) => this.#store.transitionExtensionPackage(id, event);
    const state = this.#stateOf(id);
    // The caller occupies the id, so this is the record of an install that the application didn't outlive.
    if (state === 'installing') fire('install-failed');
    // A component that is stored as installed but can't be used is set back first, so that it can
    // be installed again without an uninstall. For an intact one nothing is corrected, and the
    // store decides on `start-install`.
    if (state === 'installed' && (await isLost(componentFolder(root, id), id))) {
      this.#store.reconcileUninstalledExtensionPackage(id);
    }
    requireAccepted(fire('start-install'));
    const { version, sha256 } = await putInPlace().catch((error) => {
      fire('install-failed');
      throw error;
    });
    fire('install-succeeded');
    const installedAt = new Date().toISOString();
    this.#store.recordInstalledComponent(id, { version, sha256, installedAt });
    return { ok: true, id, version, installedAt };
  }

  /**
   * Releases the id whether the work succeeds or throws. The caller must have found the id free,
   * because `set` would replace a running operation, and the first of the two to finish would
   * release the id for both.
   */
  async #occupy<Answer>(id: string, operation: Operation, work: () => Promise<Answer>): Promise<Answer> {
    this.#busy.set(id, operation);
    try {
      return await work();
    } finally {
      this.#busy.delete(id);
    }
  }

  /**
   * Without `bytes` it asks for twice the registered size, so 1 GB registered needs 2 GB free.
   * With no size registered that is 0, and the check passes.
   */
  #checkSpace(id: string, root: string, bytes = requiredBytesForPackage(this.#registeredBytes(id))) {
    return checkInstallSpace(id, root, bytes, this.#options.freeSpace);
  }

  #reporter(id: string): (progress: OcrComponentProgress) => void {
    return (progress) => this.#options.onProgress?.(id, progress);
  }

  #stateOf(id: string): OcrPackageState | undefined {
    return this.#store.readSettings().machine.application.ocr.extensionPackages[id]?.state;
  }

  #entriesOf(id: string): OcrComponentManifestEntry[] {
    return this.#entries.filter((entry) => entry.id === id);
  }

  #artefactOf(id: string): OcrComponentManifestEntry | undefined {
    return findComponentArtefact(this.#entries, id, this.#platform, this.#arch);
  }

  #versionsOf(id: string): string[] {
    return [...new Set(this.#entriesOf(id).map(({ version }) => version))];
  }

  /**
   * This machine's size wins, then the first positive one among the id's entries. With 0 for this
   * machine and 700 for another the answer is 700; with no positive size it is 0.
   */
  #registeredBytes(id: string): number {
    const sizes = [this.#artefactOf(id), ...this.#entriesOf(id)].map((entry) => entry?.sizeBytes ?? 0);
    return sizes.find((size) => size > 0) ?? 0;
  }
}

/**
 * A whole package is preferred where both ways are ready.
 */
function installModeOf(entry: OcrComponentManifestEntry): OcrComponentView['installMode'] {
  if (isEntryDownloadReady(entry)) return 'zip';
  return isEntryBootstrapReady(entry) ? 'bootstrap' : undefined;
}

/** Damaged since, or left under another root. No engine takes it then, and the user is told to install it. */
async function isLost(folder: string, id: string): Promise<boolean> {
  const { installed, error } = await detectComponentSnapshot(folder, id);
  // Packages that hold only models name no program, which is no damage.
  return !installed && error !== 'manifest-invalid';
}

/**
 * A folder that is missing or can't be read gives an empty list, so the uninstall still goes on.
 * Loose files are skipped.
 */
async function installedVersionDirs(folder: string): Promise<string[]> {
  const found = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return found.filter((item) => item.isDirectory()).map(({ name }) => name);
}

function unknownComponent(id: string): OcrComponentFailure {
  return failure('OCR_COMPONENT_UNKNOWN', `组件不在下载清单内：${id}`);
}

function requireAccepted(change: OcrPackageChange): void {
  if (!change.ok) throw new InstallFailure('OCR_PKG_STATE', change.message ?? change.errorCode);
}

function asAnswer(error: unknown): OcrComponentFailure {
  if (error instanceof InstallFailure) return error.failure;
  throw error;
}
