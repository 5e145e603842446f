// Finds red and blue seals by rules: seal_detector IMAGE, or seal_detector --batch-manifest FILE.
import { readFile } from 'node:fs/promises';
import { parseArgs } from 'node:util';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { decodeRgb } from '#main/visual/pixels.ts';
import { SEAL_PROGRESS_PREFIX, type SealManifestEntry } from '#main/visual/seals/seal-script.ts';
import { messageOf } from '#shared/errors.ts';
import { detectSeals } from './lib/seals/detect-seals.ts';

const USAGE_STATUS = 2;

async function searchImage(path: string) {
  const image = await decodeRgb(await readFile(path)).catch(() => undefined);
  if (!image) process.stderr.write(`[SealDetector] 无法读取图片: ${path}\n`);
  const seals = image ? await detectSeals(image) : [];
  return { seals, count: seals.length };
}

async function searchManifest(path: string) {
  const entries: SealManifestEntry[] = JSON.parse(await readFile(path, 'utf8'));
  const pages: object[] = [];
  for (const entry of entries) {
    const pageNumber = Math.trunc(entry.pageNumber);
    pages.push({ pageNumber, ...(await searchImage(entry.imagePath)) });
    const progress = { pageNumber, processed: pages.length, total: entries.length };
    process.stderr.write(`${SEAL_PROGRESS_PREFIX}${JSON.stringify(progress)}\n`);
  }
  return { pages };
}

async function main(): Promise<number> {
  const answer = (record: object) => process.stdout.write(`${JSON.stringify(record)}\n`);
  try {
    const { values, positionals } = parseArgs({
      options: { 'batch-manifest': { type: 'string' } },
      allowPositionals: true,
    });
    const manifest = values['batch-manifest'];
    if (!manifest && !positionals[0]) {
      process.stderr.write('必须提供 image_path 或 --batch-manifest\n');
      return USAGE_STATUS;
    }
    imageLibrary.concurrency(1);
    answer({ success: true, ...(await (manifest ? searchManifest(manifest) : searchImage(positionals[0]))) });
    return 0;
  } catch (error) {
    answer({ success: false, error: messageOf(error), seals: [] });
    return 1;
  }
}

process.exitCode = await main();
