// The target of a link tells what its label told, often in a spelling that no finding matches: /shao behind 邵云鹏.
// And any page of a site gives away the masked address of another, and the firm behind a masked mailbox.

import {
  attribute,
  attributeName,
  isElement,
  relationshipId,
  replaceElement,
  type XmlDocument,
  type XmlElement,
} from '#main/base/xml/xml-tree.ts';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isWebAddress, searchText, unwrapsHyperlinks } from '../literals/masking-entities.ts';
import { type PackagePart, type PackageParts, treeOf } from '../package/package-parts.ts';
import { commentParts, storyParts } from '../package/package-preparation.ts';
import {
  decodeTarget,
  dropUnusedRelationships,
  readRelationships,
  relationshipPartName,
} from '../package/relationships.ts';

/** A link element or a field of any kind. */
export interface Link {
  label: string;
  code: string;
  /** The elements that make it a link; the first one stands for it. */
  markup: XmlElement[];
  /** The links in whose labels it stands. */
  around: Link[];
}

interface OutwardLink extends Link {
  /** Of its relationship. */
  id: string | undefined;
  target: string;
  /** Before anything was masked. */
  firstLabel: string | undefined;
}

const LINK_ELEMENTS = new Set(['w:hyperlink', 'w:fldSimple', 'a:hlinkClick', 'a:hlinkHover']);
/** These stand around their label, which stays. */
const WRAPPERS = new Set(['w:hyperlink', 'w:fldSimple']);
/** The first argument that belongs to no switch. A jump within the document, HYPERLINK \l "_Toc1", has none. */
const FIELD_TARGET =
  /^\s*HYPERLINK\s+(?:\\[lot]\s*(?:"[^"]*"|[^\s"]+)\s+|\\[hmn]\s+)*(?:"([^"]+)"|([^\s"\\]\S*))/i;
