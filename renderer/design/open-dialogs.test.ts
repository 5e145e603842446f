import { expect, test } from 'vitest';
import { createRenderer, h, nextTick, ref } from 'vue';
import { isDialogOpen, useOpenDialog } from './open-dialogs.ts';

const { render } = createRenderer<object, object>({
  createElement: () => ({}),
  createText: () => ({}),
  createComment: () => ({}),
  setText() {},
  setElementText() {},
  patchProp() {},
  insert() {},
  remove() {},
  parentNode: () => ({}),
  nextSibling: () => null,
});

test('a dialog that closes while it is opened leaves the next one known as open', async () => {
  const [isShown, closesItself] = [ref(false), ref(true)];
  const dialog = {
    setup() {
      useOpenDialog();
      if (closesItself.value) isShown.value = false;
      return () => null;
    },
  };
  render(h({ render: () => (isShown.value ? h(dialog) : null) }), {});
  const open = async () => {
    isShown.value = true;
    await nextTick();
    return [isShown.value, isDialogOpen()];
  };
  expect(await open()).toEqual([false, false]);
  closesItself.value = false;
  expect(await open()).toEqual([true, true]);
});
