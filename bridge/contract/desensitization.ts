/*
 * Merges the request maps of five areas by inheritance, so a channel declared in two of them needs
 * identical types to compile.
 */
import type { DetectionEvents, DetectionRequests } from './detection.ts';
import type { ExportRequests } from './export.ts';
import type { FileRequests } from './files.ts';
import type { FolderRequests } from './folders.ts';
import type { ReportRequests } from './reports.ts';

export interface DesensitizationRequests
  extends DetectionRequests,
    ExportRequests,
    FileRequests,
    FolderRequests,
    ReportRequests {}

export interface DesensitizationEvents extends DetectionEvents {}
