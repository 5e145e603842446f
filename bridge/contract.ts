/*
 * Ties channel names to the types of what crosses the bridge, at compile time only. The interfaces
 * of the separate areas are merged into one map each for requests, events and messages, and the
 * helper types below read names, arguments and answers out of these maps. A new channel belongs in
 * an area's interface; a new interface has no effect until a map extends it.
 */
import type { AiCollabEvents, AiCollabRequests } from './contract/ai-collab.ts';
import type { AppEvents, AppMessages, AppRequests } from './contract/app.ts';
import type { AuthRequests } from './contract/auth.ts';
import type { DesensitizationEvents, DesensitizationRequests } from './contract/desensitization.ts';
import type { DesktopEvents, DesktopMessages, DesktopRequests } from './contract/desktop.ts';
import type { ExcelEvents, ExcelRequests } from './contract/excel.ts';
import type { FeedbackRequests } from './contract/feedback.ts';
import type { ImageAnnotationRequests } from './contract/image-annotation.ts';
import type { ImageReviewRequests } from './contract/image-review.ts';
import type { McpConnectorRequests } from './contract/mcp-connectors.ts';
import type { NetRequests } from './contract/net.ts';
import type { OcrEvents, OcrRequests } from './contract/ocr.ts';
import type { PasswordRecoveryRequests } from './contract/password-recovery.ts';
import type { PdfReviewRequests } from './contract/pdf-review.ts';
import type { ProfileRequests } from './contract/profiles.ts';
import type { PseudonymEvents, PseudonymRequests } from './contract/pseudonym.ts';
import type { RuleSetRequests } from './contract/rulesets.ts';
import type { SoftwareUpdateEvents, SoftwareUpdateRequests } from './contract/software-update.ts';
import type { SourceRequests } from './contract/sources.ts';
import type { TaskPowerEvents, TaskPowerRequests } from './contract/task-power.ts';
import type { VisualCheckRequests } from './contract/visual-check.ts';
import type { WindowEvents, WindowRequests } from './contract/window.ts';
import type { WorkspaceRequests } from './contract/workspace.ts';

/**
 * Everything that crosses the bridge. A request is written as the function that the page calls: its
 * parameters are the payload values, its result the answer. An event is written as its payload, a one-way
 * message as its payload values.
 */
export interface RequestMap
  extends AiCollabRequests,
    AppRequests,
    AuthRequests,
    DesensitizationRequests,
    DesktopRequests,
    ExcelRequests,
    FeedbackRequests,
    ImageAnnotationRequests,
    ImageReviewRequests,
    McpConnectorRequests,
    NetRequests,
    OcrRequests,
    PasswordRecoveryRequests,
    PdfReviewRequests,
    ProfileRequests,
    PseudonymRequests,
    RuleSetRequests,
    SoftwareUpdateRequests,
    SourceRequests,
    TaskPowerRequests,
    VisualCheckRequests,
    WindowRequests,
    WorkspaceRequests {}

/**
 * Two areas that declare the same event with different payloads fail to compile here.
 */
interface EventMap
  extends AiCollabEvents,
    AppEvents,
    DesensitizationEvents,
    DesktopEvents,
    ExcelEvents,
    OcrEvents,
    PseudonymEvents,
    SoftwareUpdateEvents,
    TaskPowerEvents,
    WindowEvents {}

/**
 * The values have to be tuples or arrays, because `MessageArgs` is spread as rest parameters.
 */
interface MessageMap extends AppMessages, DesktopMessages {}

export type RequestChannel = keyof RequestMap;
/**
 * A tuple, empty for a request without payload: `[]` for 'ai-collab:list-pending', `[request:
 * OfJob]` for 'ai-collab:open-task'.
 */
export type RequestArgs<Channel extends RequestChannel> = Parameters<RequestMap[Channel]>;
/**
 * The bare answer, without a promise. Functions that send a request wrap it in `Promise`
 * themselves.
 */
export type RequestAnswer<Channel extends RequestChannel> = ReturnType<RequestMap[Channel]>;

export type EventChannel = keyof EventMap;
/**
 * One value, not a tuple: a listener gets a single payload, which is `null` for
 * 'ai-collab:password-needed'.
 */
export type EventPayload<Channel extends EventChannel> = EventMap[Channel];

export type MessageChannel = keyof MessageMap;
export type MessageArgs<Channel extends MessageChannel> = MessageMap[Channel];
