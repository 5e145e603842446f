// One pseudonym per party in a whole matter: the documents of a large one must not slow down the work on each other.
import { createPinia, setActivePinia } from 'pinia';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { createBatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { useMappingSync } from '#renderer/workbench/unified/mapping-sync.ts';
import { useNumbering } from '#renderer/workbench/unified/numbering.ts';
import { reportGrowth } from './report.ts';

const DOCUMENTS = 200;
const GROWTH = { size: DOCUMENTS, unit: 'documents' };
/** One alone is too short to be measured. */
const EDITS = 100;
/** In every document: those of the matter, those that its neighbours have too, and its own. */
const PARTIES = { matter: 10, neighbours: 10, own: 20 };
const SURNAMES = '赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨';

/** Every other one is a person, the rest are telephone numbers. */
function partyOf(number: number) {
  if (number % 2 > 0) return { type: 'phone', text: String(13_900_000_000 + number) };
  const given = String.fromCharCode(0x4e00 + (number % 5000), 0x5e00 + Math.floor(number / 5000));
  return { type: 'name_cn', text: SURNAMES[number % SURNAMES.length] + given };
}

const keyOf = ({ type, text }: ReturnType<typeof partyOf>) => `${type}:${text}`;

function partiesOf(at: number) {
  const from = (start: number, count: number) =>
    Array.from({ length: count }, (_, index) => partyOf(start + index));
  return [
    ...from(0, PARTIES.matter),
    ...from(1000 + at * (PARTIES.neighbours / 2), PARTIES.neighbours),
    ...from(10_000 + at * PARTIES.own, PARTIES.own),
  ];
}

function addDocument(at: number): void {
  const name = `笔录${at}.docx`;
  const item = createBatchItem({ name, path: name, size: 1, type: '.docx' }, 'docx');
  const parties = partiesOf(at);
  const documentText = parties.map(({ text }) => text).join('，');
  Object.assign(item, { documentText, detectStatus: 'ready' });
  useDocuments().add([item]);
  const findings = parties.map(({ type, text: original }) => {
    const start = documentText.indexOf(original);
    const position = { start, end: start + original.length };
    return { type, original, masked: '', confidence: 0.9, position, meta: {} };
  });
  useActiveReview().takeFindings(item, findings, { isFinal: true });
}

/** On a page of its own. */
async function openMatter(count: number) {
  const pinia = createPinia();
  setActivePinia(pinia);
  for (let at = 0; at < count; at++) addDocument(at);
  await useNumbering().setPseudonymNumberingMode('unified');
  const project = useProjectModeStore();
  const sync = useMappingSync();
  const ownKeys = partiesOf(count - 1)
    .slice(-PARTIES.own)
    .map(keyOf);
  let edits = 0;
  return {
    /** Every document has the party whose token changes. */
    async syncAll(): Promise<void> {
      setActivePinia(pinia);
      project.updateToken(keyOf(partyOf(0)), `原告${++edits}`);
      await sync.rebuildUnifiedMapping();
    },
    async editTokens(): Promise<void> {
      setActivePinia(pinia);
      for (let edit = 0; edit < EDITS; edit++) {
        const key = ownKeys[edit % ownKeys.length];
        project.updateToken(key, `证人${++edits}`);
        await sync.flushUnifiedMappingSync({ dirtyKeys: [key] });
      }
    },
  };
}

// Nothing is asked of the back end.
globalThis.window = new EventTarget() as Window & typeof globalThis;
type Matter = Awaited<ReturnType<typeof openMatter>>;
const matters: Record<number, Matter[]> = {
  [DOCUMENTS]: [await openMatter(DOCUMENTS)],
  [DOCUMENTS / 10]: [],
};
while (matters[DOCUMENTS / 10].length < 10) matters[DOCUMENTS / 10].push(await openMatter(DOCUMENTS / 10));

/** The short runs take turns with ten matters, so that both sides go through as much memory. */
function inTurn(work: (matter: Matter) => Promise<void>) {
  return (count: number) => {
    let run = 0;
    return () => work(matters[count][run++ % matters[count].length]);
  };
}

await reportGrowth(
  'Sync of all documents',
  { ...GROWTH, aim: 11 },
  inTurn((matter) => matter.syncAll()),
);
await reportGrowth(
  'Token of one document',
  { ...GROWTH, aim: 2 },
  inTurn((matter) => matter.editTokens()),
);
process.exit();
