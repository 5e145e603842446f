// The application works offline. Every request of its windows passes here, and while offline mode is on, nothing
// reaches the web but a running update check or download.

import { handle } from '#main/base/channels.ts';
import {
  getNetworkStats,
  networkStats,
  recordNetworkRequest,
  resetNetworkStats,
} from '#main/base/network-stats.ts';
import { setRequestFilter } from '#platform/request-filter.ts';
import { developmentServer } from '../app-identity.ts';

const WEB_ADDRESS = /^(?:https?|wss?):/i;

export interface RequestGuardOptions {
  /** Hosts with port that the build tool serves the page from. */
  developmentHosts?: readonly string[];
  /** Whether the address belongs to the update check or download that runs now. */
  allowsNetworkRequest?(address: string): boolean;
}

/** Decides one request and counts it; what this throws refuses the request as well. */
export function allowRequest(address: string, options: RequestGuardOptions): boolean {
  if (!WEB_ADDRESS.test(address)) return true;
  const host = URL.canParse(address) ? new URL(address).host : '';
  const isAllowed =
    !networkStats.offline ||
    !!options.developmentHosts?.includes(host) ||
    !!options.allowsNetworkRequest?.(address);
  recordNetworkRequest(!isAllowed);
  return isAllowed;
}

function developmentHosts(): string[] {
  const host = developmentServer()?.host;
  if (!host) return [];
  return host.startsWith('localhost:') ? [host, host.replace('localhost', '127.0.0.1')] : [host];
}

export function installRequestGuard(allowsNetworkRequest?: (address: string) => boolean): void {
  const options = { developmentHosts: developmentHosts(), allowsNetworkRequest };
  setRequestFilter(({ url }) => allowRequest(url, options));
}

export function registerNetworkChannels(): void {
  handle('net:set-offline', (_page, offline) => {
    networkStats.offline = Boolean(offline);
    return { success: true, offline: networkStats.offline };
  });
  handle('net:get-stats', () => getNetworkStats());
  handle('net:reset-stats', () => {
    resetNetworkStats();
    return { success: true };
  });
}
