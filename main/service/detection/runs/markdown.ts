import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { assertNamesSearched } from '#main/engine/name-search.ts';
import type { NerProgressUpdate } from '#main/engine/ner/ner-direct.ts';
import { completeDocumentEntityOccurrences } from '#main/entities/document-occurrences.ts';
import {
  anchorMatchesToMarkdownSource,
  detectMarkdownTableEntities,
  partMatchesAtCells,
  withoutExcludedCells,
} from '#main/markdown/detection-mapping.ts';
import type { MarkdownDocument } from '#main/markdown/markdown-input-adapter.ts';
import { readMarkdownDocument } from '#main/markdown/markdown-thread.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch, SourceChainStep } from '#shared/entities/pii-match.ts';
import { type DetectionRunResult, type DetectionTask, documentOptions } from './detection-run.ts';
import { markdownCanonicalDocument } from './markdown-canonical.ts';

// So often at most does a long document send what it has found so far.
const PUBLISH_CHARACTERS = 25_000;
const PUBLISH_INTERVAL_MS = 250;

const RECOGNIZING = '正在识别 Markdown 文本信息…';

export async function detectMarkdown(task: DetectionTask): Promise<DetectionRunResult> {
  const { engine, events, fileName, bytes, cancelSignal } = task;
  events.progress({
    fileName,
    type: 'start',
    stage: 'parse',
    percent: 5,
    message: '正在安全解析 Markdown 源码…',
  });
  const parsed = await readMarkdownDocument(fileName, bytes, { signal: cancelSignal });
  const { source, scanText, sidecar } = parsed;
  // The page shows the document before anything is found in it.
  events.progress({
    fileName,
    type: 'markdown-source-ready',
    stage: 'parse',
    percent: 8,
    message: 'Markdown 源码已就绪，正在后台识别…',
    markdownSource: source,
    markdownScanText: scanText,
    markdownSourceSidecar: sidecar,
    markdownBlockers: sidecar.blockers,
  });
  events.progress({ fileName, type: 'page', stage: 'recognize', percent: 32, message: RECOGNIZING });

  // Beside the text recognition. A table that defeats it leaves the text's own findings.
  const tableEntities = detectMarkdownTableEntities(parsed, engine.nameSearch).catch(
    (error: unknown): PIIMatch[] => {
      appendCrashLog(`tables not searched format=markdown code=${crashLogCode(error)}`);
      engine.nameSearch.hasOnlyRules = true;
      return [];
    },
  );
  const publish = markdownPublisher(task, parsed);
  const result = await engine.processTextInput(scanText, fileName, {
    ...documentOptions(task),
    sourceKind: 'markdown',
    onProgress: (update) => {
      throwIfAborted(cancelSignal);
      publish(update);
    },
  });
  const inTables = await tableEntities;
  assertNamesSearched(engine.nameSearch);
  const anchor = (matches: PIIMatch[]) => placeInSource(parsed, matches);
  // A name that only the table's header gives away stands in the text, too.
  const found = mergeTableEntities(withoutExcludedCells(parsed, result.matches), inTables);
  const matches = anchor(completeDocumentEntityOccurrences(scanText, found));
  throwIfAborted(cancelSignal);
  events.progress({
    fileName,
    type: 'done',
    stage: 'finalize',
    percent: 100,
    message: 'Markdown 识别完成，请处理嵌入内容后导出',
  });
  return {
    result: {
      ...result,
      matches,
      canonicalDocument: markdownCanonicalDocument(fileName, scanText, sidecar),
    },
    markdown: { source, sidecar, anchor },
  };
}

function placeInSource(parsed: MarkdownDocument, matches: PIIMatch[]): PIIMatch[] {
  return anchorMatchesToMarkdownSource(parsed, partMatchesAtCells(parsed, matches));
}

function markdownPublisher(task: DetectionTask, parsed: MarkdownDocument) {
  const { rules, events, fileName } = task;
  let pending: PIIMatch[] = [];
  let hasShownMatches = false;
  let lastEnd = 0;
  let lastTime = Date.now();
  return ({ matches, processedTextEnd, totalTextLength }: NerProgressUpdate): void => {
    if (matches.length > 0) pending.push(...placeInSource(parsed, rules.applyToStreamed(matches)));
    const isDue =
      processedTextEnd >= totalTextLength ||
      (!hasShownMatches && pending.length > 0) ||
      processedTextEnd - lastEnd >= PUBLISH_CHARACTERS ||
      Date.now() - lastTime >= PUBLISH_INTERVAL_MS;
    if (!isDue) return;
    const share = processedTextEnd / Math.max(1, totalTextLength);
    events.progress({
      fileName,
      type: 'markdown-matches',
      stage: 'recognize',
      percent: Math.min(92, Math.round(8 + 84 * share)),
      message: `${RECOGNIZING} ${Math.round(100 * share)}%`,
      processedTextEnd,
      totalTextLength,
      matches: pending,
    });
    hasShownMatches ||= pending.length > 0;
    pending = [];
    lastEnd = processedTextEnd;
    lastTime = Date.now();
  };
}

/** What both the text and the table recognition found is one finding with two sources. */
export function mergeTableEntities(
  textMatches: readonly PIIMatch[],
  tableMatches: readonly PIIMatch[],
): PIIMatch[] {
  const merged = new Map<string, PIIMatch>();
  const result: PIIMatch[] = [];
  const keyOf = ({ type, position }: PIIMatch) => `${type}:${position?.start}:${position?.end}`;
  const add = (match: PIIMatch) => {
    // Copies, because a later finding of the same place is merged into the one that stands in the list.
    const own = { ...match };
    merged.set(keyOf(match), own);
    result.push(own);
  };
  for (const match of textMatches) add(match);
  for (const match of tableMatches) {
    const known = merged.get(keyOf(match));
    if (!known) {
      add(match);
      continue;
    }
    known.confidence = Math.max(known.confidence, match.confidence);
    known.meta = { ...known.meta, ...match.meta, sourceChain: joinSources(known, match) };
  }
  return result;
}

function joinSources({ meta }: PIIMatch, { meta: tableMeta }: PIIMatch): SourceChainStep[] {
  const chain = meta.sourceChain?.length ? meta.sourceChain : [{ source: meta.source }];
  const sources = new Set(chain.map(({ source }) => source));
  const steps = sources.has(tableMeta.source) ? chain : [...chain, { source: tableMeta.source }];
  return steps.filter(({ source }) => source);
}
