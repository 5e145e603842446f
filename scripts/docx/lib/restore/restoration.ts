import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { addedWords } from '#main/entities/word-pseudonyms.ts';
import { standsByItself } from '#shared/entities/sought-texts.ts';
import type { DocxRestoreStats } from '#shared/pseudonym-table.ts';
import { explainFileError } from '../masking-error.ts';
import { openPackage, type PackageParts } from '../package/package-parts.ts';
import { dropDanglingStories, saveDocxPreservingParts } from '../package/package-save.ts';
import { logInfo, logWarning, outputProgress } from '../progress.ts';
import { restoreFurtherText } from './further-text.ts';
import { linkTargetOf, PartLinks } from './links.ts';
import { removeLiveContent } from './live-content.ts';
import { chooseOriginals, type Originals } from './originals.ts';
import { dropEmptiedRuns, editPassage, type Passage } from './passages.ts';
import type { RestorePlan } from './restore-plan.ts';
import { countElements, readStories, type Story } from './stories.ts';
import { countTokensPresent, findTokens, type TokenHit } from './token-search.ts';

const PARAGRAPHS_PER_LINE = 50;
const LIVE_CONTENT = '会自动联网或启动程序的图片、模板、域或公式（显示的文字已保留）';

/** What the passes over one document share. */
interface Restoration {
  parts: PackageParts;
  plan: RestorePlan;
  hits: ReadonlyMap<Passage, TokenHit[]>;
  originals: Originals['byHit'];
  stats: DocxRestoreStats;
}

/** Everything happens in memory, and the output appears whole or not at all. */
export async function restoreDocx(
  inputPath: string,
  outputPath: string,
  plan: RestorePlan,
): Promise<DocxRestoreStats> {
  const input = await readFile(inputPath);
  const parts = openPackage(input, { leavesOutUnused: true });
  const stats = await restorePackage(parts, plan);
  // Without a replacement the file is handed back as it came, unless that is all that was asked for.
  if (stats.total_replacements > 0 || stats.content_removed) await saveDocxPreservingParts(parts, outputPath);
  else if (resolve(inputPath) !== resolve(outputPath)) {
    await replaceFileAtomically(outputPath, input).catch((error) => {
      throw explainFileError(error, outputPath);
    });
  }
  outputProgress(100, stats.total_replacements > 0 ? '假名还原完成' : '已生成文件，本次未找到可替换的内容');
  return stats;
}

async function restorePackage(parts: PackageParts, plan: RestorePlan): Promise<DocxRestoreStats> {
  const stats = newStats(plan);
  logInfo(`加载了 ${stats.mapping_entries} 个映射条目，${stats.occurrence_entries} 个位置级还原记录`);
  stats.dangling_refs_removed = preClean(parts);
  const still = removeLiveContent(parts);

  const tokens = [...plan.fallback.keys()];
  const { body, headers, deletions, notes } = readStories(parts, tokens);
  const passagesOf = (...stories: Story[]): Passage[] => stories.flatMap(({ passages }) => passages);
  const textsOf = (passages: readonly Passage[]): string[] => passages.map(({ text }) => text);
  const all = passagesOf(body, ...headers, ...deletions, ...notes);
  const found = findTokens(textsOf(all), tokens);
  const words = addedWords(
    found.flat().map(({ token }) => token),
    plan.wordCounts,
  );
  const isOwn = (text: string, hit: TokenHit) => !words.has(hit.token) || standsByItself(text, hit);
  const hits = new Map(
    all.map((passage, index) => [passage, found[index].filter((hit) => isOwn(passage.text, hit))]),
  );
  const { queues, byHit } = chooseOriginals([body, ...headers, ...deletions, ...notes], hits, plan);
  const restoration = { parts, plan, hits, originals: byHit, stats };
  stats.occurrence_queues_used = queues.size;
  stats.restore_fallbacks = queues.fallbacks;
  stats.tokens_in_doc = countTokensPresent(textsOf(passagesOf(body, ...headers, ...notes)), tokens);
  stats.paragraphs_processed = passagesOf(body, ...headers).filter(({ text }) => text.trim()).length;
  stats.headers_footers_processed = passagesOf(...headers).length;
  stats.tables_processed = countElements([body], 'w:tbl');
  stats.textboxes_processed = countElements([body, ...headers], 'w:txbxContent');
  outputProgress(5, `开始还原（${stats.mapping_entries} 个映射，文档中 ${stats.tokens_in_doc} 个匹配假名）`);

  const total = body.passages.length;
  restoreWithLinks(restoration, body, (index) => {
    if ((index + 1) % PARAGRAPHS_PER_LINE !== 0) return;
    outputProgress(Math.trunc(5 + (35 * index) / total), `正文段落 ${index + 1}/${total}`);
  });
  outputProgress(60, `正文和表格处理完成（${total} 个段落，${stats.tables_processed} 个表格）`);
  for (const header of headers) restoreWithLinks(restoration, header);
  outputProgress(75, '页眉页脚处理完成');
  for (const story of deletions) restorePlainly(restoration, story);
  outputProgress(85, '文本框处理完成');
  outputProgress(90, '保存并处理脚注、尾注中...');
  for (const story of notes) {
    const count = restorePlainly(restoration, story);
    stats[`${story.kind}_replacements`] = count;
    stats.note_replacements += count;
  }
  if (stats.note_replacements > 0) logInfo(`脚注/尾注回填: ${stats.note_replacements} 处`);
  const furtherTokens = new Map([...plan.fallback].filter(([token]) => !words.has(token)));
  const done = new Set([body, ...headers, ...notes].map(({ part }) => part));
  stats.total_replacements += await restoreFurtherText(parts, still, furtherTokens, done);
  const isAsked = stats.total_replacements > 0 || tokens.length === 0;
  if (still.hasRemoved && isAsked) stats.content_removed = [LIVE_CONTENT];
  return stats;
}

