import { setNerService } from '#main/engine/ner/ner-service.ts';

/** A name model that knows these persons, in texts of any length. */
export function useModelOfPersons(names: RegExp): void {
  const predictFull = async (text: string) =>
    [...text.matchAll(names)].map(({ 0: name, index }) => ({
      start: index,
      end: index + name.length,
      type: 'name_cn' as const,
      score: 0.99,
    }));
  setNerService({
    init: async () => true,
    isReady: () => true,
    waitForReady: async () => true,
    predictFull,
    predict: async (text) => ({ entities: await predictFull(text), version: 'test' }),
  });
}
