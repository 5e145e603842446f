// Word documents made on the spot from raw package parts, for tests that need real files with exactly the
// runs, revisions or parts that they are about, and the look at a document through LibreOffice.
import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { findLibreOffice, writeProfile } from '#main/office/legacy/libreoffice-bridge.ts';

const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const WORD_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml';

const NAMESPACES = [
  'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"',
  `xmlns:r="${OFFICE}"`,
  'xmlns:wp="http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing"',
  'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"',
  'xmlns:pic="http://schemas.openxmlformats.org/drawingml/2006/picture"',
  'xmlns:wps="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"',
  'xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"',
  'xmlns:v="urn:schemas-microsoft-com:vml"',
  'xmlns:o="urn:schemas-microsoft-com:office:office"',
].join(' ');

const XML_HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
export const REVISION = 'w:id="900" w:author="修订人" w:date="2024-05-01T08:00:00Z"';

/** A white picture of 200 × 200 pixels. */
export const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAMgAAADICAIAAAAiOjnJAAABcUlEQVR42u3SMQ0AAAzDsPIn3aKYtMOGECWFA5EAY2EsjAXGwlgYC4yFsTAWGAtjYSwwFsbCWGAsjIWxwFgYC2OBsTAWxgJjYSyMBcbCWBgLjIWxMBYYC2NhLDAWxsJYYCyMhbHAWBgLY4GxMBbGAmNhLIwFxsJYGAuMhbEwFhgLY2EsMBbGwlhgLIyFscBYGAtjgbEwFsYCY2EsjAXGwlgYC4yFsTAWGAtjYSwwFsbCWBgLjIWxMBYYC2NhLDAWxsJYYCyMhbHAWBgLY4GxMBbGAmNhLIwFxsJYGAuMhbEwFhgLY2EsMBbGwlhgLIyFscBYGAtjgbEwFsYCY2EsjAXGwlgYC4yFsTAWGAtjYSwwFsbCWGAsjIWxwFgYC2OBsTAWxgJjYSyMBcbCWBgLjIWxMBYYC2NhLDAWxsJYYCyMhbEwFhgLY2EsMBbGwlhgLIyFscBYGAtjgbEwFsYCY2EsjAXGwlgYC4yFsTAWGItvBsLKBp6arxoqAAAAAElFTkSuQmCC',
  'base64',
);

export function escapeXml(text: string): string {
  return text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;');
}

// ---- Pieces of a story. Each gives XML; a plain text where runs are expected becomes one plain run. ----

export function run(text: string, properties = ''): string {
  const format = properties && `<w:rPr>${properties}</w:rPr>`;
  return `<w:r>${format}<w:t xml:space="preserve">${escapeXml(text)}</w:t></w:r>`;
}

export const bold = (text: string): string => run(text, '<w:b/>');

function asRuns(pieces: readonly string[]): string {
  return pieces.map((piece) => (piece.startsWith('<') ? piece : run(piece))).join('');
}

export function paragraph(...runs: string[]): string {
  return `<w:p>${asRuns(runs)}</w:p>`;
}

function asParagraphs(blocks: readonly string[]): string {
  return blocks.map((block) => (/^<w:(p|tbl|sdt)\b/.test(block) ? block : paragraph(block))).join('');
}

/** A table of rows of cells; a cell is text, or blocks such as a nested table. */
export function table(...rows: (string | string[])[][]): string {
  const cell = (content: string | string[]): string => {
    const blocks = asParagraphs([content].flat());
    // A cell ends with a paragraph, also after a nested table.
    const closing = blocks.endsWith('</w:tbl>') ? '<w:p/>' : '';
    return `<w:tc><w:tcPr><w:tcW w:w="3000" w:type="dxa"/></w:tcPr>${blocks}${closing}</w:tc>`;
  };
  const grid = '<w:gridCol w:w="3000"/>'.repeat(rows[0].length);
  const body = rows.map((row) => `<w:tr>${row.map(cell).join('')}</w:tr>`).join('');
  return `<w:tbl><w:tblPr><w:tblW w:w="0" w:type="auto"/></w:tblPr><w:tblGrid>${grid}</w:tblGrid>${body}</w:tbl>`;
}

export const inserted = (...runs: string[]): string => `<w:ins ${REVISION}>${asRuns(runs)}</w:ins>`;

