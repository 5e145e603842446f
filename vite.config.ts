/*
 * Configures Vite's build of the Vue page in `renderer`; the relative base lets its files load
 * from any folder.
 */
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';
import { pdfLibraryFiles } from './tools/pdf-library-files.mjs';

export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [vue(), pdfLibraryFiles()],
  build: {
    // The window is always a current browser.
    target: 'chrome120',
    rolldownOptions: { checks: { pluginTimings: false } },
  },
});
