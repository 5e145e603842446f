// Keeps what the user's review says about the findings: false alarms and missed ones. Detection doesn't learn from it,
// but from the corrections in src/shared/workspace/review-corrections.ts. Earlier versions kept the user's own
// dictionary in the same file; the rule sets take it over from here.
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFileAtomicallySync } from '#main/base/atomic-file.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import { environment } from '#platform/environment.ts';
import { setAsideDamagedFile } from './damaged-file.ts';

const KEPT_AUDIT_ENTRIES = 1000;

export interface FeedbackStoreConfig {
  storage_path: string;
  storage_type: string;
}

/** As the page sends it, or with the field names of the stored records. */
export interface FeedbackInput {
  documentName?: string;
  file_identifier?: string;
  file_name?: string;
  feedbackType?: string;
  entityType?: string;
  entity_type?: string;
  entityText?: string;
  entity_text?: string;
  startOffset?: number | null;
  start_offset?: number | null;
  endOffset?: number | null;
  end_offset?: number | null;
  context?: string;
  notes?: string;
  note?: string;
  confidence?: number | null;
  original_score?: number;
}

export interface FeedbackRecord {
  id: string;
  file_identifier: string;
  file_name: string;
  type: 'false_positive' | 'false_negative';
  entity_type: string;
  entity_text: string;
  start_offset: number;
  end_offset: number;
  context: string;
  note?: string;
  original_score?: number;
  created_at: string;
  os_user?: string;
}

export interface MemoryRecord {
  id: string;
  /** "whitelist" holds words to detect, any other value words to skip. */
  rule_type: string;
  entity_type: string;
  pattern: string;
  source?: string;
  source_feedback_ids?: string[];
  occurrence_count?: number;
  confidence?: number;
  created_at?: string;
  updated_at?: string;
  expires_at?: string;
}

interface HintStatistics {
  key: string;
  [field: string]: unknown;
}

interface HintArchive {
  migrationVersion: number;
  archivedAt: string;
  stats: HintStatistics[];
  guideShown: boolean;
}

interface AuditEntry {
  id: string;
  action: 'add_feedback' | 'update_memory';
  details: string;
  timestamp: string;
  user?: string;
}

export class FeedbackStore {
  /** The file is there, but its content isn't known. It is moved aside before anything is written in its place. */
  loadFailed = false;

  readonly #path: string;
  #feedbacks = new Map<string, FeedbackRecord>();
  #memories = new Map<string, MemoryRecord>();
  #hintStatistics = new Map<string, HintStatistics>();
  #hintGuideShown = false;
  #hintArchives: HintArchive[] = [];
  #auditLog: AuditEntry[] = [];

  constructor(config: Partial<FeedbackStoreConfig> = {}) {
    const { storage_path = join(getUserDataPath(), 'user_data', 'feedback'), storage_type = 'json' } = config;
    this.#path = join(storage_path, `feedback_${storage_type}.dat`);
    this.load();
  }

