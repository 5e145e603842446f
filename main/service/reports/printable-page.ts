// The frame of the pages that users keep with a case: read on a screen, printed on A4, opened years later without
// this application. So everything is inside the file, and nothing in it runs.
import { escapeHtml } from '#shared/escape-html.ts';

const STYLE = `
  :root { color-scheme: light; }
  * { box-sizing: border-box; }
  body { max-width: 1120px; margin: 0 auto; padding: 40px 32px 56px; background: #fff; color: #1b2330;
    font: 14px/1.6 "Segoe UI", "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", "Source Han Sans SC", sans-serif; }
  h1 { margin: 0 0 20px; font-size: 24px; line-height: 1.35; }
  h2 { margin: 32px 0 10px; font-size: 16px; line-height: 1.35; }
  p { margin: 0 0 8px; }
  .logo { display: block; height: 20px; margin: 0 0 16px; color: #4b5565; font-weight: 600; line-height: 20px; }
  .facts { display: grid; grid-template-columns: repeat(auto-fit, minmax(300px, 1fr)); gap: 4px 32px;
    margin: 0; padding: 14px 0; border: solid #dde1e7; border-width: 1px 0; }
  .facts div { overflow-wrap: anywhere; }
  .counts { display: flex; flex-wrap: wrap; gap: 12px; margin: 20px 0; }
  .counts div { flex: 1 1 120px; padding: 10px 16px; border: 1px solid #dde1e7; border-radius: 6px; }
  .counts b { display: block; font-size: 24px; line-height: 1.3; font-variant-numeric: tabular-nums; }
  .counts span { color: #4b5565; font-size: 13px; }
  table { width: 100%; border-collapse: collapse; font-size: 13px; }
  th, td { padding: 7px 10px; border-bottom: 1px solid #dde1e7; text-align: left; vertical-align: top;
    overflow-wrap: anywhere; }
  th { background: #eceff3; color: #4b5565; font-weight: 600; white-space: nowrap; overflow-wrap: normal; }
  .short { white-space: nowrap; }
  td ul { margin: 0; padding-left: 1.4em; }
  .code { overflow-wrap: break-word; font-size: 0.92em; }
  .number { text-align: right; white-space: nowrap; font-variant-numeric: tabular-nums; }
  .success { color: #1d7545; font-weight: 600; white-space: nowrap; }
  .error { color: #b3261e; font-weight: 600; white-space: nowrap; }
  .warning { color: #93580a; font-weight: 600; white-space: nowrap; }
  .notice { margin: 24px 0 0; padding: 10px 14px; border-left: 3px solid #848d9b; background: #f5f6f8; }
  footer { margin: 24px 0 0; color: #4b5565; font-size: 13px; }
  @media print {
    * { print-color-adjust: exact; -webkit-print-color-adjust: exact; }
    body { max-width: none; padding: 0; font-size: 10pt; }
    h1 { font-size: 17pt; }
    h2 { font-size: 12pt; break-after: avoid; }
    table, .counts span, footer { font-size: 9pt; }
    thead { display: table-header-group; }
    th, td { padding: 4pt 6pt; line-height: 1.45; }
    tr, .facts, .counts div, .notice, footer { break-inside: avoid; }
    .notice, footer { break-before: avoid; }
    .facts { grid-template-columns: 1fr 1fr; }
    details::details-content { content-visibility: visible; }
  }
`;

/** The margin boxes number the pages, so that a printed list shows whether a sheet is missing. */
function pageRule(orientation: string): string {
  return `@page { size: A4 ${orientation}; margin: 16mm 14mm 18mm;
    @bottom-center { content: counter(page) " / " counter(pages); color: #616b7b; font-size: 8pt; } }`;
}

/** `body` is HTML, the title is a text. */
export function renderPrintablePage(page: {
  title: string;
  body: string;
  orientation?: 'portrait' | 'landscape';
}): string {
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(page.title)}</title>
<style>${STYLE}${pageRule(page.orientation ?? 'portrait')}</style>
</head>
<body>
${page.body}
</body>
</html>
`;
}

/** 2026/12/26 08:10:00 */
export function localChineseTime(date: Date): string {
  return date.toLocaleString('zh-CN', {
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    hourCycle: 'h23',
  });
}
