// Seals found by their colour and shape, for where the model can't be asked.
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { entryFile } from '#main/base/app-entry.ts';
import { inWorkFolder } from '#main/base/work-folders.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { CodedError } from '#shared/errors.ts';
import type { PixelRect, Size } from '#shared/geometry/boxes.ts';
import { decodeRgb } from '../pixels.ts';
import { pixelsToPoints, sealMatch } from '../visual-matches.ts';
import { findSealPatch } from './pixel-method.ts';
import { holdsSealInk } from './seal-ink.ts';
import {
  runOnImage,
  runOnManifest,
  type ScriptSeal,
  type SealManifestEntry,
  type SealScript,
} from './seal-script.ts';

const DEFAULT_DPI = 150;
/** Pages for one start of the script. */
const GROUP_SIZE = 8;
const STALL_MS = 30_000;

export interface SealPage extends Size {
  pageNumber: number;
  /** PNG */
  buffer: Uint8Array;
}

export interface SealBatchOptions {
  /** Expected, for progress. */
  totalPages?: number;
  cancelSignal?: AbortSignal;
  onPrepared?(pageNumber: number, prepared: number, total: number): void;
  onProgress?(pageNumber: number, processed: number, total: number): void;
  /** `isSearched`: false when the script failed, and only the lower part of the page was looked over. */
  onPageComplete?(pageNumber: number, matches: PIIMatch[], isSearched: boolean): void;
}

export class SealDetector {
  readonly #script: SealScript;
  readonly #inkChecks = new WeakMap<Uint8Array, Promise<boolean>>();

  constructor(script: SealScript = { path: entryFile('scripts/ocr/seal_detector'), stallMs: STALL_MS }) {
    this.#script = script;
  }

  /** Also true for an image that can't be decoded. */
  hasPossibleInk(image: Uint8Array): Promise<boolean> {
    const check = this.#inkChecks.get(image) ?? decodeRgb(image).then(holdsSealInk, () => true);
    this.#inkChecks.set(image, check);
    return check;
  }

  mayContainSealInk(image: Uint8Array): Promise<boolean> {
    return this.hasPossibleInk(image);
  }

  pythonSealToMatch(seal: ScriptSeal, pageNumber: number, dpi: number): PIIMatch {
    return sealMatch(pixelsToPoints(seal, dpi), pageNumber, seal.confidence, {
      method: seal.method === 'color_seg' ? 'color_seg' : 'hough_circle',
      sealColor: seal.color,
      sealShape: seal.shape,
    });
  }

  async detectFromPageImage(page: SealPage): Promise<(PixelRect & { type: 'seal' }) | undefined> {
    const image = await decodeRgb(page.buffer).catch(() => undefined);
    const patch = image && holdsSealInk(image) ? findSealPatch(image, page) : undefined;
    return patch && { ...patch, type: 'seal' };
  }

  /** Fails when the script does: a page that was not searched must not pass for one without seals. */
  async detectHoughSeals(page: SealPage, dpi = DEFAULT_DPI): Promise<PIIMatch[]> {
    if (!(await this.hasPossibleInk(page.buffer))) return [];
    const seals = await inWorkFolder(async (folder) => {
      const imagePath = join(folder, `seal_hough_p${page.pageNumber}_${Date.now()}.png`);
      await writeFile(imagePath, page.buffer);
      return runOnImage(this.#script, imagePath);
    });
    if (!seals) throw new CodedError('SEAL_CHECK_FAILED', '印章检查未能完成，请重试或人工核对本页印章');
    return seals.map((seal) => this.pythonSealToMatch(seal, page.pageNumber, dpi));
  }

  /** @param dpi Of all pictures, or of each. */
  detectSealsBatch<Page extends SealPage>(
    pages: AsyncIterable<Page> | Iterable<Page>,
    dpi: number | ((page: Page) => number) = DEFAULT_DPI,
    options: SealBatchOptions = {},
  ): Promise<PIIMatch[]> {
    const { cancelSignal } = options;
    return inWorkFolder(async (folder) => {
      const found: PIIMatch[] = [];
      let group: SealManifestEntry[] = [];
      const resolutions = new Map<number, number>();
      let prepared = 0;
      const total = () => Math.max(Math.floor(options.totalPages || 0), prepared);

      const runGroup = async () => {
        throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
        const manifest = { path: join(folder, 'manifest.json'), size: group.length };
        await writeFile(manifest.path, JSON.stringify(group));
        const onPage = (pageNumber: number, processed: number) =>
          options.onProgress?.(pageNumber, prepared - group.length + processed, total());
        const seals = await runOnManifest(this.#script, manifest, onPage, cancelSignal);
        for (const entry of group) {
          const { pageNumber } = entry;
          const matches = await this.#matchesOf(entry, seals.get(pageNumber), resolutions.get(pageNumber)!);
          found.push(...matches);
          options.onPageComplete?.(pageNumber, matches, seals.has(pageNumber));
          await rm(entry.imagePath).catch(() => undefined);
        }
        group = [];
      };

      for await (const page of pages) {
        const { pageNumber, buffer, width, height } = page;
        throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
        if (!(await this.hasPossibleInk(buffer))) {
          options.onPageComplete?.(pageNumber, [], true);
          continue;
        }
        const imagePath = join(folder, `page_${pageNumber}.png`);
        await writeFile(imagePath, buffer);
        group.push({ pageNumber, imagePath, width, height });
        resolutions.set(pageNumber, typeof dpi === 'number' ? dpi : dpi(page));
        prepared += 1;
        options.onPrepared?.(pageNumber, prepared, total());
        if (group.length === GROUP_SIZE) await runGroup();
      }
      if (group.length > 0) await runGroup();
      return found;
    });
  }

  async #matchesOf(
    entry: SealManifestEntry,
    seals: ScriptSeal[] | undefined,
    dpi: number,
  ): Promise<PIIMatch[]> {
    const { pageNumber } = entry;
    if (seals?.length) return seals.map((seal) => this.pythonSealToMatch(seal, pageNumber, dpi));
    const patch = await this.detectFromPageImage({ ...entry, buffer: await readFile(entry.imagePath) });
    if (!patch) return [];
    const box = pixelsToPoints({ ...patch, x: patch.left, y: patch.top }, dpi);
    return [sealMatch(box, pageNumber, 0.65, { method: 'pixel_fallback' })];
  }
}
