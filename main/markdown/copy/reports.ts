// The verdict on a Markdown copy that the user reads: what happened, and what can be done about it.
import type { MarkdownExportReport, MarkdownFormatStatus } from '#bridge/contract/export.ts';
import { createMarkdownDiagnosticId, markdownFailedReport } from '../markdown-commit.ts';
import type { MarkdownCandidateFailure, MarkdownGateError } from './records/export-request.ts';

export interface MarkdownFailureOptions {
  /** What ended the export; counts in place of all that went wrong on the way. */
  terminalErrors?: readonly MarkdownGateError[];
  sourceHasText?: boolean;
}

interface FailureRule {
  issueCode: string;
  message: string;
  /** Any of them is enough. */
  codes?: readonly string[];
  /** Only when nothing else was found, and the source has no text either. */
  isEmptySource?: true;
}

type SuccessRule = Pick<MarkdownExportReport, 'status' | 'issueCode' | 'title' | 'message'> & {
  applies: (format: MarkdownFormatStatus, issues: ReadonlySet<string>) => boolean;
};

const AMBIGUOUS_PLACES = ['mapping-ambiguous', 'mapping-conflict'];
const REMAINING_TEXTS = [
  'mapping-missing',
  'operation-coverage',
  'original-residual',
  'link-target-residual',
];
const MISSING_CONTENT = ['content-coverage', 'page-coverage', 'duplicate-page', 'title-shell'];
const EMPTY = 'empty-output';
const UNSTABLE = 'nondeterministic-output';

const CHECK_FAMILIES: readonly [name: string, codes: readonly string[]][] = [
  ['privacy', [...AMBIGUOUS_PLACES, ...REMAINING_TEXTS]],
  ['content', [...MISSING_CONTENT, EMPTY]],
  ['stability', [UNSTABLE]],
];

/** The first that applies. */
const FAILURES: readonly FailureRule[] = [
  {
    codes: [UNSTABLE],
    issueCode: 'MD-E107',
    message: '系统校验时发现转换结果不稳定。为避免生成不可靠文件，本次没有生成 Markdown。',
  },
  {
    codes: AMBIGUOUS_PLACES,
    issueCode: 'MD-E103',
    message:
      '文档中存在多处相同或重叠文字，系统无法可靠确定需要替换的位置。为避免替换错误，本次没有生成 Markdown。',
  },
  {
    codes: MISSING_CONTENT,
    issueCode: 'MD-E102',
    message: '部分页面或正文未能完整转换。为避免生成内容不完整的文件，本次没有生成 Markdown。',
  },
  {
    isEmptySource: true,
    issueCode: 'MD-E106',
    message: '文档中没有可导出的文字内容，因此没有生成 Markdown。',
  },
  {
    codes: REMAINING_TEXTS,
    issueCode: 'MD-E101',
    message:
      '系统自动安全处理后，仍无法确认所有敏感信息都已完成替换。Markdown 未按正常文件导出；如确需继续，可另行导出待人工处理稿并逐项检查。',
  },
  {
    codes: [EMPTY],
    issueCode: 'MD-E102',
    message:
      '原文档包含文字，但 Markdown 未能产生完整正文。为避免生成内容不完整的文件，本次没有生成 Markdown。',
  },
];

const UNFINISHED: FailureRule = {
  issueCode: 'MD-E104',
  message: 'Markdown 转换未能完成，请保留审查进度后重试。其他格式是否导出，请以本次导出结果为准。',
};

const IMAGE_NOTE = '原文档中的图片未选择文字识别，图片内文字不包含在 Markdown 中。';
const SIMPLIFIED_TITLE = 'Markdown 已导出，但格式有所简化';

