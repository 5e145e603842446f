// A masked picture leaves the package, and the cells under it turn black.
import { localName } from '#main/base/xml/xml-reader.ts';
import { newChild, replaceElement, visitElements, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { groupBy } from '#shared/group-by.ts';
import type { TableImage } from '#shared/tables/workbook.ts';
import type { PackageEdit } from './package-edit.ts';
import {
  child,
  children,
  ownerOfRelationships,
  readPartRelationships,
  relationshipsPath,
  workbookPart,
} from './package-parts.ts';
import { drawingAnchors, pictureId } from './sheet-pictures.ts';

/**
 * Tested on a relationship's type. A chart or hyperlink that a masked anchor also names doesn't
 * match, so its target isn't put up for deletion.
 */
const MEDIA_RELATIONSHIP = /\/(?:image|hdphoto)$/;

/**
 * Answers a function that adds, once for each cell format, its copy in white on black, and gives the copy's index. Nobody
 * mends the styles of a large workbook by hand, so that the refusal names the format that needs none.
 */
export async function pictureStyles(
  edit: PackageEdit,
  isLarge: boolean,
): Promise<(styleId: number) => number> {
  const refusal = (text: string) => new Error(isLarge ? `${text}，请选择仅值 XLSX 导出` : text);
  const path = await workbookPart(edit, 'styles');
  if (!path) throw refusal('图片替换需要有效的工作簿样式表');
  const styleSheet = await edit.edit(path);
  // Checked before the first append, so a refusal leaves the collections unchanged. The formats
  // also need a first one to fall back on.
  const [fonts, fills, formats] = ['fonts', 'fills', 'cellXfs'].map((local) => {
    const collection = child(styleSheet, local);
    if (!collection || children(collection).length === 0) throw refusal('工作簿样式集合无效');
    return collection;
  });
  const element = (
    local: string,
    attributes: XmlElement['attributes'],
    ...inner: XmlElement[]
  ): XmlElement => ({
    ...newChild(styleSheet, local, inner),
    attributes,
  });
  const append = (collection: XmlElement, added: XmlElement): number => {
    // Formats refer to fonts and fills by position among the elements: after 5 fonts the new one
    // has index 5, and count becomes 6.
    const index = children(collection).length;
    collection.children.push(added);
    collection.attributes.count = String(index + 1);
    return index;
  };
  const white = element(
    'font',
    {},
    element('sz', { val: '11' }),
    element('color', { rgb: 'FFFFFFFF' }),
    element('name', { val: 'Calibri' }),
  );
  const black = element(
    'patternFill',
    { patternType: 'solid' },
    element('fgColor', { rgb: 'FF000000' }),
    element('bgColor', { indexed: '64' }),
  );
  const cover = {
    fontId: String(append(fonts, white)),
    fillId: String(append(fills, element('fill', {}, black))),
    applyFont: '1',
    applyFill: '1',
    applyAlignment: '1',
  };
  const centred = element('alignment', { horizontal: 'center', vertical: 'center', wrapText: '1' });
  // Taken before a copy is appended, so a style id can only mean a format of the workbook's own.
  // An id beyond them gets the first format.
  const originals = children(formats);
  const copies = new Map<XmlElement, number>();
  return (styleId) => {
    const original = originals[styleId] ?? originals[0];
    // The centred alignment takes the place of the format's own, and goes before the other
    // children, as the schema wants it ahead of protection.
    const others = children(original).filter(({ name }) => localName(name) !== 'alignment');
    const index =
      copies.get(original) ??
      append(formats, element('xf', { ...original.attributes, ...cover }, centred, ...others));
    copies.set(original, index);
    return index;
  };
}

export async function removePictures(edit: PackageEdit, pictures: readonly TableImage[]): Promise<void> {
  const orphans = new Set<string>();
  for (const [path, own] of groupBy(pictures, ({ drawingPath }) => drawingPath)) {
    const root = await edit.edit(path);
    // Beside the bitmap an anchor may name its vector original, the photo before its effects, and a link.
    const unused = new Set<string>();
    for (const [index, anchor] of drawingAnchors(root).entries()) {
      if (!own.some(({ id, sheetId }) => id === pictureId(sheetId, path, index))) continue;
      // Takes every attribute value, whatever the attribute's name, because relationship ids occur
      // under several. The pass over the remaining tree then strikes out what is still used: rId2
      // in a masked and in a kept anchor stays.
      visitElements(anchor, ({ attributes }) => {
        for (const value of Object.values(attributes)) unused.add(value);
      });
      replaceElement(anchor);
    }
    visitElements(root, ({ attributes }) => {
      for (const value of Object.values(attributes)) unused.delete(value);
    });
    // Has to come before the relationships are removed, since it learns the targets from them
    // through the same edit.
    for (const { id, target, external, type } of await readPartRelationships(edit, path)) {
      if (unused.has(id) && !external && MEDIA_RELATIONSHIP.test(type)) orphans.add(target);
    }
    await edit.removeChildren(relationshipsPath(path), ({ Id }) => unused.has(Id));
  }
  // Another drawing or sheet may show the same file. The relationships removed above are gone from
  // the edit by now, so a target found here is still in use and stays in the package.
  for (const name of edit.entries.keys()) {
    const owner = ownerOfRelationships(name);
    if (owner !== undefined)
      for (const { target } of await readPartRelationships(edit, owner)) orphans.delete(target);
  }
  await edit.removeParts([...orphans]);
}
