import type { DesensitizationEngine } from './desensitization-engine.ts';
import type { EngineServices } from './engine-services.ts';

/** Every task gets an engine of its own; engines share only the services, the caches and the NER client. */
export class EngineFactory {
  readonly #services: EngineServices | null;

  /** null: for work on texts alone. Pictures in a Word file then count as not examined, and a PDF is refused. */
  constructor(services: EngineServices | null) {
    this.#services = services;
  }

  async forTask(): Promise<DesensitizationEngine> {
    // The pipelines are a sixth of the application's code, which the first window would wait for.
    const { DesensitizationEngine } = await import('./desensitization-engine.ts');
    const engine = new DesensitizationEngine(this.#services);
    await engine.whenReady();
    return engine;
  }
}
