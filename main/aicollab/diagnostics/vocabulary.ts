// The words that may stand in the journal. Whatever isn't among them might be somebody's text.
import type { AiResultFormat, AiResultKind } from '#shared/aicollab/job-view.ts';

export const AI_COLLAB_DIAG_AREAS = [
  'tool',
  'transport',
  'gateway',
  'task_state',
  'export',
  'recognition',
  'restoration',
  'connector',
  'request',
] as const;

/**
 * `repeatedPolls` compares outcomes with 'waiting' and 'succeeded' by their spelling, so renaming
 * either here has to reach it too.
 */
export const AI_COLLAB_DIAG_OUTCOMES = [
  'started',
  'succeeded',
  'failed',
  'waiting',
  'cancelled',
  'retry',
  'fallback',
  'recovered',
] as const;

export const AI_CLIENT_KINDS = ['zuv', 'qwenwork', 'workbuddy', 'unknown'] as const;

/** What the assistant says that the user wants of it. */
export const AI_COLLAB_TASK_PURPOSES = [
  'contract_review',
  'document_comparison',
  'proofreading',
  'summary',
  'clause_revision',
  'relation_extraction',
  'timeline',
  'redaction',
  'restoration',
  'other',
] as const;

export const AI_COLLAB_DELIVERABLES = [
  'redline',
  'comments',
  'risk_report',
  'negotiation_notes',
  'structured_data',
  'clean_copy',
  'summary',
  'comparison',
] as const;

export const AI_COLLAB_PERSPECTIVES = ['party_a', 'party_b', 'neutral'] as const;

/**
 * 'md' and 'markdown', like 'jpg' and 'jpeg', are separate words; nothing here folds one into the
 * other.
 */
export const AI_COLLAB_FILE_KINDS = [
  'docx',
  'doc',
  'wps',
  'md',
  'markdown',
  'pdf',
  'png',
  'jpg',
  'jpeg',
  'original',
  'unknown',
] as const;

/**
 * `satisfies` checks in one direction only: a word that the shared type doesn't have fails to
 * compile, but a word that the type gains is not missed here. `as const` keeps the literal words
 * for types derived from the list.
 */
export const RESULT_FORMATS = ['docx', 'md', 'xlsx', 'csv'] as const satisfies readonly AiResultFormat[];
export const RESULT_KINDS = [
  'reviewed_document',
  'derived_report',
] as const satisfies readonly AiResultKind[];