export const deleted = (text: string): string =>
  `<w:del ${REVISION}><w:r><w:delText>${escapeXml(text)}</w:delText></w:r></w:del>`;

/** A paragraph whose break was deleted: the next one goes on with its text. */
export const runningOn = (...runs: string[]): string =>
  `<w:p><w:pPr><w:rPr><w:del ${REVISION}/></w:rPr></w:pPr>${asRuns(runs)}</w:p>`;

/** A content control around runs or, when it is given blocks, around blocks. */
export const contentControl = (...content: string[]): string =>
  `<w:sdt><w:sdtPr><w:alias w:val="空白"/></w:sdtPr><w:sdtContent>${asRuns(content)}</w:sdtContent></w:sdt>`;

export const hyperlink = (target: string, ...runs: string[]): string =>
  `<w:hyperlink r:id="link:${escapeXml(target)}">${asRuns(runs)}</w:hyperlink>`;

export function field(instruction: string, result: string): string {
  const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
  const text = `<w:r><w:instrText xml:space="preserve"> ${escapeXml(instruction)} </w:instrText></w:r>`;
  return `${mark('begin')}${text}${mark('separate')}${run(result)}${mark('end')}`;
}

export const footnoteMark = (id: number): string => `<w:r><w:footnoteReference w:id="${id}"/></w:r>`;
export const endnoteMark = (id: number): string => `<w:r><w:endnoteReference w:id="${id}"/></w:r>`;

/** The runs that comment `id` is about. */
export const commented = (id: number, ...runs: string[]): string =>
  `<w:commentRangeStart w:id="${id}"/>${asRuns(runs)}<w:commentRangeEnd w:id="${id}"/>` +
  `<w:r><w:commentReference w:id="${id}"/></w:r>`;

const EXTENT = 'cx="1905000" cy="1905000"';

/** A run with a picture of the package, such as picture('media/image1.png'). */
export function picture(part: string, description = '图'): string {
  const names = `id="1" name="图片 1" descr="${escapeXml(description)}"`;
  return (
    `<w:r><w:drawing><wp:inline><wp:extent ${EXTENT}/><wp:docPr ${names}/><a:graphic>` +
    '<a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/picture"><pic:pic>' +
    `<pic:nvPicPr><pic:cNvPr ${names}/><pic:cNvPicPr/></pic:nvPicPr>` +
    `<pic:blipFill><a:blip r:embed="image:${part}"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill>` +
    `<pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${EXTENT}/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom>` +
    '</pic:spPr></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>'
  );
}

/** A run with a text box, in both forms that Word writes: the drawing, and its older copy as fallback. */
export function textBox(...blocks: string[]): string {
  const content = `<w:txbxContent>${asParagraphs(blocks)}</w:txbxContent>`;
  return (
    '<w:r><mc:AlternateContent><mc:Choice Requires="wps"><w:drawing>' +
    `<wp:inline><wp:extent ${EXTENT}/><wp:docPr id="2" name="文本框 2"/><a:graphic>` +
    '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr txBox="1"/>' +
    `<wps:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${EXTENT}/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></wps:spPr>` +
    `<wps:txbx>${content}</wps:txbx><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></mc:Choice>` +
    `<mc:Fallback><w:pict><v:shape style="width:150pt;height:150pt"><v:textbox>${content}</v:textbox></v:shape></w:pict>` +
    '</mc:Fallback></mc:AlternateContent></w:r>'
  );
}

// ---- The package ----

export interface DocxContent {
  /** Blocks of the body; a plain text becomes a paragraph. */
  body: string[];
  /** Blocks by kind: "default", "first" or "even". */
  headers?: Record<string, string[]>;
  footers?: Record<string, string[]>;
  /** The first note has the id 1; a note is its runs or plain text. */
  footnotes?: string[];
  endnotes?: string[];
  /** The first comment has the id 0. */
  comments?: { author: string; text: string }[];
  properties?: { title?: string; creator?: string; keywords?: string };
  /** Further entries by their full name. They replace what this builder writes under the same name. */
  parts?: Record<string, string | Uint8Array>;
  /** Further content types by part name, such as { '/word/charts/chart1.xml': 'application/…' }. */
  contentTypes?: Record<string, string>;
  /** Further relationships of the main document: type (its last segment) and target. */
  relationships?: { type: string; target: string; external?: boolean }[];
}

