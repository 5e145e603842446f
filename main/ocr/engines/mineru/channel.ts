// Has MinerU parse one image after the other, and makes lines of the text blocks that it leaves in its home folder.
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { inWorkFolder } from '#main/base/work-folders.ts';
import { type OcrImageResult, ocrMetaOf } from '#main/ocr/ocr-result.ts';
import { unlessCancelled } from '#main/ocr/runner/ocr-abort.ts';
import type { Environment } from '#platform/environment.ts';
import {
  MineruChannelRejection,
  OcrCommandError,
  type OcrCommandRunner,
  protocolError,
} from '../command-runner.ts';
import { readImagePixelSize } from '../image-facts.ts';
import { resolveMineruHome } from './discovery.ts';
import type { MineruParseServerManager } from './parse-server.ts';
import {
  buildMineruParseArgs,
  convertMinerUBboxToImagePixels,
  MINERU_LAYOUT_TIER_SET,
  MINERU_MAX_WAIT_SECONDS,
  MINERU_SERVICE_START_MS,
  type MineruCliAnswer,
  type MineruPage,
  parseMinerUDocvortexMiddle,
  parseMineruCliStdout,
} from './protocol.ts';

/** The resident service has lost its parse server. */
const SERVER_FAULTS = ['no_engine', 'engine_unavailable', 'parse_server_unavailable', 'tier_mismatch'];

interface Limits {
  /** For each image. */
  timeoutMs: number;
  /**
   * Ends a running command, but merely stops the waiting for a shared preparation.
   */
  signal?: AbortSignal;
}

/**
 * Keep one instance for as long as its server manager is in use: the memory of the forced restart
 * lives here, and a new channel for each page would allow a new restart each time.
 */
export class MineruChannel {
  readonly #runner: OcrCommandRunner;
  readonly #env: Environment;
  readonly #server: MineruParseServerManager;
  /** A restart takes minutes: one that didn't help is not tried again for every page. */
  #hasForcedRestart = false;

  constructor(runner: OcrCommandRunner, env: Environment, server: MineruParseServerManager) {
    this.#runner = runner;
    this.#env = env;
    this.#server = server;
  }

  /**
   * The images go strictly one after the other, and results keep their order. The first failure
   * rejects the whole run, and the results gathered so far are dropped with it.
   */
  async run(exe: string, imagePaths: readonly string[], limits: Limits): Promise<OcrImageResult[]> {
    const results: OcrImageResult[] = [];
    for (const path of imagePaths) {
      const { pages, tier } = await this.runMineruParseFile(exe, path, limits);
      // An image has a single page, and the parser throws on a document without pages, so pages[0]
      // exists.
      results.push(await buildMinerUPageResult(pages[0], path, tier));
    }
    return results;
  }

