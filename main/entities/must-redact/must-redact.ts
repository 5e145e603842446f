import { doAtOnce, type LongWork } from '#main/base/long-work.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { enhanceWithTransferReceiptRules } from '../fields/transfer-receipts.ts';
import {
  findBankCards,
  findCreditCodes,
  findLabeledAccounts,
  findLabeledLocalNumbers,
  findLabeledTaxIds,
  findLandlines,
  findServiceNumbers,
} from './account-rules.ts';
import { findContextualAddresses, findPropertyAddresses, findUnitRanges } from './address-rules.ts';
import { cleanAddresses, dedupeMustRedactMatches, findFileNameCompanies } from './closing-steps.ts';
import {
  findAdminDocumentNumbers,
  findBareSecuritiesAccounts,
  findCaseNumbers,
  findCertificateNumbers,
  findFilingNumbers,
  findLabeledCertificates,
  findLabeledFilingNumbers,
  findLabeledLicenses,
  findLabeledPatentNumbers,
  findLabeledSecuritiesAccounts,
  findLawyerLicenses,
  findMilitaryNumbers,
  findParcelReferences,
  findPlates,
  findRealtyCertificatesAndPatents,
} from './document-number-rules.ts';
import { Findings, type MustRedactRule } from './findings.ts';
import {
  findHongKongIdentities,
  findIdCards,
  findLabeledWechatIds,
  findMobiles,
  findNumbersAcrossLines,
  findNumbersWithNote,
  findTravelDocuments,
  findWrappedNumbers,
  findWxids,
} from './identity-rules.ts';
import { findEmails, findSpacedEmails, findWebAddresses, findWrappedEmails } from './internet-rules.ts';
import { findLabeledAddresses, findLabeledResidences, findLabeledVenues } from './labeled-address-rules.ts';
import type { MustRedactOptions } from './options.ts';
import { findUnlabeledAddresses } from './unlabeled-address-rule.ts';

/** The order counts: a later rule looks at what the earlier ones found, and may take it away. */
const RULES: readonly MustRedactRule[] = [
  findIdCards,
  findHongKongIdentities,
  findTravelDocuments,
  findMobiles,
  findLabeledWechatIds,
  findWxids,
  findBankCards,
  findLabeledAccounts,
  findNumbersAcrossLines,
  findNumbersWithNote,
  findWrappedNumbers,
  findEmails,
  findWrappedEmails,
  findSpacedEmails,
  findWebAddresses,
  findCreditCodes,
  findLabeledTaxIds,
  findLandlines,
  findServiceNumbers,
  findLabeledLocalNumbers,
  findLabeledAddresses,
  findLabeledResidences,
  findLabeledVenues,
  findUnlabeledAddresses,
  findPropertyAddresses,
  findContextualAddresses,
  findUnitRanges,
  findPlates,
  findLabeledSecuritiesAccounts,
  findBareSecuritiesAccounts,
  findCaseNumbers,
  findFilingNumbers,
  findAdminDocumentNumbers,
  findRealtyCertificatesAndPatents,
  findLabeledPatentNumbers,
  findLabeledFilingNumbers,
  findCertificateNumbers,
  findMilitaryNumbers,
  findLabeledCertificates,
  findParcelReferences,
  findLawyerLicenses,
  findLabeledLicenses,
];

/** Finds what is hidden in every kind of document, whatever its type. */
export function applyMustRedact(text: string, options: MustRedactOptions = {}): PIIMatch[] {
  return doAtOnce(mustRedactWork(text, options));
}

export function* mustRedactWork(text: string, options: MustRedactOptions): LongWork<PIIMatch[]> {
  const findings = new Findings(text.length, options.pageNumber);
  for (const rule of RULES) {
    const rest = rule(text, findings, options);
    if (rest) yield* rest;
    yield;
  }
  const cleaned = cleanAddresses(text, findings.list());
  const found = dedupeMustRedactMatches(text, enhanceWithTransferReceiptRules(text, cleaned, options));
  const companies = new Findings(text.length, options.pageNumber);
  findFileNameCompanies(text, companies, options);
  return [...found, ...companies.list()];
}
