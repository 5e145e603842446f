// What both papers say of a run in the same words.
import type { ReportMeta } from '#bridge/contract/reports.ts';

export const NOT_MEASURED = '未测量';
export const CHECKSUMS = '导出文件校验值（SHA-256，生成本报告时）';

/** Nobody counts bytes. Each request to the web is counted, whether a window or an update check wants it. */
export function networkText({ network_requests, network_requests_blocked = 0 }: ReportMeta): string {
  if (network_requests === undefined) return NOT_MEASURED;
  const blocked = network_requests_blocked > 0 ? `，另拦截 ${network_requests_blocked} 次` : '';
  return `软件启动以来对外请求 ${network_requests} 次${blocked}`;
}