  load(): void {
    if (!existsSync(this.#path)) return;
    try {
      const stored = JSON.parse(readFileSync(this.#path, 'utf8'));
      const feedbacks: FeedbackRecord[] = stored.feedbacks ?? [];
      this.#feedbacks = keyed(feedbacks.map(withoutTexts), ({ id }) => id);
      this.#memories = keyed<MemoryRecord>(stored.memories, memoryKey);
      this.#hintStatistics = keyed<HintStatistics>(stored.dictionary_hint_stats, ({ key }) => key);
      this.#hintGuideShown = stored.dictionary_hint_guide_shown === true;
      const archives = stored.deprecated_dictionary_hint_archives;
      this.#hintArchives = Array.isArray(archives) ? archives : [];
      this.#auditLog = [...(stored.audit_logs ?? [])];
      this.loadFailed = false;
      if (feedbacks.some(holdsTexts)) this.#saveIfPossible();
    } catch {
      this.loadFailed = true;
    }
  }

  /** A file that can't be written now loses its texts with the next record. */
  #saveIfPossible(): void {
    try {
      this.save();
    } catch {
      // See above.
    }
  }

  save(): void {
    const content = {
      feedbacks: [...this.#feedbacks.values()],
      memories: [...this.#memories.values()].filter(isValid),
      dictionary_hint_stats: [...this.#hintStatistics.values()],
      dictionary_hint_guide_shown: this.#hintGuideShown,
      deprecated_dictionary_hint_archives: this.#hintArchives,
      audit_logs: this.#auditLog.slice(-KEPT_AUDIT_ENTRIES),
    };
    if (this.loadFailed) setAsideDamagedFile(this.#path);
    this.loadFailed = false;
    mkdirSync(dirname(this.#path), { recursive: true });
    replaceFileAtomicallySync(this.#path, JSON.stringify(content, null, 2));
  }

  addFeedbackBatch(inputs: readonly FeedbackInput[]): number {
    for (const input of inputs) {
      const record = toFeedbackRecord(input);
      this.#feedbacks.set(record.id, record);
    }
    this.#audit('add_feedback', `Added ${inputs.length} feedback records (batch)`);
    this.save();
    return inputs.length;
  }

  /** What is still valid, for callers outside the application. */
  getAllMemories(): MemoryRecord[] {
    return [...this.#memories.values()].filter(isValid);
  }

  getDictionaryEntries(): MemoryRecord[] {
    return [...this.#memories.values()].filter(({ source }) => source === 'user_dictionary');
  }

  archiveLegacyDictionaryHints(migrationVersion: number): void {
    if (this.#hintArchives.some((archive) => archive.migrationVersion === migrationVersion)) return;
    this.#hintArchives.push({
      migrationVersion,
      archivedAt: new Date().toISOString(),
      stats: [...this.#hintStatistics.values()],
      guideShown: this.#hintGuideShown,
    });
    this.#hintStatistics.clear();
    this.#hintGuideShown = false;
    this.#audit(
      'update_memory',
      `[DictionaryHint] archived legacy stats for ruleset migration v${migrationVersion}`,
    );
    this.save();
  }

  #audit(action: AuditEntry['action'], details: string): void {
    this.#auditLog.push({
      id: newId(),
      action,
      details,
      timestamp: new Date().toISOString(),
      user: systemUser(),
    });
  }
}

function keyed<T extends object>(records: T[] | undefined, keyOf: (record: T) => string): Map<string, T> {
  return new Map((records ?? []).map((record) => [keyOf(record), record]));
}

function memoryKey({ rule_type, entity_type, pattern }: MemoryRecord): string {
  return `${rule_type}:${entity_type}:${pattern}`;
}

/** Words that earlier versions learned hold for a time, those of the user's dictionary for ever. */
function isValid({ source, expires_at }: MemoryRecord): boolean {
  return source === 'user_dictionary' || !(Date.parse(expires_at ?? '') < Date.now());
}

function newId(): string {
  return `${Date.now()}-${Math.random().toString(36).slice(2, 9)}`;
}

function systemUser(): string | undefined {
  return environment.USERNAME || environment.USER;
}

/** The file is not encrypted and outlives every review, so it learns no word of a document, nor its name. */
const NO_TEXTS = { file_identifier: '', file_name: '未命名文档', entity_text: '', context: '' };

/** Records of earlier versions hold them. */
const holdsTexts = (record: FeedbackRecord): boolean =>
  Boolean(record.entity_text || record.context || record.note || record.file_identifier);

function withoutTexts({ note: _note, ...record }: FeedbackRecord): FeedbackRecord {
  return { ...record, ...NO_TEXTS };
}

function toFeedbackRecord(input: FeedbackInput): FeedbackRecord {
  return {
    ...NO_TEXTS,
    id: newId(),
    type: input.feedbackType === 'FP' ? 'false_positive' : 'false_negative',
    entity_type: input.entityType || input.entity_type || '',
    start_offset: input.startOffset ?? input.start_offset ?? 0,
    end_offset: input.endOffset ?? input.end_offset ?? 0,
    original_score: input.confidence ?? input.original_score,
    created_at: new Date().toISOString(),
    os_user: systemUser(),
  };
}

let shared: FeedbackStore | undefined;

/** The configuration counts for the first call only, which start-up makes. */
export function getFeedbackStore(config?: Partial<FeedbackStoreConfig>): FeedbackStore {
  shared ??= new FeedbackStore(config);
  return shared;
}
