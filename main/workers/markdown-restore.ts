// Puts the originals back into a Markdown text beside the application, which millions of tokens would hold up.
import { serveRequests } from '#main/base/worker-protocol.ts';
import { type MarkdownRestoreCalls, restoreMarkdownText } from '#main/service/restore/markdown-restore.ts';

serveRequests<MarkdownRestoreCalls>({
  restore: ({ source, mapping }) => restoreMarkdownText(source, mapping),
});
