export interface LegacyOfficeOrigin {
  extension: '.doc' | '.wps';
  normalizationVersion: 3;
  /** Present when the word processor on this machine converted the file. */
  engine?: string;
  engineVersion?: string;
  /** Of the file before its conversion, which may come out differently another time. Older reviews lack it. */
  originalSha256?: string;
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
  /** What a review of this file was made of. It is taken again instead of a new conversion while the file is the same. */
  reviewed?: SourceRef;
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
  | {
      success: true;
      sourceRef: SourceRef;
      needsPassword?: true;
      legacyOffice?: LegacyOfficeConversion;
      /** For the user: what an export in the file's own format has to leave out. */
      warning?: string;
      /** Of the file as it was given, before any conversion. */
      sha256?: string;
      /** Of the file at its path: while it stays the same, nobody has written to the file. */
      stamp?: string;
    }
  | SourceFailure;

/** What a file was when it was registered. */
export interface ImportedFile {
  path: string;
  sha256: string;
  stamp?: string;
}

export interface SourceRequests {
  'desensitization:register-source'(request: RegisterSourceRequest): RegisterSourceAnswer;
  'desensitization:release-sources'(request: { sourceIds: string[] }): {
    success: true;
    released: number;
    removedEngineCaches: number;
  };
  /** Answers the paths whose files hold something else by now. One that can't be read isn't named. */
  'desensitization:changed-files'(request: { files: ImportedFile[] }): {
    changed: string[];
  };
  'desensitization:read-source'(request: {
    sourceRef: SourceRef;
  }): { success: true; fileName: string; data: Uint8Array } | SourceFailure;
}
