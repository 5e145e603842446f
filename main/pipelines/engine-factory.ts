import { DesensitizationEngine } from './desensitization-engine.ts';
import type { PictureOcr } from './word/pictures.ts';

/** Every task gets an engine of its own; engines share only the process-wide caches and the NER client. */
export class EngineFactory {
  readonly #pictureOcr: PictureOcr | null;

  /** null: for work that reads no pictures; they count as not examined. */
  constructor(pictureOcr: PictureOcr | null) {
    this.#pictureOcr = pictureOcr;
  }

  async forTask(): Promise<DesensitizationEngine> {
    const engine = new DesensitizationEngine(this.#pictureOcr);
    await engine.whenReady();
    return engine;
  }
}
