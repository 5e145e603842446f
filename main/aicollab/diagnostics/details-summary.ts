/*
 * Boils an arbitrary object down to facts from fixed lists, counts and flags. The parts where
 * callers keep such things are looked up first, each fact is then taken from the first place that
 * has it, and at last the facts without a value are removed. Paths, names and free text are used
 * only to derive something harmless, such as a file kind, a count or whether there is any. The
 * result can be merged with others and summarised again.
 */
import {
  AI_BATCH_RESULT_MODES,
  AI_EXECUTION_MODES,
  AI_MASKING_MODES,
  AI_PURPOSES,
  AI_TASK_MODES,
} from '#shared/aicollab/redaction-options.ts';
import { type Fields, fieldsOf, textOf } from '#shared/unknown-values.ts';
import { choice, choices, count, flag } from './value-rules.ts';
import {
  AI_COLLAB_DELIVERABLES,
  AI_COLLAB_FILE_KINDS,
  AI_COLLAB_PERSPECTIVES,
  AI_COLLAB_TASK_PURPOSES,
  RESULT_FORMATS,
  RESULT_KINDS,
} from './vocabulary.ts';

/**
 * Limits the listed kinds, not the count: 150 paths give 100 kinds and a `fileCount` of 150.
 */
const MOST_FILES = 100;
const EXTENSION = /\.([a-z]+)$/i;

export type DetailsSummary = Partial<ReturnType<typeof knownFacts>>;

/**
 * What may be told of a job, a job's view, the parameters of a request or a result. Each of them names the same
 * things differently. A summary may be summarised again: what it says stays.
 */
export function summarizeDiagnosticDetails(details: unknown): DetailsSummary {
  // False and 0 stay, as they are answers. Undefined and empty lists go, so that merging summaries
  // doesn't overwrite a known fact with nothing.
  const facts = Object.entries(knownFacts(fieldsOf(details)));
  return Object.fromEntries(
    facts.filter(([, fact]) => fact !== undefined && !(Array.isArray(fact) && fact.length === 0)),
  );
}

/**
 * Each key of the result is also read from `given` under its own name. That is what lets a summary
 * pass a second time unchanged, and a new fact needs the same.
 */
