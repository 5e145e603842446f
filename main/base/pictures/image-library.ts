import { createRequire } from 'node:module';
import { messageOf } from '#shared/errors.ts';

type ImageModule = typeof import('sharp').default;

/** Stands for the image module, which is native code and loads only when a picture is first worked on. */
export function createImageLibrary(load: () => ImageModule): ImageModule {
  let loaded: ImageModule | undefined;
  const library = (): ImageModule => {
    loaded ??= load();
    return loaded;
  };
  const start = () => {};
  return new Proxy(start as unknown as ImageModule, {
    apply(_target, _self, args: Parameters<ImageModule>) {
      let call: ImageModule;
      try {
        call = library();
      } catch (error) {
        throw new Error(
          `图片处理模块加载失败: ${messageOf(error)}。系统可能缺少 Microsoft Visual C++ 运行库，请安装后重启软件。`,
          { cause: error },
        );
      }
      try {
        return call(...args);
      } catch (error) {
        throw new Error(`图片处理模块调用失败: ${messageOf(error)}`, { cause: error });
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
