import { expect, onTestFinished, test } from 'vitest';
import { ModelOrRules } from './model-or-rules.ts';
import { setNerService } from './ner/ner-service.ts';

const TEXT = '原告：陈嘉木，电话13812345678。被告：青州市恒运达商贸有限公司。';

/** The system has ended its process. */
function useFailingModel({ starts }: { starts: boolean }) {
  const calls = { init: 0, predict: 0 };
  const fail = async () => {
    calls.predict++;
    throw new Error('NER cpu worker exited with code 137');
  };
  setNerService({
    init: async () => ++calls.init > 0 && starts,
    isReady: () => starts,
    waitForReady: async () => starts,
    predictFull: fail,
    predict: fail,
  });
  onTestFinished(() => setNerService(undefined));
  return calls;
}

test.each([{ starts: false }, { starts: true }])(
  'a reviewed text keeps what the rules find when the model fails (%o), any other task ends',
  async (model) => {
    const calls = useFailingModel(model);
    await expect(
      new ModelOrRules({ acceptsRulesAlone: false, hasOnlyRules: false }).processAsync(TEXT),
    ).rejects.toThrow('NER');

    const search = { acceptsRulesAlone: true, hasOnlyRules: false };
    const strategy = new ModelOrRules(search);
    const found = (await strategy.processAsync(TEXT)).map(({ original }) => original);
    expect(found).toEqual(expect.arrayContaining(['陈嘉木', '13812345678', '青州市恒运达商贸有限公司']));
    expect(search.hasOnlyRules).toBe(true);
    const before = { ...calls };
    await strategy.processAsync(TEXT);
    expect(calls).toEqual(before);
  },
);
