/*
 * Takes documents through a restore, from choosing them to opening the output folder, over one set
 * of refs that all steps share. Documents come in through pickInputs or takeDropped, goToTables
 * asks which tables fit them, and runRestore inspects the chosen table, fetches a fresh token and
 * sends the documents down the road of their kind. judge turns the answer into step, runState and
 * result, and fail shows an error that leaves no result. goTo wipes the outcome of the last run,
 * so whatever still needs result or runState has to read it before that call.
 */
import { computed, ref, shallowRef, watch } from 'vue';
import type { FindTablesAnswer, RestoreProgress } from '#bridge/contract/pseudonym.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { warnBeforeClose } from '#renderer/shell/close-guard.ts';
import { baseName } from '#shared/file-kinds.ts';
import type { RestoreCandidate } from '#shared/pseudonym-table.ts';
import type { RestoreAccess } from './restore-access.ts';
import { inputSummary, isRestorable, kindOf, restoredPathIn } from './restore-inputs.ts';
import { RESTORE_ROADS, type RestoredBatch, type RestoredFile, type RoadAnswer } from './restore-roads.ts';
import { restoreErrorText, savedBesideNotice } from './restore-texts.ts';

const FILES_STAY = '回填文件仍保留在刚才选定的保存位置，请在文件管理器中手动查看。';

type FoundTables = Pick<
  Extract<FindTablesAnswer, { success: true }>,
  'tables' | 'tokenCount' | 'matchedPath' | 'doubt'
>;

export type RestoreFlow = ReturnType<typeof createRestoreFlow>;

/** Where the documents of a job go. Nobody is asked, so no file there is replaced. */
export interface RestoreDestination {
  folder(): string | undefined;
  /** What a document is called in front of the user. */
  nameOf(path: string): string;
  /** The documents tell of the whole batch of the job. */
  isReport(): boolean;
  /** Of the document that came back, before it left. */
  documentName(): string | undefined;
}

