// Whoever starts the application is its user, unless the command line asks for a development run.
import { dirname, join } from 'node:path';

export const DEVELOPMENT_SWITCH = '--development';

/**
 * What tests and developers steer the application with: `MORVEK_TEST_CONTROL`, `MORVEK_DEV_SERVER_URL`, and
 * `DEBUG_OVERLAY`, which keeps pictures of the pages.
 */
const DEVELOPMENT_VARIABLE = /^(?:MORVEK_(?:TEST_|DEV_|UPDATE_DEV_|APP_ROOT$)|DEBUG_OVERLAY)/i;

/**
 * The first thing that the application does. The decision is kept in the environment, because worker threads and
 * helper processes inherit it from there. In the user's run nothing that was there before has a say in where the
 * programs, the page and the resources come from.
 */
export function settleRunMode(): void {
  const { env, argv } = process;
  if (argv.includes(DEVELOPMENT_SWITCH)) {
    delete env.MORVEK_RESOURCES_PATH;
    return;
  }
  for (const name of Object.keys(env)) if (DEVELOPMENT_VARIABLE.test(name)) delete env[name];
  delete env.MORVEK_DIST;
  const build = buildFolder();
  env.MORVEK_DIST = build;
  env.MORVEK_RESOURCES_PATH = join(build, 'resources');
}

/** Holds the programs, the page and the resources; every program stands two folders below it. */
export function buildFolder(): string {
  return process.env.MORVEK_DIST ?? join(dirname(process.argv[1] ?? '.'), '..', '..');
}
