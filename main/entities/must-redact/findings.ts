import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { MatchList } from '../matches/match-list.ts';
import type { MustRedactOptions } from './options.ts';

/** What a rule says about a value that it found. */
export interface Finding {
  /** The name of the rule, which later stages read in the match's source. */
  rule: string;
  ruleId: string;
  type: string;
  original: string;

  start: number;
  /** Given where `original` is not as long as the text that it stands for. */
  end?: number;
  confidence: number;
  meta?: PIIMatchMeta;
}

/** One step of the must-redact pass. It reads the text, and adds to the findings or takes earlier ones away. */
export type MustRedactRule = (
  text: string,
  findings: Findings,
  options: MustRedactOptions,
) => LongWork<void> | void;

/** One text for each rule: a long document has many thousands of findings, and each would keep its own. */
const SOURCES = new Map<string, FindingSource>();

function sourceOf(rule: string): FindingSource {
  let source = SOURCES.get(rule);
  if (source === undefined) SOURCES.set(rule, (source = `must_redact:${rule}`));
  return source;
}

/** What the pass has found so far. */
export class Findings extends MatchList {
  private readonly pageNumber: number | undefined;

  constructor(textLength: number, pageNumber?: number) {
    super(textLength);
    this.pageNumber = pageNumber;
  }

  add(finding: Finding): void {
    const { rule, ruleId, type, original, start, confidence, meta } = finding;
    const match: PIIMatch = {
      type,
      original,
      position: { start, end: finding.end ?? start + original.length },
      confidence,
      meta: { source: sourceOf(rule), ruleId },
    };
    if (meta) Object.assign(match.meta, meta);
    if (this.pageNumber !== undefined) match.pageNumber = this.pageNumber;
    this.addMatch(match);
  }
}
