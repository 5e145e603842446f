import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { doAtOnce, type LongWork } from '#shared/long-work.ts';
import { detectEnglishPersonalData } from '../fields/english-personal-data.ts';
import { enhanceWithTransferReceiptRules } from '../fields/transfer-receipts.ts';
import {
  findBankCards,
  findCreditCodes,
  findIbans,
  findLabeledAccounts,
  findLabeledLocalNumbers,
  findLabeledTaxIds,
  findLandlines,
  findLocalNumbersBehindAddresses,
  findServiceNumbers,
} from './account-rules.ts';
import { supplementAcrossLines } from './across-lines.ts';
import {
  findContextualAddresses,
  findFilledBlanks,
  findNamedBuildings,
  findPropertyAddresses,
  findRegionalAddresses,
  findUnitRanges,
} from './address-rules.ts';
import { findChatWriters, findNicknamesInLists } from './chat-rule.ts';
import { cleanAddresses, dedupeMustRedactMatches, findFileNameCompanies } from './closing-steps.ts';
import { findCoordinates } from './coordinate-rule.ts';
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
import { findEnglishAddresses } from './english-address-rule.ts';
import { Findings, type MustRedactRule } from './findings.ts';
import { findGroupNumbers } from './group-numbers.ts';
import {
  findHongKongIdentities,
  findIdCards,
  findLabeledWechatIds,
  findMisreadNumbers,
  findMobiles,
  findNumbersWithNote,
  findStarredIdentities,
  findStarredMobiles,
  findTravelDocuments,
  findWxids,
} from './identity-rules.ts';
import {
  findEmails,
  findHostsWithoutUsers,
  findProfileNames,
  findSpacedEmails,
  findSpelledEmails,
  findWebAddresses,
} from './internet-rules.ts';
import {
  findDistrictHomes,
  findLabeledAddresses,
  findLabeledResidences,
  findLabeledVenues,
} from './labeled-address-rules.ts';
import { findAccountsOfMails } from './mail-account-rule.ts';
import { findMisreadBrackets } from './misread-bracket-rule.ts';
import type { MustRedactOptions } from './options.ts';
import {
  findCheckCodes,
  findEnglishRecords,
  findLoneNumbersOfPapers,
  findNumbersBehindPapers,
  findNumbersOfPapers,
  findOrganisationCodes,
} from './paper-numbers.ts';
import { findPasswords } from './password-rule.ts';
import { findPlacesOfRides } from './ride-rule.ts';
import { findRooms } from './room-rules.ts';
import { findStaffNumbers } from './staff-number-rule.ts';
import { findStudentNumbers } from './student-number-rule.ts';
import { findTradeMarks } from './trade-mark-rule.ts';
import { findUnlabeledAddresses } from './unlabeled-address-rule.ts';

/** These read over line ends by themselves: an address fills a field or a sentence. */
const ADDRESS_RULES: readonly MustRedactRule[] = [
  findLabeledAddresses,
  findLabeledResidences,
  findLabeledVenues,
  findUnlabeledAddresses,
  findPropertyAddresses,
  findContextualAddresses,
  findUnitRanges,
  findRegionalAddresses,
  findNamedBuildings,
  findDistrictHomes,
  findFilledBlanks,
  findRooms,
  findPlacesOfRides,
  findEnglishAddresses,
];

/** The order counts: a later rule looks at what the earlier ones found, and may take it away. */
const RULES: readonly MustRedactRule[] = [
  findIdCards,
  findHongKongIdentities,
  findStarredIdentities,
  findTravelDocuments,
  findMobiles,
  findStarredMobiles,
  findLabeledWechatIds,
  findWxids,
  findBankCards,
  findLabeledAccounts,
  findIbans,
  findNumbersWithNote,
  findEmails,
  findSpacedEmails,
  findSpelledEmails,
  findWebAddresses,
  findHostsWithoutUsers,
  findCreditCodes,
  findLabeledTaxIds,
  findLandlines,
  findServiceNumbers,
  findLabeledLocalNumbers,
  findMisreadNumbers,
  ...ADDRESS_RULES,
  findLocalNumbersBehindAddresses,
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
  findStudentNumbers,
  findOrganisationCodes,
  findNumbersOfPapers,
  findNumbersBehindPapers,
  findLoneNumbersOfPapers,
  findEnglishRecords,
  findCheckCodes,
  findGroupNumbers,
  findAccountsOfMails,
  findChatWriters,
  findNicknamesInLists,
  findProfileNames,
  findMisreadBrackets,
  findTradeMarks,
  findStaffNumbers,
  findCoordinates,
  findPasswords,
];

/** Finds what is hidden in every kind of document, whatever its type. */
export function applyMustRedact(text: string, options: MustRedactOptions = {}): PIIMatch[] {
  return doAtOnce(mustRedactWork(text, options));
}

/** A nickname or a log-in ends with its line, whatever the next one says. */
const IN_ONE_LINE: readonly MustRedactRule[] = [findChatWriters, findNicknamesInLists, findProfileNames];
const NUMBER_RULES = RULES.filter((rule) => ![...ADDRESS_RULES, ...IN_ONE_LINE].includes(rule));

function* findBy(
  rules: readonly MustRedactRule[],
  text: string,
  options: MustRedactOptions,
): LongWork<PIIMatch[]> {
  const findings = new Findings(text.length, options.pageNumber);
  for (const rule of rules) {
    const rest = rule(text, findings, options);
    if (rest) yield* rest;
    yield;
  }
  return findings.list();
}

function* findInJoinedLines(text: string, { pageNumber }: MustRedactOptions): LongWork<PIIMatch[]> {
  // Without a plus sign any figures may look like a foreign phone.
  const foreign = detectEnglishPersonalData(text).filter(({ type }) => type !== 'landline');
  return [...(yield* findBy(NUMBER_RULES, text, { pageNumber })), ...foreign];
}

export function* mustRedactWork(text: string, options: MustRedactOptions): LongWork<PIIMatch[]> {
  const inLines = yield* findBy(RULES, text, options);
  const read = (joined: string) => findInJoinedLines(joined, options);
  const complete = yield* supplementAcrossLines(text, inLines, read, options);
  const cleaned = cleanAddresses(text, complete);
  const found = dedupeMustRedactMatches(text, enhanceWithTransferReceiptRules(text, cleaned, options));
  const companies = new Findings(text.length, options.pageNumber);
  findFileNameCompanies(text, companies, options);
  return [...found, ...companies.list()];
}
