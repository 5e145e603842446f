// Asks the graphics driver and a component's own Python what they can do. A probe never fails.
import type { CudaSnapshot, TorchProbe } from '#shared/ocr/engines.ts';
import { fieldsOf, textOf } from '#shared/unknown-values.ts';
import { failureCodeOf, type OcrCommandRunner } from '../command-runner.ts';

const RAPIDOCR_TORCH_PROBE_TIMEOUT_MS = 60_000;
/**
 * Prints one line of JSON whether the import works or raises an ordinary exception, whose type
 * name becomes the error.
 */
const RAPIDOCR_TORCH_PROBE_CODE = `import json
try:
    import torch
    cuda = bool(torch.cuda.is_available())
    gpu = torch.cuda.get_device_name(0) if cuda else None
    print(json.dumps({"ok": True, "torch": str(torch.__version__), "cuda": cuda, "gpu": gpu}))
except Exception as error:
    print(json.dumps({"ok": False, "error": type(error).__name__}))
`;

const NVIDIA_QUERY = ['--query-gpu=driver_version,memory.total', '--format=csv,noheader'];
const NVIDIA_LIMIT = { timeoutMs: 10_000 };
/** 8192 MiB */
const MEMORY = /^(\d+)\s*MiB$/i;
/** CUDA Version: 12.8 */
const CUDA_VERSION = /CUDA Version:\s*(\d+(?:\.\d+)?)/;

export async function probeRapidOcrTorch(
  interpreter: string,
  runner: OcrCommandRunner,
  { timeoutMs = RAPIDOCR_TORCH_PROBE_TIMEOUT_MS } = {},
): Promise<TorchProbe> {
  try {
    const { stdout } = await runner.run(interpreter, ['-c', RAPIDOCR_TORCH_PROBE_CODE], { timeoutMs });
    // Only the last line is parsed, since importing a library may print notices first. Empty
    // output makes JSON.parse throw, which the catch below turns into an answer.
    const { ok, torch, cuda, gpu, error } = fieldsOf(JSON.parse(stdout.trim().split('\n').at(-1) ?? ''));
    if (ok === false) return { available: false, error: textOf(error) || 'probe-selfcheck-failed' };
    // Anything but a clear true with a version as text is an unknown shape, not a working library.
    if (ok !== true || typeof torch !== 'string') return { available: false, error: 'probe-shape-invalid' };
    const gpuName = textOf(gpu);
    return {
      available: true,
      version: torch,
      ...(typeof cuda === 'boolean' && { cudaAvailable: cuda }),
      ...(gpuName && { gpuName }),
    };
  } catch (error) {
    // A failed start, a timeout and unreadable JSON all end here, so callers needn't catch.
    return { available: false, error: failureCodeOf(error) };
  }
}

export async function detectCudaSnapshot(runner: OcrCommandRunner): Promise<CudaSnapshot> {
  let cards: Pick<CudaSnapshot, 'driverVersion' | 'vramBytes'>[];
  try {
    cards = parseCards((await runner.run('nvidia-smi', NVIDIA_QUERY, NVIDIA_LIMIT)).stdout);
  } catch (failure) {
    const error = failureCodeOf(failure);
    // ENOENT means that there is no nvidia-smi, the normal case without such a card, so no error
    // is given. Other failures are passed on.
    return { present: false, ...(error !== 'ENOENT' && { error }) };
  }
  // The tool ran, so a driver is taken as present although no card could be read.
  if (cards.length === 0) return { present: true, error: 'query-parse-failed' };
  // A card with unreadable memory counts as -1 and loses to any measured one. On a tie the first
  // stays.
  const largest = cards.reduce((best, card) =>
    (card.vramBytes ?? -1) > (best.vramBytes ?? -1) ? card : best,
  );
  // The query doesn't give the CUDA version, so it is taken from the tool's plain overview. If
  // this second call fails, only the version is missing.
  const overview = await runner.run('nvidia-smi', [], NVIDIA_LIMIT).catch(() => undefined);
  const cudaVersion = overview?.stdout.match(CUDA_VERSION)?.[1];
  // The chosen card is one of the list's own objects, so indexOf finds it. The index counts from
  // 1: the first card is 1, not 0.
  return {
    present: true,
    ...largest,
    ...(cudaVersion && { cudaVersion }),
    gpuCount: cards.length,
    selectedGpuIndex: cards.indexOf(largest) + 1,
  };
}

function parseCards(output: string) {
  return output
    .split('\n')
    .map((line) => line.split(',').map((field) => field.trim()))
    .filter((fields) => fields.length >= 2)
    .map(([driverVersion, memory]) => {
      // "8192 MiB" becomes 8589934592 bytes. Other text, such as a note that the value isn't
      // available, leaves the memory out but keeps the card.
      const mebibytes = memory.match(MEMORY)?.[1];
      return {
        ...(driverVersion && { driverVersion }),
        ...(mebibytes !== undefined && { vramBytes: Number(mebibytes) * 1024 * 1024 }),
      };
    });
}
