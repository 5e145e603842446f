// The name model as a service: which model file, whether it is loaded, and what it finds in a text.
import { existsSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getAppRoot } from '#main/base/paths.ts';
import { sha256 } from '#main/base/sha256.ts';
import { environment } from '#platform/environment.ts';
import { type ModuleSnapshot, takeModuleSnapshot } from './module-snapshot.ts';
import { NerResultCache, NO_MODEL_VERSION, runtimeChangedError } from './ner-result-cache.ts';
import { appendNerRuntimeLog } from './ner-runtime-log.ts';
import type { LoadedRuntime, ModelSession, RuntimeBuild, SessionRecipe } from './onnx-session.ts';
import type { NerPrediction, NerSpan } from './protocol.ts';
import { decodeSpans, encodePiece, parseVocabulary, type Vocabulary } from './token-labels.ts';

const COMPONENT = 'NerService';
const PRODUCTION_MODEL = ['ner-cn-v3', 'model_int8pc.onnx'];
/**
 * The order is the preference: the first of these files that exists becomes the baseline. The last
 * one also serves as the path when none exists.
 */
const BASELINE_MODELS = [
  ['ner_base_bert', 'model_int8.onnx'],
  ['ner_base_bert', 'model.onnx'],
  ['ner_tiny_bert_int8.onnx'],
  ['ner_tiny_bert.onnx'],
];
const TOKENIZER_FOLDERS = [['ner_base_bert'], ['ner_finetuned_char'], ['pretrained', 'char_bert_cn']];
const WINDOW = 450;
const OVERLAP = 50;
/**
 * So much text is read on both sides of a span: 100–103 becomes 84–119, cut at the ends of the
 * text.
 */
const SPAN_CONTEXT = 16;
const WINDOWS_PER_COLLECTION = 20;
const DEFAULT_MAX_LEN = 256;
const FULL_TEXT_VERSION = 'ner:full-v1';

export interface NerServiceOptions {
  runtime: LoadedRuntime;
  openSession: (recipe: SessionRecipe) => Promise<ModelSession>;
}

/**
 * Kept as a promise outside the class, so all services of the process share one listing and a
 * repeated init doesn't run it again.
 */
let moduleSnapshot: Promise<ModuleSnapshot> | undefined;

function errorText(error: unknown): string | null {
  if (error === undefined || error === null) return null;
  return error instanceof Error ? `${error.name}: ${error.message}` : String(error);
}

/** Size and time of a file, which tell whether it was replaced. */
function stampOf(file: string): [number, number] | null {
  // A missing file gives null instead of an exception; other failures of the file system still
  // throw.
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats ? [stats.size, stats.mtimeMs] : null;
}

/**
 * The whole path is searched, folders included. With the native build, ner_base_bert/model.onnx
 * gives ner:roberta-fp32; with any other build the precision is left out and the same file gives
 * ner:roberta-wasm.
 */
function modelVersion(path: string, build: RuntimeBuild): string {
  const native = build === 'native';
  const precision = path.includes('int8') ? 'int8' : 'fp32';
  if (path.includes('ner-cn-v3')) return native ? 'ner:cn-v3-int8' : 'ner:cn-v3-wasm';
  if (path.includes('ner-full-v1')) return FULL_TEXT_VERSION;
  if (path.includes('ner_base_bert')) return native ? `ner:roberta-${precision}` : 'ner:roberta-wasm';
  if (path.includes('ner_tiny_bert')) return native ? `ner:tinybert-${precision}` : 'ner:tinybert-wasm';
  return native ? NO_MODEL_VERSION : 'ner:onnx-wasm';
}

export class NerService {
  readonly modelPath: string;
  readonly baselinePath: string | undefined;
  private readonly tokenizerFolder: string;
  private readonly runtime: LoadedRuntime;
  private readonly openSession: NerServiceOptions['openSession'];
  private readonly cache = new NerResultCache();
  private session: ModelSession | undefined;
  private vocabulary: Vocabulary | undefined;
  private labels: (string | undefined)[] = [];
  private maxLen = DEFAULT_MAX_LEN;
  /**
   * Goes up whenever earlier results lose their worth. Asynchronous work notes it before waiting
   * and compares afterwards; a difference means that its result must not be used.
   */
  private predictionGeneration = 0;
  /**
   * What the cached results were computed with. It is undefined until the first prediction and
   * again after a release.
   */
  private seen: { session: ModelSession; vocabulary?: Vocabulary; fingerprint: string } | undefined;
  /**
   * Stays set after a success, so later calls of init get the same true at once. Only a failure or
   * a release clears it.
   */
  private initialising: Promise<boolean> | undefined;

