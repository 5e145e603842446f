/*
 * Runs whole inputs of different shapes through the summary and compares the complete result, so
 * that a fact too many fails as well as one too few. Each result is then summarised again and must
 * come out the same, since stored records pass through the same function when they are read back.
 */
import { expect, it } from 'vitest';
import { summarizeDiagnosticDetails } from './details-summary.ts';

/**
 * The upper-case extension has to come out as 'docx', while the folder and the file name must not
 * come out at all.
 */
const path = 'C:\\案件\\张三借款合同.DOCX';

// The second row holds the rules that are easy to break. The count 7.4 becomes 7, -1 is dropped
// and the size is cut to 1,000,000,000. The refusal within `authorization` beats the permission
// beside it. Only the last round counts, and its `replacementCount` of 0 beats the 9 outside.
it.each([
  [
    'the parameters of a start',
    {
      source_paths: [path, '/home/li/证据.txt'],
      task_summary: { goals: ['summary', '张三', 'summary'], perspective: 'party_b', outputFormat: 'docx' },
      redactionOptions: { task_mode: 'ai_process', unified_pseudonyms: false, outputFormats: ['md', path] },
      resultFormat: 'md',
    },
    {
      goals: ['summary'],
      perspective: 'party_b',
      requestedResultFormat: 'docx',
      taskMode: 'ai_process',
      unifiedPseudonyms: false,
      outputFormats: ['md'],
      inputFormats: ['docx', 'unknown'],
      fileCount: 2,
      resultFormat: 'md',
    },
  ],
  [
    'a job',
    {
      purpose: 'contract_review',
      sourceFormat: '.docx',
      originalPath: path,
      originalName: '张三借款合同.docx',
      mappingPath: `${path}.zir`,
      entities: [{ type: '姓名', original: '张三', token: '【姓名001】' }],
      approvedTokens: ['【姓名001】'],
      reviewIntent: { taskType: 'timeline', outputModes: ['redline'], customInstruction: '只看张三' },
      redactionOptions: { executionMode: 'automatic', maskingMode: 'pseudonym', ruleSet: '张三专用' },
      statistics: { entityCount: 7.4, lowConfidenceCount: -1, documentCount: 1, humanReviewed: true },
      authorization: { allowRestorePath: false },
      allowRestorePath: true,
      artifact: { format: 'pdf', sizeBytes: 13_800_138_000, fallbackReason: 'markdown_unavailable' },
      rounds: [
        { resultKind: 'derived_report' },
        {
          outputFormat: 'md',
          suggestedName: '张三.md',
          validation: { valid: false, unknownTokenCount: 2, message: '张三' },
          replacementCount: 0,
        },
      ],
      replacementCount: 9,
    },
    {
      purpose: 'contract_review',
      goals: ['timeline'],
      outputKinds: ['redline'],
      executionMode: 'automatic',
      maskingMode: 'pseudonym',
      inputFormats: ['docx'],
      fileCount: 1,
      entityCount: 7,
      humanReviewed: true,
      mappingAvailable: true,
      artifactFormat: 'pdf',
      visualFallback: true,
      artifactBytes: 1_000_000_000,
      valid: false,
      unknownTokenCount: 2,
      replacementCount: 0,
      resultFormat: 'md',
      customRequirementsPresent: true,
      allowRestorePath: false,
    },
  ],
  ['no record', '张三', {}],
])('keeps the harmless facts of %s, also when they are summarised again', (_, details, expected) => {
  const summary = summarizeDiagnosticDetails(details);
  expect(summary).toStrictEqual(expected);
  // Fails when a fact is written under a name that the function doesn't read back.
  expect(summarizeDiagnosticDetails(summary)).toStrictEqual(expected);
});
