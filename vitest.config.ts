import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  plugins: [vue()],
  test: {
    // A busy machine takes its time; what never happens still fails.
    expect: { poll: { timeout: 30_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{main,platform,bridge,renderer,src,scripts,apps}/**/*.test.ts'],
          globalSetup: ['tools/vitest-build.mjs'],
          testTimeout: 60_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'components',
          include: ['tests/components/**/*.test.ts'],
          globalSetup: ['tools/vitest-components.mjs'],
          testTimeout: 120_000,
          hookTimeout: 60_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'window',
          include: ['tests/**/*.test.ts'],
          exclude: ['tests/components/**'],
          globalSetup: ['tools/vitest-build.mjs', 'tools/vitest-window.mjs'],
          // Each file is a whole application with its browser and models; more of them only starve each other.
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
          testTimeout: 240_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
