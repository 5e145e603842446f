import { DesensitizationEngine } from './desensitization-engine.ts';

/** Every task gets an engine of its own; engines share only the process-wide caches and the NER client. */
export class EngineFactory {
  async forTask(): Promise<DesensitizationEngine> {
    const engine = new DesensitizationEngine();
    await engine.whenReady();
    return engine;
  }
}
