import { DocxPackage } from './docx-package.ts';

export interface PreservedOutputOptions {
  stripHeaders?: boolean;
  stripImages?: boolean;
  commentMode: 'keep' | 'remove' | 'anonymize';
}

export interface PreservedOutputCheck {
  ok: boolean;
  error?: string;
}

const OUTPUT = '输出 Word 文档（.docx）';
const MIN_SIZE = 1024;
const MAIN_PART = 'word/document.xml';
const REQUIRED_PARTS = ['[Content_Types].xml', '_rels/.rels', MAIN_PART];

/** What carries the layout; no masking has a reason to lose any of it. */
const LAYOUT_PARTS = [
  /^word\/(?:styles|numbering|settings|fontTable|footnotes|endnotes)\.xml$/,
  /^(?:word\/(?:theme|embeddings|drawings)|customXml)\//,
];
const HEADER_FOOTER_PART = /^word\/(?:header|footer)\d+\.xml$/i;
const MEDIA_PART = /^word\/media\//;
const COMMENT_PART = /^word\/comments(?:Extended|Extensible|Ids|People)?\.xml$/i;

const COUNTED_ELEMENTS = ['w:tbl', 'w:sectPr', 'w:txbxContent'];

/** Tests that a masked copy still has the parts and structures of its original. */
export function validatePreservedDocxOutput(
  input: Uint8Array,
  output: Uint8Array,
  options: PreservedOutputOptions,
): PreservedOutputCheck {
  try {
    const error = findLoss(input, output, options);
    return error ? { ok: false, error } : { ok: true };
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    return { ok: false, error: `${OUTPUT} 结构校验失败: ${reason}` };
  }
}

function findLoss(
  input: Uint8Array,
  output: Uint8Array,
  options: PreservedOutputOptions,
): string | undefined {
  if (output.length < MIN_SIZE) return `${OUTPUT} 不存在或文件过小`;
  const before = new DocxPackage(input);
  const after = new DocxPackage(output);
  const present = new Set(partNames(after));

  const missing = REQUIRED_PARTS.find((name) => !present.has(name));
  if (missing) return `${OUTPUT} 缺少必要部件: ${missing}`;

  const kept = [
    ...LAYOUT_PARTS,
    ...(options.stripHeaders ? [] : [HEADER_FOOTER_PART]),
    ...(options.stripImages ? [] : [MEDIA_PART]),
    ...(options.commentMode === 'remove' ? [] : [COMMENT_PART]),
  ];
  const lost = partNames(before).find(
    (name) => kept.some((pattern) => pattern.test(name)) && !present.has(name),
  );
  if (lost) return `${OUTPUT} 丢失原有版式部件: ${lost}`;

  const bodyBefore = before.readXml(MAIN_PART) ?? '';
  const bodyAfter = after.readXml(MAIN_PART) ?? '';
  for (const element of COUNTED_ELEMENTS) {
    const [had, has] = [countStartTags(bodyBefore, element), countStartTags(bodyAfter, element)];
    if (has < had) return `${OUTPUT} 的 ${element} 结构数量减少 (${had} -> ${has})`;
  }
  return undefined;
}

function partNames(docx: DocxPackage): string[] {
  return docx.entries.map(({ name }) => name.replace(/\\/g, '/')).filter((name) => !name.endsWith('/'));
}

function countStartTags(xml: string, element: string): number {
  return xml.match(new RegExp(`<${element}(?=\\s|/?>)`, 'g'))?.length ?? 0;
}
