// Questions of the worker to the main thread, where the source's key and the detection engine live.
import { MessageChannel, type MessagePort } from 'node:worker_threads';
import { codeOf } from '#shared/errors.ts';

type Reply<Answer> = { call: number } & ({ answer: Answer } | { errorCode: string | undefined });

/** `port` is for the worker. A failure crosses as its code alone. */
export function answeringPort<Question, Answer>(
  answerTo: (question: Question) => Promise<Answer>,
): { port: MessagePort; close(): void } {
  const { port1: own, port2: port } = new MessageChannel();
  const reply = (message: Reply<Answer>) => own.postMessage(message);
  own.on('message', async ({ call, question }: { call: number; question: Question }) => {
    try {
      reply({ call, answer: await answerTo(question) });
    } catch (error) {
      reply({ call, errorCode: codeOf(error) });
    }
  });
  // An open request keeps the process alive; an idle table must not.
  own.unref();
  return { port, close: () => own.close() };
}

/** When the other side closes the port, all open and later questions fail. */
export function askingPort<Question, Answer>(
  port: MessagePort,
  failure: (errorCode?: string) => Error,
): (question: Question) => Promise<Answer> {
  const open = new Map<number, { resolve(answer: Answer): void; reject(error: Error): void }>();
  let calls = 0;
  let isClosed = false;
  port.on('message', (reply: Reply<Answer>) => {
    if ('answer' in reply) open.get(reply.call)?.resolve(reply.answer);
    else open.get(reply.call)?.reject(failure(reply.errorCode));
    open.delete(reply.call);
  });
  port.on('close', () => {
    isClosed = true;
    for (const { reject } of open.values()) reject(failure());
  });
  return (question) =>
    new Promise((resolve, reject) => {
      if (isClosed) throw failure();
      open.set(++calls, { resolve, reject });
      port.postMessage({ call: calls, question });
    });
}