/** The three steps: documents, table, run. */
export function createRestoreFlow(access: RestoreAccess, destination?: RestoreDestination) {
  const step = ref<1 | 2 | 3>(1);
  const inputPaths = shallowRef<string[]>([]);
  const mappingPath = ref('');
  /** Documents and table are given, and not the user's to choose. */
  const isBound = ref(false);
  const inspected = shallowRef<{ irreversibleAmountCount: number } | null>(null);
  const runState = ref<'idle' | 'inspecting' | 'running' | 'success' | 'partial' | 'error'>('idle');
  const saveCanceled = ref(false);
  const progress = shallowRef<RestoreProgress>({ percent: 0, message: '' });
  const message = ref('');
  /** What the documents say about the tables. */
  const found = shallowRef<FoundTables | null>(null);
  const isComparing = ref(false);
  const openFolderError = ref('');
  const result = shallowRef<RestoredFile | RestoredBatch | null>(null);
  const nameOf = destination?.nameOf ?? baseName;
  // Blocks a second file dialog while one is open.
  let isPicking = false;
  // Number of the latest comparison, by which goToTables tells that its own answer is out of date
  // and must not overwrite the newer one.
  let comparisons = 0;

  const isBatch = computed(() => inputPaths.value.length > 1);
  const isBusy = computed(() => runState.value === 'inspecting' || runState.value === 'running');
  const isInspected = computed(() => inspected.value !== null);
  const summary = computed(() => inputSummary(inputPaths.value.map(nameOf)));
  const choice = computed((): FoundTables => {
    // With a bound table the comparison is not consulted: the table is looked up by its path in
    // the loaded list, and the matchedPath set here keeps obstacle empty.
    if (!isBound.value) return found.value ?? { tables: [] };
    const bound = access.tables.value.filter(({ filePath }) => filePath === mappingPath.value);
    return {
      tables: bound.map((table) => ({ ...table, names: [], knownTokens: 0 })),
      matchedPath: mappingPath.value,
    };
  });
  /** Why none of the tables may be taken: in other documents the same pseudonyms stand for other people. */
  const obstacle = computed(() => {
    const { tables, matchedPath, doubt } = choice.value;
    if (matchedPath) return '';
    if (doubt === 'divided') return '所选文档分属不同的假名表。请返回上一步，分开选择后回填。';
    const known = tables.filter(({ knownTokens }) => knownTokens > 0);
    // Speaks up when some tables know tokens of the documents, but none of those may serve the
    // whole batch. Two letters known only to an unmatched table whose scope is not 'project' are
    // held back; one letter alone passes, since isForInputs accepts any table for a single
    // document. isForInputs is declared further down, which works because a computed runs only
    // when it is read.
    return known.length > 0 && !known.some(isForInputs)
      ? '不能确定所选文档都属于同一份假名表。请返回上一步，每次只选一份文档回填。'
      : '';
  });
  const entries = computed(() => (result.value && 'results' in result.value ? result.value.results : []));
  const inputWarning = computed(() => {
    // Compares kinds, not extensions: an XLSX and a CSV are both 'spreadsheet' and pass, while a
    // DOCX and a CSV make two kinds.
    const isMixed = new Set(inputPaths.value.map(kindOf)).size > 1;
    return isMixed ? '批量回填请按 Word/WPS、Excel、Markdown 分开选择，每次处理同一类格式。' : '';
  });

  /** Letters that differ in their addressee alone are alike to all of their tables. */
  const isForInputs = ({ scope, filePath }: RestoreCandidate): boolean =>
    !isBatch.value || scope === 'project' || filePath === choice.value.matchedPath;

  warnBeforeClose(() => (isBusy.value ? '假名回填尚未完成，现在退出会中断回填。' : ''));

  // An inspection holds for one table only. The sync flush clears it within the assignment itself,
  // so a runRestore called right afterwards cannot take the old inspection for that of the new
  // table.
  watch(
    mappingPath,
    () => {
      inspected.value = null;
    },
    { flush: 'sync' },
  );

  async function pickInputs(mode: 'replace' | 'append'): Promise<void> {
    if (isPicking) return;
    isPicking = true;
    const answer = await pelno()
      .pseudonym.selectInputFiles()
      .catch(() => null);
    isPicking = false;
    if (answer?.success) takeInputs(answer.filePaths, mode);
  }

  // The table was chosen for the former documents, so the choice is dropped with them. The Set
  // removes duplicates and keeps first places: appending b and c to a and b gives a, b, c.
  function takeInputs(paths: readonly string[], mode: 'replace' | 'append'): void {
    mappingPath.value = '';
    message.value = '';
    inputPaths.value = [...new Set([...(mode === 'append' ? inputPaths.value : []), ...paths])];
  }

  async function takeDropped(files: readonly File[]): Promise<void> {
    const places = files.map((file) => window.hostBridge?.pathForFile(file).catch(() => null));
    // Drops what has no path: null after a failed lookup, undefined without the host bridge, and
    // blank strings. These files still count in `left`, which starts from all that were dropped.
    const paths = (await Promise.all(places)).filter((path) => path?.trim()) as string[];
    const restorable = paths.filter(isRestorable);
    if (restorable.length > 0) takeInputs(restorable, 'append');
    const left = files.length - restorable.length;
    // Has to come after takeInputs, which clears the message.
    if (left > 0) message.value = `${left} 个文件未加入：请选择 Word/WPS、XLSX、CSV 或 Markdown 文件。`;
  }

  function removeInput(path: string): void {
    mappingPath.value = '';
    inputPaths.value = inputPaths.value.filter((other) => other !== path);
  }

  // Leaves mappingPath, found and inspected alone, so a further run with the same table needs no
  // new inspection.
  function goTo(next: 1 | 2): void {
    step.value = next;
    runState.value = 'idle';
    saveCanceled.value = false;
    message.value = '';
    openFolderError.value = '';
    result.value = null;
  }

  async function goToTables(): Promise<void> {
    goTo(2);
    mappingPath.value = '';
    found.value = null;
    const comparison = ++comparisons;
    isComparing.value = true;
    progress.value = { percent: 0, message: '' };
    const authToken = await tokenOrAsk();
    const request = { inputPaths: [...inputPaths.value], authToken: authToken ?? '' };
    const answer = authToken
      ? await pelno()
          .pseudonym.findRestoreTables(request)
          .catch(() => null)
      : undefined;
    if (comparison !== comparisons) return;
    isComparing.value = false;
    // Without the password there was no question; it goes on once that is given.
    if (answer === undefined) return;
    if (answer?.success) {
      found.value = answer;
      mappingPath.value = answer.matchedPath ?? '';
    } else if (answer?.error_type === 'AUTH_REQUIRED') access.askPassword();
    else message.value = answer?.error || '文档未能与假名表比对，请返回上一步重试。';
  }

  /** After a failure the documents stay chosen. */
  function startOver(): void {
    // Reads runState before goTo turns it to 'idle'.
    if (runState.value !== 'error') inputPaths.value = [];
    goTo(1);
  }

  function retryUnfinished(): void {
    // entries derives from result, which goTo clears, so the paths are collected first.
    inputPaths.value = entries.value.filter(({ success }) => !success).map(({ inputPath }) => inputPath);
    goTo(2);
  }

  async function tokenOrAsk(): Promise<string | null> {
    const token = await access.requestRestoreSessionToken();
    if (!token) access.askPassword();
    return token;
  }

  async function inspect(): Promise<void> {
    const authToken = await tokenOrAsk();
    if (!authToken) return;
    const answer = await pelno()
      .pseudonym.inspectRestoreMapping({ mappingPath: mappingPath.value, authToken })
      .catch(() => null);
    if (answer?.success) {
      inspected.value = answer;
      return;
    }
    message.value = answer ? answer.error || '假名表检查失败' : '假名表检查失败，请重试。';
    if (answer?.error_type === 'AUTH_REQUIRED') access.askPassword();
  }

  /** Once more, into new files: the user may have been at the first ones since. */
  async function restoreOthers(): Promise<void> {
    const earlier = result.value;
    if (!earlier) return;
    const [inputPath] = inputPaths.value;
    // A single result carries no inputPath; it is added here so that both forms give the same
    // rows.
    const files = 'results' in earlier ? earlier.results : [{ ...earlier, inputPath }];
    // Of three documents, one complete, one with has_others_tokens and one failed, the last two go
    // again.
    const open = files.filter((file) => !file.success || file.stats.has_others_tokens);
    inputPaths.value = open.map((file) => file.inputPath);
    await runRestore(earlier);
    // goTo inside runRestore has emptied message and result, so a result found here belongs to the
    // new run, and after a canceled one nothing is said.
    if (result.value && runState.value !== 'error') message.value = savedBesideNotice(result.value);
  }

  /** `earlier`: of the same documents, beside which they get back the names of the others of their batch too. */
  async function runRestore(earlier?: RestoredFile | RestoredBatch): Promise<void> {
    if (isBusy.value) return;
    goTo(2);
    runState.value = 'inspecting';
    // A table that was already inspected skips this. If the inspection fails, the run ends at step
    // 2 as 'idle', with whatever message inspect has set.
    if (!isInspected.value) await inspect();
    if (!isInspected.value) {
      runState.value = 'idle';
      return;
    }
    step.value = 3;
    runState.value = 'running';
    progress.value = { percent: 0, message: '正在读取文档…' };
    await restore(earlier).catch((error) => fail(restoreErrorText(error)));
  }

  async function restore(earlier?: RestoredFile | RestoredBatch): Promise<void> {
    const paths = inputPaths.value;
    // The first path decides the road for the whole batch, so the documents have to be of one
    // kind, as inputWarning asks.
    const road = RESTORE_ROADS[kindOf(paths[0])];
    // After an earlier batch its folder serves again, without a dialog. If only b.docx of a batch
    // in /out goes again, isBatch is false and the output path below becomes /out/b_已回填.docx.
    let outputDir = earlier && 'results' in earlier ? earlier.outputDir : destination?.folder();
    if (isBatch.value && !outputDir) {
      const answer = await pelno()
        .pseudonym.selectRestoreDir({ inputPaths: [...paths] })
        .catch(() => null);
      if (!answer) return fail('无法选择输出文件夹，尚未开始回填。请返回上一步重试。');
      if (answer.canceled) return goTo(2);
      outputDir = answer.outputDir;
    }
    // Only now: a token would run out while the folder dialog stands.
    const authToken = await tokenOrAsk();
    if (!authToken) return goTo(2);

    const table = { mappingPath: mappingPath.value, authToken };
    if (isBatch.value && outputDir) {
      const request = { ...table, inputPaths: [...paths], outputDir };
      return judge(await road.batch({ ...request, ...(earlier && { isReport: true }) }));
    }
    const [inputPath] = paths;
    // After an earlier single file its own path is passed again. With neither that nor a folder
    // this stays undefined, and the user is asked for a place.
    const outputPath =
      earlier && 'outputPath' in earlier
        ? earlier.outputPath
        : outputDir && restoredPathIn(outputDir, nameOf(inputPath));
    judge(
      await road.one({
        ...table,
        inputPath,
        ...(outputPath && { outputPath }),
        preserveExistingOutput: destination !== undefined || earlier !== undefined,
        ...((earlier || destination?.isReport()) && { isReport: true }),
        documentName: destination?.documentName(),
      }),
    );
  }

  function judge(answer: RoadAnswer): void {
    // Once the mark is gone, hasOthersTokens is false for the file and restoreOthers no longer
    // picks it up.
    if (choice.value.doubt === 'mixed') {
      // The names of the batch would also get into the passage that comes from elsewhere.
      for (const file of 'results' in answer ? answer.results : [answer])
        if ('stats' in file) delete file.stats.has_others_tokens;
    }
    // The order counts: a cancellation also has success false, and a failed batch must be
    // recognised by its results before error_type is read.
    if ('canceled' in answer) {
      goTo(2);
      // Set after goTo, which clears it.
      saveCanceled.value = true;
    } else if (answer.success) {
      result.value = answer;
      runState.value = 'success';
    } else if ('results' in answer) {
      // The reasons stand in the rows of the documents.
      result.value = answer;
      runState.value = answer.partial ? 'partial' : 'error';
    } else if (answer.error_type === 'AUTH_REQUIRED') {
      goTo(2);
      access.askPassword();
    } else fail(restoreErrorText(answer));
  }

  function fail(text: string): void {
    step.value = 3;
    runState.value = 'error';
    message.value = text;
  }

  async function openRestoreOutputFolder(): Promise<void> {
    const output = result.value;
    if (!output) return;
    const { pseudonym, desensitization } = pelno();
    const opening =
      'results' in output
        ? desensitization.openOutputDir(output.outputDir)
        : pseudonym.openOutputFolder(output.outputPath);
    // A refusal says that the folder did not open, a rejected call only that this is unknown.
    // Handling both here keeps the rejection from reaching the caller.
    openFolderError.value = await opening.then(
      ({ success }) => (success ? '' : `无法打开输出文件夹。${FILES_STAY}`),
      () => `无法确认输出文件夹是否已打开。${FILES_STAY}`,
    );
  }

  return {
    step,
    inputPaths,
    summary,
    mappingPath,
    isBound,
    inspected,
    runState,
    saveCanceled,
    progress,
    message,
    openFolderError,
    result,
    isBatch,
    isBusy,
    isInspected,
    choice,
    obstacle,
    isForInputs,
    entries,
    inputWarning,
    found,
    isComparing,
    pickInputs,
    takeDropped,
    removeInput,
    goTo,
    goToTables,
    fail,
    startOver,
    retryUnfinished,
    runRestore,
    restoreOthers,
    openRestoreOutputFolder,
  };
}
