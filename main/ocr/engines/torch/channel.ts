// Runs the script of the RapidOCR or the GLM-OCR component on a batch, and reads its answer.
import { resolve } from 'node:path';
import { type OcrImageResult, type OcrLine, ocrMetaOf } from '#main/ocr/ocr-result.ts';
import { fieldsOf, isFiniteNumber } from '#shared/unknown-values.ts';
import {
  MineruChannelRejection,
  type OcrCommandOptions,
  type OcrCommandRunner,
  parseAnswer,
  protocolError,
} from '../command-runner.ts';
import { type InstalledComponent, resolveGpuEntryCommand } from './component-snapshot.ts';

/**
 * Marks where the answer begins in stdout, so that whatever a library prints before it does no
 * harm. The text must match what the script prints.
 */
const RAPIDOCR_STDOUT_SENTINEL = '<<<RAPIDOCR_RESULT>>>';
const GLMOCR_STDOUT_SENTINEL = '<<<GLMOCR_RESULT>>>';
/**
 * Two lines in one box are still tolerated; from an estimate of 3 the image counts as an unsplit
 * paragraph.
 */
const GLM_LINE_SPLIT_DEGENERATE_MIN_LINES = 3;

export async function runRapidOcrChannel(
  runner: OcrCommandRunner,
  component: InstalledComponent | undefined,
  imagePaths: readonly string[],
  options: OcrCommandOptions,
): Promise<OcrImageResult[]> {
  // The component has to be detected beforehand; this function doesn't look for it.
  if (!component) throw protocolError('RapidOCR-torch 组件 manifest 未缓存（探测后在场才能分派）');
  const { stdout } = await runner.run(...commandLine(component, 'rapidocr_torch.py', imagePaths), options);
  return parseRapidOcrStdoutProtocol(stdout, imagePaths);
}

export async function runGlmOcrChannel(
  runner: OcrCommandRunner,
  component: InstalledComponent | undefined,
  imagePaths: readonly string[],
  options: OcrCommandOptions,
): Promise<OcrImageResult[]> {
  if (!component) throw protocolError('GLM-OCR 组件 manifest 未缓存（探测后在场才能分派）');
  const { stdout } = await runner.run(...commandLine(component, 'glmocr_torch.py', imagePaths), options);
  const results = parseGlmOcrStdoutProtocol(stdout, imagePaths);
  // The answer is well formed here, but its boxes may be too coarse. One such paragraph rejects
  // the whole batch, including the images that were read well.
  for (const [index, { texts }] of results.entries()) {
    const paragraph = findGlmDegenerateLineSplitEntry(texts);
    if (paragraph) {
      throw new MineruChannelRejection(
        describeGlmLineSplitFallback(index + 1, results.length, paragraph.lines),
      );
    }
  }
  return results;
}

function commandLine(
  { dir, manifest: { entry } }: InstalledComponent,
  defaultScript: string,
  imagePaths: readonly string[],
): [command: string, args: string[]] {
  // The manifest's first argument replaces the default script and the rest go before our own. With
  // no arguments, the default runs.
  const [script = defaultScript, ...further] = entry.args ?? [];
  // The script path is made absolute against the component's folder, so it doesn't depend on the
  // working directory. The images travel as one JSON argument, which keeps blanks in paths intact.
  return [
    resolveGpuEntryCommand(dir, entry.command),
    [resolve(dir, script), ...further, '--component-dir', dir, '--images', JSON.stringify(imagePaths)],
  ];
}

export function parseRapidOcrStdoutProtocol(stdout: string, imagePaths: readonly string[]): OcrImageResult[] {
  return parsePaddleOcrJsonProtocol(textAfter(RAPIDOCR_STDOUT_SENTINEL, stdout, 'RapidOCR'), imagePaths);
}

export function parseGlmOcrStdoutProtocol(stdout: string, imagePaths: readonly string[]): OcrImageResult[] {
  return parsePaddleOcrJsonProtocol(textAfter(GLMOCR_STDOUT_SENTINEL, stdout, 'GLM-OCR'), imagePaths);
}