  runMineruParseFile(
    exe: string,
    path: string,
    limits: Limits,
  ): Promise<{ pages: MineruPage[]; tier: string }> {
    // MinerU takes whole seconds from 1 to 600: 2500 ms becomes 3, 0 ms becomes 1, and 900 000 ms
    // is cut to 600.
    const wait = Math.min(MINERU_MAX_WAIT_SECONDS, Math.max(1, Math.ceil(limits.timeoutMs / 1000)));
    return inWorkFolder(async (folder) => {
      // MinerU is made to write its Markdown here, where it vanishes with the folder. The text and
      // boxes are read from the layout document in MinerU's home instead.
      const outputPath = join(folder, 'page.md');
      const answer = await this.#parseWithRepairs(exe, buildMineruParseArgs(path, outputPath, wait), limits);
      if (!answer.ok) throw protocolError(`MinerU 服务返回错误（${answer.errorCode || 'unknown'}）`);
      // Checked before the tier is put into a path, so that just the names in
      // MINERU_LAYOUT_TIER_SET get that far.
      const tier = requireLayoutTier(answer.tier);
      const layoutPath = await findMineruParsedJson(resolveMineruHome(this.#env), answer.sha256, tier);
      if (!layoutPath) throw protocolError(`MinerU 解析产物 JSON 未找到（doclib/parsed ${tier} 布局缺文件）`);
      return { pages: parseMinerUDocvortexMiddle(JSON.parse(await readFile(layoutPath, 'utf8'))), tier };
    });
  }

  /**
   * Parses up to three times: once as it stands, once more after starting a stopped service, and
   * once more after a forced preparation. An error answer that is left over is returned for the
   * caller to report; a failed command without a readable answer throws.
   */
  async #parseWithRepairs(
    exe: string,
    args: string[],
    { timeoutMs, signal }: Limits,
  ): Promise<MineruCliAnswer> {
    // The commands must use the same home in which the layout document is looked for later.
    const env = { MINERU_HOME: resolveMineruHome(this.#env) };
    // The failure handler is the second argument of then(), not a catch(), so it sees failed
    // commands but not the protocol error of a command that succeeded with unreadable output.
    const parse = () =>
      this.#runner
        .run(exe, args, { timeoutMs, signal, env })
        .then(({ stdout }) => parseMineruCliStdout(stdout), readAnswerOfFailure);
    // Other tasks may wait for the same preparation, so a cancellation only stops the waiting.
    await unlessCancelled(this.#server.ensureReady(exe), signal);
    let answer = await parse();
    if (!answer.ok && answer.errorCode === 'server_not_running') {
      await this.#runner.run(exe, ['server', 'start'], { timeoutMs: MINERU_SERVICE_START_MS, signal, env });
      answer = await parse();
    }
    // Looks at the latest answer, so a service that was just started and then lacks its engine
    // still gets the second repair.
    if (answer.ok || !SERVER_FAULTS.includes(answer.errorCode) || this.#hasForcedRestart) return answer;
    // Set before the waiting, so a restart that fails or is cancelled also counts as the one
    // attempt.
    this.#hasForcedRestart = true;
    await unlessCancelled(this.#server.ensureReady(exe, { force: true }), signal);
    return parse();
  }
}

/** MinerU prints its error as an answer, and then exits with a status. */
function readAnswerOfFailure(error: unknown): MineruCliAnswer {
  // Without output there is no answer to read, as when the program could not be started, and the
  // error goes on unchanged.
  if (!(error instanceof OcrCommandError) || !error.stdout) throw error;
  try {
    return parseMineruCliStdout(error.stdout);
  } catch {
    // The failure of the command says more than the complaint that its output isn't a valid
    // answer.
    throw error;
  }
}

/**
 * Lets a tier through if its results have block boxes. `flash` gives text alone, so its result
 * can't be placed on the page and is rejected with a reason of its own.
 */
function requireLayoutTier(tier: string | undefined): string {
  if (tier && MINERU_LAYOUT_TIER_SET.has(tier)) return tier;
  if (!tier) {
    throw new MineruChannelRejection(
      'MINERU_TIER_MISSING: CLI done 记录缺 tier 字段（4.x 协议必带），无法断言版面档，已回退 CPU 内置引擎',
    );
  }
  throw new MineruChannelRejection(
    tier === 'flash'
      ? 'MINERU_TIER_FLASH: mineruTier=flash（版面不可用：flash 档仅文本提取、无块级 bbox），已拒绝并回退 CPU 内置引擎'
      : `MINERU_TIER_UNEXPECTED: 服务返回档位 ${tier}（预期 basic/standard 版面档），已拒绝并回退 CPU 内置引擎`,
  );
}

/** The newest layout document of a parsed file. */
export async function findMineruParsedJson(
  home: string,
  sha256: string,
  tier: string,
): Promise<string | undefined> {
  // For the digest abcdef and the tier basic this is doclib/parsed/ab/abcdef/basic.
  const folder = join(home, 'doclib', 'parsed', sha256.slice(0, 2), sha256, tier);
  // A missing folder counts as an empty one, so the caller gets undefined and can report a missing
  // document in its own words.
  const names = await readdir(folder).catch(() => []);
  const paths = names.filter((name) => name.endsWith('.json')).map((name) => join(folder, name));
  const files = await Promise.all(paths.map(async (path) => ({ path, time: (await stat(path)).mtimeMs })));
  // Several documents may lie there from earlier parses; the latest change time wins.
  return files.sort((a, b) => b.time - a.time)[0]?.path;
}

/**
 * The entries carry no score, so each line gets confidence 1. The average is set after the spread
 * to replace the one worked out by ocrMetaOf, which also makes it 1 for a page without text.
 */
export async function buildMinerUPageResult(
  page: MineruPage,
  imagePath: string,
  tier: string,
): Promise<OcrImageResult> {
  const { width, height } = await readImagePixelSize(imagePath);
  const texts = page.entries.map(({ text, bbox }) => ({
    text,
    confidence: 1,
    bbox: convertMinerUBboxToImagePixels(bbox, width, height),
  }));
  return {
    success: true,
    image_path: imagePath,
    texts,
    meta: { ...ocrMetaOf(texts), avg_confidence: 1, mineruMode: 'image', mineruTier: tier },
  };
}
