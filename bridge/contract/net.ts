export interface NetworkStats {
  /** Bytes aren't counted yet; the page shows both as they are. */
  bytesOut: number;
  bytesIn: number;
  requests: number;
  blocked: number;
  /** On at every start; never stored. */
  offline: boolean;
}

export interface NetRequests {
  'net:set-offline'(offline: boolean): { success: true; offline: boolean };
  'net:get-stats'(): NetworkStats;
  'net:reset-stats'(): { success: true };
}
