// The text recognition as start-up builds it once, and as everybody else is handed it.
import { join } from 'node:path';
import { type Environment, environment } from '#platform/environment.ts';
import { OcrResourceService } from './components/resource-service.ts';
import { dispatchOcrEngineBatch } from './engines/engine-dispatch.ts';
import { OcrEngineService } from './engines/engine-service.ts';
import { registerOcrResourceTierSetting } from './engines/resource-tiers.ts';
import { OcrRunner } from './runner/ocr-runner.ts';
import type { OcrSetup } from './runner/runner-setup.ts';

export interface OcrServices {
  /** `recognizeImage` and `recognizeImagesBatch` use the chosen engine, and the built-in one when that fails. */
  runner: OcrRunner;
  engine: OcrEngineService;
  resources: OcrResourceService;
  defaultComponentRoot: string;
  /** The folder in force, which the user may change at any time. */
  componentRoot(): string;
  /** Ends the daemon and a parse server of ours. */
  stop(): Promise<void>;
}

export interface OcrServicesOptions {
  userDataPath: string;
  setup: OcrSetup;
  env?: Environment;
}

/** Starts no process: the daemon is for the caller to start. */
export function createOcrServices({
  userDataPath,
  setup,
  env = environment,
}: OcrServicesOptions): OcrServices {
  const resources = new OcrResourceService(userDataPath);
  registerOcrResourceTierSetting(resources.getPersistedTierSetting());
  const defaultComponentRoot = join(userDataPath, 'ocr-components');
  const componentRoot = () => resources.getComponentRootView(defaultComponentRoot, env).root;
  const engine: OcrEngineService = new OcrEngineService({
    componentRoot,
    settingsStore: resources,
    env,
    cpuEngineVersion: () => runner.getCacheVersionId(),
  });
  const runner = new OcrRunner(setup, (...request) => dispatchOcrEngineBatch(engine, ...request));
  const stop = async () => {
    engine.stopMineruParseServer();
    await runner.stopDaemon();
  };
  return { runner, engine, resources, defaultComponentRoot, componentRoot, stop };
}
