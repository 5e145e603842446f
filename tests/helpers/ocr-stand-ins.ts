// Small programs that speak the protocols of the optional OCR engines, and a service that finds only them.
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256 } from '#main/base/sha256.ts';
import { OcrResourceService } from '#main/ocr/components/resource-service.ts';
import {
  createDefaultOcrCommandRunner,
  OcrCommandError,
  type OcrCommandRunner,
} from '#main/ocr/engines/command-runner.ts';
import { dispatchOcrEngineBatch } from '#main/ocr/engines/engine-dispatch.ts';
import { OcrEngineService, type OcrEngineServiceOptions } from '#main/ocr/engines/engine-service.ts';
import { type OcrRecognizeOptions, ocrMetaOf } from '#main/ocr/ocr-result.ts';

/** Runs every program as a Node.js script, so that stand-ins work on all systems; the search path holds nothing. */
export const standInRunner: OcrCommandRunner = {
  async run(command, args, options) {
    if (command === 'mineru' || command === 'nvidia-smi') throw new OcrCommandError('ENOENT', command);
    return createDefaultOcrCommandRunner().run(process.execPath, [command, ...args], options);
  },
};

/** Answers the torch probe, and else does what each image's name says. */
const interpreter = (sentinel: string, cuda: boolean) => `
const { existsSync } = require('node:fs');
const [script, ...args] = process.argv.slice(2);
if (script === '-c') console.log('a warning\\n' + JSON.stringify({ ok: true, torch: '2.11.0', cuda: ${cuda} }));
else {
  if (!existsSync(script) || args[1] !== __dirname) process.exit(9);
  const results = JSON.parse(args[3]).flatMap((image_path) => {
    const is = (word) => require('node:path').basename(image_path).startsWith(word);
    if (is('exit')) process.exit(3);
    if (is('hang')) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
    const bottom = is('paragraph') ? 100 : 20;
    const bbox = is('boxless') ? null : [[0, 0], [400, 0], [400, bottom], [0, bottom]];
    const texts = is('empty') ? [] : [{ text: '张'.repeat(40), confidence: 0.9, bbox }];
    return is('lost') ? [] : [{ success: !is('failed'), image_path, texts }];
  });
  console.log('${sentinel}\\na library speaks\\n${sentinel}\\n' + JSON.stringify(results));
}`;

export async function installStandIn(
  root: string,
  id: 'rapidocr-torch' | 'glm-ocr',
  { version = '1.0.0', cuda = true } = {},
): Promise<string> {
  const dir = join(root, id, version);
  const [script, sentinel] =
    id === 'glm-ocr'
      ? ['glmocr_torch.py', '<<<GLMOCR_RESULT>>>']
      : ['rapidocr_torch.py', '<<<RAPIDOCR_RESULT>>>'];
  const files = [{ path: script, sizeBytes: 1, sha256: sha256('#').toUpperCase() }];
  await mkdir(dir, { recursive: true });
  await writeFile(join(dir, script), '#');
  await writeFile(join(dir, 'python.cjs'), interpreter(sentinel, cuda));
  const manifest = { schemaVersion: 1, id, version, entry: { command: 'python.cjs' }, files };
  await writeFile(join(dir, 'manifest.json'), JSON.stringify(manifest));
  return dir;
}

/** `folder` is user-data folder and component root at once. */
export function standInEngineService(folder: string, options: Partial<OcrEngineServiceOptions> = {}) {
  const settings = new OcrResourceService(folder);
  const service = new OcrEngineService({
    componentRoot: () => folder,
    settingsStore: settings,
    runner: standInRunner,
    ...options,
  });
  const dispatch = (names: string[], recognizeOptions: OcrRecognizeOptions = {}) => {
    const paths = names.map((name) => join(folder, name));
    return dispatchOcrEngineBatch(service, paths, recognizeOptions, async () =>
      paths.map((image_path) => ({ success: true, image_path, texts: [], meta: ocrMetaOf([]) })),
    );
  };
  return { service, settings, dispatch };
}
