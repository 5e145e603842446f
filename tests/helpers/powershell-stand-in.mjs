#!/usr/bin/env node
// Stands in for PowerShell with the conversion scripts. It does what "plan.json" beside the script says for each
// "mode engine", and notes every call in "calls.jsonl". Its old format is a signature before a DOCX file.
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

const SIGNATURE = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const parameter = (name) => process.argv[process.argv.indexOf(`-${name}`) + 1];
const folder = dirname(parameter('File'));
const note = (call) => appendFileSync(join(folder, 'calls.jsonl'), `${JSON.stringify(call)}\n`);

if (basename(parameter('File')) === 'legacy_office_cleanup.ps1') {
  note(`cleanup ${basename(parameter('StatePath'))}`);
  process.exit(0);
}

const [mode, engine, output] = ['Mode', 'Engine', 'OutputPath'].map(parameter);
const step = JSON.parse(readFileSync(join(folder, 'plan.json'), 'utf8'))[`${mode} ${engine}`] ?? {};
if (!existsSync(parameter('IdentityPath'))) throw new Error('no identity document');
if (step.hang || step.crash) writeFileSync(parameter('ProcessStatePath'), '{}');
note(`${mode} ${engine}`);

if (step.hang) setInterval(() => {}, 1000);
else if (step.crash) console.error(`first line\n${step.crash}`);
else {
  if (!step.errorCode) {
    const input = readFileSync(parameter('InputPath'));
    const pages = `\ufeff${JSON.stringify({ version: 1, pages: step.pages })}`;
    const converted =
      mode === 'export' ? Buffer.concat([SIGNATURE, input]) : input.subarray(SIGNATURE.length);
    const written = step.output === undefined ? converted : Buffer.from(step.output, 'base64');
    writeFileSync(output, mode === 'source-pages' ? pages : written);
    if (mode === 'import') writeFileSync(`${output}.pages.json`, pages);
  }
  const { errorCode = '' } = step;
  const result = { success: !errorCode, engine, version: '16.0', durationMs: 7, errorCode, message: '' };
  console.log(`{"log":1}\r\n${JSON.stringify(result)}\r\nan add-in says goodbye\r\n[1]`);
}
