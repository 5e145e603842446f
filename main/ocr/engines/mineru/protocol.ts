// The command line of a parse, and what MinerU answers to it.
import { extname, isAbsolute } from 'node:path';
import type { OcrQuad } from '#main/ocr/ocr-result.ts';
import { fieldsOf, isFiniteNumber, isRecord, textOf } from '#shared/unknown-values.ts';
import { OcrCommandError, parseAnswer, protocolError } from '../command-runner.ts';

export const MINERU_TIER = 'basic';
/**
 * What may come back is wider than what is asked for: `standard` also has boxes.
 */
export const MINERU_LAYOUT_TIER_SET: ReadonlySet<string> = new Set(['basic', 'standard']);
/**
 * The limit for `--wait`. Callers cut their time down to it, since the builder below rejects more.
 */
export const MINERU_MAX_WAIT_SECONDS = 600;
export const MINERU_SERVICE_START_MS = 90_000;
/** It becomes part of a path. */
const DIGEST = /^[0-9a-f]{6,}$/i;
/** A box may reach a little over its page; beyond this it is in points. */
const MAX_FRACTION = 1.5;

/**
 * An error reported by MinerU is a value and not an exception, so the channel can choose a repair
 * by its code. Output that breaks the protocol throws.
 */
export type MineruCliAnswer =
  | { ok: true; status: 'done'; sha256: string; tier?: string }
  | { ok: false; errorCode: string; errorMessage: string };

export interface MineruPage {
  pageIndex: number;
  pageWidthPt?: number;
  pageHeightPt?: number;
  /** A box is x0, y0, x1, y1 in fractions of the page. */
  entries: { text: string; bbox: number[] }[];
}

/**
 * Throws on a bad path or wait before a process is started. An image gets no page option, while a
 * PDF is asked for in full.
 */
export function buildMineruParseArgs(inputPath: string, outputPath: string, waitSeconds: number): string[] {
  for (const [label, path] of Object.entries({ 输入路径: inputPath, 输出路径: outputPath })) {
    // No absolute path can be taken for an option.
    if (!isAbsolute(path)) {
      throw new OcrCommandError('COMMAND_NOT_ABSOLUTE', `MinerU ${label}必须为绝对路径且非旗标形态: ${path}`);
    }
  }
  // Whole seconds from 1 to 600; 0, 2.5 and 601 are errors here and not rounded.
  if (!Number.isInteger(waitSeconds) || waitSeconds < 1 || waitSeconds > MINERU_MAX_WAIT_SECONDS) {
    throw protocolError(`MinerU --wait 秒数非法: ${waitSeconds}`);
  }
  const pages = extname(inputPath).toLowerCase() === '.pdf' ? ['-p', 'all'] : [];
  return [
    'parse',
    inputPath,
    ...pages,
    '--tier',
    MINERU_TIER,
    '--json',
    '--wait',
    `${waitSeconds}`,
    '-o',
    outputPath,
  ];
}

export function parseMineruCliStdout(stdout: string): MineruCliAnswer {
  const answer = parseAnswer(stdout, 'MinerU CLI stdout 非合法 JSON（协议违规）');
  if (!isRecord(answer)) throw protocolError('MinerU CLI stdout 形状不符（协议违规）');
  const { error, parse } = answer;
  // An error wins over a `parse` section in the same answer.
  if (isRecord(error)) {
    return {
      ok: false,
      errorCode: String(error.code ?? error.type ?? 'unknown'),
      errorMessage: textOf(error.message),
    };
  }
  if (!isRecord(parse)) throw protocolError('MinerU CLI stdout 缺 parse 段（协议违规）');
  const { status, tier } = parse;
  const sha256 = textOf(parse.sha256);
  // `abcdef` passes, while `../abc` or a five-digit value doesn't, so what the channel joins to
  // its path has neither dots nor separators.
  if (status !== 'done' || !DIGEST.test(sha256)) {
    throw protocolError(`MinerU parse 状态异常（status=${status}，协议违规/未完成）`);
  }
  // A missing tier isn't an error at this point; the channel rejects it with its own reason.
  return { ok: true, status, sha256, ...(typeof tier === 'string' && { tier }) };
}

