import { MATERIAL_ROUTE_OPTIONS, materialRouteFor } from '#renderer/review/policy/material-routes.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import type { MaterialRouteKey } from '#shared/user-rules/rule-set.ts';

export const ROUTE_OPTIONS = MATERIAL_ROUTE_OPTIONS.map(({ routeKey, label, desc }) => ({
  value: routeKey,
  label,
  description: desc,
}));

export const routeLabel = (key: MaterialRouteKey): string => materialRouteFor(key).label;

export interface RouteRow {
  id: string;
  fileName: string;
  /** "DOCX" */
  fileType: string;
  selectedKey: MaterialRouteKey;
  /** Why no type could be proposed. */
  error: string;
}

export function routeRowOf({ id, file, selectedRouteKey, detectError }: BatchItem): RouteRow {
  return {
    id,
    fileName: file.relativePath ?? file.name,
    fileType: file.type.slice(1).toUpperCase(),
    selectedKey: selectedRouteKey,
    error: detectError,
  };
}
