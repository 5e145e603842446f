import { endsWithAny } from '#main/entities/word-matching.ts';
import { ORG_CATEGORY_SUFFIXES } from '#shared/entities/org-categories.ts';

const DEPARTMENT = '部';
/** 部 ends many ordinary words; 服务部 and 财务部 are departments, 办公部 and 全部 are not. */
const BEFORE_DEPARTMENT = /[业交传利务化境安战护政术村法游源理织络育设输防障]\s*部$/;

const CATEGORY_ENDINGS = [...new Set(Object.values(ORG_CATEGORY_SUFFIXES).flat())];
const CATEGORY_ENDINGS_BUT_DEPARTMENT = CATEGORY_ENDINGS.filter((ending) => ending !== DEPARTMENT);

export function hasOrgCategorySuffix(text: string): boolean {
  if (endsWithAny(text, CATEGORY_ENDINGS_BUT_DEPARTMENT)) return true;
  return text.endsWith(DEPARTMENT) && BEFORE_DEPARTMENT.test(text);
}
