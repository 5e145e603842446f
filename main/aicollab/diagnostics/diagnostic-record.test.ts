/*
 * Checks that a record takes over only values of the expected form, whether they come from an
 * event or from a stored line. Events go through `diagnosticRecord`, and stored lines through
 * `storedRecord`, which ends in the same function. Most cases pair sound values with ones that
 * carry Chinese text or a path, which must not show up in the result.
 */
import { expect, it } from 'vitest';
import { AiCollabError } from '../jobs/job-error.ts';
import { diagnosticRecord, storedRecord } from './diagnostic-record.ts';
import { currentEnvironment } from './environment.ts';

const environment = currentEnvironment({ appVersion: '1.4.0', development: false });
const writer = { side: 'morvek', environment } as const;
const ID = '0123456789abcdef0123456789abcdef';
const UUID = '0b6f1c2d-1111-4222-8333-944445555666';

it('leaves out what is not of the expected form', () => {
  // Its keys serve again below, so a field added here is tested with a bad value too.
  const sound = {
    stage: 'gateway',
    outcome: 'succeeded',
    adapter: 'zuv',
    sessionId: ID,
    traceId: UUID,
    jobId: `mvj_${ID}`,
    roundId: 'mvr_0001',
    method: 'gateway_ping',
    tool: 'open_morvek_restore',
    state: 'restoring',
    durationMs: 12.4,
  };
  // The event's `sessionId` is called `session` in the record.
  const { sessionId, ...others } = sound;
  expect(diagnosticRecord(sound, writer)).toMatchObject({ ...others, session: sessionId, durationMs: 12 });

  // Begins like an id, but in upper case and followed by a line break and more text. A pattern
  // without an end, or one that ignores case, would let it in.
  const hostile = Object.fromEntries(Object.keys(sound).map((name) => [name, `${ID.toUpperCase()}\n张三`]));
  // The trip through JSON shows the record as the journal would hold it, without its undefined
  // fields. The time and the id are new on each run and are set aside.
  const { at, eventId, ...record } = JSON.parse(JSON.stringify(diagnosticRecord(hostile, writer)));
  expect(record).toEqual({
    schemaVersion: 1,
    side: 'morvek',
    stage: 'request',
    outcome: 'failed',
    adapter: 'unknown',
    details: {},
    client: expect.objectContaining({ modelName: 'unknown' }),
    environment,
    frames: [],
  });
});

// The fourth row shows the order: the event's own code is taken first, and when it isn't a known
// one the result is INTERNAL_ERROR, not the known code of the error.
it.each([
  [{ code: 'ENOSPC' }, 'ENOSPC'],
  [{ code: '张三' }, 'INTERNAL_ERROR'],
  [{ error: new AiCollabError('RESTORE_BUSY', '张三') }, 'RESTORE_BUSY'],
  [{ code: 'EXPORT_FAILED', error: new AiCollabError('RESTORE_BUSY', '') }, 'INTERNAL_ERROR'],
  [{ error: new Error('张三') }, 'INTERNAL_ERROR'],
  [{}, undefined],
])('knows the code of %o', (event, code) => {
  expect(diagnosticRecord(event, writer).code).toBe(code);
});

it('keeps of an error the places in known files only', () => {
  // The message has a line of its own that looks like a place in the code. It must not be taken
  // for a frame.
  const error = new Error('张三.docx\nserver.js:1:2 张三');
  // Of the four places two are in known files, and these lose their folders. The unknown file and
  // the internals of Node.js drop out.
  error.stack = `${error}
    at start (file:///home/li/app/gateway-client.ts:12:34)
    at C:\\Users\\li\\server.js:5:6
    at read (/home/li/张三/secret.js:7:8)
    at node:internal/process:9:9`;
  const frames = ['gateway-client.ts:12:34', 'server.js:5:6'];
  expect(diagnosticRecord({ error, frames: ['index.js:1:1'] }, writer).frames).toEqual(frames);
  // Without an error the given frames are used, but a place with a folder and a number are
  // refused.
  expect(diagnosticRecord({ frames: [...frames, '/home/li/index.js:1:1', 7] }, writer).frames).toEqual(
    frames,
  );
});

it('believes a model and its source only when the name is known', () => {
  const facts = (client: object) => diagnosticRecord({ client }, writer).client;
  expect(
    facts({ modelName: 'GPT-5.1', modelSource: 'ai_declared', protocolVersion: '2025-06-18' }),
  ).toMatchObject({ modelName: 'GPT-5.1', modelSource: 'ai_declared', protocolVersion: '2025-06-18' });
  // The source is a valid one and still becomes 'unknown', because the model's name isn't known.
  expect(
    facts({
      modelName: '张三',
      modelSource: 'ai_declared',
      clientVersion: '1.2 (li)',
      installedClientVersion: 'v3',
    }),
  ).toMatchObject({
    modelName: 'unknown',
    modelSource: 'unknown',
    clientVersion: 'unknown',
    installedClientVersion: 'v3',
    installedVersionSource: 'installed_package',
  });
});

it('holds a stored line to the same rules', () => {
  // The two formats differ on purpose: reading the line back must not mix them up.
  const record = diagnosticRecord(
    { sessionId: ID, details: { requestedResultFormat: 'docx', resultFormat: 'md' }, code: 'EIO' },
    writer,
  );
  // The environment is checked anew on reading and needn't be equal to that of this process.
  expect(storedRecord(JSON.stringify(record))).toEqual({ ...record, environment: expect.anything() });

  const forged = {
    ...record,
    side: '张三',
    environment: { appVersion: '/home/li', system: '张三', development: 'yes' },
    details: { goals: ['张三'] },
    note: '张三',
  };
  const line = JSON.stringify(storedRecord(JSON.stringify(forged)));
  expect(line).not.toMatch(/张三|home|yes/);
  expect(JSON.parse(line).side).toBe('connector');

  // Any one of these faults costs the whole line, not just the field.
  for (const fault of [{ schemaVersion: 2 }, { eventId: '张三' }, { at: 'soon' }]) {
    expect(storedRecord(JSON.stringify({ ...record, ...fault }))).toBeUndefined();
  }
  // A line that was cut off while being written.
  expect(storedRecord('{"schemaVersion":1,')).toBeUndefined();
});
