/*
 * Keeps running totals of network use in one shared, changeable object; `getNetworkStats` hands
 * out a copy that later requests don't alter.
 */
import type { NetworkStats } from '#bridge/contract/net.ts';

export const networkStats: NetworkStats = { bytesOut: 0, bytesIn: 0, requests: 0, blocked: 0, offline: true };

export function getNetworkStats(): NetworkStats {
  return { ...networkStats };
}

export function recordNetworkRequest(blocked = false): void {
  networkStats.requests += 1;
  if (blocked) networkStats.blocked += 1;
}

export function resetNetworkStats(): void {
  // `offline` is a state and not a count, so it survives the reset.
  Object.assign(networkStats, { bytesOut: 0, bytesIn: 0, requests: 0, blocked: 0 });
}