function textAfter(sentinel: string, stdout: string, engine: string): string {
  // The last marker counts, in case the same text was printed earlier. Everything after it must be
  // the JSON, since only surrounding blanks are trimmed.
  const at = stdout.lastIndexOf(sentinel);
  if (at < 0) throw protocolError(`${engine} 通道 stdout 缺结果哨兵段（协议违规）`);
  return stdout.slice(at + sentinel.length).trim();
}

function parsePaddleOcrJsonProtocol(json: string, imagePaths: readonly string[]): OcrImageResult[] {
  const answer = parseAnswer(json, 'GPU 组件 stdout 非合法 JSON（协议违规）');
  // Results belong to images by position, so a missing or extra item would shift the texts to
  // other images.
  if (!Array.isArray(answer) || answer.length !== imagePaths.length) {
    throw protocolError('GPU 组件输出数组长度与输入不符（协议违规）');
  }
  // One malformed item fails the whole answer; no partial list is returned.
  return answer.map((item: unknown, index) => {
    const fields = fieldsOf(item);
    const { success, image_path, texts, meta } = fields;
    if (
      typeof success !== 'boolean' ||
      typeof image_path !== 'string' ||
      !Array.isArray(texts) ||
      !texts.every(isLine)
    ) {
      throw protocolError(`GPU 组件输出第 ${index} 项形状不符（协议违规）`);
    }
    // The figures computed from the lines are defaults: fields of the script's own meta override
    // them. Further fields of the item are kept.
    return { ...fields, success, image_path, texts, meta: { ...ocrMetaOf(texts), ...fieldsOf(meta) } };
  });
}

/** A text without a place could be found, but never masked. */
function isLine(value: unknown): value is OcrLine {
  const { text, bbox } = fieldsOf(value);
  const isPoint = (point: unknown) =>
    Array.isArray(point) && isFiniteNumber(point[0]) && isFiniteNumber(point[1]);
  // Four points or more are accepted, and each needs finite x and y. One bad point rejects the
  // line, and with it the answer.
  return typeof text === 'string' && Array.isArray(bbox) && bbox.length >= 4 && bbox.every(isPoint);
}

/** How many lines the box would hold if every wide character were as wide as a line is high. */
function glmOcrEntryImpliedLineCount(text: string, box: OcrLine['bbox']): number | undefined {
  const extent = (values: number[]) => Math.max(...values) - Math.min(...values);
  const width = extent(box.map(([x]) => x));
  const height = extent(box.map(([, y]) => y));
  // Blank text, text already broken into lines and a flat box allow no estimate. The last would
  // also divide by zero.
  if (!text.trim() || text.includes('\n') || width <= 0 || height <= 0) return undefined;
  // Characters are counted by code point in half widths: up to U+00FF one, beyond that two.
  const halves = [...text].reduce((sum, char) => sum + (char > '\u00ff' ? 2 : 1), 0);
  // With n lines, each is height / n high and holds width * n / height wide characters, so n
  // squared is characters * height / width. For 90 wide characters in a box 600 by 240, that is
  // 36, so 6 lines of 15.
  return Math.sqrt((halves * height) / (2 * width));
}

/** A whole paragraph in one box: its characters can't be placed. */
function findGlmDegenerateLineSplitEntry(
  texts: readonly OcrLine[],
): { entry: OcrLine; lines: number } | undefined {
  // The first such entry is enough to reject the batch; its estimate goes into the message.
  return texts
    .map((entry) => ({ entry, lines: glmOcrEntryImpliedLineCount(entry.text, entry.bbox) ?? 0 }))
    .find(({ lines }) => lines >= GLM_LINE_SPLIT_DEGENERATE_MIN_LINES);
}

function describeGlmLineSplitFallback(position: number, count: number, lines: number): string {
  // With several images the message names the position of the page, counted from 1; with one it
  // just says this page.
  const [where, what] = count > 1 ? [`批次第 ${position} 张页图`, '本批次'] : ['本页', ''];
  return `${where}有成段未分行的文字（约 ${Math.round(lines)} 行），GLM-OCR 无法逐行定位，${what}已改用内置引擎识别；这类大段文字的文档不建议使用 GLM-OCR`;
}
