// The same page is often read twice within minutes, first ahead of time and then for the real run.
import { createAbortError } from '#shared/abort-error.ts';
import type { NerPrediction } from './protocol.ts';

const MOST_ENTRIES = 8;
/**
 * Bounds the sum over the entries and also a single entry.
 */
const MOST_CHARACTERS = 200_000;
const MOST_SPANS = 20_000;
const LIFETIME_MS = 300_000;

/** The version of results that no model stands behind. */
export const NO_MODEL_VERSION = 'ner:none';

interface Entry {
  result: NerPrediction;
  characters: number;
  storedAt: number;
}

export function runtimeChangedError(): Error {
  return createAbortError('NER runtime changed while inference was running');
}

function copyOf(result: NerPrediction): NerPrediction {
  return { entities: result.entities.map((span) => ({ ...span })), version: result.version };
}

/**
 * Keeps recent results and lets callers with the same key share one computation. clear() starts a
 * new generation, and what was begun in an earlier one is neither stored nor returned.
 */
export class NerResultCache {
  private readonly entries = new Map<string, Entry>();
  private readonly inFlight = new Map<string, Promise<NerPrediction>>();
  private characters = 0;
  private generation = 0;

  async run(key: string, characters: number, compute: () => Promise<NerPrediction>): Promise<NerPrediction> {
    const entry = this.entries.get(key);
    if (entry) {
      this.remove(key);
      if (Date.now() - entry.storedAt <= LIFETIME_MS) {
        // Taken out and added again, the entry becomes the newest in the map's order. storedAt
        // stays, so reading does not extend its five minutes.
        this.add(key, entry);
        return copyOf(entry.result);
      }
    }
    const { generation } = this;
    let computing = this.inFlight.get(key);
    if (!computing) {
      const started = compute().then((result) => {
        this.assertGeneration(generation);
        this.store(key, characters, result);
        return result;
      });
      computing = started;
      this.inFlight.set(key, started);
      const forget = () => {
        // After a clear() the key may already belong to a newer computation, which must stay.
        if (this.inFlight.get(key) === started) this.inFlight.delete(key);
      };
      started.then(forget, forget);
    }
    const result = await computing;
    this.assertGeneration(generation);
    // Callers that share a computation get spans of their own to change.
    return copyOf(result);
  }

  clear(): void {
    this.entries.clear();
    this.inFlight.clear();
    this.characters = 0;
    this.generation += 1;
  }

  private assertGeneration(generation: number): void {
    if (generation !== this.generation) throw runtimeChangedError();
  }

  private store(key: string, characters: number, result: NerPrediction): void {
    // A result of 250,000 characters would push out the others and then itself in the loop below.
    if (characters > MOST_CHARACTERS || result.entities.length > MOST_SPANS) return;
    if (result.version === NO_MODEL_VERSION) return;
    this.remove(key);
    this.add(key, { result, characters, storedAt: Date.now() });
    while (this.entries.size > MOST_ENTRIES || this.characters > MOST_CHARACTERS) {
      // A map yields its oldest insertion first, here the entry unused for longest: 120,000 and
      // then 90,000 characters make 210,000, so the first goes.
      this.remove(this.entries.keys().next().value!);
    }
  }

  private add(key: string, entry: Entry): void {
    this.entries.set(key, entry);
    this.characters += entry.characters;
  }

  private remove(key: string): void {
    const entry = this.entries.get(key);
    if (!entry) return;
    this.entries.delete(key);
    this.characters -= entry.characters;
  }
}
