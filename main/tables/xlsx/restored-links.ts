// An export takes away the links under masked cells. With its original a cell gets its link back, unless whoever returns
// the workbook has put another one there.
import { isElement, newChild } from '#main/base/xml/xml-tree.ts';
import { containsExcelCell, excelPosition, rangeArea } from '#shared/tables/cell-address.ts';
import { rangeOrNothing } from '../formulas/formula-references.ts';
import { rewriteRest } from './hidden-data.ts';
import type { PackageEdit } from './package-edit.ts';
import {
  child,
  children,
  ownerOfRelationships,
  readPackageXml,
  readPartRelationships,
  relationshipsPath,
  WORKBOOK_PART,
} from './package-parts.ts';

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const STRICT_RELATIONSHIPS = 'http://purl.oclc.org/ooxml/officeDocument/relationships';
const NO_RELATIONSHIPS =
  '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"/>';
/** What may stand between the rows of a sheet and its links. */
const BEFORE_LINKS =
  /^(?:sheetCalcPr|sheetProtection|protectedRanges|scenarios|autoFilter|sortState|dataConsolidate|customSheetViews|mergeCells|phoneticPr|conditionalFormatting|dataValidations)$/;
const PREFIX = /^<\/([\w.-]+:)?/;

/** By the address of a cell: https://a.example/, #名单!A1 */
export type CellLinks = ReadonlyMap<string, string>;

export interface RestoredLinks {
  /** The part with the relationships of the sheet, to be written behind it. */
  path: string;
  /** `xml` is what follows the rows of the sheet. */
  addTo(xml: string): Promise<string>;
}

export async function restoredLinks(
  edit: PackageEdit,
  sheetPath: string,
  links: CellLinks,
): Promise<RestoredLinks> {
  const isOwn = (name: string) => ownerOfRelationships(name)?.toLowerCase() === sheetPath.toLowerCase();
  const known = [...edit.entries.keys()].find(isOwn);
  const path = known ?? relationshipsPath(sheetPath);
  if (!known) edit.add(path, NO_RELATIONSHIPS);
  const ids = new Set((await readPartRelationships(edit, sheetPath, path)).map(({ id }) => id));
  const workbook = (await readPackageXml(edit, WORKBOOK_PART)).root;
  const isStrict = Object.values(workbook.attributes).includes(STRICT_RELATIONSHIPS);
  const namespace = isStrict ? STRICT_RELATIONSHIPS : RELATIONSHIPS;
  let number = 0;
  const relate = async (Target: string): Promise<string> => {
    let Id: string;
    do Id = `rId${++number}`;
    while (ids.has(Id));
    const relationship = newChild(await edit.edit(path), 'Relationship');
    relationship.attributes = { Id, Type: `${namespace}/hyperlink`, Target, TargetMode: 'External' };
    relationship.parent?.children.push(relationship);
    return Id;
  };
  const addTo = (xml: string) =>
    rewriteRest(xml, async (root) => {
      let list = child(root, 'hyperlinks');
      const taken = children(list).flatMap(({ attributes }) => rangeOrNothing(attributes.ref ?? '') ?? []);
      const single = new Set(
        taken.filter((range) => rangeArea(range) === 1).map(({ r1, c1 }) => `${r1}:${c1}`),
      );
      const ranges = taken.filter((range) => rangeArea(range) > 1);
      const free = [...links].filter(([ref]) => {
        const { row, col } = excelPosition(ref);
        return !single.has(`${row}:${col}`) && !ranges.some((range) => containsExcelCell(range, row, col));
      });
      if (free.length === 0) return;
      if (!list) {
        list = newChild(root, 'hyperlinks');
        list.name = (PREFIX.exec(xml)?.[1] ?? '') + list.name;
        const before = root.children.findLastIndex(
          (node) => isElement(node) && BEFORE_LINKS.test(node.name.slice(node.name.indexOf(':') + 1)),
        );
        root.children.splice(before + 1, 0, list);
      }
      for (const [ref, link] of free) {
        const element = newChild(list, 'hyperlink');
        element.attributes = link.startsWith('#')
          ? { ref, location: link.slice(1) }
          : { ref, 'xmlns:r': namespace, 'r:id': await relate(link) };
        list.children.push(element);
      }
    });
  return { path, addTo };
}
