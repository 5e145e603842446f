// The one way to the PDF library and to the files that it reads while it works.
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { lazily } from '#main/base/lazily.ts';
import { getResourcesPath } from '#main/base/paths.ts';
import { getCanvasModule, isCanvasAvailable } from '#main/base/pictures/native-canvas.ts';
import { environment } from '#platform/environment.ts';
import { InstructedFontFace } from './instructed-fonts.ts';
import { JpegDecoder } from './jpeg-decoder.ts';

export type PdfLibrary = typeof import('pdfjs-dist/legacy/build/pdf.mjs');
export type PdfDocument = Awaited<ReturnType<PdfLibrary['getDocument']>['promise']>;
export type PdfPage = Awaited<ReturnType<PdfDocument['getPage']>>;

export interface PdfDocumentResourceParams {
  cMapUrl?: string;
  cMapPacked?: true;
  standardFontDataUrl?: string;
}

const PACKAGE = 'pdfjs-dist';
const BUILD = 'legacy/build/pdf.mjs';
const WORKER_BUILD = 'pdf.worker.mjs';
const DECODER_MARKER = 'wasm/openjpeg.wasm';

/** A file of the library's package: where the module resolver has the package, else among the resources. */
function findLibraryFile(name: string): string | undefined {
  const packages: string[] = [];
  try {
    packages.push(dirname(createRequire(import.meta.url).resolve(`${PACKAGE}/package.json`)));
  } catch {
    // An installation may keep its modules among its resources.
  }
  const resources = environment.MORVEK_PDF_RESOURCES_PATH || getResourcesPath();
  if (resources) {
    packages.push(join(resources, 'app', 'node_modules', PACKAGE), join(resources, 'node_modules', PACKAGE));
  }
  return packages.map((folder) => join(folder, name)).find((file) => existsSync(file));
}

/** The library appends file names to a folder, and refuses one that doesn't end in a forward slash. */
const asLibraryFolder = (folder: string): string => `${folder.replaceAll('\\', '/')}/`;

/** The library takes these types from the process when it is loaded; they must be those of our canvas. */
const preparePdfRenderingGlobals = lazily((): void => {
  const { DOMMatrix, Path2D, ImageData } = getCanvasModule();
  if (isCanvasAvailable()) {
    const ImageDecoder = JpegDecoder;
    Object.assign(globalThis, { DOMMatrix, Path2D, ImageData, ImageDecoder, FontFace: InstructedFontFace });
  }
});

export const loadPdfLibrary = lazily(async (): Promise<PdfLibrary> => {
  preparePdfRenderingGlobals();
  return keepingBuiltIns(async () => {
    const build = findLibraryFile(BUILD);
    const found = build && (await importBuild(build).catch(() => undefined));
    return found || import('pdfjs-dist/legacy/build/pdf.mjs');
  });
});

/**
 * What the library replaces for the whole process when it is loaded, to get features that it never needs on Node.js:
 * its `JSON.stringify` takes sixty times as long.
 */
const REPLACED: readonly (readonly [owner: object, name: string])[] = [
  [JSON, 'parse'],
  [JSON, 'stringify'],
  [Array.prototype, 'push'],
  [Function.prototype, 'toString'],
];

async function keepingBuiltIns<Loaded>(load: () => Promise<Loaded>): Promise<Loaded> {
  const own = REPLACED.map(([owner, name]) => Object.getOwnPropertyDescriptor(owner, name)!);
  try {
    return await load();
  } finally {
    REPLACED.forEach(([owner, name], index) => {
      Object.defineProperty(owner, name, own[index]);
    });
  }
}

async function importBuild(build: string): Promise<PdfLibrary> {
  const library: PdfLibrary = await import(pathToFileURL(build).href);
  const worker = pathToFileURL(join(dirname(build), WORKER_BUILD)).href;
  try {
    await import(worker);
    library.GlobalWorkerOptions.workerSrc = worker;
  } catch {
    // The library then looks for its other half by itself.
  }
  return library;
}

/** The folder of the library's image decoders. */
export const getPdfDecoderFolder = lazily((): string | undefined => {
  const marker = findLibraryFile(DECODER_MARKER);
  return marker && asLibraryFolder(dirname(marker));
});

function getPdfResourceFolder(name: string): string | undefined {
  const decoders = getPdfDecoderFolder();
  const folder = decoders && join(dirname(decoders), name);
  return folder && existsSync(folder) ? asLibraryFolder(folder) : undefined;
}

/** Without the character maps, text in a Chinese font that is not embedded is neither read nor drawn. */
export function getPdfDocumentResourceParams(): PdfDocumentResourceParams {
  const cMapUrl = getPdfResourceFolder('cmaps');
  if (!cMapUrl) return {};
  return { cMapUrl, cMapPacked: true, standardFontDataUrl: getPdfResourceFolder('standard_fonts') };
}
