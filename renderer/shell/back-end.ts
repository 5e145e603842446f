import type { Pelno } from '#bridge/bridge-object.ts';
import type { ChannelError, Envelope } from '#bridge/contract/envelope.ts';
import { type CodedError, codedError } from '#shared/errors.ts';

export function pelno(): Pelno {
  if (!window.pelno) throw new Error('无法连接本机服务，请重新启动软件。');
  return window.pelno;
}

export function toCodedError({ code, message, details }: ChannelError): CodedError {
  return codedError(code, message, { details });
}

/** The data of an answer; a failure is thrown with its code. */
export async function dataOf<Data>(request: Envelope<Data> | Promise<Envelope<Data>>): Promise<Data> {
  const answer = await request;
  if (!answer.success) throw toCodedError(answer.error);
  return answer.data;
}
