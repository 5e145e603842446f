// 参与了Larkmo和TeRNo等系统的开发: programs that a résumé lists. Elsewhere it speaks of the Larkmo项目组 as of that of a client.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { showsOrganisation } from '../named-by-text/doubtful-organisations.ts';

const LISTED =
  /(?<![A-Za-z\d])((?:[A-Za-z][\w.-]{1,20}\s?(?:[、，,和与及]\s?)){0,6}[A-Za-z][\w.-]{1,20})\s?等(?:多个)?(?:系统|软件|模块|组件)(?!集成|供应|开发商|服务商|厂|商|公司)/g;

/** But 代理Nordhaven、Kestrel等软件 may name those who make them. */
const WORKS_ON =
  /(?:参与|参加|负责|主导|开发|研发|设计|维护|熟[悉练]|掌握|使用)[^，。；\n]{0,4}⟦⟧|⟦⟧的?[^，。；\n]{0,6}(?:开发|研发|设计|维护)/;
const REACH = 10;
/** Quellon公司, which the text also calls Quellon */
const FIRM = /^([A-Za-z][\w.-]*)\s?(?:公司|集团|有限|科技|软件|Ltd|Inc|GmbH|LLC)/;

/** Tells whether the text lists what is called so among its systems, and nowhere speaks of it as of a firm. */
export function listedSystems(text: string, matches: readonly PIIMatch[]): (name: string) => boolean {
  let systems: ReadonlySet<string> | undefined;
  const findSystems = () => {
    const listed = [...text.matchAll(LISTED)].flatMap(({ index, 0: list, 1: names }) => {
      const end = index + list.length;
      const around = `${text.slice(Math.max(0, index - REACH), index)}⟦⟧${text.slice(end, end + REACH)}`;
      return WORKS_ON.test(around) ? names.split(/[\s、，,和与及]+/) : [];
    });
    const found = new Set(listed);
    for (const { original, position } of matches) {
      const firm = FIRM.exec(original)?.[1];
      if (firm) found.delete(firm);
      else if (found.has(original) && showsOrganisation(text, position)) found.delete(original);
    }
    return found;
  };
  return (name) => {
    if (!/^[A-Za-z]/.test(name)) return false;
    systems ??= findSystems();
    return systems.has(name.replace(/\s*[和与及]$/, ''));
  };
}
