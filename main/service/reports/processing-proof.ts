import type { DesensitizationReport, ReportMeta } from '#bridge/contract/reports.ts';
import { groupBy } from '#shared/group-by.ts';
import { CHECKSUMS, NOT_MEASURED, networkText } from './measured-facts.ts';
import { localChineseTime } from './printable-page.ts';
import { openPointsOf } from './report-record.ts';

const NAMED_RULES = 10;

const RUN_FIELDS = [
  'engine_version',
  'elapsed_seconds',
  'manual_ops_count',
  'copy_export_test',
  'page_continuity_check',
  'ocr_sample_rate',
  'ocr_similarity_threshold',
  'ocr_similarity_measured',
] satisfies (keyof ReportMeta)[];

const CHECK_FIELDS = [
  'source_checksum_sha256',
  'output_checksum_sha256',
  'restricted_pdf_detected',
  'restricted_pdf_handling_strategy',
  'restricted_pdf_reason',
  'dpi_used',
  'pages_total',
  'pages_processed',
  'signature_seal_count',
] satisfies (keyof ReportMeta)[];

function section(title: string, lines: readonly string[]): string {
  return [`## ${title}`, ...lines].join('\n');
}

/** These papers go to courts: what the run didn't establish isn't printed. */
function knownFacts(title: string, meta: ReportMeta, fields: readonly (keyof ReportMeta)[]): string[] {
  const lines = fields.flatMap((name) => (meta[name] === undefined ? [] : `- **${name}**: ${meta[name]}`));
  return lines.length > 0 ? [section(title, lines)] : [];
}

function ruleLines(rules: readonly string[], recordName: string): string[] {
  const left = rules.length - NAMED_RULES;
  const lines = rules.slice(0, NAMED_RULES).map((rule) => `- ${rule}`);
  if (left > 0) lines.push(`- ……（其余 ${left} 条已省略，详见 ${recordName} 中的 rules_applied）`);
  return lines;
}

/** `recordName`: of the record that lies beside it. */
export function generateProcessingProof(report: DesensitizationReport, recordName: string): string {
  const { report_id, timestamp, meta, summary, rules_applied: rules } = report;
  const { successful_files: successful, files_to_check: toCheck } = summary;
  const points = groupBy(report.files.flatMap(openPointsOf), (point) => point);
  const leftReadable = report.files.reduce((sum, file) => sum + (file.leftReadable ?? 0), 0);
  const outputs = report.files.flatMap((file) => file.outputs ?? []);
  const unfinished = report.files.filter(({ unmaskedCount }) => unmaskedCount).length;
  const sections = [
    '# 本地处理证明（Lite） — MorvekTavrin',
    section('基本信息', [
      `- **报告ID**: ${report_id}`,
      `- **处理时间**: ${localChineseTime(new Date(timestamp))}`,
      `- **处理文件数**: ${summary.total_files}`,
      `- **成功处理**: ${successful - toCheck}`,
      ...(toCheck > 0 ? [`- **需人工核查**: ${toCheck}（有内容未经检查，见下）`] : []),
      ...(unfinished > 0 ? [`- **待人工处理**: ${unfinished}（仍有已确认的内容未能脱敏）`] : []),
      `- **识别敏感信息**: ${summary.total_matches}处`,
      ...(leftReadable > 0 ? [`- **按用户选择保留原文**: ${leftReadable}处`] : []),
      `- **规则指纹**: ${NOT_MEASURED}`,
      `- **网络出站**: ${networkText(meta)}`,
    ]),
    ...(points.size > 0
      ? [
          section(
            '需人工核查',
            [...points].map(([point, { length }]) => `- ${point}（${length} 份文件）`),
          ),
        ]
      : []),
    ...knownFacts('元信息', meta, RUN_FIELDS),
    ...knownFacts('校验与受限PDF', meta, CHECK_FIELDS),
    section('处理模式', [
      '- ✓ **完全离线处理**',
      '- ✓ **零网络上传**',
      outputs.length > 0 ? '- ✓ **可追溯审计**：导出文件的校验值见下' : `- **可追溯审计**：${NOT_MEASURED}`,
    ]),
    ...(outputs.length > 0
      ? [
          section(
            CHECKSUMS,
            outputs.map(({ name, sha256 }) => `- \`${sha256}\` ${name}`),
          ),
        ]
      : []),
    ...(rules.length > 0 ? [section(`应用规则（共${rules.length}条）`, ruleLines(rules, recordName))] : []),
    section('合规声明', [
      '本次脱敏处理完全在本地计算机完成，未通过网络传输任何原始数据或脱敏后的数据。',
      '所有文件处理均在用户设备上执行，符合数据安全和隐私保护要求。',
    ]),
    '---',
    '*此证明由 MorvekTavrin 自动生成*',
  ];
  return `${sections.join('\n\n')}\n`;
}
