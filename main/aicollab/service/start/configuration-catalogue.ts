import { isSameCaller } from '#main/aicollab/jobs/callers.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { JobDesk, SavedConfiguration } from '../job-desk.ts';

const MAX_ENTRIES = 200;
const MAX_TEXT = 120;
// Everything below the space.
const CONTROL_CHARACTERS = /[\x00-\x1f]/g;

interface CatalogueEntry {
  id: string;
  name: string;
}

interface ConfigurationCatalogue {
  profiles: CatalogueEntry[];
  ruleSets: CatalogueEntry[];
  instructions: string;
}

interface ConfigurationCounts {
  /** Those that every installation has. */
  profiles: CatalogueEntry[];
  profileCount: number;
  ruleSetCount: number;
  instructions: string;
}

export type ConfigurationAnswer = ConfigurationCatalogue | ConfigurationCounts;

function listed(entries: SavedConfiguration['profiles']): CatalogueEntry[] {
  return entries.slice(0, MAX_ENTRIES).map(({ id, name }) => ({
    id: String(id ?? '').slice(0, MAX_TEXT),
    name: String(name ?? '')
      .replace(CONTROL_CHARACTERS, '')
      .slice(0, MAX_TEXT),
  }));
}

/**
 * What an assistant can name in its options: never what is in a list or a profile. Firms name their own after their
 * clients, so these names are told only to a conversation with which the user has agreed to work.
 */
export async function getConfigurationCatalog(
  { dependencies, store }: JobDesk,
  caller: AiCollabCaller,
): Promise<ConfigurationAnswer> {
  const saved = (await dependencies.getConfigurationCatalog?.()) ?? { profiles: [], ruleSets: [] };
  const isAgreed = (await store.listForRenderer()).some(
    (job) => job.authorization && isSameCaller(job.caller, caller),
  );
  if (!isAgreed) {
    return {
      profiles: listed(saved.profiles.filter(({ source }) => source === 'system')),
      profileCount: saved.profiles.length,
      ruleSetCount: saved.ruleSets.length,
      instructions:
        '用户授权任务之前，用户自建的方案和黑白名单只提供数量。用户说出方案或黑白名单的名称时，请原样填入 profile 或 rule_set；没有说出时请省略，按用户当前的设置处理。',
    };
  }
  return {
    profiles: listed(saved.profiles),
    ruleSets: listed(saved.ruleSets),
    instructions:
      '仅提供已保存设置的标识和名称，不提供黑白名单内容、文件路径或密码。使用用户指定的准确名称或标识；找不到时告知用户，不得猜测替代。',
  };
}
