// @ts-check
// Joins the host to the scripts that every adapter shares. Tavrin puts them into "runtime" when it prepares the plug-in.
import { openToolbox } from './runtime/tools.js';

/** @param {ReturnType<typeof import('./schema.js').readConfig>} config */
export function openBridge({ userDataPath, devInstance, installedClientVersion }) {
  const toolbox = openToolbox({
    adapterId: 'zuv',
    userDataPath,
    isDevelopment: devInstance,
    installedClientVersion,
  });
  return {
    instructions: toolbox.guide,
    tools: toolbox.tools.map(({ name, title, description, inputSchema }) => ({
      name,
      title,
      description,
      inputSchema,
      /** @param {unknown} args @param {{ signal?: AbortSignal }} [options] */
      execute: (args, { signal } = {}) => toolbox.call(name, args, signal),
    })),
    deactivate: () => toolbox.close(),
  };
}
