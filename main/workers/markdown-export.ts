// Makes the Markdown copy of one reviewed document beside the application.
import { runMarkdownExportWorker } from '#main/markdown/copy/worker/markdown-export-worker.ts';

runMarkdownExportWorker();
