import type { Envelope } from '#bridge/contract/envelope.ts';

/** Wraps what a channel answers; a failure keeps its own code when it has one. */
export async function answerInEnvelope<Data>(
  codeOfOthers: string,
  run: () => Data | Promise<Data>,
): Promise<Envelope<Data>> {
  try {
    return { success: true, data: await run() };
  } catch (error) {
    const { code, message, details } = Object(error) as {
      code?: unknown;
      message?: string;
      details?: unknown;
    };
    return {
      success: false,
      error: {
        code: typeof code === 'string' ? code : codeOfOthers,
        message: message || String(error),
        ...(details !== undefined && { details }),
      },
    };
  }
}