function knownFacts(given: Fields) {
  // Without a part of its own the object itself serves, which covers flat parameters and finished
  // summaries. The same goes for the options, the statistics and the validation below.
  const task = fieldsOf(given.task_summary || given.taskSummary || given.reviewIntent || given);
  const options = fieldsOf(given.redactionOptions || given);
  const statistics = fieldsOf(given.statistics || given);
  // Only the latest round speaks for the job; an earlier one may have been of another kind or
  // format.
  const round = fieldsOf(Array.isArray(given.rounds) ? given.rounds.at(-1) : undefined);
  const validation = fieldsOf(given.validation || round.validation || given);
  const authorization = fieldsOf(given.authorization);
  const artifact = fieldsOf(given.artifact);
  const sanitizedArtifact = fieldsOf(given.sanitizedArtifact);
  const paths = pathsOf(given);
  // With `??` a refusal in `authorization` stands even if the outer object says true.
  const granted = (name: string) => flag(authorization[name] ?? given[name]);
  // Facts that may rightly be false or 0 are mostly joined by `??`, names and lists by `||`. An
  // empty list has length 0 and so gives way to the next source of a count. A `mappingPath` that
  // is present but null or empty means there is no mapping, while without that key the flag of an
  // earlier summary is taken. Of a custom instruction only its presence is kept.
  return {
    purpose: choice(given.purpose, AI_PURPOSES),
    goals: choices(task.goals || [task.taskType], AI_COLLAB_TASK_PURPOSES),
    perspective: choice(task.perspective, AI_COLLAB_PERSPECTIVES),
    outputKinds: choices(task.outputKinds || task.outputModes, AI_COLLAB_DELIVERABLES),
    requestedResultFormat: choice(task.outputFormat || given.requestedResultFormat, RESULT_FORMATS),
    restorationRequested: flag(task.restorationRequested),
    taskMode: choice(options.taskMode || options.task_mode, AI_TASK_MODES),
    executionMode: choice(options.executionMode || options.execution_mode, AI_EXECUTION_MODES),
    batchResultMode: choice(options.batchResultMode || options.batch_result_mode, AI_BATCH_RESULT_MODES),
    maskingMode: choice(options.maskingMode || options.masking_mode, AI_MASKING_MODES),
    unifiedPseudonyms: flag(options.unifiedPseudonyms ?? options.unified_pseudonyms),
    outputFormats: choices(options.outputFormats || options.output_formats, AI_COLLAB_FILE_KINDS),
    inputFormats: paths
      ? paths.slice(0, MOST_FILES).map(fileKindOf)
      : choices(given.inputFormats || [textOf(given.sourceFormat).replace('.', '')], AI_COLLAB_FILE_KINDS),
    fileCount: count(
      lengthOf(given.childJobIds) || lengthOf(paths) || statistics.documentCount || given.fileCount,
    ),
    entityCount: count(statistics.entityCount),
    lowConfidenceCount: count(statistics.lowConfidenceCount),
    humanReviewed: flag(statistics.humanReviewed),
    mappingAvailable:
      'mappingPath' in given
        ? typeof given.mappingPath === 'string' && given.mappingPath !== ''
        : flag(given.mappingAvailable),
    artifactFormat: choice(
      artifact.format || sanitizedArtifact.format || given.artifactFormat,
      AI_COLLAB_FILE_KINDS,
    ),
    visualFallback: artifact.fallbackReason === 'markdown_unavailable' || flag(given.visualFallback),
    attachmentCount: count(
      lengthOf(artifact.attachments) || lengthOf(sanitizedArtifact.attachments) || given.attachmentCount,
    ),
    valid: flag(validation.valid),
    missingTokenCount: count(validation.missingTokenCount),
    unknownTokenCount: count(validation.unknownTokenCount),
    malformedTokenCount: count(validation.malformedTokenCount),
    replacementCount: count(round.replacementCount ?? given.replacementCount),
    residualTokenCount: count(round.residualTokenCount ?? given.residualTokenCount),
    resultKind: choice(round.resultKind || given.resultKind || given.result_kind, RESULT_KINDS),
    resultFormat: choice(
      round.outputFormat || given.outputFormat || given.output_format || given.resultFormat,
      RESULT_FORMATS,
    ),
    artifactBytes: count(artifact.sizeBytes || given.artifactBytes),
    attempt: count(given.attempt),
    timeoutMs: count(given.timeoutMs),
    ocrAvailable: flag(given.ocrAvailable),
    exportConfirmed: flag(given.exportConfirmed),
    customRequirementsPresent:
      flag(given.customRequirementsPresent) ??
      (typeof task.customInstruction === 'string' ? task.customInstruction !== '' : undefined),
    allowRedactionPath: granted('allowRedactionPath'),
    allowRestorePath: granted('allowRestorePath'),
    allowSanitizedDelivery: granted('allowSanitizedDelivery'),
    autoRestoreAfterValidation: granted('autoRestoreAfterValidation'),
  };
}

/**
 * A single path becomes a list of one. Anything else that isn't a list gives undefined, and the
 * formats are then taken from `inputFormats` or `sourceFormat`.
 */
function pathsOf(given: Fields): unknown[] | undefined {
  const path = given.sourcePath || given.source_path;
  const paths = given.sourcePaths || given.source_paths || (path ? [path] : undefined);
  return Array.isArray(paths) ? paths : undefined;
}

function fileKindOf(path: unknown): (typeof AI_COLLAB_FILE_KINDS)[number] {
  // Only letters after the last dot count, in lower case: "a.DOCX" gives 'docx', "a.mp3" no
  // extension. An unlisted one becomes 'unknown' rather than being dropped, so each path keeps its
  // place in the list.
  const extension = typeof path === 'string' ? EXTENSION.exec(path)?.[1].toLowerCase() : undefined;
  return choice(extension, AI_COLLAB_FILE_KINDS) ?? 'unknown';
}

function lengthOf(list: unknown): number | undefined {
  return Array.isArray(list) ? list.length : undefined;
}
