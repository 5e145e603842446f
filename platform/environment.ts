// Every environment variable that the application reads, or sets for its own processes. `environment` is the only way
// to them: a misspelt name does not compile, and neither does one without a line here.

/**
 * For developers and tests. Left over on a user's machine, one of these could write texts of a document to the disk,
 * weaken the masking, skip a check, or load a program or a file from elsewhere: the user's run drops them all and says
 * so in its log. Some would do nothing there, because an installed copy has no PaddleOCR.
 */
const DEVELOPERS = {
  MORVEK_TEST_CONTROL: 'the folder through which a test stands in for the user',
  MORVEK_DEV_SERVER_URL: 'where the build tool serves the page',
  MORVEK_DEV_TASK_TITLE: 'tells several running copies apart in the task bar',
  MORVEK_DEV_USER_DATA_PATH: 'another folder for the data of the user',
  MORVEK_DEV_RECOVERY_PUBLIC_KEY_PATH: 'a file with one more key that may sign password resets',
  MORVEK_UPDATE_DEV_FEED_URL: 'where new versions come from',
  MORVEK_UPDATE_DEV_PUBLIC_KEY: 'the key that signs them',
  MORVEK_MCP_NODE_RUNTIME: 'the Node.js with which outside assistants start the adapter',

  DEBUG_MASK: '"1": a debug log, and in each finding how it was found, with its text',
  DEBUG_OVERLAY: '"1": pictures of scanned pages with their masks are written',
  DEBUG_OVERLAY_DIR: 'the folder for these pictures',
  DEBUG_PAGES: 'only these pages: "2,5"',
  SEAL_DEBUG: 'anything but "0": the search for seals counts aloud',

  NER_DIRECT: '"0": the old chain of rules, without the name model',
  NER_CN_MODEL: 'the file of another name model',
  NER_CN_DISABLE_V3:
    'set: the older name model; the process of the model sets it too, when the new one finds nothing',

  MORVEK_PDF_PIPELINE: '"legacy": the old road for PDF files, which finds nothing on huge scanned pages',
  MORVEK_PDF_CANONICAL: '"off": pages of a PDF are not assembled anew',
  PDF_FULL_TEXT_MODE: '"false": `PdfProcessor`, which only other programs call, detects a PDF page by page',
  MORVEK_BLOCK_REFINE:
    'which findings get exact boxes where an engine reads paragraphs: "off", "entities" or "all"',
  MORVEK_MINERU_BLOCK_REFINE: 'the same, under its old name',
  TEXT_PDF_IMAGE_OCR: '"0": the old road leaves out the pictures in a PDF',
  MORVEK_MARKDOWN_LEGACY_ROUTER: '"1": the old road for Markdown copies of pictures',

  MVK_OCR_ENABLE_GPU: '"1": PaddleOCR 2.7 may use the graphics card',
  MORVEK_OCR_PYTHON: 'the Python that runs PaddleOCR',
  MORVEK_OCR_CPU_PYTHON: 'the one that steps in when that fails',
  MORVEK_OCR_MODE: '"ocr27" or "ocr3": the generation of PaddleOCR',
  MORVEK_OCR_MODEL_DIR: 'the folder of its models',
  MORVEK_OCR_ONNX_DET_LIMIT: 'the longest side, in pixels, of a picture in which lines are looked for',
  MORVEK_OCR_CONTINUE_ON_PAGE_FAILURE: '"1": a scanned page that cannot be read is passed over',
  MORVEK_SCANNED_PREWARM: '"1": the old road reads all scanned pages ahead, coarsely',

  MORVEK_FACE_MODEL: 'the file of another model for faces',
  MORVEK_SIG_MODEL: 'the file of another model for signatures and seals',
  MORVEK_SEAL_RULES: '"1": seals are found by rules, without the model; they miss black and cut ones',
  MORVEK_SEAL_REVIEW_BAND: '"0": what only may be a seal is not shown',
  // From here on numbers: the limits of the search for seals and signatures.
  MORVEK_SEAL_MODEL_THRESHOLD: 'how sure the model must be of a seal',
  MORVEK_SIGNATURE_MODEL_THRESHOLD: 'how sure it must be of a signature',
  MORVEK_SEAL_REVIEW_MIN: 'how sure of what only may be a seal',
  MORVEK_SIG_REVIEW_MIN: 'how sure of what only may be a signature',
  MORVEK_STRADDLE_REVIEW_MIN: 'how sure of a slice of a seal at the edge',
  MORVEK_SEAL_MAX_AREA_RATIO: 'the most of a page that a seal covers',
  MORVEK_SEAL_REVIEW_FACE_IOM: 'the overlap from which a possible seal is a face',
  MORVEK_SEAL_REVIEW_PRINT_COVER: 'the share of print from which it is text',
  MORVEK_SEAL_REVIEW_DARK_MAX: 'the share of dark pixels from which it is none',
  MORVEK_SEAL_REVIEW_COLOR_CEIL: 'the share of coloured pixels from which it is none',
  SEAL_PDF_MIN_COLOR_RATIO: 'the least share of colour in a picture of a PDF that is a seal',
  SEAL_MIN_COLOR_RATIO: 'the least share of colour in a circle',
  SEAL_MIN_SECTORS: 'in how many parts of a circle there must be colour',
  SEAL_COLOR_SEG: '"0": no search for patches of colour',
  SEAL_SEG_MIN_AREA_RATIO: 'the smallest such patch, as a share of the page',
  SEAL_HOUGH_MAX_SHORT_SIDE: 'the size to which a page is reduced for the search for circles',
  SEAL_HOUGH_VOTE_THRESHOLD: 'how many points make a circle',
  SEAL_MIN_R_RATIO: 'the smallest radius, as a share of the page',
  SEAL_MIN_RING_DENSITY_RED: 'the least ink on the ring of a red seal',
  SEAL_MIN_RING_DENSITY_BLUE: 'the least ink on the ring of a blue seal',
  SEAL_BIG_CIRCLE_MIN_RING_DENSITY: 'the least ink on the ring of a large circle',
  SEAL_BIG_CIRCLE_MAX_RING_GAP_DEG: 'the widest gap in it, in degrees',
  SEAL_EMBLEM_FILL_MAX: 'how full a printed emblem may be',
};