/** Never empty. */
export function parseMinerUDocvortexMiddle(document: unknown): MineruPage[] {
  const { schema, pages, extensions } = fieldsOf(document);
  if (schema !== 'docvortex.middle') throw protocolError(`middle.json schema 不符（${schema}，协议违规）`);
  if (!Array.isArray(pages) || pages.length === 0)
    throw protocolError('middle.json 缺 pages[]（协议违规/空文档）');
  // The sizes stand in a separate list under the extensions and are matched to the pages by their
  // index, not by their order.
  const sizes = readPageSizes(fieldsOf(fieldsOf(extensions).docvortex_layout).pages);
  const taken = recordsIn(pages).map(({ page_idx, blocks }, position) => {
    // Without an index the position counts, taken after non-records are dropped: in [null, {}] the
    // second item becomes page 0.
    const pageIndex = isFiniteNumber(page_idx) ? page_idx : position;
    return { pageIndex, ...sizes.get(pageIndex), entries: readEntries(blocks) };
  });
  // The list may hold items of which none is a record, which the check for an empty list lets
  // pass.
  if (taken.length === 0) throw protocolError('middle.json pages[] 无可识别页（协议违规）');
  return taken;
}

function recordsIn(list: unknown) {
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

function readPageSizes(pages: unknown) {
  const sizes = new Map<unknown, { pageWidthPt: number; pageHeightPt: number }>();
  for (const { page_idx, width_pt, height_pt } of recordsIn(pages)) {
    // Both numbers are needed; a page with half a size is treated as one without.
    if (isFiniteNumber(width_pt) && isFiniteNumber(height_pt)) {
      sizes.set(page_idx, { pageWidthPt: width_pt, pageHeightPt: height_pt });
    }
  }
  return sizes;
}

/**
 * Skips what can't become a line: images, blocks without a proper box, and blank text. A page may
 * therefore end up with no entries.
 */
function readEntries(blocks: unknown): MineruPage['entries'] {
  return recordsIn(blocks).flatMap(({ type, bbox, content }) => {
    // The content of such a piece is the name of a picture file, which would otherwise land in the
    // text.
    const pieces = recordsIn(content).filter((piece) => piece.type !== 'image_body');
    // The content is a plain string or a list of pieces, which are joined with nothing between
    // them.
    const text = textOf(content) || pieces.map((piece) => textOf(piece.content)).join('');
    return type !== 'image' && isBox(bbox) && text.trim() ? [{ text, bbox }] : [];
  });
}

function isBox(value: unknown): value is number[] {
  return Array.isArray(value) && value.length === 4 && value.every(isFiniteNumber);
}

/**
 * 1.02 still counts as a fraction, while 72 can't be one and means points. One such value is
 * enough to reject the box.
 */
export function isMinerUBboxNormalized(box: unknown): boolean {
  return isBox(box) && box.every((value) => value <= MAX_FRACTION);
}

/**
 * Gives the corners clockwise from the top left. The values aren't cut to the image: 1.02 on a
 * width of 1000 gives 1020.
 */
export function convertMinerUBboxToImagePixels(
  box: readonly number[],
  width: number,
  height: number,
): OcrQuad {
  // Written as a negation so that NaN is rejected along with zero and negative sizes.
  if (!(width > 0 && height > 0)) throw protocolError(`MinerU 输入图尺寸非法（${width}×${height}）`);
  if (!isMinerUBboxNormalized(box)) {
    throw protocolError('MinerU bbox 非 0–1 归一化形态（预期 4.x docvortex 输出，协议漂移）');
  }
  const [left, top, right, bottom] = [box[0] * width, box[1] * height, box[2] * width, box[3] * height];
  return [
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
  ];
}
