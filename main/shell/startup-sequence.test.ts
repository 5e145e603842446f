/*
 * Checks the two ways to run a step of the start. A required step returns its result or rejects
 * with its name and cause, while an optional one logs its failure and lets the start go on.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { crashLogPath } from '#main/base/crash-log.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import { optionalStep, step } from './startup-sequence.ts';

it('hands on what a step built, logs what may fail and names what ended the start', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-start-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Has to precede the steps, so that their log lands in the temporary folder.
  setUserDataPath(folder);
  const fail = (name: string) => () => {
    throw new Error(name);
  };
  expect(await step('keys', async () => 'built')).toBe('built');
  await optionalStep('sweep', fail('sweep'));
  await optionalStep('capabilities', async () => fail('capabilities')());
  await expect(step('rules', fail('rules'))).rejects.toMatchObject({
    step: 'rules',
    cause: new Error('rules'),
  });
  // The required step that failed leaves no line here.
  expect(readFileSync(crashLogPath(), 'utf8').match(/startup.*/g)).toEqual([
    'startup step failed step=sweep code=UNKNOWN',
    'startup step failed step=capabilities code=UNKNOWN',
  ]);
});
