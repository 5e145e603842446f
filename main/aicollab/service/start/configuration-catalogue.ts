import type { JobDesk, SavedConfiguration } from '../job-desk.ts';

const MAX_ENTRIES = 200;
const MAX_TEXT = 120;
// Everything below the space.
const CONTROL_CHARACTERS = /[\x00-\x1f]/g;

interface CatalogueEntry {
  id: string;
  name: string;
}

export interface ConfigurationCatalogue {
  profiles: CatalogueEntry[];
  ruleSets: CatalogueEntry[];
  instructions: string;
}

function listed(entries: SavedConfiguration['profiles']): CatalogueEntry[] {
  return entries.slice(0, MAX_ENTRIES).map(({ id, name }) => ({
    id: String(id ?? '').slice(0, MAX_TEXT),
    name: String(name ?? '')
      .replace(CONTROL_CHARACTERS, '')
      .slice(0, MAX_TEXT),
  }));
}

/** What an assistant can name in its options: never what is in a list or a profile. */
export async function getConfigurationCatalog({ dependencies }: JobDesk): Promise<ConfigurationCatalogue> {
  const saved = (await dependencies.getConfigurationCatalog?.()) ?? { profiles: [], ruleSets: [] };
  return {
    profiles: listed(saved.profiles),
    ruleSets: listed(saved.ruleSets),
    instructions:
      '仅提供已保存设置的标识和名称，不提供黑白名单内容、文件路径或密码。使用用户指定的准确名称或标识；找不到时告知用户，不得猜测替代。',
  };
}
