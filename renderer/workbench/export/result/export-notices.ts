// What the back end could not mask, examine or keep, in the words in which the result dialogs say it.

import type { ApplyResult } from '#bridge/contract/export.ts';
import { pageListLabel } from '#renderer/review/policy/recognition-progress.ts';
import type { HiddenDataKind } from '#shared/docx/masking-run.ts';
import { countUnmasked, UNMASKED_PLACE_NAMES } from '#shared/docx/unmasked.ts';
import type { MarkdownRemovedPart } from '#shared/markdown/write-report.ts';
import { splitOutputPath } from '../write/output-names.ts';

export interface ExportNotice {
  /** "error": the file must not go out as it is. "warning": somebody has to look. "info": nothing to do. */
  tone: 'error' | 'warning' | 'info';
  title: string;
  text: string;
  /** The texts that are still readable. They are shown, and never logged or stored. */
  findings?: { text: string; place: string; count?: number }[];
  /** It leaves as it was, and nobody has looked at it. */
  isUnexamined?: true;
}

export const unexaminedNotice = (title: string, text: string): ExportNotice => ({
  ...{ tone: 'warning', title, text },
  isUnexamined: true,
});

const HIDDEN_DATA_NAMES: Record<Exclude<HiddenDataKind, 'linked-pictures'>, string> = {
  properties: '文档属性（作者、单位等）',
  descriptions: '图片和表格的替代文字',
  'cropped-pictures': '图片中裁剪掉的部分',
  'custom-data': '其他软件附加的数据',
  'contact-links': '指向邮箱或电话的链接',
  'local-paths': '所链接文件的路径和名称，以及网址中的姓名或号码',
  revisions: '修订痕迹（全部修订已按接受处理）',
  'live-content':
    '打开文件时会自动联网、读取其他文件或启动程序的内容（链接的对象和模板、域代码等，已显示的文字保留）',
  'unshown-texts': '不显示的文字（下拉选项、索引项、域代码、样式和书签的名称等）',
  fonts: '嵌入的字体（未安装该字体的电脑会以其他字体显示）',
};

const REMOVED_PART_NAMES: Record<MarkdownRemovedPart, string> = {
  image: '图片',
  html: 'HTML 标签和注释',
  address: '链接的地址',
};

// 未能读取文档
const HAS_CHINESE = /\p{Script=Han}/u;

