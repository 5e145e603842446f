// The configuration that the user pastes into an outside client, which then starts the adapter with it.
import { readFile } from 'node:fs/promises';
import type { Environment } from '#platform/environment.ts';
import type { AiAdapterId } from '#shared/aicollab/adapters.ts';
import type { ComponentPaths, Installation } from './component-paths.ts';
import { isFile } from './outside-clients.ts';

const JPEG_MARK = Buffer.of(0xff, 0xd8, 0xff);
const PNG_MARK = Buffer.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);

/**
 * Every value is fixed at the time of the call: a client that is updated later keeps the version
 * in its pasted text until the text is made again.
 */
export async function setupText(
  id: AiAdapterId,
  installation: Installation,
  paths: ComponentPaths,
  installedVersion: string,
): Promise<string> {
  await checkComponents(paths, installation.isInstalled);
  // `iconUrl` may be undefined, and JSON.stringify then drops the key. Spreading false adds
  // nothing, so other clients get neither `type` nor `timeout`.
  const server = {
    iconUrl: await iconAsLink(paths.icon),
    ...(id === 'workbuddy' && { type: 'stdio', timeout: 60_000 }),
    command: paths.runtime,
    args: [paths.adapterEntry],
    env: {
      MORVEK_AI_ADAPTER_ID: id,
      MORVEK_APP_PATH: installation.appPath,
      MORVEK_USER_DATA: installation.userDataPath,
      MORVEK_DEV_INSTANCE: installation.isInstalled ? '0' : '1',
      MORVEK_MCP_ICON_PATH: paths.icon,
      MORVEK_CLIENT_INSTALLED_VERSION: installedVersion,
    } satisfies Environment,
  };
  return JSON.stringify({ mcpServers: { morvek: server } }, null, 2);
}

/**
 * Stops at the first component that is not a file. An installed application asks for a repair, a
 * development run says what to set or build.
 */
async function checkComponents(
  { runtime, adapterEntry }: ComponentPaths,
  isInstalled: boolean,
): Promise<void> {
  if (!(await isFile(runtime))) {
    throw new Error(
      isInstalled
        ? 'AI 协作运行组件缺失，请修复安装'
        : '未找到 AI 协作运行组件，请在环境变量 MORVEK_MCP_NODE_RUNTIME 中填写它的路径',
    );
  }
  if (!(await isFile(adapterEntry))) {
    throw new Error(
      isInstalled ? 'AI 协作服务组件缺失，请修复安装' : 'AI 协作服务组件尚未构建，请先构建后再试',
    );
  }
}

/**
 * An icon that can't be read or is of another kind yields no link and no error. The type follows
 * the bytes, not the name: a JPEG called logo02.png becomes image/jpeg.
 */
async function iconAsLink(path: string): Promise<string | undefined> {
  const icon = await readFile(path).catch(() => undefined);
  const type = icon && (isJpeg(icon) ? 'image/jpeg' : startsWith(icon, PNG_MARK) && 'image/png');
  return type ? `data:${type};base64,${icon.toString('base64')}` : undefined;
}

export function isJpeg(bytes: Buffer): boolean {
  return startsWith(bytes, JPEG_MARK);
}

/**
 * Bytes shorter than the mark, even none at all, compare as unequal.
 */
function startsWith(bytes: Buffer, mark: Buffer): boolean {
  return bytes.subarray(0, mark.length).equals(mark);
}
