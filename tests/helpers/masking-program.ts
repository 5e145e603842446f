// Runs the program that masks Word documents as the application does: all that it is given goes through its input.
import { spawnSync } from 'node:child_process';
import { entryFile } from '#main/base/app-entry.ts';
import { type MaskingRequest, packMaskingRequest } from '#main/office/masking/masking-request.ts';

export function runMaskingProgram(request: MaskingRequest, output: string, ...flags: string[]) {
  return startMaskingProgram(packMaskingRequest(request), output, ...flags);
}

export function startMaskingProgram(input: Buffer, output: string, ...flags: string[]) {
  const program = entryFile('scripts/docx/redact_docx_inplace');
  return spawnSync(process.execPath, [program, '--output', output, ...flags], { encoding: 'utf8', input });
}
