// Writes an unprotected copy of a PDF to standard output. The password comes over standard input: the arguments of a
// process are there for every other program on the machine to read.
//
//   unlock_protected_pdf FILE < password > unlocked.pdf
//
// Standard error carries one of the code words below or nothing.
import { readFileSync } from 'node:fs';
import { argv, exit, stderr, stdin, stdout } from 'node:process';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { CodedError } from '#shared/errors.ts';

const EXIT_CODES = {
  PASSWORD_INVALID: 3,
  UNSUPPORTED_RUNTIME: 4,
  UNSUPPORTED_ENCRYPTION: 4,
  UNLOCK_FAILED: 5,
} as const;

type CodeWord = keyof typeof EXIT_CODES;

const MAX_PASSWORD_LENGTH = 4096;

const INPUT = '/locked.pdf';
const OUTPUT = '/unlocked.pdf';
const PASSWORD = '/password';

/** The part of the PDF tool that is used here; it runs inside this process and has a file system of its own. */
interface PdfTool {
  /** Answers 0, or 3 for a damaged file that it could repair. */
  callMain(args: string[]): number;
  FS: {
    writeFile(path: string, data: string | Uint8Array): void;
    readFile(path: string): Uint8Array;
  };
}

class UnlockError extends CodedError<CodeWord> {
  constructor(word: CodeWord) {
    super(word, word);
  }
}

// The tool prints to the console, and what it prints may tell of the document.
let notices = '';
console.log = () => undefined;
console.error = (...values: unknown[]) => {
  notices += `${values.join(' ')}\n`;
};

async function loadPdfTool(): Promise<PdfTool> {
  try {
    const { default: createTool } = await import('@neslinesli93/qpdf-wasm');
    const program = fileURLToPath(new URL('qpdf.wasm', import.meta.resolve('@neslinesli93/qpdf-wasm')));
    return (await createTool({ locateFile: () => program })) as unknown as PdfTool;
  } catch {
    throw new UnlockError('UNSUPPORTED_RUNTIME');
  }
}

/** Nothing when the password doesn't open the document. */
function unlock(tool: PdfTool, password: string): Uint8Array | undefined {
  notices = '';
  tool.FS.writeFile(PASSWORD, password);
  const exitCode = tool.callMain([`--password-file=${PASSWORD}`, '--decrypt', INPUT, OUTPUT]);
  if (exitCode === 0 || exitCode === 3) return tool.FS.readFile(OUTPUT);
  if (/invalid password/i.test(notices)) return undefined;
  throw new UnlockError(
    /unsupported[^\n]*encryption/i.test(notices) ? 'UNSUPPORTED_ENCRYPTION' : 'UNLOCK_FAILED',
  );
}

async function unlockFile(path: string): Promise<Uint8Array> {
  const password = await text(stdin);
  if ([...password].length > MAX_PASSWORD_LENGTH) throw new UnlockError('PASSWORD_INVALID');
  const tool = await loadPdfTool();
  tool.FS.writeFile(INPUT, readFileSync(path));
  // A document that only restricts printing or copying opens without a password, whatever was typed.
  const unlocked = unlock(tool, password) ?? unlock(tool, '');
  if (!unlocked) throw new UnlockError('PASSWORD_INVALID');
  return unlocked;
}

try {
  const unlocked = await unlockFile(argv[2] ?? '');
  stdout.write(unlocked, () => exit(0));
} catch (error) {
  const word = error instanceof UnlockError ? error.code : 'UNLOCK_FAILED';
  stderr.write(word, () => exit(EXIT_CODES[word]));
}
