// What the two models share: where they lie, how they are loaded, and how a box of theirs is finished.
import { createRequire } from 'node:module';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import type { InferenceSession } from 'onnxruntime-node';
import { lazily } from '#main/base/lazily.ts';
import { getAppRoot } from '#main/base/paths.ts';
import { loadOnnxRuntime } from '#main/engine/ner/onnx-session.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';

/** More make these small models no faster, and text recognition runs beside them. */
const MAX_THREADS = 4;

export type ModelOutputs = Partial<Record<string, Float32Array>>;

export interface VisualModel {
  inputName: string;
  /** The width of its input, where the model states one. */
  declaredSide?: number;
  /** @param planes Three of `side` × `side` values. */
  run(planes: Float32Array, side: number): Promise<ModelOutputs>;
  release(): Promise<void>;
}

export function packagedModelPath(fileName: string): string {
  return join(getAppRoot(), 'support', 'models', 'visual-sensitive-v1', fileName);
}

export const isModelRuntimePresent = lazily((): boolean => {
  try {
    return Boolean(createRequire(import.meta.url).resolve('onnxruntime-node'));
  } catch {
    return false;
  }
});

export async function openVisualModel(path: string, { cpuOnly = false } = {}): Promise<VisualModel> {
  const { runtime, nodeLoadError } = await loadOnnxRuntime();
  if (!runtime) throw new Error('模型运行时不可用，请重新安装应用', { cause: nodeLoadError });
  const open = (executionProviders: string[]): Promise<InferenceSession> =>
    runtime.InferenceSession.create(path, {
      executionProviders,
      intraOpNumThreads: Math.min(MAX_THREADS, availableParallelism()),
      // Waiting threads would otherwise keep their cores busy between two pages.
      extra: { session: { intra_op: { allow_spinning: '0' } } },
    });
  const hasDirectMl = process.platform === 'win32' && !cpuOnly;
  const session = await (hasDirectMl ? open(['dml', 'cpu']).catch(() => open(['cpu'])) : open(['cpu']));
  const inputName = session.inputNames[0] ?? 'input';
  const input = session.inputMetadata?.[0];
  const side = input?.isTensor ? input.shape[3] : undefined;
  return {
    inputName,
    declaredSide: typeof side === 'number' && side > 0 ? side : undefined,
    async run(planes, side) {
      const outputs = await session.run({
        [inputName]: new runtime.Tensor('float32', planes, [1, 3, side, side]),
      });
      return Object.fromEntries(
        Object.entries(outputs).map(([name, { data }]) => [name, data as Float32Array]),
      );
    },
    release: () => session.release(),
  };
}

/** Grown on every side by a share of its size, held inside the image, in whole pixels. */
export function paddedBox(box: Rect, paddingRatio: number, image: Size): Rect | undefined {
  const [padX, padY] = [box.width * paddingRatio, box.height * paddingRatio];
  const x = Math.max(0, box.x - padX);
  const y = Math.max(0, box.y - padY);
  const width = Math.min(image.width - x, box.width + 2 * padX);
  const height = Math.min(image.height - y, box.height + 2 * padY);
  if (!(width > 0 && height > 0)) return undefined;
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}
