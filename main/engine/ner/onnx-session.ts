// The model runtime: which build of it this machine can load, and one loaded model that answers token ids with
// label scores.
import { readFile } from 'node:fs/promises';
import type { InferenceSession, Tensor } from 'onnxruntime-node';
import { environment } from '#platform/environment.ts';

type OnnxRuntime = typeof import('onnxruntime-node');

export type RuntimeBuild = 'native' | 'wasm' | 'none';

export interface LoadedRuntime {
  build: RuntimeBuild;
  runtime?: OnnxRuntime;
  nodeLoadError?: unknown;
  webLoadError?: unknown;
}

/** What one has to know to load the model again in another thread. */
export interface SessionRecipe {
  modelPath: string;
  build: RuntimeBuild;
  executionProviders: string[];
}

/** Answers the scores of one piece of text, a flat list of tokens times labels. */
export interface ModelSession {
  run(tokenIds: Int32Array): Promise<Float32Array>;
  release(): Promise<void>;
}

type InputRole = 'ids' | 'mask' | 'types';

const INPUT_ROLES: readonly { role: InputRole; name: string; pattern: RegExp }[] = [
  { role: 'ids', name: 'input_ids', pattern: /input.*ids/i },
  { role: 'mask', name: 'attention_mask', pattern: /attention.*mask/i },
  { role: 'types', name: 'token_type_ids', pattern: /token.*type.*ids/i },
];

interface ModelInput {
  name: string;
  role: InputRole;
  wide: boolean;
}

// A name in a variable keeps the compiler from asking for a package that most installations don't carry.
const WEB_RUNTIME = 'onnxruntime-web';

let loading: Promise<LoadedRuntime> | undefined;

export function loadOnnxRuntime(): Promise<LoadedRuntime> {
  loading ??= findRuntime();
  return loading;
}

async function findRuntime(): Promise<LoadedRuntime> {
  // It reports the machine to its maker unless it is told not to before it loads.
  environment.ORT_DISABLE_TELEMETRY = '1';
  let nodeLoadError: unknown;
  try {
    return { build: 'native', runtime: runtimeOf(await import('onnxruntime-node')) };
  } catch (error) {
    nodeLoadError = error;
  }
  try {
    return { build: 'wasm', runtime: runtimeOf(await import(WEB_RUNTIME)), nodeLoadError };
  } catch (webLoadError) {
    return { build: 'none', nodeLoadError, webLoadError };
  }
}

function runtimeOf(module: OnnxRuntime & { default?: OnnxRuntime }): OnnxRuntime {
  return module.InferenceSession ? module : module.default!;
}

function inputsOf(session: InferenceSession): ModelInput[] {
  const types = new Map(
    session.inputMetadata?.map((input) => [input.name, input.isTensor ? input.type : 'int64']),
  );
  const names = session.inputNames?.length ? session.inputNames : [...types.keys()];
  const inputs = names.flatMap((name) => {
    const match = INPUT_ROLES.find((entry) => entry.name === name || entry.pattern.test(name));
    return match ? [{ name, role: match.role, wide: (types.get(name) ?? 'int64').includes('64') }] : [];
  });
  return inputs.length > 0 ? inputs : INPUT_ROLES.map(({ name, role }) => ({ name, role, wide: true }));
}

function valuesOf(role: InputRole, tokenIds: Int32Array): Int32Array {
  if (role === 'ids') return tokenIds;
  return new Int32Array(tokenIds.length).fill(role === 'mask' ? 1 : 0);
}

export async function openOnnxSession(recipe: SessionRecipe): Promise<ModelSession> {
  const { runtime } = await loadOnnxRuntime();
  if (!runtime) throw new Error('The ONNX runtime could not be loaded');
  const onCpu = recipe.executionProviders[0] === 'cpu';
  const options: InferenceSession.SessionOptions = {
    executionProviders: recipe.executionProviders,
    // Windows run side by side, one thread each: that uses the cores three times better than sharing one window
    // between them.
    ...(onCpu ? { intraOpNumThreads: 1, interOpNumThreads: 1 } : {}),
  };
  const session =
    recipe.build === 'wasm'
      ? await runtime.InferenceSession.create(await readFile(recipe.modelPath), options)
      : await runtime.InferenceSession.create(recipe.modelPath, options);
  const inputs = inputsOf(session);
  const output = session.outputNames[0];

  return {
    async run(tokenIds) {
      const feeds: Record<string, Tensor> = {};
      const shape = [1, tokenIds.length];
      for (const { name, role, wide } of inputs) {
        const values = valuesOf(role, tokenIds);
        feeds[name] = wide
          ? new runtime.Tensor('int64', BigInt64Array.from(values, BigInt), shape)
          : new runtime.Tensor('int32', values, shape);
      }
      const results = await session.run(feeds);
      return results[output].data as Float32Array;
    },
    release: () => session.release(),
  };
}
