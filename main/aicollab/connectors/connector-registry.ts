// The outside assistants that may work with the application: which are installed, which the user has set up, and
// what each is given for it.
import { dirname } from 'node:path';
import { startDetached } from '#main/base/detached-program.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import {
  automationOf,
  defaultOutputFolders,
  type McpConnectorSettings,
  prepareOutputFolders,
  readConnectorSettings,
  settingsFile,
  writeConnectorSettings,
} from '#main/service/connector-settings.ts';
import { AI_ADAPTER_IDS, type AiAdapterId } from '#shared/aicollab/adapters.ts';
import type {
  AiCollabServiceState,
  McpAutomationSettings,
  McpConnectorEntry,
  McpConnectorSnapshot,
} from '#shared/aicollab/connectors.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import { clientVersion } from './client-version.ts';
import { type ComponentPaths, componentPaths, type Installation } from './component-paths.ts';
import { findOutsideClient, type Machine, OUTSIDE_CLIENTS, thisMachine } from './outside-clients.ts';
import { preparePluginFolder } from './plugin-folder.ts';
import { setupText } from './setup-text.ts';

export interface ConnectorRegistryOptions extends Installation {
  /** The user's documents folder, if he has one. Finding it can take a moment, so it is asked for only when needed. */
  documentsPath(): string | undefined;
  /**
   * Asked anew for each snapshot and each guarded call, so the answer may change while the
   * registry lives.
   */
  serviceState(): AiCollabServiceState;
  /** In place of the search for that client. */
  finders?: Partial<Record<AiAdapterId, () => Promise<string | undefined>>>;
  machine?: Machine;
}

/**
 * Holds no settings in memory: each question reads the file again, and each change goes through
 * `#change`. Ids arrive as unknown values and are checked before anything is stored or started.
 */
export class McpConnectorRegistry {
  readonly #options: ConnectorRegistryOptions;
  readonly #machine: Machine;
  readonly #paths: ComponentPaths;
  readonly #settingsFile: string;
  /**
   * Shared by all changes and by the reads that must see their result. Work that bypasses it can
   * read a state that a queued change is about to replace.
   */
  readonly #inTurn = oneAtATime();

  constructor(options: ConnectorRegistryOptions) {
    this.#options = options;
    this.#machine = options.machine ?? thisMachine();
    this.#paths = componentPaths(options, this.#machine);
    this.#settingsFile = settingsFile(options.userDataPath);
  }

  /** As they are stored now, without waiting for a change that is under way. */
  readSettings(): Promise<McpConnectorSettings> {
    const { userDataPath, documentsPath } = this.#options;
    return readConnectorSettings(this.#settingsFile, () =>
      defaultOutputFolders(userDataPath, documentsPath()),
    );
  }

