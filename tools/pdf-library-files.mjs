// @ts-check
// Lays the files that the PDF library asks for while it works beside the page: character maps, fonts, decoders.
import { readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';

/** In the package, and beside the page. */
const FOLDERS = {
  cmaps: 'pdfjs-cmaps',
  standard_fonts: 'pdfjs-standard-fonts',
  wasm: 'pdfjs-wasm',
  iccs: 'pdfjs-iccs',
};

/** @returns {import('vite').Plugin} */
export function pdfLibraryFiles() {
  return {
    name: 'pdf-library-files',
    generateBundle() {
      if (![...this.getModuleIds()].some((id) => id.includes('pdfjs-dist'))) return;
      const root = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
      for (const [from, to] of Object.entries(FOLDERS)) {
        for (const name of readdirSync(join(root, from))) {
          this.emitFile({
            type: 'asset',
            fileName: `${to}/${name}`,
            source: readFileSync(join(root, from, name)),
          });
        }
      }
    },
  };
}
