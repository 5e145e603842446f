// Reads and checks large Word documents beside the application.
import { serveRequests } from '#main/base/worker-protocol.ts';
import { type DocxCalls, docxHandlers } from '#main/office/docx-thread.ts';

serveRequests<DocxCalls>(docxHandlers);
