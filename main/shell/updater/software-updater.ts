// The application's one update service: it looks for new versions, fetches them and has them installed, as far as the
// user wants it. Its state is pushed to every page at each change.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { eq, gt, gte, prerelease } from 'semver';
import type {
  SoftwareUpdateAnswer,
  SoftwareUpdateError,
  SoftwareUpdatePreferences,
  SoftwareUpdateState,
} from '#bridge/contract/software-update.ts';
import { sendToAllPages } from '#main/base/channels.ts';
import { startDetached } from '#main/base/detached-program.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import { app } from '#platform/app.ts';
import { allowRequest } from '../window/request-guard.ts';
import { readUpdateFeed, type UpdateFeed } from './feed.ts';
import { RELEASE_NOTES, toRelease } from './release.ts';
import { type FoundUpdate, UpdateClient, type UpdateClientOptions } from './update-client.ts';
import {
  normalizePreferences,
  readUpdateState,
  type SoftwareUpdatePersistedState,
  writeUpdateState,
} from './update-state-file.ts';
import { UpdaterLog } from './updater-log.ts';

const STATE_FILE = 'software-update-state.json';
const CHECK_AFTER_START_MS = 15_000;
const CHECK_FOR_PENDING_MS = 100;
const CHECK_AFTER_CHOICE_MS = 1_000;
const CHECK_AGAIN_MS = 24 * 60 * 60 * 1000;

const UNAVAILABLE = '当前系统暂不支持应用内更新。';
export const NOT_READY: SoftwareUpdateError = { code: 'UPDATE_NOT_READY', message: '新版本尚未下载完成。' };

export interface SoftwareUpdaterOptions extends Pick<UpdateClientOptions, 'startProgram'> {
  platform: NodeJS.Platform;
  currentVersion: string;
  /** Holds the updater's memory, its log and what it downloads. */
  folder: string;
  readFeed(): UpdateFeed | undefined;
}

