// Packages that few runs use: to open their many small files at the start would take a quarter of the time until the
// window shows.
import { createRequire } from 'node:module';

const load = createRequire(import.meta.url);

export const loadIconv = () => load('iconv-lite') as typeof import('iconv-lite');
export const loadAjv = () => load('ajv') as typeof import('ajv');
export const loadYaml = () => load('yaml') as typeof import('yaml');

export async function loadJsonStreams() {
  const [{ Assembler }, { parser }] = await Promise.all([
    import('stream-json/assembler.js'),
    import('stream-json/parser.js'),
  ]);
  return { Assembler, parser };
}