  constructor({ runtime, openSession }: NerServiceOptions) {
    this.runtime = runtime;
    this.openSession = openSession;
    const models = join(getAppRoot(), 'support', 'models');
    const baselines = BASELINE_MODELS.map((parts) => join(models, ...parts));
    const production = join(models, ...PRODUCTION_MODEL);
    const preferred = environment.NER_CN_MODEL;
    this.baselinePath = baselines.find((path) => existsSync(path));
    // A preferred path counts only if the file exists, and it wins even when the production model
    // is disabled. If no model is found, the path still points somewhere, and load reports it as
    // missing.
    if (preferred && existsSync(preferred)) this.modelPath = preferred;
    else if (!environment.NER_CN_DISABLE_V3 && existsSync(production)) this.modelPath = production;
    else this.modelPath = this.baselinePath ?? baselines.at(-1)!;
    const tokenizers = TOKENIZER_FOLDERS.map((parts) => join(models, ...parts));
    this.tokenizerFolder =
      tokenizers.find((folder) => existsSync(join(folder, 'vocab.txt'))) ?? tokenizers.at(-1)!;
    appendNerRuntimeLog(COMPONENT, 'model-selected', undefined, {
      modelPath: this.modelPath,
      modelExists: existsSync(this.modelPath),
      baselineAvailable: this.baselinePath !== undefined,
    });
  }

  isLoaded(): boolean {
    return this.session !== undefined;
  }

  /** Loads the model; false when that failed, and the next call tries again. */
  init(): Promise<boolean> {
    if (this.initialising) return this.initialising;
    const attempt = this.load().then((usable) => {
      // The comparison matters after a release: a new attempt may already stand here, and the late
      // failure of the old one must not wipe it out.
      if (!usable && this.initialising === attempt) this.initialising = undefined;
      return usable;
    });
    this.initialising = attempt;
    return attempt;
  }

  release(): void {
    // Raised before anything else is dropped, so a read that is still waiting for the model ends
    // in an error instead of delivering spans of a released session.
    this.predictionGeneration += 1;
    this.cache.clear();
    this.seen = undefined;
    this.initialising = undefined;
    const { session } = this;
    this.session = undefined;
    // Nobody waits for the closing, and its failure is swallowed. The field is already empty by
    // then, so no new prediction can reach this session.
    void session?.release().catch(() => undefined);
  }

  /** Every entity of the text, in order of discovery. */
  async predictFull(text: string): Promise<NerSpan[]> {
    if (!this.canPredict()) return [];
    const { entities } = await this.cached(this.textKey(text), text, async () => ({
      entities: await this.readWindows(text),
      version: FULL_TEXT_VERSION,
    }));
    return entities;
  }

  /** The entities around the given spans, or those of the beginning of the text that the model reads at once. */
  async predict(text: string, spans?: readonly { start: number; end: number }[]): Promise<NerPrediction> {
    if (!this.canPredict()) return { entities: [], version: NO_MODEL_VERSION };
    const places = (spans ?? []).map(({ start, end }) => ({ start, end }));
    // The prefix keeps these answers apart from those of predictFull for the same text. Order and
    // repetition of the spans are part of the key; other properties of the callers' objects are
    // not, since only start and end were copied.
    const key = `span:${this.textKey(text)}:${JSON.stringify(places)}`;
    return this.cached(key, text, async () => {
      // A span 10–13 in a text of 20 characters gives the piece 0–20. Without spans the whole text
      // is one piece, and the limit on its length is left to encodePiece.
      const pieces =
        places.length === 0
          ? [{ start: 0, end: text.length }]
          : places.map(({ start, end }) => ({
              start: Math.max(0, start - SPAN_CONTEXT),
              end: Math.min(text.length, end + SPAN_CONTEXT),
            }));
      // Pieces of neighbouring spans can overlap, and nothing is filtered here, so an entity may
      // stand twice in the answer.
      const found = await Promise.all(pieces.map(({ start, end }) => this.readPiece(text, start, end)));
      return { entities: found.flat(), version: modelVersion(this.modelPath, this.runtime.build) };
    });
  }

