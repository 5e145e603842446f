// The glyphs with which a page writes its text, and what the file says of each.
import type { SKRSContext2D } from '@napi-rs/canvas';
import { getCanvasModule } from '#main/base/pictures/native-canvas.ts';
import type { PdfOperatorCodes, PdfOperatorList } from '#shared/pdf/operator-list.ts';
import { isNumberList } from '#shared/pdf/page-geometry.ts';
import { withoutRadicals } from '#shared/pdf/radicals.ts';
import type { PdfPage } from '../library/pdf-library.ts';

export interface PageGlyph {
  /** The same on every page. */
  id: string;
  fontId: string;
  text: string;
  /** At the origin. */
  draw(context: SKRSContext2D, fontSize: number): void;
}

type Path = InstanceType<ReturnType<typeof getCanvasModule>['Path2D']>;

/** What the library keeps of a font and its glyphs is not in its published types. */
interface LibraryGlyph {
  fontChar: string;
  unicode: string;
  operatorListId?: string;
  /** Otherwise the library draws nothing. */
  isInFont?: boolean;
}

interface LibraryFont {
  loadedName: string;
  isType3Font?: boolean;
  /** Otherwise the canvas has the font itself. */
  disableFontFace?: boolean;
  fontMatrix?: [number, number, number, number, number, number];
  charProcOperatorList?: Record<string, PdfOperatorList>;
  getPathGenerator(objects: unknown, character: string): Path;
}

/** @param fontIds Of the fonts in question. */
export async function glyphsOf(
  page: PdfPage,
  ops: PdfOperatorCodes,
  fontIds: ReadonlySet<string>,
): Promise<PageGlyph[]> {
  const { fnArray, argsArray } = await page.getOperatorList();
  const found = new Map<string, PageGlyph>();
  const showsText = new Set([
    ops.showText,
    ops.showSpacedText,
    ops.nextLineShowText,
    ops.nextLineSetSpacingShowText,
  ]);
  const saves = new Set([ops.save, ops.beginAnnotation, ops.beginGroup, ops.paintFormXObjectBegin]);
  const restores = new Set([ops.restore, ops.endAnnotation, ops.endGroup, ops.paintFormXObjectEnd]);
  let fontId = '';
  const saved: string[] = [];
  for (const [index, operator] of fnArray.entries()) {
    const args = argsArray[index];
    if (saves.has(operator)) saved.push(fontId);
    if (restores.has(operator)) fontId = saved.pop() ?? '';
    if (operator === ops.setFont) fontId = String(args[0]);
    if (!showsText.has(operator) || !fontIds.has(fontId)) continue;
    // Numbers between the glyphs are kerning.
    for (const glyph of args.at(-1) as (LibraryGlyph | number | null)[]) {
      if (!glyph || typeof glyph === 'number' || glyph.isInFont === false) continue;
      const text = withoutRadicals(glyph.unicode);
      const id = `${fontId}:${glyph.operatorListId ?? glyph.fontChar}:${text}`;
      if (found.has(id)) continue;
      const font: LibraryFont = page.commonObjs.get(fontId);
      const draw = font.isType3Font ? drawerOfDrawing(font, glyph, ops) : drawerOf(font, glyph, page);
      found.set(id, { id, fontId, text, draw });
    }
  }
  return [...found.values()];
}

function drawerOf(font: LibraryFont, { fontChar }: LibraryGlyph, page: PdfPage): PageGlyph['draw'] {
  return (context, fontSize) => {
    if (!font.disableFontFace) {
      context.font = `${fontSize}px "${font.loadedName}"`;
      context.fillText(fontChar, 0, 0);
      return;
    }
    context.scale(fontSize, -fontSize);
    context.fill(font.getPathGenerator(page.commonObjs, fontChar));
  };
}

/** Of a Type 3 font whose glyphs are plain shapes. */
function drawerOfDrawing(
  { fontMatrix, charProcOperatorList }: LibraryFont,
  { operatorListId = '' }: LibraryGlyph,
  ops: PdfOperatorCodes,
): PageGlyph['draw'] {
  return (context, fontSize) => {
    const { fnArray = [], argsArray = [] } = charProcOperatorList?.[operatorListId] ?? {};
    context.scale(fontSize, -fontSize);
    context.transform(...(fontMatrix ?? [0.001, 0, 0, 0.001, 0, 0]));
    for (let index = 0; index < fnArray.length; index++) {
      if (fnArray[index] !== ops.constructPath) continue;
      const [, [path]] = argsArray[index] as [number, unknown[]];
      // Once the page was drawn, the library has it ready.
      context.fill(isNumberList(path) ? pathOf(path) : (path as Path));
    }
  };
}

function pathOf(data: ArrayLike<number>): Path {
  const path = new (getCanvasModule().Path2D)();
  for (let at = 0; at < data.length; ) {
    const code = data[at++];
    const next = () => data[at++];
    if (code === 0) path.moveTo(next(), next());
    else if (code === 1) path.lineTo(next(), next());
    else if (code === 2) path.bezierCurveTo(next(), next(), next(), next(), next(), next());
    else if (code === 3) path.quadraticCurveTo(next(), next(), next(), next());
    else path.closePath();
  }
  return path;
}
