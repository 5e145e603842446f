import type { PIIMatch } from '#shared/entities/pii-match.ts';

export function sourceStartsWith({ meta }: PIIMatch, beginning: string): boolean {
  return meta?.source?.startsWith(beginning) ?? false;
}

export function isTableMatch(match: PIIMatch): boolean {
  return match.meta?.region === 'table' || sourceStartsWith(match, 'table_');
}