function preClean(parts: PackageParts): number {
  const count = dropDanglingStories(parts);
  if (count > 0) {
    logWarning(
      `input DOCX referenced ${count} missing header/footer part(s); removed the dangling references before opening`,
    );
  }
  return count;
}

function restoreWithLinks(restoration: Restoration, story: Story, onDone?: (index: number) => void): void {
  const links = new PartLinks(restoration.parts, story.part);
  story.passages.forEach((passage, index) => {
    if (restorePassage(restoration, passage, links) > 0) story.part.isTreeChanged = true;
    onDone?.(index);
  });
  links.finish();
}

function restorePlainly(restoration: Restoration, { part, passages }: Story): number {
  const count = passages.reduce((sum, passage) => sum + restorePassage(restoration, passage), 0);
  if (count > 0) part.isTreeChanged = true;
  return count;
}

function restorePassage(
  { plan, hits, originals, stats }: Restoration,
  passage: Passage,
  links?: PartLinks,
): number {
  const edits = hits.get(passage)!.map((hit) => {
    const queued = originals.get(hit);
    if (queued !== undefined) stats.occurrence_aware_replacements += 1;
    return { ...hit, text: queued ?? plan.fallback.get(hit.token)! };
  });
  if (edits.length === 0) return 0;
  const written = editPassage(passage, edits);
  edits.forEach(({ token, text, isExact }, index) => {
    stats.total_replacements += 1;
    if (!isExact) stats.normalized_matches += 1;
    if (written[index].runs.size > 1) stats.cross_run_replacements += 1;
    const target = linkTargetOf(plan.types.get(token), text);
    if (target && links?.wrap(written[index], target)) stats.hyperlinks_restored += 1;
  });
  dropEmptiedRuns(written);
  return edits.length;
}

function newStats({ fallback, queues }: RestorePlan): DocxRestoreStats {
  return {
    total_replacements: 0,
    cross_run_replacements: 0,
    normalized_matches: 0,
    paragraphs_processed: 0,
    tables_processed: 0,
    headers_footers_processed: 0,
    textboxes_processed: 0,
    mapping_entries: fallback.size,
    occurrence_entries: [...queues.values()].reduce((sum, queue) => sum + queue.length, 0),
    occurrence_aware_replacements: 0,
    occurrence_queues_used: 0,
    restore_fallbacks: [],
    hyperlinks_restored: 0,
    note_replacements: 0,
    footnote_replacements: 0,
    endnote_replacements: 0,
    comment_replacements: 0,
    tokens_in_doc: 0,
    dangling_refs_removed: 0,
    tokens_not_in_mapping: [],
    residual_tokens: [],
  };
}
