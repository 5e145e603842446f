// Reads the organisations and people in diagrams of who owns whom.

import { lazily } from '#main/base/lazily.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { withoutSpace } from '#shared/without-space.ts';
import {
  classifyTextAnchorStatus,
  findTextSpanNear,
  searchDistanceOf,
  spanMatchesText,
} from '../cells/cell-match-location.ts';
import { type CollapsedText, collapseLayoutText, compactLayoutText, rawSpan } from '../layout/layout-text.ts';
import type { LayoutToken } from '../layout/layout-tokens.ts';
import {
  classifyRelationDiagramNode,
  type DiagramNode,
  isNumberedHeading,
  isOwnershipChartTitle,
  isPercentText,
} from './diagram-nodes.ts';
import { findPageDiagrams } from './relation-diagrams.ts';

/** Part of the source of every match, and told apart by later stages. */
export type VisualSourceLabel = 'pdf_native' | 'pdf_ocr' | 'image';

const CONFIDENCE = { org_name: 0.95, name_cn: 0.93 } as const;
const LONGEST_NODE = 40;
const SENTENCE_MARK = /[，。；：！？]/;

export function detectRelationDiagramEntities(
  tokens: readonly LayoutToken[],
  fullText: string,
  sourceLabel: VisualSourceLabel,
): PIIMatch[] {
  const collapsedFullText = lazily(() => collapseLayoutText(fullText));
  const matches = new Map<string, PIIMatch>();
  for (const page of groupBy(tokens, ({ pageNumber }) => pageNumber).values()) {
    for (const { heading, nodes, percentages } of findPageDiagrams(page)) {
      for (const node of nodes) {
        const { text } = node;
        const type = canBeName(text) ? classifyRelationDiagramNode(node, percentages) : undefined;
        if (!type) continue;
        const { id, pageNumber, bbox } = node.token;
        const key = `${pageNumber}:${type}:${bbox.x}:${bbox.y}:${text}`;
        if (matches.has(key)) continue;
        const position = locateRelationNodeSpan(node, fullText, collapsedFullText);
        matches.set(key, {
          type,
          original: text,
          confidence: CONFIDENCE[type],
          position,
          pageNumber,
          bbox: { ...bbox },
          meta: {
            source: `visual_relation_diagram_${sourceLabel}`,
            visualTable: true,
            visualRelationDiagram: true,
            pageNumber,
            heading: heading.text,
            tokenIds: [id],
            textAnchorStatus: classifyTextAnchorStatus(fullText, text, position),
            bbox: { ...bbox },
          },
        });
      }
    }
  }
  return dedupeRelationDiagramMatchesByBox([...matches.values()]);
}

function canBeName(text: string): boolean {
  return (
    text !== '' &&
    text.length <= LONGEST_NODE &&
    !SENTENCE_MARK.test(text) &&
    !isPercentText(text) &&
    !isOwnershipChartTitle(text) &&
    !isNumberedHeading(text)
  );
}

/** Start and end are 0 when the text isn't found. */
function locateRelationNodeSpan(
  { token, text }: DiagramNode,
  fullText: string,
  collapsedFullText: () => CollapsedText,
): TextSpan {
  const wanted = compactLayoutText(text);
  const { globalTextStart: start } = token;
  if (start === undefined || !Number.isFinite(start)) {
    const at = collapsedFullText().text.indexOf(wanted);
    return at < 0 ? { start: 0, end: 0 } : rawSpan(collapsedFullText(), at, wanted.length);
  }
  const own = rawSpan(collapseLayoutText(token.text), 0, wanted.length);
  const span = { start: start + own.start, end: start + own.end };
  if (spanMatchesText(fullText, text, span)) return span;
  const end = token.globalTextEnd ?? start + token.text.length;
  const distance = searchDistanceOf(text);
  return findTextSpanNear(fullText, text, start - distance, end + distance, start) ?? { start: 0, end: 0 };
}

/** Leaves one match for each box: two readings of one box can't both be right. */
export function dedupeRelationDiagramMatchesByBox(matches: readonly PIIMatch[]): PIIMatch[] {
  const half = (value: number) => Math.round(value * 2) / 2;
  const placed = matches.filter(({ bbox, meta }) => bbox ?? meta.bbox);
  const groups = groupBy(placed, ({ pageNumber, bbox, meta }) => {
    const { x, y, width, height } = (bbox ?? meta.bbox)!;
    return [pageNumber ?? meta.pageNumber, ...[x, y, width, height].map(half)].join(':');
  });
  return [...groups.values()].flatMap((group) => {
    const texts = new Set(group.map(({ original }) => withoutSpace(original)));
    if (texts.size === 1) return [mostConfident(group)];
    const located = group.filter(
      ({ meta }) => !['bbox-only', 'invalid'].includes(String(meta.textAnchorStatus)),
    );
    if (located.length === 0) return [];
    const exact = located.filter(({ meta }) => meta.textAnchorStatus === 'exact');
    return [mostConfident(exact.length > 0 ? exact : located)];
  });
}

/** The first one, if there are several. */
function mostConfident(matches: readonly PIIMatch[]): PIIMatch {
  return matches.reduce((best, match) => (match.confidence > best.confidence ? match : best));
}
