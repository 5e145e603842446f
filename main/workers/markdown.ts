// Reads and writes Markdown documents beside the application, which a long one would hold up.
import { serveRequests } from '#main/base/worker-protocol.ts';
import { type MarkdownCalls, markdownHandlers } from '#main/markdown/markdown-thread.ts';

serveRequests<MarkdownCalls>(markdownHandlers);
