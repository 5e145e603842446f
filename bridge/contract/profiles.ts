import type {
  DesensitizationProfileV1,
  ExportMode,
  MaskStyle,
  VisualExportMode,
} from '#shared/profiles/desensitization-profile.ts';
import type { Envelope } from './envelope.ts';

export interface ProfileSummary {
  id: string;
  name: string;
  description: string;
  source: DesensitizationProfileV1['source'];
  readonly: boolean;
  enabledEntityTypeCount: number;
  docxDefaultMode: ExportMode;
  pdfDefaultMode: VisualExportMode;
  imageDefaultMode: VisualExportMode;
  templateKind: 'standard';
  updatedAt: string;
}

/** How a document last left successfully. A kind has only the choices that it offers. */
export interface LastExport {
  kind: string;
  mode: ExportMode;
  exportMarkdown: boolean;
  pseudonym?: boolean;
  fullMask?: boolean;
  redact?: boolean;
  redactPseudo?: boolean;
  exportDocx?: boolean;
  maskStyle?: MaskStyle;
}

export interface ProfilePreferences {
  schemaVersion: 1;
  defaultProfileId: string;
  lastSuccessfulExportByKind: Record<string, LastExport>;
  updatedAt: string;
}

export interface ProfileList {
  items: ProfileSummary[];
  preferences: ProfilePreferences;
  /** Present when the files of some can't be read just now. They are kept, and tried again with the next list. */
  unreadable?: { id: string; name: string }[];
}

export interface ProfileRequests {
  'profile:list'(): Envelope<ProfileList>;
  'profile:get'(request: { id: string }): Envelope<DesensitizationProfileV1>;
  'profile:create'(request: {
    name: string;
    description?: string;
    baseProfileId?: string;
    profile?: Partial<DesensitizationProfileV1>;
  }): Envelope<DesensitizationProfileV1>;
  'profile:update'(request: { profile: DesensitizationProfileV1 }): Envelope<DesensitizationProfileV1>;
  'profile:duplicate'(request: { id: string; name?: string }): Envelope<DesensitizationProfileV1>;
  'profile:delete'(request: { id: string }): Envelope<null>;
  'preference:set-default-profile'(request: { id: string }): Envelope<ProfilePreferences>;
  'preference:record-successful-export'(request: {
    kind: string;
    state: LastExport;
  }): Envelope<ProfilePreferences>;
}
