import { expect, it } from 'vitest';
import { runSteps, type StartupStep } from './startup-sequence.ts';

it('runs the steps in order, tolerates what may fail and names what ended the start', async () => {
  const log: string[] = [];
  const step = (name: string, mode?: StartupStep<string[]>['mode'], fails = false) => ({
    name,
    mode,
    run: async (services: string[]) => {
      await new Promise((resolve) => setTimeout(resolve, 5));
      services.push(name);
      if (fails) throw new Error(name);
    },
  });
  const steps = [
    step('keys'),
    step('sweep', 'background', true),
    step('capabilities', 'optional', true),
    step('rules', undefined, true),
    step('window'),
  ];
  await expect(runSteps(steps, log)).rejects.toMatchObject({ step: 'rules', cause: new Error('rules') });
  expect(log).toEqual(['keys', 'sweep', 'capabilities', 'rules']);
});
