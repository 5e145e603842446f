import { randomUUID } from 'node:crypto';
import type { RecognitionUiTiming, TableDetectRequest, TableDetectResult } from '#bridge/contract/excel.ts';
import { sendToPage } from '#main/base/channels.ts';
import { sha256 } from '#main/base/sha256.ts';
import { appendNerRuntimeLog } from '#main/engine/ner/ner-runtime-log.ts';
import { activePacks, applyCapabilityProfile } from '#main/engine/user-rules/capability-registry.ts';
import { TABLE_ROUTE } from '#main/tables/recognition/reconcile.ts';
import { isRecognitionLimit } from '#main/tables/table-limits.ts';
import type { AppPage } from '#platform/types.ts';
import type { ExcelRecognitionProgress, RecognitionUpdate } from '#shared/tables/recognition-progress.ts';
import { mergeRecognitionProgress } from '#shared/tables/recognition-updates.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { isFiniteNumber } from '#shared/unknown-values.ts';
import { chooseRuleSet } from '../detection/detection-task.ts';
import type { ServiceParts } from '../service-state.ts';
import { logTableFailure } from './table-failures.ts';
import { requestIdOf } from './table-operations.ts';
import type { RunningRecognition, TableSession, TableSessions } from './table-sessions.ts';

const MAX_FIGURE = 100_000_000;
const UI_FIGURES: readonly (keyof RecognitionUiTiming)[] = [
  'revision',
  'processedCells',
  'totalCells',
  'incomingEntities',
  'addedEntities',
  'entityCount',
  'mergeMs',
  'aliasMs',
  'snapshotMs',
  'totalMs',
];

type Services = Pick<ServiceParts, 'engines' | 'ruleSets' | 'capabilities'> & { sessions: TableSessions };

function logTiming(session: TableSession, stage: string, figures: object): void {
  appendNerRuntimeLog('ExcelRecognition', stage, undefined, {
    session: sha256(session.id).slice(0, 12),
    ...figures,
  });
}

export function logUiTiming(session: TableSession, timing: RecognitionUiTiming): void {
  const isFigure = (value: unknown) => isFiniteNumber(value) && value >= 0 && value <= MAX_FIGURE;
  if (!UI_FIGURES.every((name) => isFigure(timing[name]))) return;
  const figures = UI_FIGURES.map((name) => [name, Math.round(timing[name] * 100) / 100]);
  logTiming(session, 'review-update', Object.fromEntries(figures));
}

/** Takes the place of the page's running recognition. */
export async function recogniseTable(
  page: AppPage,
  request: TableDetectRequest,
  services: Services,
): Promise<TableDetectResult> {
  const session = services.sessions.require(page, request.sessionId);
  const earlier = session.recognition?.ended;
  services.sessions.abortRecognition(page, { silently: true });
  // A worker refuses a second recognition while the first is still winding down.
  const result: Promise<TableDetectResult> = Promise.resolve(earlier).then(() =>
    runRecognition(page, request, session, recognition, services),
  );
  const recognition = { controller: new AbortController(), ended: result.catch(() => undefined) };
  session.recognition = recognition;
  try {
    return await result;
  } catch (error) {
    logTableFailure('ExcelDetect', 'detect-failed', error, 'excel');
    throw error;
  } finally {
    if (session.recognition === recognition) session.recognition = undefined;
  }
}

async function runRecognition(
  page: AppPage,
  request: TableDetectRequest,
  session: TableSession,
  recognition: RunningRecognition,
  { engines, ruleSets, capabilities }: Services,
): Promise<TableDetectResult> {
  const { enabledTypes = [], workspaceCorrections, resumeProgress, keepsUpdates } = request;
  const cancelSignal = recognition.controller.signal;
  const requestId = requestIdOf(request) || randomUUID();
  const engine = await engines.forTask();
  const { nameSearch } = engine;
  nameSearch.acceptsRulesAlone = request.acceptsRulesAlone === true;
  applyCapabilityProfile(engine, capabilities);
  const ruleSetSnapshot = await chooseRuleSet(ruleSets, request, TABLE_ROUTE);

  let progress: ExcelRecognitionProgress | undefined;
  const published: TableEntity[] = [];
  const onProgress = (update: RecognitionUpdate, entities: TableEntity[]) => {
    // The merge takes over the lists of the first update, and changes them later.
    progress = mergeRecognitionProgress(progress, progress ? update : structuredClone(update));
    for (const entity of entities) published.push(entity);
    // A run that was only stopped still reports: the page resumes from its last update.
    if (recognition.isSilenced) return;
    sendToPage(page, 'excel:recognition-progress', {
      sessionId: session.id,
      requestId,
      progress: update,
      entities,
    });
  };
  function resultOf(entities: TableEntity[], automaticDetectionIncomplete: boolean): TableDetectResult {
    const gaps = {
      automaticDetectionIncomplete,
      missingRulePacks: capabilities.missingParts(),
      ...(nameSearch.hasOnlyRules && { hasOnlyRules: true as const }),
    };
    if (!keepsUpdates) return { entities, progress, ...gaps };
    const placeById = new Map(published.map(({ id }, place) => [id, place]));
    return { entities: [], places: entities.map(({ id }) => placeById.get(id) as number), ...gaps };
  }
  try {
    const entities = await session.table.detect(
      enabledTypes,
      async (text) => {
        const options = { cancelSignal, isTable: true };
        const { matches } = await engine.processTextInput(text, session.fileName, options);
        return { matches, hasOnlyRules: nameSearch.hasOnlyRules };
      },
      cancelSignal,
      {
        ruleSetSnapshot,
        workspaceCorrections,
        engineRules: activePacks(capabilities),
        resumeProgress,
        incrementalProgress: true,
      },
      onProgress,
      (timing) => logTiming(session, timing.phase, timing),
    );
    return resultOf(entities, false);
  } catch (error) {
    if (!isRecognitionLimit(error)) throw error;
    return resultOf(published, true);
  }
}
