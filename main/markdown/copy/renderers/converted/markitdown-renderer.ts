/*
 * Turns a Word file into a Markdown candidate for the export. The bytes are written to a work
 * folder and converted by a separate program, unless the request already brings a conversion. Text
 * that was read in the pictures is then appended, the tables are checked, and the result is
 * described as a single page with its warnings. The limits grow with the size of the file, and the
 * constructor can override each of them.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inWorkFolder } from '#main/base/work-folders.ts';
import { isRunningPageNumber } from '#main/markdown/copy/layout/page-number-noise.ts';
import { numberedItemOf } from '#main/markdown/copy/layout/text-tests.ts';
import type { MarkdownExportRequest } from '#main/markdown/copy/records/export-request.ts';
import type {
  MarkdownRenderCandidate,
  MarkdownRenderer,
} from '#main/markdown/copy/records/render-candidate.ts';
import { openOfficeArchive } from '#main/office/reading/docx-package.ts';
import { appendDocxImageOcrText } from './docx-image-texts.ts';
import { checkDocxHtmlTables } from './html-table-gate.ts';
import { type MarkitdownCall, type MarkitdownResult, runMarkitdownBridge } from './markitdown-bridge.ts';

export type MarkitdownLimits = Pick<MarkitdownCall, 'timeoutMs' | 'memoryLimitBytes' | 'outputLimitBytes'>;

const MIB = 1024 * 1024;
/**
 * The last character may not be a slash, so an entry for a folder isn't counted as a picture.
 */
const MEDIA = /^word\/media\/.*[^/]$/i;

/** A larger document may take longer, within bounds. */
export function markitdownLimits(inputBytes: number): MarkitdownLimits {
  // Each MiB begun beyond the first five adds three seconds: 7.2 MiB gives 3 extra and so 69
  // seconds. Smaller files would come out negative and are held at 0.
  const extra = Math.max(0, Math.ceil(inputBytes / MIB - 5));
  return {
    timeoutMs: Math.min(180_000, 60_000 + 3000 * extra),
    memoryLimitBytes: 250 * MIB,
    outputLimitBytes: 64 * MIB,
  };
}

/** Takes the headings, lists and tables of a masked Word file from the file itself, not from its text alone. */
export class MarkitdownRenderer implements MarkdownRenderer {
  readonly kind = 'markitdown';
  readonly #limits: Partial<MarkitdownLimits>;

  /**
   * A limit that is left out or 0 falls back to the one worked out from the size of the file.
   */
  constructor(limits: Partial<MarkitdownLimits> = {}) {
    this.#limits = limits;
  }

  canRender({ sourceBuffer, sourceKind }: MarkdownExportRequest): boolean {
    return sourceBuffer !== undefined && sourceKind === 'docx';
  }

  async render(request: MarkdownExportRequest): Promise<MarkdownRenderCandidate> {
    const { sourceBuffer = new Uint8Array(), sourceKind, canonicalDocument, signal } = request;
    // A conversion that comes with the request spares a second run of the program; its duration
    // and peak are then reported as they are.
    const converted = request.converted ?? (await this.convertBuffer(sourceBuffer, '.docx', signal));
    const { markdown, appendedLineCount, imageCount } = appendDocxImageOcrText(
      converted.markdown,
      canonicalDocument,
    );
    checkDocxHtmlTables(markdown);
    // One appended line is enough to leave out the warning about unread pictures, so the archive
    // is opened only when there was none.
    const mediaCount = appendedLineCount > 0 ? 0 : countMedia(sourceBuffer);
    // A blank result keeps page 1 in `pageNumbers`, but gets no span and isn't listed as
    // non-blank.
    const isBlank = markdown.trim() === '';
    return {
      renderer: this.kind,
      sourceKind,
      markdown,
      pageNumbers: [1],
      nonBlankPageNumbers: isBlank ? [] : [1],
      pageSpans: isBlank ? [] : [{ pageNumber: 1, start: 0, end: markdown.length }],
      warnings: [
        ...(appendedLineCount > 0 ? [`docx-image-ocr-appended:${imageCount}:${appendedLineCount}`] : []),
        ...(mediaCount > 0 ? [`docx-images-not-reviewed:${mediaCount}`] : []),
      ],
      omittedPageNumberUnitIds: (canonicalDocument?.units ?? [])
        .filter(isRunningPageNumber)
        .map(({ unitId }) => unitId),
      // "1、甲方" is written as an item of a list.
      listMarkerReserializedUnitIds: (canonicalDocument?.units ?? [])
        .filter(({ text }) => numberedItemOf(text))
        .map(({ unitId }) => unitId),
      durationMs: converted.durationMs,
      peakMemoryBytes: converted.peakRssBytes,
    };
  }

  /**
   * Needs only bytes and an extension with its dot, no request, so it can be called without
   * `render`.
   */
  async convertBuffer(bytes: Uint8Array, extension: string, signal?: AbortSignal): Promise<MarkitdownResult> {
    const limits = markitdownLimits(bytes.length);
    return inWorkFolder(async (folder) => {
      const inputPath = join(folder, `source${extension}`);
      // "wx" fails if the file is already there, and the mode lets only the owner read it on POSIX
      // systems.
      await writeFile(inputPath, bytes, { flag: 'wx', mode: 0o600 });
      return runMarkitdownBridge({
        inputPath,
        signal,
        timeoutMs: this.#limits.timeoutMs || limits.timeoutMs,
        memoryLimitBytes: this.#limits.memoryLimitBytes || limits.memoryLimitBytes,
        outputLimitBytes: this.#limits.outputLimitBytes || limits.outputLimitBytes,
      });
    });
  }
}

/**
 * Serves a warning only. An archive that can't be opened therefore counts as 0 and doesn't fail
 * the export.
 */
function countMedia(docx: Uint8Array): number {
  try {
    return [...openOfficeArchive(docx).entries.keys()].filter((name) => MEDIA.test(name)).length;
  } catch {
    return 0;
  }
}
