/*
 * Pins down which profiles the validator accepts and with what message it refuses others. Each row
 * of the two tables holds just the changes that profileWith lays over one complete profile, so a
 * row shows the setting it is about and nothing else.
 */
import { expect, test } from 'vitest';
import type { Fields } from '../unknown-values.ts';
import { validateDesensitizationProfileV1 } from './desensitization-profile.ts';

/**
 * The changes replace whole top-level fields and are not merged into them: a batch of {} loses all
 * its defaults, and an image of undefined overwrites the one given here.
 */
function profileWith(changes: Fields): Fields {
  return {
    schemaVersion: 1,
    id: 'profile_1',
    name: '方案',
    description: '',
    source: 'user',
    readonly: false,
    createdAt: '2026',
    updatedAt: '2026',
    enabledEntityTypeIds: ['phone'],
    docx: {
      defaultMode: 'full_star',
      removeHeaderFooter: false,
      removeImages: false,
      commentHandlingMode: 'keep',
      exportMarkdown: false,
    },
    pdf: { defaultMode: 'default_star', maskStyle: 'black', exportPdfAsDocx: false, exportMarkdown: false },
    image: { defaultMode: 'default_star', maskStyle: 'black', exportMarkdown: false },
    batch: {
      docxDefaultMode: 'default_star',
      pdfDefaultMode: 'default_star',
      imageDefaultMode: 'default_star',
      exportMarkdownByKind: { docx: false, pdf: false, image: false },
      pseudonymTableNameTemplates: { singleDocument: 'a', unifiedBatch: 'b', independentBatch: 'c' },
    },
    ...changes,
  };
}

/**
 * Each id serves as its own label, so the rows can vary the number of slots and repeat an id
 * without spelling out the template.
 */
const party = (...ids: string[]) => ({
  pseudonymTemplate: { kind: 'party_slots', slots: ids.map((id) => ({ id, label: id })) },
});
const display = (amountDisplay: Fields) => ({ pseudonym: { amountDisplay } });

// The empty row shows that the base profile passes by itself. Without it, a refusal below might
// come from the base and not from the change.
test.each<Fields>([
  {},
  { pseudonymTypeActions: { contract_amount: 'amount_fuzz', phone: 'mask' } },
  display({ starLength: 16, rangeMarker: '区间', significantDigits: 2 }),
  { pseudonym: { roleAlias: { enabled: true, numbering: 'heavenly' }, amountTier: { mode: 'code' } } },
  { orgExemption: { judicial: true }, taskScenario: { scenario: 'general', defaultTemplate: 'x' } },
  party('甲', '乙'),
])('a valid profile passes: %j', (changes) => {
  expect(() => validateDesensitizationProfileV1(profileWith(changes))).not.toThrow();
});

// The second value needs to be just a part of the message, because toThrow looks for a string
// anywhere in it. It ties each refusal to its own rule, so a profile refused for another reason
// fails the test.
test.each<[Fields, string]>([
  [{ schemaVersion: 2 }, 'schemaVersion must be 1'],
  [{ machine: {} }, "machine-local field 'machine'"],
  [{ name: 7 }, 'DesensitizationProfileV1.name must be a string'],
  [{ source: 'system' }, 'System profiles must be readonly'],
  [{ enabledEntityTypeIds: [] }, 'enabledEntityTypeIds cannot be empty'],
  [{ enabledEntityTypeIds: ['mobile'] }, 'unsupported entity types'],
  [{ enabledEntityTypeIds: ['phone', 'phone'] }, 'duplicate entity types'],
  [{ pseudonymTypeActions: { phone: 'amount_fuzz' } }, 'Amount actions are only supported for amounts'],
  [{ pseudonymTypeActions: { mobile: 'mask' } }, 'contains an unsupported rule'],
  [display({ starLength: 20 }), 'amountDisplay.starLength is outside the allowed range'],
  [display({ rangeMarker: ' 区间' }), 'amountDisplay.rangeMarker is outside the allowed range'],
  [display({ significantDigits: '1' }), 'amountDisplay.significantDigits must be 1 or 2'],
  [{ orgExemption: { schools: true, banks: true } }, 'unsupported categories: schools, banks'],
  [{ pseudonym: { roleAlias: {} } }, 'roleAlias settings are invalid'],
  [{ image: undefined }, 'DesensitizationProfileV1.image is required'],
  [{ pdf: { defaultMode: 'full_star' } }, 'Profile visual defaultMode is invalid'],
  [{ excel: { defaultMode: 'default_star' } }, 'Profile excel settings are invalid'],
  [party('甲'), 'at least two slots'],
  [party('甲', '甲'), 'duplicate slot ids'],
  [{ batch: {} }, 'Profile batch.docxDefaultMode is invalid'],
])('a profile with a fault is refused: %j', (changes, message) => {
  // The call is wrapped in a function so that expect can catch what it throws.
  expect(() => validateDesensitizationProfileV1(profileWith(changes))).toThrow(message);
});
