import { type DetectionReader, IN_ONE_GO, keepResultText } from './detection-reader.ts';

export const MARKDOWN_READER: DetectionReader = {
  ...IN_ONE_GO,
  startMessage: '正在获取并识别全部文字内容',
  doneMessage: '已完成辅助识别，您可以开启人工核查',

  takeProgress(item, event) {
    item.streamMessage = event.message || item.streamMessage;
    if (event.type === 'markdown-source-ready' && event.markdownSourceSidecar) {
      item.markdownSource = event.markdownSource ?? '';
      item.markdownSourceSidecar = event.markdownSourceSidecar;
      item.documentText = event.markdownScanText ?? '';
      return [];
    }
    return event.type === 'markdown-matches' && item.markdownSourceSidecar ? (event.matches ?? null) : null;
  },

  takePage: () => null,

  takeResult(item, result) {
    const { markdownSource = '', markdownSourceSidecar } = result;
    if (!markdownSourceSidecar) throw new Error('Markdown 识别结果缺少源码 sidecar');
    item.markdownSource = markdownSource;
    item.markdownSourceSidecar = markdownSourceSidecar;
    return keepResultText(item, result);
  },
};
