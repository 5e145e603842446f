import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useCaseStore } from './case-store.ts';

const getEnv = vi.fn();

beforeEach(() => {
  vi.stubGlobal('window', { pelno: { getEnv } });
  setActivePinia(createPinia());
});
afterEach(() => vi.unstubAllGlobals());

test('any environment but "production" counts as development; a failed request changes nothing', async () => {
  const store = useCaseStore();
  getEnv.mockResolvedValueOnce({ mode: 'production', appVersion: '1.0.0', versions: {} });
  await store.fetchEnvironment();
  expect(store.environment).toMatchObject({ mode: 'production', appVersion: '1.0.0' });

  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  getEnv.mockRejectedValueOnce(new Error('gone'));
  await store.fetchEnvironment();
  expect(store.environment.mode).toBe('production');

  getEnv.mockResolvedValueOnce({ mode: 'test', versions: {} });
  await store.fetchEnvironment();
  expect(store.environment.mode).toBe('development');
});
