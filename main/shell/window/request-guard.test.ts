/*
 * Checks both the answer of allowRequest and the counts it leaves behind. Those counts and the
 * offline switch are shared module state, so they are reset before each test.
 */
import { beforeEach, expect, it } from 'vitest';
import { getNetworkStats, networkStats, resetNetworkStats } from '#main/base/network-stats.ts';
import { allowRequest } from './request-guard.ts';

const options = {
  developmentHosts: ['localhost:5173'],
  allowsNetworkRequest: (address: string) => {
    if (address.endsWith('broken')) throw new Error('undecided');
    return address.startsWith('https://updates.example/feed/');
  },
};

beforeEach(() => {
  networkStats.offline = true;
  resetNetworkStats();
});

// The columns are address, answer, requests counted and requests blocked. File and blob addresses
// aren't web requests and leave both counts at 0.
it.each([
  ['file:///a.html', true, 0, 0],
  ['blob:http://x/1', true, 0, 0],
  ['https://example.com/', false, 1, 1],
  ['WSS://example.com/', false, 1, 1],
  ['http://localhost:5173/main.ts', true, 1, 0],
  ['https://updates.example/feed/a.exe', true, 1, 0],
  ['https://updates.example/other', false, 1, 1],
])('offline, %s: allowed %s', (address, allowed, requests, blocked) => {
  expect(allowRequest(address, options)).toBe(allowed);
  expect(getNetworkStats()).toMatchObject({ requests, blocked, offline: true });
});

it('lets everything through online, and nothing while it can’t decide', () => {
  expect(() => allowRequest('https://x/broken', options)).toThrow('undecided');
  networkStats.offline = false;
  expect(allowRequest('https://example.com/', options)).toBe(true);
  // The refused request threw before it was counted, so only the online one shows up.
  expect(getNetworkStats()).toMatchObject({ requests: 1, blocked: 0 });
});
