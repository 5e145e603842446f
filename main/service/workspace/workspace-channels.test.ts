import { expect, test, vi } from 'vitest';
import type { OpenedProject } from '#bridge/contract/workspace.ts';
import { registerWorkspaceIpc } from './workspace-channels.ts';

const handlers = vi.hoisted(() => new Map<string, (page: object, request: object) => unknown>());
vi.mock('#main/base/channels.ts', () => ({ handle: handlers.set.bind(handlers) }));
vi.mock('./dialogs.ts', () => ({ chooseFile: async () => 'a.qav', TRANSFER_COPIES: [] }));

const projectWith = (fileKind: string) => {
  const data = { text: '原告张三', units: [{ text: '原告张三', pageNumber: 1, anchors: [] }] };
  return { snapshot: { documents: [{ fileKind, detection: { canonicalDocument: { data } } }] } };
};

test.each(['workspace:open', 'workspace:open-recovery', 'workspace:receive-transfer'])(
  'only the page carries the units of a PDF packed: %s',
  async (channel) => {
    const project = { current: projectWith('pdf') };
    const open = async () => structuredClone(project.current) as unknown as OpenedProject;
    const save = vi.fn(async (_request: object) => ({}));
    const service = { open, openTransientV2Reader: open, save };
    const { save: saveReview } = registerWorkspaceIpc(
      service as never,
      { open } as never,
      { openTransferCopy: async () => ({}) } as never,
    );
    const ask = async () => {
      const answer = await handlers.get(channel)!({}, { filePath: 'a.qav', transferPassword: 'x' });
      return (answer as { data: ReturnType<typeof projectWith> }).data;
    };
    const opened = await ask();
    expect(opened.snapshot.documents[0].detection.canonicalDocument.data).toMatchObject({
      text: '原告张三',
      units: [],
    });
    await saveReview(opened as never);
    expect(save).toHaveBeenCalledWith(projectWith('pdf'));

    // The page reads those of a picture all the time.
    project.current = projectWith('image');
    expect(await ask()).toEqual(projectWith('image'));
  },
);
