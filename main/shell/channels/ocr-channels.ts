// The page's way to the settings and optional components of the text recognition. The services behind it are created
// while the application starts; until then, and where one couldn't be created, its channels say that it isn't ready.
import type {
  OcrAnswer,
  OcrComponentRootView,
  OcrEngineFallback,
  OcrEngineStatus,
  OcrFailure,
  OcrQualityTierStatus,
  OcrResourceStatus,
} from '#bridge/contract/ocr.ts';
import { handle } from '#main/base/channels.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import { allWindows, focusedWindow } from '#platform/windows.ts';

type Later<Result> = Result | Promise<Result>;

export interface OcrResourceService {
  getStatus(): OcrResourceStatus;
  setTierSetting(tier: unknown): Later<OcrAnswer<{ status: OcrResourceStatus }>>;
  transitionExtensionPackage(
    packageId: unknown,
    event: unknown,
  ): Later<OcrAnswer<{ id: string; state: string; updatedAt: string }>>;
  getComponentRootView(defaultRoot: string, env: NodeJS.ProcessEnv): OcrComponentRootView;
  validateComponentRootCandidate(folder: string): Later<OcrAnswer<object>>;
  /** Without a folder the default holds again. */
  persistComponentRootSetting(folder?: string): Later<void>;
}

export interface OcrEngineService {
  getEngineStatus(): Later<OcrEngineStatus>;
  recentEngineFallbacks(): readonly OcrEngineFallback[];
  setEngine(engine: unknown): Later<OcrAnswer<{ status: OcrEngineStatus }>>;
  detect(force: boolean): Later<unknown>;
  getQualityTierStatus(): Later<OcrQualityTierStatus>;
  setQualityTier(tier: unknown): Later<OcrAnswer<{ status: OcrQualityTierStatus }>>;
  getEngineOverrideSettingValue(): string;
  setEngineOverride(value: unknown): Later<OcrAnswer<object>>;
}

export interface OcrComponentDownloader {
  listComponents(): Later<readonly unknown[]>;
  download(id: string): Promise<OcrAnswer<object>>;
  cancel(id: string): Later<OcrAnswer<object>>;
  importOffline(packagePath: string): Promise<OcrAnswer<object>>;
  uninstall(id: string): Later<OcrAnswer<object>>;
}

/** null: the service could not be created. */
export interface OcrServices {
  resources: OcrResourceService | null;
  engine: OcrEngineService | null;
  components: OcrComponentDownloader | null;
  /** Empty until the start has set it. */
  defaultComponentRoot: string;
  /** Tells the recognition that another resource tier holds from now on. */
  registerResourceTierSetting: ((setting: string) => void) | null;
}

export const WITHOUT_OCR: Readonly<OcrServices> = {
  resources: null,
  engine: null,
  components: null,
  defaultComponentRoot: '',
  registerResourceTierSetting: null,
};

const RESOURCES_NOT_READY: OcrFailure = { ok: false, errorCode: 'OCR_RESOURCE_SERVICE_NOT_READY' };
const ENGINE_NOT_READY: OcrFailure = { ok: false, errorCode: 'OCR_ENGINE_SERVICE_NOT_READY' };
const COMPONENTS_NOT_READY: OcrFailure = { ok: false, errorCode: 'OCR_COMPONENT_SERVICE_NOT_READY' };
const ROOT_NOT_READY: OcrFailure = { ...COMPONENTS_NOT_READY, message: 'OCR 组件服务尚未就绪' };
const ROOT_CANCELED: OcrFailure = {
  ok: false,
  errorCode: 'OCR_COMPONENT_ROOT_CANCELED',
  message: '已取消选择组件安装位置',
};
const ID_MESSAGE = '组件 id 必须为字符串';
const PATH_MESSAGE = '离线包路径必须为非空字符串';

/** Reads the services at each request: they may come after the channels. */
export function registerOcrChannels(services: OcrServices): void {
  registerResourceChannels(services);
  registerEngineChannels(services);
  registerComponentChannels(services);
  registerComponentRootChannels(services);
}

function registerResourceChannels(services: OcrServices): void {
  handle('ocr:resource-status', () =>
    services.resources ? { ok: true, status: services.resources.getStatus() } : RESOURCES_NOT_READY,
  );
  handle('ocr:set-resource-tier', async (_page, tier) => {
    if (!services.resources) return RESOURCES_NOT_READY;
    const answer = await services.resources.setTierSetting(tier);
    if (answer.ok) services.registerResourceTierSetting?.(answer.status.setting);
    return answer;
  });
  handle(
    'ocr:extension-package-transition',
    (_page, packageId, event) =>
      services.resources?.transitionExtensionPackage(packageId, event) ?? RESOURCES_NOT_READY,
  );
}