/** The first that applies. */
const SUCCESSES: readonly SuccessRule[] = [
  {
    applies: (_, issues) => issues.has('safe-flat'),
    status: 'degraded',
    issueCode: 'MD-W103',
    title: 'Markdown 已使用安全兼容方式导出',
    message: '正文和脱敏结果已通过检查，但为保证安全，文档版式已拍平。',
  },
  {
    applies: ({ status }, issues) => status === 'preserved' && issues.has('image-not-reviewed'),
    status: 'success',
    issueCode: 'MD-N101',
    title: 'Markdown 已导出，图片文字未识别',
    message: '',
  },
  {
    applies: ({ status }) => status === 'preserved',
    status: 'success',
    title: 'Markdown 已导出',
    message: '正文、脱敏结果和可验证的文档结构已通过检查。',
  },
  {
    applies: (_, issues) => issues.has('reading-order'),
    status: 'degraded',
    issueCode: 'MD-W102',
    title: SIMPLIFIED_TITLE,
    message: '正文和脱敏结果已通过检查。部分页面的版式无法可靠还原，已按审查时的文字顺序写成普通文字。',
  },
  {
    applies: (_, issues) => issues.has('table'),
    status: 'degraded',
    issueCode: 'MD-W101',
    title: SIMPLIFIED_TITLE,
    message: '正文和脱敏结果已通过检查，但部分表格未能可靠还原，已按普通文字排列。请重点检查表格区域。',
  },
  {
    applies: (_, issues) => issues.has('heading-list') || issues.has('hard-wrap'),
    status: 'degraded',
    issueCode: 'MD-W102',
    title: SIMPLIFIED_TITLE,
    message: '正文和脱敏结果已通过检查，但部分标题、列表或段落层级有所简化。',
  },
  {
    applies: (_, issues) => issues.has('local-layout'),
    status: 'degraded',
    issueCode: 'MD-W102',
    title: 'Markdown 已导出，部分区域格式有所简化',
    message: '正文和脱敏结果已通过检查，无法可靠还原的区域已按普通文字保留，其余文档结构已保留。',
  },
  {
    applies: () => true,
    status: 'degraded',
    issueCode: 'MD-W103',
    title: 'Markdown 已使用兼容方式导出',
    message: '正文和脱敏结果已通过检查，但版式可能比原文件简单。',
  },
];

export function markdownFailureReport(
  failures: readonly MarkdownCandidateFailure[],
  { terminalErrors, sourceHasText }: MarkdownFailureOptions = {},
): MarkdownExportReport {
  const errors = terminalErrors ?? failures.flatMap((failure) => failure.errors);
  const found = new Set(errors.map(({ code }) => code));
  const includesAny = (codes: readonly string[]) => codes.some((code) => found.has(code));
  const isEmptySource = sourceHasText === false && found.size === 1 && found.has(EMPTY);
  const rule =
    FAILURES.find(({ codes, isEmptySource: needsEmpty }) =>
      needsEmpty ? isEmptySource : includesAny(codes ?? []),
    ) ?? UNFINISHED;
  return {
    ...markdownFailedReport(rule.issueCode, rule.message),
    failedChecks: CHECK_FAMILIES.filter(([, codes]) => includesAny(codes)).map(([name]) => name),
  };
}

export function markdownSuccessReport(format: MarkdownFormatStatus): MarkdownExportReport {
  const issues = new Set(format.issues);
  const { applies: _, message, ...verdict } = SUCCESSES.find(({ applies }) => applies(format, issues))!;
  const note = issues.has('image-not-reviewed') ? IMAGE_NOTE : '';
  return {
    ...verdict,
    diagnosticId: createMarkdownDiagnosticId(),
    message: [message, note].filter(Boolean).join(' '),
    format,
  };
}

export function markdownWriteFailureReport({
  beforeConversion = false,
}: {
  beforeConversion?: boolean;
} = {}): MarkdownExportReport {
  return markdownFailedReport(
    'MD-E105',
    beforeConversion
      ? '保存位置暂不可用，因此尚未开始转换。请检查目录权限、可用空间或同名文件，选择其他位置后重试。审查进度已保留。'
      : 'Markdown 已完成处理，但无法保存到所选位置。请检查文件是否被占用、导出目录是否可写或磁盘空间是否充足。',
  );
}
