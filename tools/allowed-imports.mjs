// @ts-check
// Which folder may import which. tools/check-imports.mjs holds the sources to it; a new folder needs a line here.

const GROUND = ['src/shared', 'platform', 'bridge'];
const UP_TO_0 = [...GROUND, 'main/base'];
const UP_TO_1 = [...UP_TO_0, 'main/entities'];
const UP_TO_2 = [...UP_TO_1, 'main/engine'];
const UP_TO_3 = [...UP_TO_2, 'main/canonical'];
const TABLES = ['main/tables', 'main/tables/recognition'];
const FORMATS = ['main/office', 'main/markdown', ...TABLES, 'main/pdf', 'main/ocr', 'main/visual'];
const UP_TO_4 = [...UP_TO_3, ...FORMATS];
const UP_TO_5 = [...UP_TO_4, 'main/pipelines', 'main/storage'];
const UP_TO_6 = [...UP_TO_5, 'main/service'];
const UP_TO_7 = [...UP_TO_6, 'main/aicollab'];

const PAGE_GROUND = ['src/shared', 'bridge'];
const UP_TO_DESIGN = [...PAGE_GROUND, 'renderer/design'];
const UP_TO_SHELL = [...UP_TO_DESIGN, 'renderer/shell'];
const UP_TO_REVIEW = [...UP_TO_SHELL, 'renderer/review'];
const VIEWS = ['document', 'pdf', 'image', 'sheet'].map((kind) => `renderer/views/${kind}-review`);
const UP_TO_VIEWS = [...UP_TO_REVIEW, ...VIEWS, 'renderer/project'];
/** The floors of the workbench, from the ground up: each may import those before it. */
const WORKBENCH = [
  'documents',
  'job',
  'kinds',
  'hosting',
  'unified',
  'detection',
  'settings',
  'review-file',
  'export',
  'intake',
  'ai-job',
  'annotation',
  'tables',
  '*',
].map((folder) => `renderer/workbench/${folder}`);
const UP_TO_WORKBENCH = [...UP_TO_VIEWS, ...WORKBENCH];

/**
 * A folder, with all below it, and what it may import besides itself. "renderer/*" is the files that stand directly
 * in that folder.
 * @type {Record<string, string[]>}
 */
export const ALLOWED_IMPORTS = {
  'src/shared': [],
  // Of the bridge only the contract's types, which make a misspelt channel an error.
  platform: ['src/shared', 'bridge'],
  bridge: ['src/shared', 'platform'],

  'main/base': GROUND,
  'main/entities': UP_TO_0,
  'main/engine': UP_TO_1,
  // What heads and fills the columns of a table is judged beside the spreadsheets that the judge's weights were fitted to.
  'main/tables/recognition': [...UP_TO_3, 'main/tables'],
  'main/canonical': [...UP_TO_2, 'main/tables/recognition'],
  'main/office': UP_TO_3,
  // Its copies of Word files read the file's paragraphs and pages, those of PDF files the lines of their tables.
  'main/markdown': [...UP_TO_3, 'main/office', 'main/pdf'],
  'main/tables': [...UP_TO_3, 'main/tables/recognition'],
  'main/ocr': UP_TO_3,
  'main/visual': [...UP_TO_3, 'main/ocr'],
  'main/pdf': [...UP_TO_3, 'main/ocr', 'main/visual'],
  'main/pipelines': UP_TO_4,
  'main/storage': UP_TO_4,
  'main/service': UP_TO_5,
  'main/aicollab': UP_TO_6,
  'main/shell': UP_TO_7,
  'main/workers': UP_TO_7,
  scripts: UP_TO_4,
  // Writes into the same journal as the application, and waits for it only on the other side of a pipe.
  'apps/morvek-mcp': ['src/shared', 'platform', 'main/base', 'main/aicollab'],
  'apps/morvek-zuv': [],

  'renderer/design': PAGE_GROUND,
  'renderer/shell': UP_TO_DESIGN,
  'renderer/recovery-operator': UP_TO_DESIGN,
  'renderer/review': UP_TO_SHELL,
  ...Object.fromEntries(VIEWS.map((view) => [view, UP_TO_REVIEW])),
  'renderer/project': UP_TO_REVIEW,
  ...Object.fromEntries(
    WORKBENCH.map((folder, floor) => [folder, [...UP_TO_VIEWS, ...WORKBENCH.slice(0, floor)]]),
  ),
  'renderer/aicollab': UP_TO_WORKBENCH,
  'renderer/*': [...UP_TO_WORKBENCH, 'renderer/aicollab'],
};
