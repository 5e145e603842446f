// What masking a part of an OCR line needs besides the line itself.
import { createRequire } from 'node:module';
import { type AbortError, createAbortError } from '#main/base/abort-error.ts';
import type { Rect } from '#shared/pdf/page-geometry.ts';
import { charBoxesBounds as boundsOfCharBoxes } from '#shared/pdf/region-amount-rules.ts';
import type { SourceCharBox } from '#shared/pdf/source-page.ts';

type ImageModule = typeof import('sharp').default;

const TEXT_WITHOUT_BOX_TEST = 4;
const USABLE_SHARE = 0.45;

/** Equal for two readings of an e-mail address that differ only in 1, I and L. */
export function ocrConfusableKey(text: string): string {
  return text.toUpperCase().replace(/[IL]/g, '1');
}

/** Boxes without an extent can't carry a mask. */
export function charBoxesBounds(charBoxes: readonly SourceCharBox[] = []): Rect | undefined {
  const bounds = boundsOfCharBoxes(charBoxes);
  return bounds && bounds.width > 0 && bounds.height > 0 ? bounds : undefined;
}

/** OCR sometimes boxes only the first characters of a line; such boxes would place a mask wrongly. */
export function charBoxesUsable(
  charBoxes: readonly SourceCharBox[] | undefined,
  lineText: string,
  lineBox: Pick<Rect, 'width'>,
): boolean {
  if (lineText.replace(/\s/g, '').length < TEXT_WITHOUT_BOX_TEST || !(lineBox.width > 0)) return true;
  const bounds = charBoxesBounds(charBoxes);
  return bounds !== undefined && bounds.width >= USABLE_SHARE * lineBox.width;
}

export function createImageCancelledError(text = '任务已取消'): AbortError {
  return createAbortError(text);
}

/** Stands for the image module, which is native code and loads only when a picture is first worked on. */
export function createImageLibrary(load: () => ImageModule): ImageModule {
  let loaded: ImageModule | undefined;
  const library = (): ImageModule => {
    loaded ??= load();
    return loaded;
  };
  const causeOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
  const start = () => {};
  return new Proxy(start as unknown as ImageModule, {
    apply(_target, _self, args: Parameters<ImageModule>) {
      let call: ImageModule;
      try {
        call = library();
      } catch (error) {
        throw new Error(
          `图片处理模块加载失败: ${causeOf(error)}。系统可能缺少 Microsoft Visual C++ 运行库，请安装后重启软件。`,
          { cause: error },
        );
      }
      try {
        return call(...args);
      } catch (error) {
        throw new Error(`图片处理模块调用失败: ${causeOf(error)}`, { cause: error });
      }
    },
    get(_target, property) {
      try {
        return Reflect.get(library(), property);
      } catch {
        return undefined;
      }
    },
  });
}

export const imageLibrary: ImageModule = createImageLibrary(
  () => createRequire(import.meta.url)('sharp') as ImageModule,
);