  /**
   * Reading, changing and writing form one turn, so two changes at once can't overwrite each
   * other's result. If `change` rejects, nothing is written. Inside the turn it uses the plain
   * `readSettings`; a queued read would wait for the very turn that it is part of.
   */
  #change(
    change: (settings: McpConnectorSettings) => Promise<Partial<McpConnectorSettings>>,
  ): Promise<McpConnectorSettings> {
    return this.#inTurn(async () => {
      const settings = await this.readSettings();
      // A shallow merge: a change that touches `verifiedAt` has to return the whole record, or the
      // times of the other clients are lost.
      const changed = { ...settings, ...(await change(settings)) };
      await writeConnectorSettings(this.#settingsFile, changed);
      return changed;
    });
  }

  /**
   * Waits for the changes asked for earlier, unlike `readSettings`.
   */
  async getAutomationSettings(): Promise<McpAutomationSettings> {
    return automationOf(await this.#inTurn(() => this.readSettings()));
  }

  /**
   * The update is checked against the settings of its own turn, not those at the time of the call,
   * since one folder may be refused because of where the other lies.
   */
  async updateAutomationSettings(update: unknown): Promise<McpAutomationSettings> {
    return automationOf(await this.#change((settings) => prepareOutputFolders(update, settings)));
  }

  async markSetupPrepared(id: unknown): Promise<McpConnectorSnapshot> {
    const known = knownId(id);
    await this.#change(async ({ selected }) => ({ selected: withId(selected, known) }));
    return this.getSnapshot();
  }

  /**
   * Also selects the client, so one that has called successfully counts as set up even if its
   * setup was never marked as prepared.
   */
  async markVerified(id: unknown): Promise<void> {
    const known = knownId(id);
    await this.#change(async ({ selected, verifiedAt }) => ({
      selected: withId(selected, known),
      verifiedAt: { ...verifiedAt, [known]: new Date().toISOString() },
    }));
  }

  /** Only these may call. */
  async getConfiguredConnectors(): Promise<AiAdapterId[]> {
    return (await this.#inTurn(() => this.readSettings())).selected;
  }

  /** The first that the user has set up. For callers outside the application. */
  async getSelectedConnector(): Promise<AiAdapterId | undefined> {
    return (await this.getConfiguredConnectors())[0];
  }

  async getSnapshot(): Promise<McpConnectorSnapshot> {
    // Asked once, so that all entries and the head of the snapshot describe the same moment.
    const service = this.#options.serviceState();
    const [settings, automation, programs] = await Promise.all([
      this.readSettings(),
      this.getAutomationSettings(),
      Promise.all(AI_ADAPTER_IDS.map((id) => this.#find(id))),
    ]);
    return {
      allowed: service.allowed,
      accessCode: service.code,
      accessMessage: service.message,
      runtimeState: service.state,
      connectors: AI_ADAPTER_IDS.map((id, index) =>
        connectorEntry(id, settings, service.allowed, programs[index] !== undefined),
      ),
      automation,
    };
  }

  /**
   * The version is looked for in the folder that holds the program; if no program is found, it is
   * 'unknown' and not an error.
   */
  async installedClientVersion(id: AiAdapterId): Promise<string> {
    const program = await this.#find(id);
    return program ? clientVersion(dirname(program)) : 'unknown';
  }

  /**
   * The service is checked before the id, so while it is down even an unknown id gets the
   * service's message.
   */
  async getSetupText(id: unknown): Promise<string> {
    this.#requireService();
    const known = knownId(id);
    return setupText(known, this.#options, this.#paths, await this.installedClientVersion(known));
  }

  async prepareZuvPlugin(): Promise<string> {
    this.#requireService();
    return preparePluginFolder(this.#options, this.#paths, await this.installedClientVersion('zuv'));
  }

  /**
   * Needs no running service: a client can be opened while the setup text is still refused.
   */
  async openConnector(id: unknown): Promise<void> {
    if (!isOneOf(id, AI_ADAPTER_IDS)) throw new Error('该 AI 助手暂不支持从Tavrin打开');
    const program = await this.#find(id);
    if (!program) throw new Error('未检测到该 AI 助手');
    await startDetached(program, OUTSIDE_CLIENTS[id].startArguments, dirname(program));
  }

  /** A search that fails has found nothing. */
  #find(id: AiAdapterId): Promise<string | undefined> {
    // A finder given in the options replaces the search for its client only; the others are still
    // looked for on the machine.
    const find = this.#options.finders?.[id] ?? (() => findOutsideClient(id, this.#machine));
    return find().catch(() => undefined);
  }

  #requireService(): void {
    const { allowed, message } = this.#options.serviceState();
    if (!allowed) throw new Error(message);
  }
}

function knownId(id: unknown): AiAdapterId {
  if (!isOneOf(id, AI_ADAPTER_IDS)) throw new Error('未知 AI 助手');
  return id;
}

/**
 * A set keeps the first place of each id. Adding 'workbuddy' to ['workbuddy', 'qwenwork'] changes
 * nothing, so `getSelectedConnector` goes on answering 'workbuddy'.
 */
function withId(selected: AiAdapterId[], id: AiAdapterId): AiAdapterId[] {
  return [...new Set([...selected, id])];
}

function connectorEntry(
  id: AiAdapterId,
  { selected, verifiedAt }: McpConnectorSettings,
  isServiceReady: boolean,
  installed: boolean,
): McpConnectorEntry {
  const time = verifiedAt[id];
  const isSelected = selected.includes(id);
  // A stored time outweighs the selection. Without one, a selected client is 'ready' and any other
  // 'action_required'; if the service is not allowed, 'error' replaces all three.
  const state = time ? 'verified' : isSelected ? 'ready' : 'action_required';
  return {
    id,
    selected: isSelected,
    installed,
    state: isServiceReady ? state : 'error',
    canAutoConfigure: false,
    canOpen: installed,
    canCopySetup: isServiceReady,
    detail: time && `最近成功调用：${localTime(time)}（不代表当前客户端在线）`,
  };
}

/**
 * The stored time is in UTC and is shown in the machine's time zone, with hours from 00 to 23.
 */
function localTime(time: string): string {
  return new Date(time).toLocaleString('zh-CN', { hourCycle: 'h23' });
}
