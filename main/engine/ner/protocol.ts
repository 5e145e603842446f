// What the back end and the process that runs the name model say to each other.

export type NerProvider = 'cpu' | 'dml';

export type NerEntityType = 'name_cn' | 'org_name' | 'address';

/** Offsets are UTF-16 code units of the text that was asked about, `end` exclusive. */
export interface NerSpan {
  start: number;
  end: number;
  type: NerEntityType;
  score: number;
}

export interface NerPrediction {
  entities: NerSpan[];
  version: string;
}

export interface NerReadiness {
  ready: boolean;
  provider: NerProvider;
}

export type NerMethod = 'init' | 'predictFull' | 'predict';

export interface NerRequest {
  type: 'request';
  id: string;
  method: NerMethod;
  args: unknown[];
}

export interface NerWorkerReady {
  type: 'worker-ready';
  provider: NerProvider;
}

export interface NerResponse {
  type: 'response';
  id: string;
  ok: boolean;
  result?: unknown;
  error?: { name?: string; message?: string; stack?: string };
  readiness: NerReadiness;
}

/** What detection needs of the model, wherever it runs. */
export interface NerClient {
  init(): Promise<boolean>;
  isReady(): boolean;
  /** Whether the model became ready within this time; never rejects. */
  waitForReady(milliseconds: number): Promise<boolean>;
  predict(text: string, spans?: { start: number; end: number }[]): Promise<NerPrediction>;
  predictFull(text: string): Promise<NerSpan[]>;
}
