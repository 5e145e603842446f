// From files on the disk to registered documents. Listing them is the caller's step.
import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import { type BatchItem, batchItemIdOf, createBatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { userTextOf } from '#renderer/workbench/documents/failure-texts.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import {
  type IncomingFile,
  registerBatchSource,
  releaseUnlisted,
} from '#renderer/workbench/documents/sources.ts';
import { reviewableKindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { legacyOfficeExtensionOf } from '#shared/file-kinds.ts';
import type { IntakeTask } from '../activity.ts';
import { useConversionEstimate } from './conversion-estimate.ts';
import { type FileRefusal, someNames, unreadableRefusal, unsupportedRefusal } from './supported-formats.ts';

/** Long enough to read which files were left out. */
const LEFT_OUT_NOTICE_MS = 8000;

/**
 * The outcome of a run is spread over three places: the items are returned, refusal explains a run
 * that could import nothing, and a toast names losses beside a success. Nothing in this store sets
 * refusal back to null, so clearing it is up to whoever shows it.
 */
export const useImporting = defineStore('workbench-importing', () => {
  const conversion = useConversionEstimate();
  /** Why nothing of a pick or a drop could be imported. */
  const refusal = shallowRef<FileRefusal | null>(null);

  // Skipped names become a refusal only when no file is left to import; otherwise a toast names
  // them and the run goes on.
  function withoutUnsupported(files: readonly IncomingFile[]) {
    const supported = files.flatMap((file) => {
      const kind = reviewableKindOf(file.name);
      return kind ? [{ file, kind }] : [];
    });
    const skipped = files.map(({ name }) => name).filter((name) => !reviewableKindOf(name));
    if (skipped.length === 0) return supported;
    if (supported.length === 0) refusal.value = unsupportedRefusal(skipped);
    else showToast(`已跳过：${someNames(skipped)}（格式暂不支持）`, 'warning', undefined, LEFT_OUT_NOTICE_MS);
    return supported;
  }

  // The number left decides the channel: with none left the refusal is set, otherwise a toast is
  // shown. Only the first failure is quoted, so 2 failures beside 2 good files read as 2 failed, 2
  // remaining, and the reason of the first.
  function reportFailures(failures: readonly string[], left: number): void {
    if (failures.length === 0) return;
    const first = failures[0];
    if (left === 0) {
      refusal.value = unreadableRefusal(
        failures.length > 1 ? `${failures.length} 份文档导入失败。${first}` : first,
      );
      return;
    }
    const text = `${failures.length} 份文档导入失败，其余 ${left} 份可继续审查。${first}`;
    showToast(text, 'warning', undefined, LEFT_OUT_NOTICE_MS);
  }

  /** One after another; a file that fails costs only itself. Nothing is left behind when the task is given up. */
  async function importFiles(
    files: readonly IncomingFile[],
    { signal, report }: IntakeTask,
    scanSessionId?: string,
  ): Promise<BatchItem[]> {
    if (signal.aborted) return [];
    // Files of one id collapse into one before anything is registered. The Map keeps the position
    // of the first and the value of the last.
    const wanted = withoutUnsupported([
      ...new Map(files.map((file) => [batchItemIdOf(file), file])).values(),
    ]);
    const items: BatchItem[] = [];
    const failures: string[] = [];
    conversion.start(wanted.map(({ file }) => file.name).filter(legacyOfficeExtensionOf));
    // The loop notices an abort only after the pending registration has settled; the listener ends
    // the estimate at once.
    signal.addEventListener('abort', conversion.stop);
    for (const [index, { file, kind }] of wanted.entries()) {
      if (signal.aborted) break;
      // Progress counts finished files: of 3 it reports 0, 33 and 67 percent, and 100 is not
      // reached here.
      report(`正在准备导入文档（${index + 1}/${wanted.length}）`, (index / wanted.length) * 100);
      const register = () => registerBatchSource(file, scanSessionId);
      try {
        const isLegacyOffice = legacyOfficeExtensionOf(file.name) !== null;
        items.push(
          createBatchItem(
            await (isLegacyOffice ? conversion.measure(file.name, register) : register()),
            kind,
          ),
        );
      } catch (error) {
        failures.push(`${file.name}：${userTextOf(error, '无法读取该文件，请确认它仍在原位置且有权限打开')}`);
      }
    }
    // An abort can also come during the last registration, hence this check after the loop. What
    // was registered by then is in no list, so it must be released here.
    if (signal.aborted) {
      await releaseUnlisted(items);
      return [];
    }
    // An empty wanted list gets here too. It has no failures, so the refusal set by
    // withoutUnsupported stands.
    conversion.stop();
    report('');
    reportFailures(failures, items.length);
    return items;
  }

  return { conversion: conversion.status, refusal, importFiles, reportFailures };
});
