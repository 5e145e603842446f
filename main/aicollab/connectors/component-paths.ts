// Where the parts lie that an outside client is given: an installation has them packed, a development run finds them
// where they are written.
import { join } from 'node:path';
import type { Machine } from './outside-clients.ts';

export interface Installation {
  userDataPath: string;
  /** The program that starts the application. */
  appPath: string;
  /** The folder of the packaged files; in a development run that of the sources. */
  resourcesPath: string;
  isInstalled: boolean;
}

export interface ComponentPaths {
  adapterFolder: string;
  adapterEntry: string;
  runtime: string;
  icon: string;
  pluginTemplate: string;
}

export function componentPaths(
  { resourcesPath, isInstalled }: Installation,
  machine: Machine,
): ComponentPaths {
  const within = (...names: string[]) => join(resourcesPath, ...names);
  const adapterFolder = isInstalled ? within('morvek-mcp') : within('apps', 'morvek-mcp', 'dist');
  return {
    adapterFolder,
    adapterEntry: join(adapterFolder, 'server.js'),
    runtime: isInstalled
      ? within('mcp-runtime', machine.platform === 'win32' ? 'node.exe' : 'node')
      : developmentRuntime(machine),
    icon: isInstalled ? within('branding', 'logo02.png') : within('src', 'assets', 'logo02.png'),
    pluginTemplate: isInstalled ? within('morvek-zuv') : within('apps', 'morvek-zuv'),
  };
}

function developmentRuntime({ platform, env }: Machine): string {
  const chosen = env.MORVEK_MCP_NODE_RUNTIME?.trim();
  if (chosen) return chosen;
  // Elsewhere it has no one place, but the development run itself runs on it.
  if (platform !== 'win32') return process.execPath;
  return join(env.ProgramFiles || 'C:\\Program Files', 'nodejs', 'node.exe');
}
