// Brings the service for outside assistants up and down, and tells the page how it is doing.
import type { AiCollabServiceState } from '#shared/aicollab/connectors.ts';
import type { GatewayRuntime } from './gateway-runtime.ts';

export type ComponentCheck = { allowed: true } | { allowed: false; code: string; message: string };

export interface ServiceSteps {
  /** Whether the packaged components are whole and of this version. */
  check(): Promise<ComponentCheck>;
  /** `onFailure` is for a gateway that breaks later. */
  create(onFailure: () => void): Promise<GatewayRuntime>;
  /** Hears why the service did not come up; the user is told only what he can do. */
  report(error: unknown): void;
}

type Reason = Omit<AiCollabServiceState, 'allowed'>;

const CHECKING: Reason = { state: 'checking', code: 'MCP_CHECKING', message: '正在检查 AI 协作组件…' };
const STARTING: Reason = {
  state: 'starting',
  code: 'MCP_STARTING',
  message: '正在启动本机 AI 协作服务…',
};
const READY: Reason = { state: 'ready', message: 'AI 协作服务已就绪。请在 AI 客户端中导入配置。' };
const NOT_CREATED: Reason = {
  state: 'error',
  code: 'MCP_GATEWAY_FAILED',
  message: '本机 AI 协作服务启动失败，请重试。',
};
const NOT_PUBLISHED: Reason = {
  state: 'error',
  code: 'MCP_DISCOVERY_FAILED',
  message: '本机 AI 协作服务连接信息准备失败，请重试。',
};
const BROKEN: Reason = {
  state: 'error',
  code: 'MCP_GATEWAY_FAILED',
  message: '本机 AI 协作服务已中断，请重试。',
};
const STOPPED: Reason = { state: 'stopped', code: 'MCP_STOPPED', message: 'AI 协作服务已停止。' };

export class AiCollabServiceController {
  readonly #steps: ServiceSteps;
  #reason = CHECKING;
  #runtime: GatewayRuntime | undefined;
  #start: { revision: number; finished: Promise<void> } | undefined;
  #gatewayStop: Promise<void> | undefined;
  /** Grows with whatever makes a start that is under way pointless. */
  #revision = 0;
  #isStopped = false;

  constructor(steps: ServiceSteps) {
    this.#steps = steps;
  }

  getSnapshot(): AiCollabServiceState {
    return { ...this.#reason, allowed: this.#reason.state === 'ready' };
  }

  getGateway(): GatewayRuntime | undefined {
    return this.#reason.state === 'ready' ? this.#runtime : undefined;
  }

  /** For when the main window stands, and for each retry. It never fails: the state tells how it went. */
  async start(): Promise<void> {
    if (this.#start) {
      const { revision, finished } = this.#start;
      await finished;
      // The gateway broke meanwhile: whoever asked during that start wants a new one.
      if (revision !== this.#revision) await this.start();
      return;
    }
    if (this.#isStopped || this.#runtime) return;
    const revision = this.#revision;
    const finished = this.#bringUp(() => revision !== this.#revision).finally(() => {
      this.#start = undefined;
    });
    this.#start = { revision, finished };
    await finished;
  }

  async #bringUp(isOvertaken: () => boolean): Promise<void> {
    // Two gateways never serve at once.
    await this.#gatewayStop;
    if (isOvertaken()) return;
    this.#reason = CHECKING;
    const check = await this.#steps.check();
    if (isOvertaken()) return;
    if (!check.allowed) {
      this.#reason = { state: 'error', code: check.code, message: check.message };
      return;
    }
    this.#reason = STARTING;
    const report = (error: unknown) => {
      this.#steps.report(error);
      return undefined;
    };
    const runtime = await this.#steps.create(() => this.fail()).catch(report);
    if (isOvertaken()) {
      await runtime?.stop();
      return;
    }
    this.#runtime = runtime;
    if (!runtime) {
      this.#reason = NOT_CREATED;
      return;
    }
    const isPublished = await runtime.publish().then(() => true, report);
    if (isOvertaken()) {
      // It may have written its address after it was stopped.
      await runtime.stop();
      return;
    }
    this.#reason = isPublished ? READY : NOT_PUBLISHED;
    if (!isPublished) await this.#stopGateway();
  }

  /** The gateway broke. */
  fail(): void {
    if (this.#isStopped) return;
    this.#revision += 1;
    this.#reason = BROKEN;
    void this.#stopGateway();
  }

  /** For good. */
  async stop(): Promise<void> {
    // What a check finds doesn't matter any more, but what is being created has to be taken down.
    const creation = this.#reason.state === 'checking' ? undefined : this.#start?.finished;
    this.#isStopped = true;
    this.#revision += 1;
    this.#reason = STOPPED;
    await creation;
    await this.#stopGateway();
  }

  #stopGateway(): Promise<void> {
    const runtime = this.#runtime;
    this.#runtime = undefined;
    this.#gatewayStop ??= Promise.resolve(runtime?.stop())
      .catch(() => undefined)
      .finally(() => {
        this.#gatewayStop = undefined;
      });
    return this.#gatewayStop;
  }
}
