// @ts-check
// What the host loads: it hands over the configuration and gets the tools.
import { openBridge } from './bridge.js';
import { readConfig } from './schema.js';

export const name = '@morvek/zuv-plugin';

/** @param {unknown} config As in divuvi.patch.yml. */
export function activate(config) {
  return openBridge(readConfig(config));
}
