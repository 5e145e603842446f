// Puts the originals back into a pseudonymised Word document, with its formatting kept. The application starts it
// once for each document; the result is the last line of standard output, progress goes to standard error.
import { mkdir, readFile, stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import { codeOf, messageOf } from '#shared/errors.ts';
import { explainFileError, MaskingError } from './lib/masking-error.ts';
import { restoreDocx } from './lib/restore/restoration.ts';
import { type RestorePlan, readRestorePlan } from './lib/restore/restore-plan.ts';

const USAGE_ERROR = 2;
const USAGE = 'usage: restore_pseudonym_docx --input PATH --output PATH (--mapping PATH | --mapping-stdin)';

const OPTIONS = {
  input: { type: 'string' },
  output: { type: 'string' },
  mapping: { type: 'string' },
  'mapping-stdin': { type: 'boolean' },
} as const;

interface CommandLine {
  input: string;
  output: string;
  /** None: the mapping comes on standard input. */
  mapping?: string;
}

/**
 * Throws on anything that is not a usable command line. The parser is strict by default, so
 * unknown options and stray arguments are refused as well.
 */
function readCommandLine(): CommandLine {
  const { input, output, mapping, 'mapping-stdin': isPiped } = parseArgs({ options: OPTIONS }).values;
  if (!input || !output) throw new Error('--input and --output are required');
  // The two negations are equal when both sources are given or neither is, and both cases are
  // refused.
  if (!mapping === !isPiped) throw new Error('exactly one of --mapping and --mapping-stdin is required');
  return { input, output, mapping };
}

/**
 * A path that cannot be looked up counts as no file instead of rejecting.
 */
const isFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );

function parseMapping(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    // The parser's own message quotes the text, which is made of originals.
    throw new Error('内容不是有效的 JSON');
  }
}

/**
 * Failures come back as a record and not as an exception, so the caller can always print one line
 * of JSON. The mapping is read before any folder is made; a bad mapping leaves nothing behind.
 */
async function restore({ input, output, mapping }: CommandLine) {
  if (!(await isFile(input))) return { success: false, error: `输入文件不存在: ${input}` };
  if (mapping && !(await isFile(mapping))) return { success: false, error: `映射表文件不存在: ${mapping}` };
  let plan: RestorePlan;
  try {
    plan = readRestorePlan(parseMapping(await (mapping ? readFile(mapping) : buffer(process.stdin))));
  } catch (error) {
    return { success: false, error: `映射表解析失败: ${messageOf(error)}` };
  }
  try {
    await mkdir(dirname(resolve(output)), { recursive: true }).catch((error) => {
      throw explainFileError(error, output);
    });
    return { success: true, outputPath: resolve(output), stats: await restoreDocx(input, output, plan) };
  } catch (error) {
    // An explained error already tells the user enough, so only unexpected ones leave their stack
    // on standard error.
    const isExplained = error instanceof MaskingError;
    if (!isExplained) process.stderr.write(`${error instanceof Error ? error.stack : error}\n`);
    return {
      success: false,
      error: `假名还原失败: ${messageOf(error)}`,
      error_type: 'PROCESSING_ERROR',
      error_code: codeOf(error),
    };
  }
}

/**
 * Stays undefined after a usage error. Then nothing goes to standard output, and the exit code is
 * 2 instead of the 1 of a failed restoration.
 */
let line: CommandLine | undefined;
try {
  line = readCommandLine();
} catch (error) {
  process.stderr.write(`${USAGE}\n${messageOf(error)}\n`);
  process.exitCode = USAGE_ERROR;
}
if (line) {
  const result = await restore(line);
  process.stdout.write(`${JSON.stringify(result)}\n`);
  // Sets the code without ending the process, so that a long result can still be written out in
  // full.
  process.exitCode = result.success ? 0 : 1;
}
