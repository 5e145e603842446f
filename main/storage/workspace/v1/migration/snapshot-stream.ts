// Reads the snapshot of an old file piece by piece: its text may be longer than a string can be.

import { pipeline } from 'node:stream';
import type { Token } from 'stream-json/parser.js';
import { loadJsonStreams } from '#main/base/late-packages.ts';
import type { Fields } from '#shared/unknown-values.ts';
import { demand } from './migration-error.ts';

const MAX_DEPTH = 64;
const REQUIRED_KEYS = [
  'schemaVersion',
  'projectId',
  'projectName',
  'createdAt',
  'updatedAt',
  'activeDocumentId',
  'contentRevision',
];
const WORKSPACE_SNAPSHOT_TOP_KEYS = new Set([
  ...REQUIRED_KEYS,
  'rulesetSnapshot',
  'profileSnapshot',
  'projectModeSnapshot',
  'reviewDecisionEvents',
  'workspaceCorrections',
  'folderBatch',
  'inheritedPseudonymProfile',
  'entitySelection',
]);
const DEPTH_STEPS: Partial<Record<Token['name'], number>> = {
  startObject: 1,
  startArray: 1,
  endObject: -1,
  endArray: -1,
};

/** All of the snapshot but its documents. */
export async function readTopLevelFields(bytes: AsyncIterable<Uint8Array>): Promise<Fields> {
  const fields: Fields = {};
  for await (const [key, value] of valuesAt(1, bytes, (key) => WORKSPACE_SNAPSHOT_TOP_KEYS.has(key)))
    fields[key] = value;
  for (const key of REQUIRED_KEYS)
    demand(key in fields, 'QAV_V1_SNAPSHOT_INVALID', `workspace.json 缺少字段：${key}`);
  fields.reviewDecisionEvents ??= [];
  fields.workspaceCorrections ??= [];
  return fields;
}

export async function* readDocuments(bytes: AsyncIterable<Uint8Array>): AsyncGenerator<unknown> {
  for await (const [, document] of valuesAt(2, bytes, (key) => key === 'documents')) yield document;
}

/** Answers the depth after each token. */
function createJsonDepthGuard(): (token: Token) => number {
  let depth = 0;
  return (token) => {
    depth += DEPTH_STEPS[token.name] ?? 0;
    demand(depth <= MAX_DEPTH, 'QAV_V1_JSON_DEPTH_EXCEEDED', 'workspace.json 嵌套层级超过 64');
    return depth;
  };
}

/** Under the wanted top-level keys: their values (level 1), or the elements of their lists (level 2). */
async function* valuesAt(
  level: 1 | 2,
  bytes: AsyncIterable<Uint8Array>,
  isWanted: (key: string) => boolean,
): AsyncGenerator<[string, unknown]> {
  const depthAfter = createJsonDepthGuard();
  const { Assembler, parser } = await loadJsonStreams();
  const assembler = new Assembler();
  const seen = new Set<string>();
  let key: string | undefined;
  let depth = 0;
  // A failure of the bytes ends the parser with it, and so arrives in the loop.
  const tokens: AsyncIterable<Token> = pipeline(bytes, parser.asStream({ streamValues: false }), () => {});
  for await (const token of tokens) {
    const before = depth;
    depth = depthAfter(token);
    const around = Math.min(before, depth);
    if (around === 1 && token.name === 'keyValue') {
      key = isWanted(token.value) ? token.value : undefined;
      if (key === undefined) continue;
      demand(!seen.has(key), 'QAV_V1_SNAPSHOT_INVALID', 'workspace.json 顶层字段重复或顺序异常');
      seen.add(key);
    } else if (key !== undefined && around >= level) {
      assembler.consume(token);
      if (depth === level) yield [key, assembler.current];
    } else if (key !== undefined && around === 1) {
      demand(token.name.endsWith('Array'), 'QAV_V1_SNAPSHOT_INVALID', '旧版工作区结构无效');
    }
  }
}
