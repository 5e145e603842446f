// A review of old was made on a reading that left some places out. Nobody has looked at them, so that the export leaves
// nothing there that could tell anything.
import { regionsLeftOut } from '#shared/markdown/left-out.ts';
import type { MarkdownLabel, MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';

/** "js" behind the fence of a code block. */
const LANGUAGE = /^[a-z][a-z\d+#.-]{0,19}$/i;
/** Of the numbers in a front matter the short ones say a year or an amount of things. */
const TELLING_NUMBER = /\d{5}/;

/** What takes the place of what only the reading of today knows. */
export function unreadPlaces(
  reviewed: MarkdownSourceSidecar,
  { sidecar, scanText }: { sidecar: MarkdownSourceSidecar; scanText: string },
): MarkdownLabel[] {
  return regionsLeftOut(reviewed, sidecar).flatMap((region) => {
    const { kind, nodeType, scanStart, scanEnd, sourceStart, sourceEnd } = region;
    const text = scanText.slice(scanStart, scanEnd);
    // The export removes all addresses.
    if (kind === 'link_destination' || !text.trim()) return [];
    if (nodeType === 'code' && LANGUAGE.test(text)) return [];
    if (nodeType === 'yamlScalar' || nodeType === 'yamlKey')
      return TELLING_NUMBER.test(text) ? { sourceStart, sourceEnd, text: '~' } : [];
    return { sourceStart, sourceEnd, text: nodeType === 'listItem' ? '1.' : '' };
  });
}
