// Whoever starts the application is its user, unless the command line asks for a development run.
import { dirname, join } from 'node:path';
import { dropDevelopersVariables, environment } from './environment.ts';

export const DEVELOPMENT_SWITCH = '--development';

/**
 * The first thing that the application does. The decision is kept in the environment, because worker threads and
 * helper processes inherit it from there. In the user's run nothing that was there before has a say in where the
 * programs, the page and the resources come from. Answers the environment variables that it ignores.
 */
export function settleRunMode(): string[] {
  if (process.argv.includes(DEVELOPMENT_SWITCH)) {
    delete environment.MORVEK_RESOURCES_PATH;
    return [];
  }
  const ignored = dropDevelopersVariables();
  const build = buildFolder();
  environment.MORVEK_DIST = build;
  environment.MORVEK_RESOURCES_PATH = join(build, 'resources');
  return ignored;
}

/** Holds the programs, the page and the resources; every program stands two folders below it. */
export function buildFolder(): string {
  return environment.MORVEK_DIST ?? join(dirname(process.argv[1] ?? '.'), '..', '..');
}
