import type { PIIMatch } from '#shared/entities/pii-match.ts';

export type VisualType = 'seal' | 'signature' | 'face' | 'qr';

export type VisualPageStatus =
  { status: 'ok'; hits: number } | { status: 'failed' | 'skipped'; reasonCode: string; hits: 0 };

/** How the search for visual marks went, page by page, for each type. */
export interface VisualCheckMatrix {
  docId: string;
  types: Partial<
    Record<
      VisualType,
      {
        /** By page number. */
        pages: Record<string, VisualPageStatus>;
        summary: { okPages: number; failedPages: number; skippedPages: number };
      }
    >
  >;
}

interface VisualTypesRequest {
  docId: string;
  types: VisualType[];
}

export interface VisualRetryRequest extends VisualTypesRequest {
  pages: number[];
  pdfBuffer: Uint8Array | ArrayBuffer;
}

export type VisualRetryAnswer =
  | {
      success: true;
      matrix: VisualCheckMatrix;
      newCandidateCount: number;
      mergedMatches: PIIMatch[];
      detectorCalls: number;
      renderedPages: number[];
    }
  | { success: false; errorCode: string; error: string; matrix?: VisualCheckMatrix };

export interface VisualCheckRequests {
  'visual-check:matrix:get'(request: { docId: string }): {
    success: boolean;
    found: boolean;
    active: boolean;
    matrix: VisualCheckMatrix | null;
    error?: string;
  };
  'visual-check:cancel-type'(request: VisualTypesRequest): {
    success: boolean;
    aborted: VisualType[];
    notFound?: true;
    error?: string;
  };
  'visual-check:retry'(request: VisualRetryRequest): VisualRetryAnswer;
}
