/** A stage of the run, as the application shows it. */
export interface ExportPhase {
  phase: string;
  completed?: number;
  total?: number;
  paragraphCount?: number;
  tableCount?: number;
  action?: 'clear' | 'redact';
}

/** Standard error carries progress and log lines; standard output is kept for the result. */
export function outputProgress(percent: number, message: string, exportProgress?: ExportPhase): void {
  process.stderr.write(`${JSON.stringify({ type: 'progress', percent, message, exportProgress })}\n`);
}

export function logInfo(text: string): void {
  process.stderr.write(`[INFO] ${text}\n`);
}

export function logWarning(text: string): void {
  process.stderr.write(`[WARN] ${text}\n`);
}

export function logError(text: string): void {
  process.stderr.write(`[ERROR] ${text}\n`);
}