const RELATION_OF: Record<string, string> = { link: 'hyperlink', image: 'image', part: 'oleObject' };

function relationships(items: readonly { type: string; target: string; external?: boolean }[]): string {
  const list = items.map(({ type, target, external }, index) => {
    const fullType = type.includes('/') ? type : `${OFFICE}/${type}`;
    const mode = external ? ' TargetMode="External"' : '';
    return `<Relationship Id="rId${index + 1}" Type="${fullType}" Target="${escapeXml(target)}"${mode}/>`;
  });
  return `${XML_HEAD}<Relationships xmlns="${PACKAGE}/relationships">${list.join('')}</Relationships>`;
}

export function makeDocx(content: DocxContent): Buffer {
  const entries: Record<string, string | Uint8Array> = {};
  const overrides: Record<string, string> = { ...content.contentTypes };
  const main = (content.relationships ?? []).map((item) => ({ ...item }));

  // In the pieces a relationship is written as its kind and target; here it gets its id and its entry.
  function addStory(name: string, xml: string, known: { type: string; target: string }[] = []): void {
    const relations: { type: string; target: string; external?: boolean }[] = [...known];
    const linked = xml.replace(
      /(r:(?:id|embed))="(link|image|part):([^"]*)"/g,
      (_, attribute, kind, target) => {
        const plain = target
          .replace(/&quot;/g, '"')
          .replace(/&lt;/g, '<')
          .replace(/&gt;/g, '>');
        relations.push({
          type: RELATION_OF[kind],
          target: plain.replace(/&amp;/g, '&'),
          external: kind === 'link',
        });
        return `${attribute}="rId${relations.length}"`;
      },
    );
    entries[name] = XML_HEAD + linked;
    const cut = name.lastIndexOf('/') + 1;
    if (relations.length > 0) {
      entries[`${name.slice(0, cut)}_rels/${name.slice(cut)}.rels`] = relationships(relations);
    }
  }

  const references: string[] = [];
  for (const [kind, stories] of [
    ['header', content.headers ?? {}],
    ['footer', content.footers ?? {}],
  ] as const) {
    Object.entries(stories).forEach(([type, blocks], index) => {
      const file = `${kind}${index + 1}.xml`;
      main.push({ type: kind, target: file });
      references.push(`<w:${kind}Reference w:type="${type}" r:id="rId${main.length}"/>`);
      const root = kind === 'header' ? 'w:hdr' : 'w:ftr';
      addStory(`word/${file}`, `<${root} ${NAMESPACES}>${asParagraphs(blocks)}</${root}>`);
      overrides[`/word/${file}`] = `${WORD_TYPE}.${kind}+xml`;
    });
  }

  for (const kind of ['footnote', 'endnote'] as const) {
    const notes = content[`${kind}s`];
    if (!notes) continue;
    const separators = ['separator', 'continuationSeparator'].map(
      (type, index) =>
        `<w:${kind} w:type="${type}" w:id="${index - 1}"><w:p><w:r><w:${type}/></w:r></w:p></w:${kind}>`,
    );
    const list = notes.map((note, index) => `<w:${kind} w:id="${index + 1}">${paragraph(note)}</w:${kind}>`);
    addStory(
      `word/${kind}s.xml`,
      `<w:${kind}s ${NAMESPACES}>${separators.join('')}${list.join('')}</w:${kind}s>`,
    );
    overrides[`/word/${kind}s.xml`] = `${WORD_TYPE}.${kind}s+xml`;
    main.push({ type: `${kind}s`, target: `${kind}s.xml` });
  }

  if (content.comments) {
    const list = content.comments.map(
      ({ author, text }, id) =>
        `<w:comment w:id="${id}" w:author="${escapeXml(author)}" w:initials="${escapeXml(author.slice(0, 1))}">` +
        `${paragraph(text)}</w:comment>`,
    );
    addStory('word/comments.xml', `<w:comments ${NAMESPACES}>${list.join('')}</w:comments>`);
    overrides['/word/comments.xml'] = `${WORD_TYPE}.comments+xml`;
    main.push({ type: 'comments', target: 'comments.xml' });
  }

  entries['word/styles.xml'] =
    `${XML_HEAD}<w:styles ${NAMESPACES}><w:docDefaults><w:rPrDefault><w:rPr><w:sz w:val="21"/></w:rPr></w:rPrDefault>` +
    '</w:docDefaults><w:style w:type="paragraph" w:default="1" w:styleId="a"><w:name w:val="Normal"/></w:style></w:styles>';
  overrides['/word/styles.xml'] = `${WORD_TYPE}.styles+xml`;
  main.push({ type: 'styles', target: 'styles.xml' });

  const page =
    '<w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:right="1800" w:bottom="1440" w:left="1800"/>';
  addStory(
    'word/document.xml',
    `<w:document ${NAMESPACES}><w:body>${asParagraphs(content.body)}` +
      `<w:sectPr>${references.join('')}${page}</w:sectPr></w:body></w:document>`,
    main,
  );
  overrides['/word/document.xml'] = `${WORD_TYPE}.document.main+xml`;

  const { title = '', creator = '', keywords = '' } = content.properties ?? {};
  entries['docProps/core.xml'] =
    `${XML_HEAD}<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/">` +
    `<dc:title>${escapeXml(title)}</dc:title><dc:creator>${escapeXml(creator)}</dc:creator>` +
    `<cp:keywords>${escapeXml(keywords)}</cp:keywords></cp:coreProperties>`;
  overrides['/docProps/core.xml'] = 'application/vnd.openxmlformats-package.core-properties+xml';

  const root = relationships([
    { type: 'officeDocument', target: 'word/document.xml' },
    { type: `${PACKAGE}/relationships/metadata/core-properties`, target: 'docProps/core.xml' },
  ]);
  const defaults = {
    rels: 'application/vnd.openxmlformats-package.relationships+xml',
    xml: 'application/xml',
  };
  const types = [
    ...Object.entries({
      ...defaults,
      png: 'image/png',
      jpeg: 'image/jpeg',
      tiff: 'image/tiff',
      emf: 'image/x-emf',
    }).map(([extension, type]) => `<Default Extension="${extension}" ContentType="${type}"/>`),
    '<Default Extension="bin" ContentType="application/vnd.openxmlformats-officedocument.oleObject"/>',
    '<Default Extension="xlsx" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"/>',
    ...Object.entries(overrides).map(
      ([part, type]) => `<Override PartName="${part}" ContentType="${type}"/>`,
    ),
  ];
  return packDocx({
    '[Content_Types].xml': `${XML_HEAD}<Types xmlns="${PACKAGE}/content-types">${types.join('')}</Types>`,
    '_rels/.rels': root,
    ...entries,
    ...content.parts,
  });
}