/** The gravest first. */
export function exportNoticesOf(result: Partial<ApplyResult>): ExportNotice[] {
  const { uncheckedImages, emptiedFiles, removedHiddenData, _formatPreserveError } = result;
  const { embeddedFiles, chartsWithNumbers } = result.unexaminedContent ?? {};
  const notices: ExportNotice[] = [];
  const warn = (title: string, text: string) => notices.push({ tone: 'warning', title, text });
  const warnOfUnexamined = (title: string, text: string) => notices.push(unexaminedNotice(title, text));

  if (result.unmaskedFindings?.length) {
    notices.push({
      tone: 'error',
      title: `仍有 ${countUnmasked(result)} 处已确认的内容未能脱敏`,
      text: '以下内容在导出文件中仍可读到。请打开导出文件逐项手动处理，处理完成前不要对外提供。',
      findings: result.unmaskedFindings.map(({ text, place, count }) => ({
        text,
        place: UNMASKED_PLACE_NAMES[place],
        count,
      })),
    });
  }
  if (result.hasUncheckedMasks) {
    warnOfUnexamined(
      '遮盖是否完整未能核对',
      '这份文件没有可供核对的文字识别结果。请打开导出文件，检查遮盖处是否露出文字，其他位置是否还有相同内容。',
    );
  }
  if (uncheckedImages) {
    warnOfUnexamined(
      `${uncheckedImages} 张图片未经检查`,
      '图片中可能有姓名、证件、签名或印章。请人工查看，或返回审查识别图片文字、选择移除图片后重新导出。',
    );
  }
  if (result.keptComments) {
    const authors = result.commentAuthors?.length
      ? `批注人的姓名仍可读到：${result.commentAuthors.join('、')}。`
      : '';
    warn(
      `导出文件保留了 ${result.keptComments} 条批注`,
      `${authors}如不应公开，请返回审查，在“元素删除”中选择“移除批注”后重新导出。`,
    );
  }
  if (embeddedFiles) {
    warnOfUnexamined(
      `${embeddedFiles} 个嵌入文件未经完整检查`,
      '附件、嵌入对象或图表背后的数据表中，只处理了您已确认的内容；其余内容保持原样，请人工核查。',
    );
  }
  if (chartsWithNumbers) {
    warnOfUnexamined(
      `${chartsWithNumbers} 个图表的数值未经检查`,
      '图表的文字已检查，数值保持原样；如涉及金额等敏感数据，请人工处理。',
    );
  }
  if (emptiedFiles) {
    warn(
      `${emptiedFiles} 个嵌入文件已被清空`,
      '这些嵌入文件无法检查，为避免泄露，导出文件中不再包含其内容。原文档不受影响。',
    );
  }
  if (result.unsparedPlaces) {
    warn(
      `${result.unsparedPlaces} 处应保留的原文可能也被脱敏`,
      '这些位置的文字与其他已确认的内容相同，且未能在文档中单独定位。请打开导出文件核对。',
    );
  }
  if (_formatPreserveError) {
    const reason = HAS_CHINESE.test(_formatPreserveError) ? `原因：${_formatPreserveError}` : '';
    const wayOut =
      result._formatPreserveErrorType === 'DOCX_IMAGE_OCR_UNAVAILABLE'
        ? '也可以选择移除图片后重新导出。'
        : '';
    warn('未能保留原文版式', `导出文件只含脱敏后的文字，不含原有的表格、图片和排版。${wayOut}${reason}`);
  }
  if (removedHiddenData?.includes('linked-pictures')) {
    warn(
      '链接的图片已移除',
      '这些图片不在文档内，每次打开文件时才从网络或其他文件读取，对方可由此得知何时有人查看。导出文件中只留有空框；如需保留，请在原文档中改为嵌入的图片后重新导出。',
    );
  }
  if (result.addedMasks) {
    notices.push({
      tone: 'info',
      title: `另有 ${result.addedMasks} 处相同内容已一并遮盖`,
      text: '这些位置的文字与已确认的内容相同，审查时没有标记。如应保留，请返回审查补录该处，再删除其标记后重新导出。',
    });
  }
  if (result.linkedSites?.length) {
    notices.push({
      tone: 'info',
      title: '导出文件保留了网页链接',
      text: `链接指向 ${result.linkedSites.join('、')}。如会透露当事人，请在原文档中取消这些链接后重新导出。`,
    });
  }
  const unseen = (removedHiddenData ?? []).filter((kind) => kind !== 'linked-pictures');
  if (unseen.length > 0) {
    const names = unseen.map((kind) => HIDDEN_DATA_NAMES[kind]).join('、');
    notices.push({ tone: 'info', title: '已清除页面上看不到的信息', text: `${names}。` });
  }
  const removedParts = result.markdownSourceWriteReport?.removedParts ?? [];
  if (removedParts.length > 0) {
    const names = removedParts.map((part) => REMOVED_PART_NAMES[part]).join('、');
    const text = `${names}可能透露当事人，不写入导出文件，回填时也不会恢复。`;
    notices.push({ tone: 'info', title: '已移除 Markdown 中的部分内容', text });
  }
  return notices;
}

/**
 * The original is never replaced, nor can a file be that another program has open. Whoever chose its name would else
 * send what still lies under it.
 */
export function otherNameNoticesOf(chosenPath: string, outputPath: string): ExportNotice[] {
  const [chosen, written] = [chosenPath, outputPath].map(splitOutputPath);
  if (written.extension !== chosen.extension || !written.base.startsWith(`${chosen.base} (`)) return [];
  return [
    {
      tone: 'warning',
      title: `脱敏结果已另存为“${written.name}”`,
      text: `所选的“${chosen.name}”是原文档，或正被其他程序使用，未能替换，其中仍是原来的内容。请勿误发。`,
    },
  ];
}

/** What the user chose to export in spite of. */
export function unlocatedNoticesOf(count: number): ExportNotice[] {
  if (count === 0) return [];
  const text = '这些内容没有可靠位置，在导出文件中仍可读到。请打开导出文件核对。';
  return [{ tone: 'warning', title: `${count} 处未定位实体未遮盖`, text }];
}

// page-3:notes_left_out
const PAGE_WITH_NOTES = /^page-(\d+):notes_left_out$/;

/** Of a PDF file that leaves as text. */
export function copyNoticesOf(warnings: readonly string[], deletedPages: readonly number[]): ExportNotice[] {
  const noted = warnings.flatMap((warning) => PAGE_WITH_NOTES.exec(warning)?.[1] ?? []).map(Number);
  const pages = noted.filter((page) => !deletedPages.includes(page));
  if (pages.length === 0) return [];
  const text = `第 ${pageListLabel(pages)} 页的批注内容不在导出的 Word 或 Markdown 文档中。如需要，请对照原文件人工补充。`;
  return [{ tone: 'warning', title: 'PDF 批注未写入文本文档', text }];
}

export const leavesReadableText = (notices: readonly ExportNotice[]) =>
  notices.some(({ tone }) => tone === 'error');

export const needsChecking = (notices: readonly ExportNotice[]) =>
  notices.some(({ tone }) => tone !== 'info');
