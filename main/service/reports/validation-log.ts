import { appendFile, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { DesensitizationReport } from '#bridge/contract/reports.ts';
import { getUserDataPath } from '#main/base/paths.ts';

const HEADER =
  'timestamp,report_id,engine_version,ruleset_hash,network_out_bytes,elapsed_seconds,total_files,successful_files,total_matches\n';

function csvField(value: string | number): string {
  const text = String(value);
  return text.includes(',') ? `"${text.replaceAll('"', '""')}"` : text;
}

/** One line per report, in a table that grows over the years. */
export async function appendValidationLog({
  timestamp,
  report_id,
  meta,
  summary,
}: DesensitizationReport): Promise<void> {
  const folder = join(getUserDataPath(), 'support');
  const path = join(folder, 'validation_log.csv');
  await mkdir(folder, { recursive: true });
  await writeFile(path, HEADER, { flag: 'wx' }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
  });
  const fields = [
    timestamp,
    report_id,
    meta.engine_version ?? '',
    meta.ruleset_hash ?? '',
    meta.network_out_bytes ?? 0,
    meta.elapsed_seconds ?? '',
    summary.total_files,
    summary.successful_files,
    summary.total_matches,
  ];
  await appendFile(path, `${fields.map(csvField).join(',')}\n`);
}
