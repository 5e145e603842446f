import { messageOf } from '#shared/errors.ts';

export interface ExportTelemetryEvent {
  /** For example "markdown", "pdf", "excel" or "file". */
  channel: string;
  schemaVersion: 1;
  /** Milliseconds since 1970. */
  startedAt: number;
  durationMs: number;
  success: boolean;
  issueCode?: string;
}

export interface ExportPreflightResult {
  blocked: boolean;
  reason?: string;
}

export type ExportPreflight = (input: unknown) => ExportPreflightResult | undefined;

export const exportTelemetryListeners = new Set<(event: ExportTelemetryEvent) => void>();

/** Checks by export channel; a subsystem that wants a say before an export registers one. */
export const exportPreflights = new Map<string, ExportPreflight>();

export function emitExportTelemetry(event: ExportTelemetryEvent): void {
  for (const listener of exportTelemetryListeners) {
    try {
      listener(event);
    } catch {
      // An observer must never fail the export that it observes.
    }
  }
}

export function checkExportPreflight(channel: string, input: unknown): ExportPreflightResult {
  try {
    return exportPreflights.get(channel)?.(input) ?? { blocked: false };
  } catch (error) {
    // A check that could not finish has found nothing in order.
    return { blocked: true, reason: messageOf(error) };
  }
}
