// The page's way to install and remove the optional components of the text recognition.
import { handle, sendToAllPages } from '#main/base/channels.ts';
import { OcrComponentDownloader } from '#main/ocr/components/install/component-downloader.ts';
import { failure } from '#main/ocr/components/install/install-failure.ts';
import type { OcrServices } from '#main/ocr/ocr-services.ts';

const ID_MESSAGE = '组件 id 必须为字符串';

export function registerOcrComponentChannels({ componentRoot, resources }: OcrServices): void {
  const components = new OcrComponentDownloader({
    componentRoot,
    stateStore: resources,
    onProgress: (id, progress) => sendToAllPages('ocr:component:progress', { id, ...progress }),
  });

  handle('ocr:component:list', () => ({ ok: true, components: components.listComponents() }));
  handle('ocr:component:download', (_page, id) =>
    typeof id === 'string' ? components.download(id) : failure('OCR_COMPONENT_UNKNOWN', ID_MESSAGE),
  );
  handle('ocr:component:cancel', (_page, id) =>
    typeof id === 'string' ? components.cancel(id) : failure('OCR_DOWNLOAD_NOT_RUNNING', ID_MESSAGE),
  );
  handle('ocr:component:import-offline', (_page, path) =>
    typeof path === 'string' && path !== ''
      ? components.importOffline(path)
      : failure('OCR_DOWNLOAD_FAILED', '离线包路径必须为非空字符串'),
  );
  handle('ocr:component:uninstall', (_page, id) =>
    typeof id === 'string' ? components.uninstall(id) : failure('OCR_COMPONENT_UNKNOWN', ID_MESSAGE),
  );
}