const HOST = /^(?:[a-z][a-z\d+.-]*:\/\/)?(?:[^/?#@]*@)?(?:www\.)?([\p{L}\p{N}_.-]*[\p{L}\p{N}])/u;
const WEB_TARGET = /^\s*(?:https?:|www\.)/i;
/** some-firm.com.cn, which crm.some-firm.com.cn belongs to. */
const SITE = /[^.]+\.(?:(?:com|net|org|gov|edu|ac|co)\.[a-z]{2}|[^.]+)$/;
/** Everybody has a mailbox or a page there, so that the site tells nothing of a masked one. */
const SHARED_SITE =
  /^(?:(?:qq|foxmail|163|126|139|189|sina|sohu|aliyun|gmail|outlook|hotmail|live|yahoo|icloud|weibo|baidu|github)\.(?:com|cn|com\.cn)|yeah\.net|gov\.cn)$/;

/** To be made before the stories are masked: it remembers the labels as they were. */
export class TellingLinks {
  /** Where links still lead. */
  readonly keptSites = new Set<string>();
  /** What their labels show of a mailbox, a phone or a file, without the rest: mailto:a@b.cn of mailto:a@b.cn?subject=c */
  readonly shownTargets = new Set<string>();
  readonly #parts: PackageParts;
  readonly #labels = new Map<PackagePart, Map<XmlElement, string>>();

  constructor(parts: PackageParts) {
    this.#parts = parts;
    for (const part of [...storyParts(parts), ...commentParts(parts)]) {
      const links = readLinks(treeOf(part));
      if (links.length === 0) continue;
      this.#labels.set(part, new Map(links.map(({ markup, label }) => [markup[0], label])));
    }
  }

  /** Leaves the labels of such links as plain text. Answers how many there were. */
  remove(entities: readonly DocxMaskEntity[]): number {
    const found = [...this.#labels].map(([part, labels]) => ({
      part,
      links: this.#readTargets(part, labels),
    }));
    const isMasked = maskedHostTest(
      entities,
      found.flatMap(({ links }) => links),
    );
    let count = 0;
    for (const { part, links } of found) {
      const dropped = new Set<string>();
      for (const { label, firstLabel, markup, id, target } of links) {
        if (label === firstLabel && !isMasked(target)) {
          const [address] = target.split('?');
          if (WEB_TARGET.test(target)) this.keptSites.add(hostOf(target) ?? target);
          else if (isShownIn(label, address)) this.shownTargets.add(address);
          continue;
        }
        const address = addressOfShape(markup[0]);
        if (address) delete markup[0].attributes[address];
        else unlink(markup);
        if (id) dropped.add(id);
        part.isTreeChanged = true;
        count += 1;
      }
      dropUnusedRelationships(this.#parts, part, dropped);
    }
    return count;
  }

  #readTargets(part: PackagePart, labels: ReadonlyMap<XmlElement, string>): OutwardLink[] {
    const relationships = readRelationships(this.#parts.get(relationshipPartName(part.name)));
    const targets = new Map(relationships.filter((r) => r.isExternal).map((r) => [r.id, r.target]));
    return readLinks(treeOf(part)).flatMap((link) => {
      const id = relationshipId(link.markup[0]);
      const inField = FIELD_TARGET.exec(link.code);
      const target = id ? targets.get(id) : (inField?.[1] ?? inField?.[2]);
      return target ? { ...link, id, target, firstLabel: labels.get(link.markup[0]) } : [];
    });
  }
}

/** Leaves the label. */
export function unlink(markup: readonly XmlElement[]): void {
  for (const element of markup) replaceElement(element, WRAPPERS.has(element.tag) ? element.children : []);
}

function maskedHostTest(
  entities: readonly DocxMaskEntity[],
  links: readonly OutwardLink[],
): (target: string) => boolean {
  const hostsOf = (list: readonly DocxMaskEntity[]) =>
    list.flatMap((entity) => hostOf(searchText(entity)) ?? []);
  const hosts = new Set(hostsOf(entities.filter(isWebAddress)));
  const orgs = new Set(entities.filter(({ type }) => type === 'org_name').map(searchText));
  // Behind the masked name of a person may be a mailbox, and behind that of a firm its own site.
  const behindNames = links.filter(
    ({ label, firstLabel = '', target }) =>
      label !== firstLabel && (/^mailto:/i.test(target) || orgs.has(firstLabel.trim())),
  );
  const sites = new Set(
    [
      ...hostsOf(entities.filter(unwrapsHyperlinks)),
      ...behindNames.flatMap(({ target }) => hostOf(target) ?? []),
    ].flatMap((host) => SITE.exec(host)?.[0] ?? []),
  );
  return (target) => {
    const host = hostOf(target) ?? '';
    const site = SITE.exec(host)?.[0] ?? '';
    return hosts.has(host) || (sites.has(site) && !SHARED_SITE.test(site));
  };
}

/** mailto:, ./ as LibreOffice writes it, and the .pdf of a file, but not the .cn of a@b.cn */
const UNSHOWN_IN_LABEL = /^\s*[a-z]+:|^\.\/|(?<!@.*)\.[a-z]\w{1,3}$/gi;

function isShownIn(label: string, address: string): boolean {
  const [shown, sought] = [label, decodeTarget(address).replace(UNSHOWN_IN_LABEL, '')].map((text) =>
    text.replace(/[\s()-]/g, ''),
  );
  const start = sought ? shown.indexOf(sought) : -1;
  return (
    start >= 0 && !/[\w.+]$/.test(shown.slice(0, start)) && !/^\w/.test(shown.slice(start + sought.length))
  );
}

function hostOf(address: string): string | undefined {
  return HOST.exec(withoutSpace(decodeTarget(address)).normalize('NFKC').toLowerCase())?.[1];
}

/** An old shape writes the target of its link into itself. Answers the name of that attribute. */
const addressOfShape = (element: XmlElement) =>
  element.tag.startsWith('v:') ? attributeName(element, 'href') : undefined;

export function readLinks({ root, tags }: XmlDocument): Link[] {
  const mayLink = (tag: string) => tag === 'w:fldChar' || tag.startsWith('v:') || LINK_ELEMENTS.has(tag);
  if (![...tags].some(mayLink)) return [];
  const links: Link[] = [];
  const around: Link[] = [];
  /** The fields that have begun. One in the code of another is a part of that code. */
  const fields: { link: Link; isInCode: boolean; isPartOfCode: boolean }[] = [];
  const start = (markup: XmlElement[], code = ''): Link => {
    const link = { label: '', code, markup, around: [...around, ...fields.map((field) => field.link)] };
    links.push(link);
    return link;
  };
  const readMark = (mark: XmlElement): void => {
    const type = attribute(mark, 'fldCharType');
    if (type === 'begin') {
      const outer = fields.at(-1);
      const isPartOfCode = outer?.isInCode ?? false;
      fields.push({ link: outer && isPartOfCode ? outer.link : start([]), isInCode: true, isPartOfCode });
    }
    const field = type === 'end' ? fields.pop() : fields.at(-1);
    field?.link.markup.push(mark);
    if (field && type === 'separate') field.isInCode = field.isPartOfCode;
  };
  const visit = (element: XmlElement): void => {
    const { tag, children } = element;
    const field = fields.at(-1);
    if (tag === 'w:fldChar') readMark(element);
    else if (tag === 'w:instrText' && field) {
      field.link.code += children.join('');
      field.link.markup.push(element);
    } else if (tag === 'w:t' || tag === 'm:t') {
      for (const link of around) link.label += children.join('');
      for (const { link } of fields) link.label += children.join('');
    }
    const address = addressOfShape(element);
    const isLink = address !== undefined || LINK_ELEMENTS.has(tag);
    const code = address ? `HYPERLINK "${element.attributes[address]}"` : attribute(element, 'instr');
    if (isLink) around.push(start([element], code));
    for (const child of children) if (isElement(child)) visit(child);
    if (isLink) around.pop();
  };
  visit(root);
  return links;
}
