// What the user has settled about the outside assistants, and the file that keeps it.

import { constants } from 'node:fs';
import { access, mkdir, readFile } from 'node:fs/promises';
import { dirname, isAbsolute, join, normalize } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import { AI_ADAPTER_IDS, type AiAdapterId } from '#shared/aicollab/adapters.ts';
import type { McpAutomationSettings } from '#shared/aicollab/connectors.ts';
import { fieldsOf, isOneOf, isRecord, textOf } from '#shared/unknown-values.ts';

const LONGEST_PATH = 1024;

export interface McpConnectorSettings extends McpAutomationSettings {
  /** The clients that the user has set up, in the order in which he did. */
  selected: AiAdapterId[];
  /** When each of them last called with success. */
  verifiedAt: Partial<Record<AiAdapterId, string>>;
}

type OutputFolders = Pick<McpAutomationSettings, 'sanitizedOutputDir' | 'restoredOutputDir'>;

export function settingsFile(userDataPath: string): string {
  return join(userDataPath, 'ai-collab', 'mcp-connectors.json');
}

export function defaultOutputFolders(userDataPath: string, documentsPath: string | undefined): OutputFolders {
  const base = documentsPath ? join(documentsPath, 'Tavrin') : join(userDataPath, 'MCP输出');
  return { sanitizedOutputDir: join(base, '脱敏文件'), restoredOutputDir: join(base, '还原文件') };
}

/** Whatever can't be read or used is as if it had never been settled. */
export async function readConnectorSettings(
  path: string,
  defaults: () => OutputFolders,
): Promise<McpConnectorSettings> {
  const stored = fieldsOf(
    await readFile(path, 'utf8')
      .then(JSON.parse)
      .catch(() => undefined),
  );
  const folder = (name: keyof OutputFolders) => {
    const value = textOf(stored[name]);
    return isAbsolute(value) ? normalize(value) : defaults()[name];
  };
  const selected = Array.isArray(stored.selected) ? stored.selected : [];
  const times = fieldsOf(stored.verifiedAt);
  return {
    schemaVersion: 1,
    selected: [...new Set(selected.filter((id) => isOneOf(id, AI_ADAPTER_IDS)))],
    verifiedAt: Object.fromEntries(
      AI_ADAPTER_IDS.filter((id) => !Number.isNaN(Date.parse(textOf(times[id])))).map((id) => [
        id,
        times[id],
      ]),
    ),
    sanitizedOutputDir: folder('sanitizedOutputDir'),
    restoredOutputDir: folder('restoredOutputDir'),
    shareRestorePassword: false,
  };
}

export async function writeConnectorSettings(path: string, settings: McpConnectorSettings): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await replaceFileAtomically(path, `${JSON.stringify(settings, null, 2)}\n`);
}

export function automationOf(settings: McpConnectorSettings): McpAutomationSettings {
  const { schemaVersion, sanitizedOutputDir, restoredOutputDir, shareRestorePassword } = settings;
  return { schemaVersion, sanitizedOutputDir, restoredOutputDir, shareRestorePassword };
}

/** The folders that a change asks for, made and found fit to write into. */
export async function prepareOutputFolders(
  update: unknown,
  current: OutputFolders,
): Promise<Partial<OutputFolders>> {
  if (!isRecord(update)) throw new Error('自动化设置无效');
  const folders: Partial<OutputFolders> = {};
  for (const name of ['sanitizedOutputDir', 'restoredOutputDir'] as const) {
    if (update[name] !== undefined) folders[name] = checkedFolder(update[name]);
  }
  if (update.shareRestorePassword === true) {
    throw new Error('保密密码只能在Tavrin本机输入，不能交给 AI 助手');
  }
  const { sanitizedOutputDir, restoredOutputDir } = { ...current, ...folders };
  if (Object.keys(folders).length > 0 && isInsideFolder(restoredOutputDir, sanitizedOutputDir)) {
    throw new Error('还原成果目录不能与脱敏文件目录相同，也不能位于其中，否则 AI 助手能读到还原后的文件');
  }
  for (const folder of Object.values(folders)) {
    await mkdir(folder, { recursive: true });
    await access(folder, constants.W_OK);
  }
  return folders;
}

function checkedFolder(path: unknown): string {
  if (typeof path === 'string' && isAbsolute(path) && path.length <= LONGEST_PATH) return normalize(path);
  throw new Error('请选择有效的本机绝对文件夹路径');
}