export class SoftwareUpdater {
  readonly #options: SoftwareUpdaterOptions;
  readonly #log: UpdaterLog;
  readonly #state: SoftwareUpdateState;
  #stored: SoftwareUpdatePersistedState;
  #isInitialized = false;
  #feed: UpdateFeed | undefined;
  #client: UpdateClient | undefined;
  #found: FoundUpdate | undefined;
  /** What lies in the download folder, checked. */
  #downloaded: FoundUpdate | undefined;
  #isInstallerStarted = false;
  #check: Promise<SoftwareUpdateAnswer> | undefined;
  #download: Promise<SoftwareUpdateAnswer> | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: Partial<SoftwareUpdaterOptions> = {}) {
    this.#options = {
      platform: process.platform,
      currentVersion: app.version,
      folder: getUserDataPath(),
      readFeed: () => readUpdateFeed(app.resourcesPath),
      startProgram: startDetached,
      ...options,
    };
    const { platform, currentVersion, folder } = this.#options;
    const supported = platform === 'win32';
    const preferences = normalizePreferences(undefined);
    this.#log = new UpdaterLog(join(folder, 'logs', 'software-updater.log'));
    this.#stored = { schemaVersion: 1, preferences };
    this.#state = {
      supported,
      configured: false,
      currentVersion,
      phase: supported ? 'unconfigured' : 'unavailable',
      preferences,
    };
  }

  snapshot(): SoftwareUpdateState {
    return structuredClone(this.#state);
  }

  initialize(): void {
    if (this.#isInitialized) return;
    this.#isInitialized = true;
    this.#restore();
    this.#feed = this.#options.readFeed();
    this.#state.configured = this.#feed !== undefined;
    if (!this.#state.supported) return;
    if (!this.#feed) {
      this.#log.write('WARN', 'software-updater-unconfigured');
      this.#emit();
      return;
    }
    this.#client = new UpdateClient({
      feed: this.#feed,
      folder: join(this.#options.folder, 'updates'),
      beforeRequest: (address) => this.#countRequest(address),
      startProgram: this.#options.startProgram,
    });
    const { pendingUpdate, preferences } = this.#stored;
    this.#state.phase = 'idle';
    if (pendingUpdate) {
      this.#state.availableRelease = pendingUpdate;
      this.#checkIn(CHECK_FOR_PENDING_MS);
    } else {
      void this.#client.deleteDownloads().catch(() => undefined);
      if (preferences.checkAutomatically) this.#checkIn(CHECK_AFTER_START_MS);
    }
    this.#emit();
  }

  setPreferences(input: Partial<SoftwareUpdatePreferences>): SoftwareUpdateAnswer {
    const preferences = normalizePreferences(input);
    this.#stored.preferences = preferences;
    this.#state.preferences = preferences;
    this.#store();
    clearTimeout(this.#timer);
    if (preferences.checkAutomatically && this.#client) this.#checkIn(CHECK_AFTER_CHOICE_MS);
    if (preferences.downloadAutomatically && this.#state.phase === 'available') void this.downloadUpdate();
    this.#emit();
    return this.#succeed();
  }

  /** One check at a time: who asks meanwhile gets the same answer. */
  checkForUpdates(): Promise<SoftwareUpdateAnswer> {
    this.#check ??= inNextTurn(() => this.#runCheck()).finally(() => {
      this.#check = undefined;
    });
    return this.#check;
  }

  downloadUpdate(): Promise<SoftwareUpdateAnswer> {
    this.#download ??= inNextTurn(() => this.#runDownload()).finally(() => {
      this.#download = undefined;
    });
    return this.#download;
  }

  isReadyToInstall(): boolean {
    return this.#state.phase === 'ready' && this.#downloaded !== undefined;
  }

  /** Starts the installer and ends the application; the installer starts the new version. */
  async quitAndInstall(): Promise<SoftwareUpdateAnswer> {
    if (!this.#client || !this.#downloaded || !this.isReadyToInstall()) return this.#fail(NOT_READY);
    try {
      this.#log.write('INFO', 'quit-and-install', this.#downloaded.release.version);
      await this.#client.startInstaller(this.#downloaded, { restart: true });
      this.#isInstallerStarted = true;
      app.quit();
      return this.#succeed();
    } catch (error) {
      this.#downloaded = undefined;
      return this.#fail({ code: 'UPDATE_INSTALL_FAILED', message: '无法启动更新安装，请稍后重试。' }, error);
    }
  }

  /** Whether the end of the application hands over to an installer. */
  installsAtQuit(): boolean {
    return (
      this.#downloaded !== undefined &&
      this.#stored.preferences.installAutomatically &&
      !this.#isInstallerStarted
    );
  }

  /** The user has ended the application himself, so the new version waits for his next start. */
  installAtQuit(): void {
    if (!this.#client || !this.#downloaded || !this.installsAtQuit()) return;
    this.#isInstallerStarted = true;
    try {
      this.#client.startInstaller(this.#downloaded, { restart: false }).catch(() => undefined);
    } catch (error) {
      this.#log.write('ERROR', 'install-at-quit-failed', error);
    }
  }

  acknowledgeWhatsNew(): SoftwareUpdateAnswer {
    const { whatsNew } = this.#stored;
    if (whatsNew) {
      this.#stored.lastIntroducedVersion = whatsNew.version;
      delete this.#stored.whatsNew;
      delete this.#state.whatsNewRelease;
      this.#store();
      this.#emit();
    }
    return this.#succeed();
  }

  /** Whether an address belongs to the check or download that runs now. */
  allowsNetworkRequest(address: string): boolean {
    if (!this.#feed || !(this.#check || this.#download) || !URL.canParse(address)) return false;
    const { origin, pathname } = new URL(address);
    const feed = new URL(this.#feed.address);
    const folder = feed.pathname.replace(/\/+$/, '');
    return origin === feed.origin && (pathname === folder || pathname.startsWith(`${folder}/`));
  }

  /** Takes over what was remembered; a version that now runs is one to introduce. */
  #restore(): void {
    const { currentVersion } = this.#options;
    const stored = readUpdateState(join(this.#options.folder, STATE_FILE));
    // Whoever starts for the first time knows no older version that anything could be new against. Versions without
    // an updater left no state, but the folder of the reviews, which each start makes after this.
    const isFirstStart = !stored && !existsSync(join(this.#options.folder, 'workspaces'));
    this.#stored = stored ?? this.#stored;
    if (isFirstStart) this.#stored.lastIntroducedVersion = currentVersion;
    const { pendingUpdate, lastIntroducedVersion } = this.#stored;
    if (pendingUpdate && gte(currentVersion, pendingUpdate.version)) {
      if (eq(currentVersion, pendingUpdate.version)) this.#stored.whatsNew = pendingUpdate;
      delete this.#stored.pendingUpdate;
    }
    if (!this.#stored.whatsNew && lastIntroducedVersion !== currentVersion && RELEASE_NOTES[currentVersion]) {
      this.#stored.whatsNew = toRelease({ version: currentVersion });
    }
    this.#state.preferences = this.#stored.preferences;
    if (this.#stored.whatsNew) this.#state.whatsNewRelease = this.#stored.whatsNew;
    this.#store();
  }

  async #runCheck(): Promise<SoftwareUpdateAnswer> {
    if (!this.#client || !this.#feed) {
      const message = this.#state.supported ? '当前安装包还没有配置官方更新目录。' : UNAVAILABLE;
      return this.#fail({ code: 'UPDATE_CHECK_UNAVAILABLE', message });
    }
    // A download has been found by a check already, and goes on.
    if (this.#download) {
      this.#checkAgain();
      return this.#succeed();
    }
    delete this.#state.error;
    this.#state.phase = 'checking';
    this.#emit();
    try {
      this.#log.write('INFO', 'checking-for-update', this.#feed.address);
      await this.#takeNewest(await this.#client.findNewest());
    } catch (error) {
      return this.#fail({ code: 'UPDATE_CHECK_FAILED', message: '检查更新失败，请稍后重试。' }, error);
    }
    this.#checkAgain();
    // The download that followed by itself may have failed.
    const { error } = this.#state;
    return error ? { success: false, state: this.snapshot(), error } : this.#succeed();
  }

  async #takeNewest(newest: FoundUpdate): Promise<void> {
    const { version } = newest.release;
    const isNewer = gt(version, this.#options.currentVersion) && !prerelease(version);
    this.#state.lastCheckedAt = new Date().toISOString();
    this.#state.lastCheckFoundUpdate = isNewer;
    if (!isNewer) {
      // A version that the publisher has taken back is not installed any more.
      this.#downloaded = undefined;
      this.#state.phase = 'idle';
      delete this.#state.downloadedRelease;
      delete this.#state.availableRelease;
      delete this.#state.progressPercent;
      this.#emit();
      return;
    }
    this.#found = newest;
    this.#state.availableRelease = newest.release;
    // What has been downloaded stays ready, however often it is found again.
    const isDownloaded = this.#downloaded?.installer.sha512 === newest.installer.sha512;
    this.#state.phase = isDownloaded ? 'ready' : 'available';
    this.#emit();
    if (!isDownloaded && this.#stored.preferences.downloadAutomatically) await this.downloadUpdate();
  }

  async #runDownload(): Promise<SoftwareUpdateAnswer> {
    if (!this.#client) {
      const message = this.#state.supported ? '当前无法下载更新。' : UNAVAILABLE;
      return this.#fail({ code: 'UPDATE_DOWNLOAD_UNAVAILABLE', message });
    }
    if (this.#state.phase === 'ready') return this.#succeed();
    const found = this.#found;
    if (this.#state.phase !== 'available' || !found) {
      return this.#fail({ code: 'UPDATE_NOT_AVAILABLE', message: '请先检查是否有新版本。' });
    }
    delete this.#state.error;
    this.#state.phase = 'downloading';
    this.#state.progressPercent = 0;
    this.#emit();
    try {
      this.#downloaded = undefined;
      await this.#client.download(found, (share) => this.#showProgress(Math.round(share * 100)));
    } catch (error) {
      return this.#fail({ code: 'UPDATE_DOWNLOAD_FAILED', message: '新版本下载失败，请稍后重试。' }, error);
    }
    this.#downloaded = found;
    this.#state.downloadedRelease = found.release;
    this.#state.progressPercent = 100;
    this.#state.phase = 'ready';
    this.#stored.pendingUpdate = found.release;
    this.#store();
    this.#log.write('INFO', 'update-downloaded', found.release.version);
    this.#emit();
    return this.#succeed();
  }

  #showProgress(percent: number): void {
    if (this.#state.progressPercent === percent) return;
    this.#state.progressPercent = percent;
    this.#emit();
  }

  /** The user sees every request to the web, also those that offline mode lets through. */
  #countRequest(address: string): void {
    const allowsNetworkRequest = (url: string) => this.allowsNetworkRequest(url);
    if (!allowRequest(address, { allowsNetworkRequest })) throw new Error(`${address} may not be asked.`);
  }

  #checkIn(delay: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.checkForUpdates(), delay).unref();
  }

  #checkAgain(): void {
    if (this.#stored.preferences.checkAutomatically) this.#checkIn(CHECK_AGAIN_MS);
  }

  #succeed(): SoftwareUpdateAnswer {
    return { success: true, state: this.snapshot() };
  }

  /** The page learns what the user can do; what went wrong stands in the log. */
  #fail(error: SoftwareUpdateError, cause?: unknown): SoftwareUpdateAnswer {
    if (cause !== undefined) this.#log.write('ERROR', error.message, cause);
    this.#state.error = error;
    this.#state.phase = 'error';
    this.#emit();
    return { success: false, state: this.snapshot(), error };
  }

  #emit(): void {
    sendToAllPages('software-update:state', this.snapshot());
  }

  #store(): void {
    try {
      writeUpdateState(join(this.#options.folder, STATE_FILE), this.#stored);
    } catch (error) {
      this.#log.write('ERROR', 'persist-update-state-failed', error);
    }
  }
}

/** Begins after the caller has noted that the operation runs, because that is what lets its requests through. */
async function inNextTurn<Result>(operation: () => Promise<Result>): Promise<Result> {
  await Promise.resolve();
  return operation();
}
