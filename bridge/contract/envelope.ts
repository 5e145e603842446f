/** The answer of channels that wrap their result: either the data or an error that the page can show. */
export type Envelope<Data> = { success: true; data: Data } | { success: false; error: ChannelError };

export interface ChannelError {
  code: string;
  message: string;
  details?: unknown;
}

export interface Failure {
  success: false;
  error: string;
}
