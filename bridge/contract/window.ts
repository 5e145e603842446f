export interface CloseRequest {
  requestId: string;
}

export interface CloseResolution {
  requestId: string;
  decision: 'allow' | 'cancel' | 'failed';
  /** Sent with "failed". */
  error?: { code: string; message: string };
}

/** The window controls act on the window that asks; without one they answer false. */
export interface WindowRequests {
  'window:minimize'(): boolean;
  'window:toggle-maximize'(): boolean;
  'window:is-maximized'(): boolean;
  'window:close'(): boolean;
  'window:resolve-close'(resolution: CloseResolution): boolean;
}

export interface WindowEvents {
  'window:before-close': CloseRequest;
}
