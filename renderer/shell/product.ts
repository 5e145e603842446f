// What a report of a problem says of the application that it comes from.
import { version } from '../../package.json';

export const PRODUCT_VERSION: string = version;

/** As the browser names it: "Mozilla/5.0 (Windows NT 10.0; Win64; x64) …" */
const SYSTEMS = [
  ['Windows', 'Windows'],
  ['Macintosh', 'macOS'],
  ['Linux', 'Linux'],
];

/** "Windows 中文版 0.6.1" */
export function productText(agent = globalThis.navigator?.userAgent ?? ''): string {
  const system = SYSTEMS.find(([mark]) => agent.includes(mark))?.[1];
  return [system, '中文版', PRODUCT_VERSION].filter(Boolean).join(' ');
}
