// What the tests of this folder share: tables written as rows of texts, and a name model that knows given words.

import type { TableCell } from '#main/canonical/document-tables/word/docx-tables.ts';
import type { NameSearch } from '#main/engine/name-search.ts';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import type { NerClient, NerSpan } from '#main/engine/ner/protocol.ts';

/** The cells of one table; an empty text is an empty cell. */
export function tableOf(rows: readonly (readonly string[])[], shared: Partial<TableCell> = {}): TableCell[] {
  return rows.flatMap((row, rowIndex) =>
    row.flatMap((text, colIndex) =>
      text
        ? [{ source: 'docx', tableId: 0, rowIndex, colIndex, text, rowSpan: 1, colSpan: 1, ...shared }]
        : [],
    ),
  );
}

/** Of a task whose findings are reviewed. */
export const newNameSearch = (): NameSearch => ({ acceptsRulesAlone: true, hasOnlyRules: false });

/** Answers every place of the given words and notes what it was asked to read. */
export function useNameModel(
  words: Partial<Record<NerSpan['type'], readonly string[]>>,
  { score = 0.9, failsOn }: { score?: number; failsOn?: string } = {},
): string[] {
  const readings: string[] = [];
  const client: NerClient = {
    init: async () => true,
    isReady: () => true,
    waitForReady: async () => true,
    predictFull: async () => [],
    async predict(text) {
      readings.push(text);
      if (failsOn && text.includes(failsOn)) throw new Error('model failed');
      const entities = (Object.keys(words) as NerSpan['type'][]).flatMap((type) =>
        words[type]!.flatMap((word) => {
          const start = text.indexOf(word);
          return start < 0 ? [] : [{ type, start, end: start + word.length, score }];
        }),
      );
      return { entities, version: 'test' };
    },
  };
  setNerService(client);
  return readings;
}

/** A model that can't be loaded. */
export function useNoNameModel(): void {
  setNerService({
    init: async () => false,
    isReady: () => false,
    waitForReady: async () => false,
    predictFull: async () => [],
    predict: async () => ({ entities: [], version: 'ner:none' }),
  });
}
