import { readFile } from 'node:fs/promises';
import { findOcrModelFile, type OcrModelFile } from '#main/base/ocr-models.ts';
import { loadOnnxRuntime } from '#main/engine/ner/onnx-session.ts';
import { environment, type Variable } from '#platform/environment.ts';
import { messageOf } from '#shared/errors.ts';
import type { Size } from '#shared/geometry/boxes.ts';

const DEFAULT_THREADS = 4;

/** Takes one image of three channels. */
export type Model = (
  input: Float32Array,
  size: Size,
) => Promise<{ data: Float32Array; dims: readonly number[] }>;

export interface OcrModels {
  detect: Model;
  recognize: Model;
  /** Tells a line that stands on its head. */
  classify?: Model;
  characters: string[];
}

export function positiveSetting(name: Variable, fallback: number): number {
  const value = Number.parseInt(environment[name] ?? '', 10);
  return value > 0 ? value : fallback;
}

export async function loadOcrModels(folder: string): Promise<OcrModels> {
  const { runtime, nodeLoadError } = await loadOnnxRuntime();
  if (!runtime) throw new Error(`无法加载模型运行库: ${messageOf(nodeLoadError)}`);
  const pathOf = (file: OcrModelFile) => {
    const path = findOcrModelFile(folder, file);
    if (!path) throw new Error(`缺少模型文件: ${file}`);
    return path;
  };
  const open = async (file: OcrModelFile): Promise<Model> => {
    const session = await runtime.InferenceSession.create(pathOf(file), {
      executionProviders: ['cpu'],
      intraOpNumThreads: positiveSetting('MORVEK_OCR_ONNX_THREADS', DEFAULT_THREADS),
      logSeverityLevel: 3,
      // Three sessions take turns; the threads of the two that wait would spin on the cores of the third.
      extra: { session: { intra_op: { allow_spinning: '0' } } },
    });
    return async (input, { width, height }) => {
      const feeds = { [session.inputNames[0]]: new runtime.Tensor('float32', input, [1, 3, height, width]) };
      const { data, dims } = (await session.run(feeds))[session.outputNames[0]];
      return { data: data as Float32Array, dims };
    };
  };
  const listed = (await readFile(pathOf('charset'), 'utf8')).replace(/\r?\n$/, '').split(/\r?\n/);
  return {
    detect: await open('det'),
    recognize: await open('rec'),
    classify: findOcrModelFile(folder, 'cls') ? await open('cls') : undefined,
    // The class after the list is the space, which published lists leave out.
    characters: [...listed, ' '],
  };
}