  // ---- loading ----

  private async load(): Promise<boolean> {
    // Has to be read before the first await, or a release during loading would go unnoticed.
    const generation = this.predictionGeneration;
    const { build, nodeLoadError, webLoadError } = this.runtime;
    if (build === 'none') {
      moduleSnapshot ??= takeModuleSnapshot();
      appendNerRuntimeLog(COMPONENT, 'init-fast-fail', undefined, {
        reason: 'onnxruntime-unavailable',
        backend: build,
        nodeLoadError: errorText(nodeLoadError),
        webLoadError: errorText(webLoadError),
        moduleSnapshot: await moduleSnapshot,
      });
      return false;
    }
    // Looked up on every attempt, so a file that is put in this place later can still be loaded.
    // The path itself was settled in the constructor.
    if (!existsSync(this.modelPath)) {
      const details = { reason: 'model-missing', modelPath: this.modelPath };
      appendNerRuntimeLog(COMPONENT, 'init-fast-fail', undefined, details);
      return false;
    }
    try {
      const session = await this.openModel(build);
      // The service was released while the model was opening. The late session belongs to nobody,
      // so it is closed here and never stored; the error goes to the catch below, which turns it
      // into false.
      if (generation !== this.predictionGeneration) {
        await session.release();
        throw runtimeChangedError();
      }
      // The two readers swallow their own failures. A true from here therefore means only that the
      // session is open; canPredict asks separately for vocabulary and labels.
      this.session = session;
      this.readVocabulary();
      this.readConfiguration();
      return true;
    } catch (error) {
      appendNerRuntimeLog(COMPONENT, 'init-session-error', error);
      // After a release another load may have stored its session already, so only the attempt of
      // the current generation may clear the field.
      if (generation === this.predictionGeneration) this.session = undefined;
      return false;
    }
  }

  /**
   * The WebAssembly build knows one provider, so ONNX_FORCE_CPU is not even asked there. The
   * native build tries DirectML first and, if opening fails, once more with the CPU alone.
   */
  private async openModel(build: RuntimeBuild): Promise<ModelSession> {
    const open = (executionProviders: string[]) =>
      this.openSession({ modelPath: this.modelPath, build, executionProviders });
    if (build === 'wasm') return open(['wasm']);
    if (environment.ONNX_FORCE_CPU) return open(['cpu']);
    try {
      return await open(['dml', 'cpu']);
    } catch (error) {
      // In a process of its own the failure has to be seen: the client starts another one on the CPU.
      if (environment.MORVEK_NER_WORKER === '1') throw error;
      return open(['cpu']);
    }
  }

  private readVocabulary(): void {
    try {
      this.vocabulary = parseVocabulary(readFileSync(join(this.tokenizerFolder, 'vocab.txt'), 'utf8'));
    } catch {
      this.vocabulary = undefined;
    }
  }

  private readConfiguration(): void {
    // The configuration beside the model goes before that of the tokenizer folder. If the first
    // exists but can't be read, the second is not tried.
    const beside = join(dirname(this.modelPath), 'config.json');
    try {
      const file = existsSync(beside) ? beside : join(this.tokenizerFolder, 'config.json');
      const content = JSON.parse(readFileSync(file, 'utf8'));
      // Each field is taken on its own; one that is missing leaves the earlier value, which is 256
      // for the length at first.
      if (typeof content.max_position_embeddings === 'number') this.maxLen = content.max_position_embeddings;
      if (typeof content.id2label === 'object' && content.id2label !== null) {
        // Sorted as numbers, so that 10 follows 9 and not 1. Only the order survives into the
        // array, so the ids have to run from 0 without gaps for place and id to agree.
        const labels = Object.entries(content.id2label).sort(
          ([left], [right]) => Number(left) - Number(right),
        );
        this.labels = labels.map(([, label]) => String(label));
      }
    } catch {
      // Without labels the model answers nothing, which the health check notices.
    }
  }

