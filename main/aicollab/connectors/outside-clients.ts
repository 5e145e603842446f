// The outside assistants as programs of this machine: where each is installed, and how it is found there.
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { runProcess } from '#main/base/child-process.ts';
import { type Environment, environment } from '#platform/environment.ts';
import type { AiAdapterId } from '#shared/aicollab/adapters.ts';

const REGISTRY_LIMIT_MS = 5000;
/** `(Default)    REG_SZ    "C:\Program Files\WorkBuddy\WorkBuddy.exe" "%1"` */
const REGISTERED_PROGRAM = /REG_SZ.*?"([^"]+\.exe)"/is;
/** "2.10.1", also with something behind it */
const VERSION_FOLDER = /^(\d+)\.(\d+)\.(\d+)/;

/** What a search needs to know of the machine; all of it belongs to Windows. */
export interface Machine {
  platform: NodeJS.Platform;
  env: Environment;
  driveRoots: readonly string[];
  registryTool: string;
}

interface OutsideClient {
  /** Links with this scheme open the program, so the registry knows where it is. */
  scheme?: string;
  folder: string;
  places: readonly (keyof typeof PLACES)[];
  executables: readonly string[];
  /** Also lies in a folder for each installed version. */
  versionedExecutable?: string;
  startArguments?: readonly string[];
}

const PLACES = {
  ownPrograms: ({ env }: Machine) => [env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'Programs')],
  programFiles: ({ env }: Machine) => [env.ProgramFiles],
  programFiles32: ({ env }: Machine) => [env['ProgramFiles(x86)']],
  drives: ({ driveRoots }: Machine) => driveRoots,
};

export const OUTSIDE_CLIENTS: Record<AiAdapterId, OutsideClient> = {
  qwenwork: {
    scheme: 'qwenwork-cn',
    folder: 'QwenWorkCN',
    places: ['ownPrograms', 'programFiles', 'drives'],
    executables: ['Launcher.exe', 'QwenWorkCN.exe'],
    versionedExecutable: 'QwenWorkCN.exe',
    // Its page for the servers that it may use.
    startArguments: ['qwenwork-cn://connectors'],
  },
  workbuddy: {
    scheme: 'workbuddy',
    folder: 'WorkBuddy',
    places: ['ownPrograms', 'programFiles', 'programFiles32'],
    executables: ['WorkBuddy.exe'],
  },
  zuv: {
    folder: 'DeepSeek Harness',
    places: ['ownPrograms', 'programFiles', 'programFiles32'],
    executables: ['DeepSeek Harness.exe'],
  },
};

export function thisMachine(): Machine {
  return {
    platform: process.platform,
    env: environment,
    driveRoots: ['C:\\', 'D:\\', 'E:\\'],
    registryTool: join(environment.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe'),
  };
}

/** The program of an installed client. */
export async function findOutsideClient(id: AiAdapterId, machine: Machine): Promise<string | undefined> {
  if (machine.platform !== 'win32') return undefined;
  const client = OUTSIDE_CLIENTS[id];
  const registered = client.scheme && (await registeredProgram(client.scheme, machine));
  if (registered && (await isFile(registered))) return registered;

  const folders = client.places.flatMap((place) =>
    PLACES[place](machine).flatMap((parent) => (parent ? join(parent, client.folder) : [])),
  );
  const usual = folders.flatMap((folder) => client.executables.map((name) => join(folder, name)));
  return (await firstFile(usual)) ?? (await newestVersion(folders, client.versionedExecutable));
}

async function registeredProgram(scheme: string, { registryTool }: Machine): Promise<string | undefined> {
  const key = `HKCU\\Software\\Classes\\${scheme}\\shell\\open\\command`;
  const { stdout } = await runProcess(registryTool, ['query', key, '/ve'], { limitMs: REGISTRY_LIMIT_MS });
  return REGISTERED_PROGRAM.exec(decodeConsole(stdout))?.[1];
}

/** The system's tools write in the language's old encoding, which matters for a user with a Chinese name. */
function decodeConsole(output: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(output);
  } catch {
    return new TextDecoder('gb18030').decode(output);
  }
}

async function newestVersion(
  folders: readonly string[],
  executable: string | undefined,
): Promise<string | undefined> {
  if (!executable) return undefined;
  for (const folder of folders) {
    const versions = (await readdir(folder).catch(() => [])).flatMap((name) => {
      const parts = VERSION_FOLDER.exec(name)?.slice(1).map(Number);
      return parts ? { name, parts } : [];
    });
    versions.sort((a, b) => compareParts(b.parts, a.parts));
    const found = await firstFile(versions.map(({ name }) => join(folder, name, executable)));
    if (found) return found;
  }
  return undefined;
}

function compareParts(a: readonly number[], b: readonly number[]): number {
  return a.map((part, index) => part - b[index]!).find((difference) => difference !== 0) ?? 0;
}

async function firstFile(paths: readonly string[]): Promise<string | undefined> {
  for (const path of paths) if (await isFile(path)) return path;
  return undefined;
}

export function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (status) => status.isFile(),
    () => false,
  );
}
