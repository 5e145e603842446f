// The back end's side of the bridge, typed by the contract: a channel that isn't in it doesn't compile. What a
// page sends is still checked by the handler, because types say nothing about a page that was tampered with.
import type {
  EventChannel,
  EventPayload,
  MessageArgs,
  MessageChannel,
  RequestAnswer,
  RequestArgs,
  RequestChannel,
} from '#bridge/contract.ts';
import * as channels from '#platform/channels.ts';
import type { AppPage, MessageListener, RequestHandler, Unsubscribe } from '#platform/types.ts';

export type ChannelHandlers = {
  [Channel in RequestChannel]: (
    page: AppPage,
    ...args: RequestArgs<Channel>
  ) => RequestAnswer<Channel> | Promise<RequestAnswer<Channel>>;
};

export function handle<Channel extends RequestChannel>(
  channel: Channel,
  handler: ChannelHandlers[Channel],
): Unsubscribe {
  return channels.handle(channel, handler as RequestHandler);
}

export function onPageMessage<Channel extends MessageChannel>(
  channel: Channel,
  listener: (page: AppPage, ...args: MessageArgs<Channel>) => void,
): Unsubscribe {
  return channels.onMessage(channel, listener as unknown as MessageListener);
}

export function sendToPage<Channel extends EventChannel>(
  page: AppPage,
  channel: Channel,
  payload: EventPayload<Channel>,
): void {
  page.send(channel, payload);
}

export function sendToAllPages<Channel extends EventChannel>(
  channel: Channel,
  payload: EventPayload<Channel>,
): void {
  channels.sendToAll(channel, payload);
}
