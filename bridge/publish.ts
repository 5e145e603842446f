// Runs before the page's own scripts: the page's entry imports it first.
import { publishBridge, reportBridgeError } from './bridge-object.ts';
import * as client from './client.ts';

publishBridge(client);

addEventListener('error', (event) => {
  // Pictures and other elements that fail to load raise the same event without an error.
  if (event.error) reportBridgeError(client, 'uncaught-exception', event.error);
});
