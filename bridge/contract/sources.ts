export interface LegacyOfficeOrigin {
  extension: '.doc' | '.wps';
  normalizationVersion: 3;
  /** Present when the word processor on this machine converted the file. */
  engine?: string;
  engineVersion?: string;
}

/** A document that the back end holds; the only form in which the page knows it. */
export interface SourceRef {
  id: string;
  fileName: string;
  legacyOffice?: LegacyOfficeOrigin;
}

export type SourceBytes = Uint8Array | ArrayBuffer | ArrayBufferView | readonly number[];

export interface RegisterSourceRequest {
  fileName?: string;
  filePath?: string;
  fileBuffer?: SourceBytes;
  legacyOffice?: LegacyOfficeOrigin;
}

export interface SourceFailure {
  success: false;
  error: string;
  errorCode?: string;
}

/** What became of a legacy Word or WPS file on registration. */
type LegacyOfficeConversion =
  | { extension: '.doc' | '.wps'; internalDocxReused: true; normalizedInlineImages: number }
  | { extension: '.doc' | '.wps'; engine: string; durationMs: number };

export type RegisterSourceAnswer =
  | { success: true; sourceRef: SourceRef; needsPassword?: true; legacyOffice?: LegacyOfficeConversion }
  | SourceFailure;

export interface SourceRequests {
  'desensitization:register-source'(request: RegisterSourceRequest): RegisterSourceAnswer;
  'desensitization:release-sources'(request: { sourceIds: string[] }): {
    success: true;
    released: number;
    removedEngineCaches: number;
  };
  'desensitization:read-source'(request: {
    sourceRef: SourceRef;
  }): { success: true; fileName: string; data: Uint8Array } | SourceFailure;
}
