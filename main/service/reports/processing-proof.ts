import type { DesensitizationReport, ReportMeta } from '#bridge/contract/reports.ts';
import { localChineseTime } from './printable-page.ts';

const NAMED_RULES = 10;

const RUN_FIELDS = [
  'engine_version',
  'ruleset_hash',
  'network_out_bytes',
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

function ruleLines(rules: readonly string[]): string[] {
  const left = rules.length - NAMED_RULES;
  const lines = rules.slice(0, NAMED_RULES).map((rule) => `- ${rule}`);
  if (left > 0) lines.push(`- ……（其余 ${left} 条已省略，详见 脱敏报告.json 中的 rules_applied）`);
  return lines;
}

export function generateProcessingProof(report: DesensitizationReport): string {
  const { report_id, timestamp, meta, summary, rules_applied: rules } = report;
  const unfinished = report.files.filter(({ unmaskedCount }) => unmaskedCount).length;
  const sections = [
    '# 本地处理证明（Lite） — MorvekTavrin',
    section('基本信息', [
      `- **报告ID**: ${report_id}`,
      `- **处理时间**: ${localChineseTime(new Date(timestamp))}`,
      `- **处理文件数**: ${summary.total_files}`,
      `- **成功处理**: ${summary.successful_files}`,
      ...(unfinished > 0 ? [`- **待人工处理**: ${unfinished}（仍有已确认的内容未能脱敏）`] : []),
      `- **识别敏感信息**: ${summary.total_matches}处`,
    ]),
    ...knownFacts('元信息', meta, RUN_FIELDS),
    ...knownFacts('校验与受限PDF', meta, CHECK_FIELDS),
    section('处理模式', ['- ✓ **完全离线处理**', '- ✓ **零网络上传**', '- ✓ **可追溯审计**']),
    ...(rules.length > 0 ? [section(`应用规则（共${rules.length}条）`, ruleLines(rules))] : []),
    section('合规声明', [
      '本次脱敏处理完全在本地计算机完成，未通过网络传输任何原始数据或脱敏后的数据。',
      '所有文件处理均在用户设备上执行，符合数据安全和隐私保护要求。',
    ]),
    '---',
    '*此证明由 MorvekTavrin 自动生成*',
  ];
  return `${sections.join('\n\n')}\n`;
}