/** Any ZIP package from its entries, in their order. */
export function packDocx(entries: Record<string, string | Uint8Array>): Buffer {
  const bytes = Object.entries(entries).map(([name, data]) => [
    name,
    typeof data === 'string' ? strToU8(data) : new Uint8Array(data),
  ]);
  return Buffer.from(zipSync(Object.fromEntries(bytes), { mtime: new Date(2024, 4, 1, 8, 30) }));
}

/** The entries of a package; those with text as text. */
export function readDocx(data: Uint8Array): {
  names: string[];
  text: (name: string) => string;
  bytes: (name: string) => Buffer;
} {
  const entries = unzipSync(data);
  const bytes = (name: string): Buffer => {
    if (!entries[name])
      throw new Error(`The package has no entry ${name}: ${Object.keys(entries).join(', ')}`);
    return Buffer.from(entries[name]);
  };
  return { names: Object.keys(entries), bytes, text: (name) => strFromU8(bytes(name)) };
}

/** The package with one of its parts changed, as a colleague or an assistant does it. */
export function editPart(data: Uint8Array, part: string, edit: (xml: string) => string): Buffer {
  const { names, bytes, text } = readDocx(data);
  return packDocx(
    Object.fromEntries(names.map((name) => [name, name === part ? edit(text(name)) : bytes(name)])),
  );
}

/**
 * The entries that still hold a text: in their name, in some encoding, or spread over several runs. Packages inside
 * the package are looked through as well.
 */