  // ---- reading ----

  private canPredict(): boolean {
    // The reading methods rely on this check having passed: they use session and vocabulary
    // without asking again.
    return this.session !== undefined && this.vocabulary !== undefined && this.labels.length > 0;
  }

  private async readWindows(text: string): Promise<NerSpan[]> {
    const starts = [0];
    // Windows begin 400 characters apart. A text of 900 characters is read from 0, 400 and 800,
    // one of 450 only from 0.
    while (starts.at(-1)! + WINDOW < text.length) starts.push(starts.at(-1)! + WINDOW - OVERLAP);
    let done = 0;
    const windows = await Promise.all(
      starts.map(async (start) => {
        const found = await this.readPiece(text, start, Math.min(text.length, start + WINDOW));
        done += 1;
        // Counts finished windows, not started ones. The function gc exists only when the process
        // was started with garbage collection exposed; otherwise nothing happens.
        if (done % WINDOWS_PER_COLLECTION === 0) globalThis.gc?.();
        return found;
      }),
    );
    const known = new Set<string>();
    return windows.flat().filter(({ start, end, type }) => {
      // A name in the overlap may come from two windows; with equal bounds and type the first one
      // stays. Different bounds count as different entities.
      const key = `${start}:${end}:${type}`;
      return !known.has(key) && known.add(key);
    });
  }

  private async readPiece(text: string, start: number, end: number): Promise<NerSpan[]> {
    const generation = this.predictionGeneration;
    const { tokenIds, offsets } = encodePiece(text.slice(start, end), this.vocabulary!, this.maxLen);
    const logits = await this.session!.run(tokenIds);
    // The session may have been released or its files exchanged during the run, so these logits
    // could belong to another model than the labels.
    if (generation !== this.predictionGeneration) throw runtimeChangedError();
    return decodeSpans(logits, offsets, this.labels, start);
  }

  private textKey(text: string): string {
    return `${WINDOW}:${OVERLAP}:${sha256(text)}`;
  }

  private cached(key: string, text: string, compute: () => Promise<NerPrediction>): Promise<NerPrediction> {
    // Must come before the generation is read. The first call finds nothing seen and raises the
    // number; noted earlier, it would make the check after computing fail.
    this.noticeChanges();
    const generation = this.predictionGeneration;
    return this.cache.run(key, text.length, async () => {
      const result = await compute();
      // Looks at the files again, because one exchanged during the computing would otherwise go
      // unnoticed until the next call.
      this.noticeChanges();
      if (generation !== this.predictionGeneration) throw runtimeChangedError();
      return result;
    });
  }

  /** A model file that was exchanged under us makes everything that is known about texts worthless. */
  private noticeChanges(): void {
    const { session, vocabulary, seen } = this;
    if (!session) {
      if (seen) this.forgetResults();
      this.seen = undefined;
      return;
    }
    const fingerprint = this.fingerprint();
    // Sessions are compared by identity, so reopening the same file also counts as a change.
    const same =
      seen?.session === session && seen.vocabulary === vocabulary && seen.fingerprint === fingerprint;
    if (same) return;
    this.forgetResults();
    this.seen = { session, vocabulary, fingerprint };
  }

  private forgetResults(): void {
    this.predictionGeneration += 1;
    this.cache.clear();
  }

  /**
   * A file that is missing enters as null, so its appearing or vanishing changes the string as
   * well. Three files are looked up each time, even for predictions that the cache can answer.
   */
  private fingerprint(): string {
    const { padId, unkId, clsId, sepId } = this.vocabulary ?? {};
    return JSON.stringify([
      this.modelPath,
      this.tokenizerFolder,
      this.runtime.build,
      environment.ONNX_FORCE_CPU ?? '',
      this.maxLen,
      [padId, unkId, clsId, sepId],
      this.labels,
      stampOf(this.modelPath),
      stampOf(join(dirname(this.modelPath), 'config.json')),
      stampOf(join(this.tokenizerFolder, 'vocab.txt')),
    ]);
  }
}
