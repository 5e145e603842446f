import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DesensitizationReport, FileResult } from '#bridge/contract/reports.ts';
import { getAppRoot, getResourcesPath } from '#main/base/paths.ts';
import { escapeHtml } from '#shared/escape-html.ts';
import { CHECKSUMS, NOT_MEASURED, networkText } from './measured-facts.ts';
import { localChineseTime, renderPrintablePage } from './printable-page.ts';
import { openPointsOf } from './report-record.ts';

const LOGO_FILES = ['logo02.png', 'logo.png'];
const LOGO_TEXT = 'Morvek Tavrin';

/** Inside the page, so that the report stands on its own; the name alone where no picture is installed. */
function renderLogo(): string {
  const resources = getResourcesPath();
  const folders = [getAppRoot(), ...(resources ? [resources, join(resources, 'app')] : [])];
  for (const folder of folders) {
    for (const name of LOGO_FILES) {
      try {
        const picture = readFileSync(join(folder, name)).toString('base64');
        return `<img class="logo" alt="${LOGO_TEXT}" src="data:image/png;base64,${picture}">`;
      } catch {
        // The next place may have one.
      }
    }
  }
  return `<div class="logo">${LOGO_TEXT}</div>`;
}

/** These papers go to courts: they say only what the run has established, and of what else readers look for that it hasn't. */
function factsOf({ report_id, timestamp, meta }: DesensitizationReport): [label: string, value: string][] {
  const facts: [string, string | undefined][] = [
    ['报告ID：', report_id],
    ['生成时间：', localChineseTime(new Date(timestamp))],
    ['引擎版本：', meta.engine_version],
    ['二维码检测器：', meta.qr_detector_version],
    ['规则指纹：', NOT_MEASURED],
    ['网络出站：', networkText(meta)],
    ['OCR相似度：', meta.ocr_similarity_measured?.toFixed(3)],
  ];
  return facts.filter((fact): fact is [string, string] => !!fact[1]);
}

function renderFile(file: FileResult): string {
  const { fileName, fileType, success, matches, unmaskedCount, leftReadable } = file;
  const failure = unmaskedCount ? `待人工处理（仍有 ${escapeHtml(unmaskedCount)} 处未能脱敏）` : '失败';
  const points = openPointsOf(file).map((point) => `<li>${escapeHtml(point)}</li>`);
  const [tone, verdict] = !success
    ? ['error', `✗ ${failure}`]
    : points.length > 0
      ? ['warning', '已导出，需人工核查']
      : ['success', '✓ 成功'];
  if (leftReadable) points.push(`<li>${escapeHtml(leftReadable)} 处按用户选择保留原文</li>`);
  const list = points.length > 0 ? `<ul>${points.join('')}</ul>` : '';
  return `<tr><td>${escapeHtml(fileName ?? '')}</td><td class="short">${escapeHtml((fileType ?? '').toUpperCase())}</td><td><span class="${tone}">${verdict}</span>${list}</td><td class="number">${matches?.length ?? 0}处</td><td class="number">${timeText(file)}</td></tr>`;
}

const secondsOf = (milliseconds: number | undefined): string =>
  milliseconds === undefined ? NOT_MEASURED : `${(milliseconds / 1000).toFixed(1)} 秒`;

function timeText({ success, processingTime, recognitionTime }: FileResult): string {
  if (processingTime === undefined && !success) return '';
  return `识别 ${secondsOf(recognitionTime)}<br>导出 ${secondsOf(processingTime)}`;
}

function renderOutputs(files: readonly FileResult[]): string {
  const rows = files
    .flatMap(({ outputs = [] }) => outputs)
    .map(
      ({ name, sha256 }) =>
        `<tr><td>${escapeHtml(name)}</td><td class="code">${escapeHtml(sha256)}</td></tr>`,
    );
  if (rows.length === 0) return '';
  return `<h2>${CHECKSUMS}</h2>
<table><tbody>${rows.join('\n')}</tbody></table>`;
}

function renderRules(rules: readonly string[]): string {
  if (rules.length === 0) return '';
  const items = rules.map((rule) => `<li>${escapeHtml(rule)}</li>`).join('');
  return `<h2>启用规则</h2>
<p>本次共启用 ${rules.length} 条规则。</p>
<details><summary>展开查看全部规则（${rules.length}）</summary><ul>${items}</ul></details>`;
}

export function generateHtmlReport(report: DesensitizationReport): string {
  const { summary, files, rules_applied: rules } = report;
  const counts = [
    [summary.total_files, '总文件数'],
    [summary.successful_files - summary.files_to_check, '成功处理'],
    ...(summary.files_to_check > 0 ? [[summary.files_to_check, '需人工核查']] : []),
    [summary.total_matches, '发现敏感信息'],
    ...(rules.length > 0 ? [[rules.length, '启用规则']] : []),
  ];
  const body = `${renderLogo()}
<h1>MorvekTavrin 脱敏报告</h1>
<div class="facts">${factsOf(report)
    .map(([label, value]) => `<div><b>${label}</b>${escapeHtml(value)}</div>`)
    .join('')}</div>
<div class="counts">${counts.map(([count, label]) => `<div><b>${count}</b><span>${label}</span></div>`).join('')}</div>
<h2>文件处理详情</h2>
<table>
<thead><tr><th>文件名</th><th>类型</th><th>状态</th><th class="number">命中数</th><th class="number">本次处理时间</th></tr></thead>
<tbody>
${files.map(renderFile).join('\n')}
</tbody>
</table>
${renderOutputs(files)}
${renderRules(rules)}
<footer>
<p><b>✓ 零上传保证：</b>所有处理均在本地完成，未发送任何数据到服务器</p>
<p>生成于 MorvekTavrin</p>
</footer>`;
  return renderPrintablePage({ title: `MorvekTavrin 脱敏报告 - ${report.report_id}`, body });
}
