// Whom only the names of files and folders give away: no document of a matter may name 贺兰芝, and one be called
// 贺兰芝证言.

import { classifyOrganization, isExemptibleOrgCategory } from '#renderer/review/model/org-exemption.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useEntityScope } from '#renderer/workbench/detection/entity-scope.ts';
import { useDetectionRequests } from '#renderer/workbench/detection/requests.ts';
import { type BatchItem, findingsDraftOf, sourcePathOf } from '#renderer/workbench/documents/batch-item.ts';
import { filterToEnabledTypes } from '#renderer/workbench/documents/entity-choices.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import type { KnownName } from '#shared/entities/known-names.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { EXTENSION } from './party-free-names.ts';

/** What the user leaves readable in the documents stays so in their names. */
function leftTextsOf(items: readonly BatchItem[]): Set<string> {
  const findings = items.flatMap((item) => findingsDraftOf(item)?.entities ?? []);
  return new Set(findings.filter(isRejectedEntity).map(({ text }) => withoutSpace(text)));
}

/** 建设银行流水 tells of nobody, unless a document does. */
const isPublicBody = ({ type, text }: KnownName) =>
  type === 'org_name' && isExemptibleOrgCategory(classifyOrganization(text).category);

export async function findNamesInPaths(items: readonly BatchItem[], rootFolder = ''): Promise<KnownName[]> {
  const paths = items.map((item) => sourcePathOf(item).replace(EXTENSION, ''));
  const names = new Set([rootFolder, ...paths.flatMap((path) => path.split(/[\\/]/))].filter(Boolean));
  const { ruleSetSnapshot, workspaceCorrections } = useDetectionRequests().tableRequestFor(items[0]);
  try {
    const request = {
      names: [...names],
      materialRouteKey: items[0].selectedRouteKey,
      ruleSetSnapshot,
      workspaceCorrections,
    };
    const found = await pelno().desensitization.findNamesInFileNames(request);
    const searched = [...new Set(items.flatMap(useEntityScope().searchedTypesOf))];
    const left = leftTextsOf(items);
    return filterToEnabledTypes(found, searched).filter(
      (name) => !isPublicBody(name) && !left.has(withoutSpace(name.text)),
    );
  } catch {
    // The documents have been read already, and can leave without the model.
    showToast('未能检查文件名和文件夹名中的姓名，导出后请核对名称', 'warning');
    return [];
  }
}
