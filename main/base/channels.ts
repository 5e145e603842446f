// The back end's side of the bridge. What a page sends is still checked by the handler, because types say
// nothing about a page that was tampered with.
import type {
  EventChannel,
  EventPayload,
  MessageArgs,
  MessageChannel,
  RequestChannel,
} from '#bridge/contract.ts';
import * as channels from '#platform/channels.ts';
import type { AppPage, ChannelHandlers, Unsubscribe } from '#platform/types.ts';

export function handle<Channel extends RequestChannel>(
  channel: Channel,
  handler: ChannelHandlers[Channel],
): Unsubscribe {
  return channels.handle(channel, handler);
}

export function onPageMessage<Channel extends MessageChannel>(
  channel: Channel,
  listener: (page: AppPage, ...args: MessageArgs<Channel>) => void,
): Unsubscribe {
  return channels.onMessage(channel, listener);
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
