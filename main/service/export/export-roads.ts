// Which exports there are, and who writes each.
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import type { ServiceParts } from '../service-state.ts';
import type { ExportKind, ExportWriter } from './writers/task.ts';

export interface ExportRoads {
  writers(): Promise<Record<ExportKind, ExportWriter>>;
  pseudonymTables: PseudonymMappingStore;
}

export function exportRoads(parts: ServiceParts, pseudonymTables: PseudonymMappingStore): ExportRoads {
  return {
    // Loaded with the first export: the window shows sooner.
    writers: async () => (await import('./writers/by-kind.ts')).writersByKind(parts),
    pseudonymTables,
  };
}
