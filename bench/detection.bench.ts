import { NER_WINDOW, nerWindowStarts } from '#main/engine/ner/ner-direct.ts';
import { disposeNerService, getSharedNerService } from '#main/engine/ner/ner-service.ts';
import { windowsWorthReading } from '#main/engine/strategies/base-strategy.ts';
import { buildFormattingScan } from '#main/entities/formatting-scan.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { loadDocuments } from '#tests/documents/corpus.ts';
import { medianTime, reportRatio } from './report.ts';

// Reading a long judgment costs little more than the name model alone needs for it: the model never waits for the
// rules.

const RUNS = 7;
const judgment = loadDocuments().find(({ name }) => name === 'judgment')!.text;
let copies = 0;

/** A text that the model hasn't read before, or it would answer from memory. */
function freshText(): string {
  copies += 1;
  return Array.from({ length: 40 }, (_, part) => `（第${copies}卷第${part}页）\n${judgment}`).join('\n');
}

const client = await getSharedNerService();
if (!client) throw new Error('The name model did not start');

async function readWithModelOnly(): Promise<void> {
  const text = freshText();
  const scan = buildFormattingScan(text);
  const windowsOf = (part: string, starts: number[]) =>
    starts.map((start) => part.slice(start, start + NER_WINDOW));
  const windows = [
    ...windowsOf(text, nerWindowStarts(text.length)),
    ...windowsOf(scan.text, windowsWorthReading(text, scan)),
  ];
  await Promise.all(windows.map((window) => client!.predict(window)));
}

async function detect(): Promise<void> {
  const engine = await new EngineFactory(null).forTask();
  await engine.processTextInput(freshText(), '判决书.docx');
}

const model = await medianTime(RUNS, readWithModelOnly);
const detection = await medianTime(RUNS, detect);
reportRatio('detection of a long judgment against the model alone', detection / model, 1.3);
disposeNerService();