function registerEngineChannels(services: OcrServices): void {
  handle('ocr:engine:get', async () => {
    const { engine } = services;
    if (!engine) return ENGINE_NOT_READY;
    const status = await engine.getEngineStatus();
    return { ok: true, status, recentEngineFallbacks: engine.recentEngineFallbacks() };
  });
  handle('ocr:engine:set', (_page, id) => services.engine?.setEngine(id) ?? ENGINE_NOT_READY);
  handle('ocr:engine:detect', async (_page, force) =>
    services.engine
      ? { ok: true, capabilities: await services.engine.detect(force === true) }
      : ENGINE_NOT_READY,
  );
  handle('ocr:quality:get', async () =>
    services.engine ? { ok: true, status: await services.engine.getQualityTierStatus() } : ENGINE_NOT_READY,
  );
  handle('ocr:quality:set', (_page, tier) => services.engine?.setQualityTier(tier) ?? ENGINE_NOT_READY);
  handle('ocr:engine-override:get', () =>
    services.engine ? { ok: true, value: services.engine.getEngineOverrideSettingValue() } : ENGINE_NOT_READY,
  );
  handle(
    'ocr:engine-override:set',
    (_page, value) => services.engine?.setEngineOverride(value) ?? ENGINE_NOT_READY,
  );
}

function registerComponentChannels(services: OcrServices): void {
  const call = (
    isValid: boolean,
    [errorCode, message]: [code: string, message: string],
    run: (components: OcrComponentDownloader) => Later<OcrAnswer<object>>,
  ) => {
    if (!services.components) return COMPONENTS_NOT_READY;
    return isValid ? run(services.components) : { ok: false as const, errorCode, message };
  };
  const isText = (value: unknown) => typeof value === 'string';

  handle('ocr:component:list', async () =>
    services.components
      ? { ok: true, components: await services.components.listComponents() }
      : COMPONENTS_NOT_READY,
  );
  handle('ocr:component:download', (_page, id) =>
    call(isText(id), ['OCR_COMPONENT_UNKNOWN', ID_MESSAGE], (it) => it.download(String(id))),
  );
  handle('ocr:component:cancel', (_page, id) =>
    call(isText(id), ['OCR_DOWNLOAD_NOT_RUNNING', ID_MESSAGE], (it) => it.cancel(String(id))),
  );
  handle('ocr:component:import-offline', (_page, path) =>
    call(isText(path) && path !== '', ['OCR_DOWNLOAD_FAILED', PATH_MESSAGE], (it) =>
      it.importOffline(String(path)),
    ),
  );
  handle('ocr:component:uninstall', (_page, id) =>
    call(isText(id), ['OCR_COMPONENT_UNKNOWN', ID_MESSAGE], (it) => it.uninstall(String(id))),
  );
}

function registerComponentRootChannels(services: OcrServices): void {
  const answerView = (resources: OcrResourceService) => ({
    ok: true as const,
    view: resources.getComponentRootView(services.defaultComponentRoot, process.env),
  });
  /** What is installed in another folder may be another engine. */
  const setRoot = async (resources: OcrResourceService, folder?: string) => {
    await resources.persistComponentRootSetting(folder);
    (async () => services.engine?.detect(true))().catch(() => undefined);
    return answerView(resources);
  };
  const readyResources = () => (services.defaultComponentRoot ? services.resources : undefined);

  handle('ocr:component:root:get', () => {
    const resources = readyResources();
    return resources ? answerView(resources) : ROOT_NOT_READY;
  });
  handle('ocr:component:root:reset', () => {
    const resources = readyResources();
    return resources ? setRoot(resources) : ROOT_NOT_READY;
  });
  handle('ocr:component:root:choose', async () => {
    const resources = readyResources();
    if (!resources) return ROOT_NOT_READY;
    const { canceled, filePaths } = await showOpenDialog({
      title: '选择组件安装位置',
      select: 'folder',
      defaultPath: answerView(resources).view.root,
      parent: focusedWindow() ?? allWindows()[0],
    });
    const [folder] = filePaths;
    if (canceled || !folder) return ROOT_CANCELED;
    const verdict = await resources.validateComponentRootCandidate(folder);
    return verdict.ok ? setRoot(resources, folder) : verdict;
  });
}