/** Set by the application for its own processes and threads. What was there before it started is dropped as well. */
const OWN = {
  MORVEK_DIST: 'the folder of the built programs; tests and benchmarks set it too',
  MORVEK_RESOURCES_PATH: "the folder of the packaged files; only the user's run has one",
  MORVEK_APP_ROOT: 'the folder above "support", where it is not the usual one',
  MORVEK_USER_DATA_PATH: 'the folder for the data of the user, for the process of the name model',
  MORVEK_NER_WORKER: '"1" in the process of the name model',
  MORVEK_PDF_RESOURCES_PATH: 'the folder of the packaged files, for the process that draws PDF pages',
  MORVEK_OCR_OFFLINE_STRICT: '"1": PaddleOCR must not fetch models',
  MVK_OCR_CPU_THREADS: 'how many threads PaddleOCR may use',
};

/** In everyone's run: whoever supports a user may have him set them. The settings say which one is in the way of a choice. */
const EVERYONES = {
  MORVEK_BROWSER: 'the browser that draws the windows',
  MORVEK_SOFFICE: 'the LibreOffice that converts old Word files',
  MVK_OCR_ENGINE: 'the engine of text recognition, before the one that the user chose',
  MVK_OCR_QUALITY_TIER: '"fast" or "high", before what the user chose',
  MVK_OCR_COMPONENT_ROOT: 'the folder of the installed engines, before the one that the user chose',
  MORVEK_MINERU_EXE: 'the program of MinerU, before the one that the user chose',

  ONNX_FORCE_CPU: '"1": no model uses the graphics card; the process of the name model is told so too',
  MORVEK_OCR_ENGINE: '"onnx"; with any other value an installed copy reads no pictures, and says so',
  MORVEK_OCR_ONNX_MODEL_DIR: 'the folder of the models of the built-in engine, before the packaged ones',
  MORVEK_OCR_ONNX_THREADS: 'how many threads the built-in text recognition uses',
  MVK_OCR_PERF_TIER: '"low", "mid" or "high": how many threads text recognition takes',
  MVK_OCR_RESOURCE_TIER:
    '"low", "standard" or "high": how strong this machine is; nothing asks for it so far',
  MORVEK_SIGNATURE_REVIEW_BAND: '"1": what only may be a signature is shown too',
};

/** From the configuration with which an outside assistant starts `apps/morvek-mcp`. */
const ASSISTANTS = {
  MORVEK_AI_ADAPTER_ID: 'which assistant it is',
  MORVEK_CLIENT_INSTALLED_VERSION: 'its version when the user copied the configuration',
  MORVEK_APP_PATH: 'the program that starts the application',
  MORVEK_USER_DATA: 'the folder in which the application says where it listens',
  MORVEK_DEV_INSTANCE: '"1" when a development run wrote the configuration',
  MORVEK_MCP_ICON_PATH: 'the picture that the assistant shows',
};

/** These belong to the system or to other programs, which describe them. */
type Foreign =
  | 'APPDATA'
  | 'DISPLAY'
  | 'HOME'
  | 'LANG'
  | 'LC_ALL'
  | 'LC_CTYPE'
  | 'LOCALAPPDATA'
  | 'MINERU_HOME'
  | 'NoDefaultCurrentDirectoryInExePath'
  | 'ORT_DISABLE_TELEMETRY'
  | 'PATH'
  | 'ProgramFiles'
  | 'ProgramFiles(x86)'
  | 'SystemRoot'
  | 'TEMP'
  | 'TESSDATA_PREFIX'
  | 'TMP'
  | 'TMPDIR'
  | 'USER'
  | 'USERNAME'
  | 'USERPROFILE'
  | 'WAYLAND_DISPLAY'
  | 'WINDIR'
  | 'XDG_CONFIG_HOME'
  | 'XDG_DATA_HOME'
  | 'npm_package_version';

export type Variable =
  keyof typeof DEVELOPERS | keyof typeof OWN | keyof typeof EVERYONES | keyof typeof ASSISTANTS | Foreign;

export type Environment = { [Name in Variable]?: string };

export const environment: Environment = process.env;

/** For a process or thread of ours: all that this one has, and what that one alone is told. */
export function environmentWith(own: Environment): Environment {
  return { ...environment, ...own };
}

/** For the user's run, before anything else is read. Answers the names of those that somebody had set for it. */
export function dropDevelopersVariables(): string[] {
  const ignored = Object.keys(DEVELOPERS).filter((name) => process.env[name] !== undefined);
  for (const name of Object.keys({ ...DEVELOPERS, ...OWN })) delete process.env[name];
  return ignored;
}
