import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';

export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [vue()],
  build: {
    // The window is always a current browser.
    target: 'chrome120',
    rolldownOptions: { checks: { pluginTimings: false } },
  },
});
