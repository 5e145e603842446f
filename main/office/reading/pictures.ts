// The pictures of a Word file. Programs give them wrong extensions and wrong types, and word processors go by the
// bytes, so that is what counts here too.
import type { DocxPackage } from './docx-package.ts';
import { readPictureTargets } from './part-roles.ts';

export type PictureFormat = 'png' | 'jpeg' | 'gif' | 'bmp' | 'tiff' | 'webp';

const STARTS: readonly (readonly [PictureFormat, RegExp])[] = [
  ['png', /^\x89PNG/],
  ['jpeg', /^\xff\xd8\xff/],
  ['gif', /^GIF8/],
  ['bmp', /^BM.{4}\0{4}/s],
  ['tiff', /^(?:II\*\0|MM\0\*)/],
  ['webp', /^RIFF.{4}WEBP/s],
];
const LONGEST_START = 12;

/** None for drawings made of lines and text, which nothing here can read. */
export function pictureFormatOf(bytes: Uint8Array): PictureFormat | undefined {
  const start = Buffer.from(bytes.subarray(0, LONGEST_START)).toString('latin1');
  return STARTS.find(([, pattern]) => pattern.test(start))?.[0];
}

/** Where pictures lie, also those that nothing shows. */
const MEDIA_FILE = /^word\/media\/./i;
const USUAL_NAME = /\.(?:png|jpe?g|bmp|tiff?|gif)$/i;
const DRAWING_NAME = /\.(?:emf|wmf|wdp)$/i;

export interface DocxPictures {
  readable: { name: string; size: number }[];
  /** Drawings of other programs, which can hold text as well. */
  unreadable: { name: string; size: number }[];
}

export function findDocxPictures(docx: DocxPackage): DocxPictures {
  const shown = readPictureTargets(docx);
  const pictures: DocxPictures = { readable: [], unreadable: [] };
  for (const { name, size } of docx.entries) {
    if (!MEDIA_FILE.test(name) && !shown.has(name)) continue;
    const isReadable = USUAL_NAME.test(name) || pictureFormatOf(docx.read(name) ?? new Uint8Array());
    if (isReadable) pictures.readable.push({ name, size });
    else if (DRAWING_NAME.test(name)) pictures.unreadable.push({ name, size });
  }
  return pictures;
}
