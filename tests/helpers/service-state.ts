/*
 * Builds a complete service state for tests from real but empty registries and fresh clients, with
 * null for the OCR and the active rule set, so that a test names only the parts it cares about.
 */
import { CapabilityRegistry } from '#main/engine/user-rules/capability-registry.ts';
import { MarkdownExportWorkerClient } from '#main/markdown/copy/worker/markdown-export-worker-client.ts';
import { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { createServiceState, type ServiceParts, type ServiceState } from '#main/service/service-state.ts';
import { SourceRegistry } from '#main/service/sources/source-registry.ts';

/** The state of a start without rule sets or packs. */
export function serviceStateWith(parts: Partial<ServiceParts> = {}): ServiceState {
  // Everything is new for each call, so tests share no sources or requests. `parts` comes last and
  // wins over the defaults, even where it gives a key as undefined.
  return createServiceState({
    registry: new SourceRegistry(),
    requests: new Map(),
    ruleSets: { getActive: async () => null },
    capabilities: new CapabilityRegistry('never-read'),
    legacyOffice: new LegacyOfficeService(),
    markdownExport: new MarkdownExportWorkerClient(),
    engines: new EngineFactory(null),
    ocr: null,
    ...parts,
  });
}
