export interface NetworkStats {
  bytesOut: number;
  bytesIn: number;
  requests: number;
  blocked: number;
  offline: boolean;
}

export interface NetRequests {
  'net:set-offline'(offline: boolean): { success: true; offline: boolean };
  'net:get-stats'(): NetworkStats;
  'net:reset-stats'(): { success: true };
}
