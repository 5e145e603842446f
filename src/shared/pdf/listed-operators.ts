interface Transport {
  getRenderingIntent(
    intent: unknown,
    annotationMode?: unknown,
    storage?: unknown,
    isEditing?: unknown,
    isOperatorList?: boolean,
  ): unknown;
}

/**
 * For drawing, the library folds runs of similar operators into fewer, so a place in the list that it handed out
 * would name another operator: text of the document would vanish and the watermark stay. It has no public switch
 * for that, but doesn't fold for the intent under which it makes that list.
 */
export function withOperatorsAsListed<T>(page: { _transport: unknown }, start: () => T): T {
  const transport = page._transport as Transport;
  const original = transport.getRenderingIntent;
  transport.getRenderingIntent = (intent, annotationMode, storage, isEditing) =>
    original.call(transport, intent, annotationMode, storage, isEditing, true);
  try {
    return start();
  } finally {
    transport.getRenderingIntent = original;
  }
}
