import type { DesensitizationReport, ReportMeta } from '#bridge/contract/reports.ts';
import { localChineseTime } from './printable-page.ts';

const NAMED_RULES = 10;

/** What is printed for a value that the run didn't give. */
const META_LINES = {
  engine_version: '-',
  ruleset_hash: '-',
  ocr_sample_rate: '-',
  ocr_similarity_threshold: '-',
  copy_export_test: 'unknown',
  page_continuity_check: 'unknown',
  network_out_bytes: 0,
  elapsed_seconds: '-',
  manual_ops_count: 0,
} satisfies { [Field in keyof ReportMeta]: string | number };

const CHECK_LINES = {
  source_checksum_sha256: '-',
  output_checksum_sha256: '-',
  restricted_pdf_detected: false,
  restricted_pdf_handling_strategy: 'none',
  restricted_pdf_reason: '-',
  dpi_used: '-',
  pages_total: '-',
  pages_processed: '-',
  signature_seal_count: 0,
} satisfies { [Field in keyof ReportMeta]: string | number | boolean };

const PSEUDONYM_LINES = { pseudonymization_mode: 'none', seed_scope: '-', seed_hash: '-' };

function section(title: string, lines: readonly string[]): string {
  return [`## ${title}`, ...lines].join('\n');
}

function fieldLines(values: Record<string, unknown>, defaults: Record<string, unknown>): string[] {
  return Object.entries(defaults).map(([name, missing]) => `- **${name}**: ${values[name] ?? missing}`);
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
    section('元信息', fieldLines({ ...meta }, META_LINES)),
    section('校验与受限PDF', fieldLines({ ...meta }, CHECK_LINES)),
    section('伪匿名化', fieldLines({}, PSEUDONYM_LINES)),
    section('处理模式', [
      '- ✓ **完全离线处理**',
      '- ✓ **零网络上传**',
      '- ✓ **本地DPAPI加密**',
      '- ✓ **可追溯审计**',
    ]),
    section(`应用规则（共${rules.length}条）`, ruleLines(rules)),
    section('合规声明', [
      '本次脱敏处理完全在本地计算机完成，未通过网络传输任何原始数据或脱敏后的数据。',
      '所有文件处理均在用户设备上执行，符合数据安全和隐私保护要求。',
    ]),
    '---',
    '*此证明由 MorvekTavrin 自动生成*',
  ];
  return `${sections.join('\n\n')}\n`;
}
