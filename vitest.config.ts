import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  plugins: [vue()],
  test: {
    // A busy machine takes its time; what never happens still fails. No test sets a limit of its own.
    expect: { poll: { timeout: 180_000 } },
    testTimeout: 600_000,
    hookTimeout: 300_000,
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{main,platform,bridge,renderer,src,scripts,apps}/**/*.test.ts'],
          globalSetup: ['tools/vitest-build.mjs'],
        },
      },
      {
        extends: true,
        test: {
          name: 'components',
          include: ['tests/components/**/*.test.ts'],
          globalSetup: ['tools/vitest-components.mjs'],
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
        },
      },
    ],
  },
});
