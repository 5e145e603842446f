type Table =
  | 'engine'
  | 'glossary'
  | 'context_ner'
  | 'cell_format'
  | 'column_profile'
  | 'evidence'
  | 'financial_amount'
  | 'non_amount'
  | 'signature';

/**
 * Who found something. A name that isn't here can't be written, and asking for it doesn't compile. Stored files may hold
 * names of earlier versions.
 */
export type FindingSource =
  // The name model
  | 'ner_direct'
  | 'general_ner_high'
  // Values, fields and forms
  | `must_redact:${string}`
  | `english_pii:${string}`
  | `contract_amount:${string}`
  | 'docx_labeled_amount'
  | 'address_label_anchor'
  | 'form_pattern'
  | 'form_pattern_merchant'
  | 'form_pattern_social_insurance'
  | 'transfer_receipt_wechat_name_pair'
  | 'transfer_receipt_timestamp_name'
  | 'transfer_receipt_standalone_wechat'
  | 'screenshot_field'
  | 'lawyer_letter_pattern'
  // Names that the text itself shows
  | 'role_line'
  | 'role_line_org'
  | 'nickname'
  | 'transcript_strong_name'
  | 'given_name'
  | 'org_short_form'
  | 'org_short_form_definition'
  // Tables and diagrams
  | `table_${Table}_${string}`
  | 'room_number'
  | `visual_relation_diagram_${string}`
  // What was found at another place of the document
  | 'formatting_consistency_variant'
  | 'document_entity_consistency'
  | 'document_name_consistency'
  | 'document_org_consistency'
  | 'name_consistency_propagation'
  | 'org_consistency_propagation'
  | 'org_abbrev_bracket_backfill'
  // The rule mode
  | 'party_list_extractor'
  | 'plain_name'
  | 'unlabeled_place'
  | 'general_explicit_name'
  | 'general_explicit_org'
  | `official-${string}`
  | 'fragment_recomposer'
  | 'primary_party_consistency_org'
  | 'glossary_abbrev_fulltext'
  | 'kinship-suffix-name'
  | 'kinship-prefix-name'
  | 'paren-name-list'
  | 'legal-role-anchor-name'
  | 'high_confidence_rescan'
  | 'name-extended-to-full'
  | 'org-consolidated-to-full'
  // Pictures
  | 'face_detection'
  | 'seal_detection'
  | 'signature_detection'
  | 'qr_detection'
  | 'text_pdf_image_ocr'
  // The user, by rules and by hand
  | 'workspace_correction_force_detect'
  | 'ruleset-force-detect'
  | 'manual'
  | 'user'
  | 'manual_docx_image_region'
  | 'manual_docx_repeated_image_region'
  // Nobody in particular
  | 'text'
  | 'markdown';