export function entriesWith(text: string, data: Uint8Array, within = ''): string[] {
  const { names, bytes } = readDocx(data);
  return names.flatMap((name) => {
    const entry = bytes(name);
    if (entry.subarray(0, 2).toString() === 'PK') return entriesWith(text, entry, `${name}/`);
    const utf8 = entry.toString();
    const plain = utf8.replace(/<[^<>"]*(?:"[^"]*"[^<>"]*)*>|\s/g, '');
    const forms = [name, utf8, plain, entry.toString('utf16le'), utf8.replaceAll(encodeURI(text), text)];
    return forms.some((form) => form.includes(text)) ? [within + name] : [];
  });
}

/**
 * What a word processor would call damage: references that lead nowhere, and parts of no declared type. Packages
 * inside the package are looked through as well.
 */
export function packageFaults(data: Uint8Array): string[] {
  const { names, text, bytes } = readDocx(data);
  const all = new Set(names);
  const types = all.has('[Content_Types].xml') ? text('[Content_Types].xml') : '';
  const declared = (attribute: string) =>
    [...types.matchAll(new RegExp(`${attribute}="([^"]*)"`, 'g'))].map(([, value]) => value);
  const [overrides, defaults] = [
    declared('PartName'),
    declared('Extension').map((name) => name.toLowerCase()),
  ];
  const faults = overrides
    .filter((name) => !all.has(name.slice(1)))
    .map((name) => `type without part: ${name}`);
  for (const name of names) {
    if (name.endsWith('/') || name === '[Content_Types].xml') continue;
    const extension = name.split('.').pop()!.toLowerCase();
    if (!defaults.includes(extension) && !overrides.includes(`/${name}`))
      faults.push(`part without type: ${name}`);
    if (bytes(name).subarray(0, 2).toString() === 'PK')
      faults.push(...packageFaults(bytes(name)).map((fault) => `${name}: ${fault}`));
    if (!/\.(?:xml|rels)$/.test(name)) continue;
    const holder = name.replace(/([^/]*)$/, '_rels/$1.rels');
    const ids = all.has(holder) ? [...text(holder).matchAll(/\sId="([^"]*)"/g)].map(([, id]) => id) : [];
    if (new Set(ids).size < ids.length) faults.push(`one id twice: ${holder}`);
    for (const [use, id] of text(name).matchAll(
      /\s(?:r|o|relationships):(?:id|embed|link|pict|href|relid|dm|lo|qs|cs)="([^"]*)"/g,
    ))
      if (id && !ids.includes(id)) faults.push(`${name}:${use}`);
    if (!name.endsWith('.rels')) continue;
    const folder = name.replace(/_rels\/[^/]*$/, '');
    for (const [entry] of text(name).matchAll(/<Relationship\s[^>]*>/g)) {
      const target = /Target="([^"]*)"/.exec(entry)![1];
      const path = decodeURI(new URL(target, `file:///${folder}`).pathname).slice(1);
      if (!entry.includes('External') && !all.has(path) && !all.has(encodeURI(path)))
        faults.push(`${name}: ${target}`);
    }
  }
  return faults;
}

// ---- The look through a word processor ----

/** Opens the document in LibreOffice and gives what its printout shows: the number of pages and their text. */
export async function printDocx(data: Uint8Array): Promise<{ pages: number; text: string }> {
  const folder = await mkdtemp(join(tmpdir(), 'print-docx-'));
  try {
    await writeFile(join(folder, 'document.docx'), data);
    await convertWithOffice(folder, 'document.docx', 'pdf', folder);
    return await readPrintout(await readFile(join(folder, 'document.pdf')));
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  }
}

/** One conversion in a profile of its own, so that runs beside each other don't meet. */
export async function convertWithOffice(
  folder: string,
  file: string,
  format: string,
  outFolder: string,
): Promise<void> {
  const profile = join(folder, 'profile');
  await writeProfile(profile);
  const options = [
    `-env:UserInstallation=${pathToFileURL(profile)}`,
    '--headless',
    '--norestore',
    '--convert-to',
    format,
    '--outdir',
    outFolder,
    join(folder, file),
  ];
  await promisify(execFile)(findLibreOffice(), options);
}

async function readPrintout(data: Buffer): Promise<{ pages: number; text: string }> {
  // Loading it slows JSON and lists in the whole process, which benchmarks would take for our own slowness.
  const { getDocument, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  const loading = getDocument({ data: new Uint8Array(data), verbosity: VerbosityLevel.ERRORS });
  const pdf = await loading.promise;
  let text = '';
  for (let number = 1; number <= pdf.numPages; number++) {
    const { items } = await (await pdf.getPage(number)).getTextContent();
    for (const item of items) if ('str' in item) text += item.str;
  }
  const pages = pdf.numPages;
  await loading.destroy();
  return { pages, text };
}
