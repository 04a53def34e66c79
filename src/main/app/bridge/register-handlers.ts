/*
 * Builds the table that leads from a namespace and an operation to its handler, and gives it to
 * answerPageCalls together with the receivers. The factories get the whole services object, and
 * their parameter types say which parts they use. Large namespaces are put together from several
 * files, and `satisfies` makes the compiler report an operation that none of them provides. What
 * comes back is the one entry for pages: `call` leads to the handlers and returns an answer,
 * `send` leads to the receivers and returns none.
 */
import { getLogger } from '#main/foundation/logger.ts'
import type { PageCallHandler, PlatformWindow } from '#platform/window-types.ts'
import { type AuthServices, authHandlers } from './account/auth-handlers.ts'
import { type CampaignServices, promotionHandlers, referralHandlers } from './account/campaign-handlers.ts'
import { type UserCenterServices, userCenterHandlers } from './account/user-center-handlers.ts'
import { agentCleanupHandler } from './agent/cleanup-handler.ts'
import { type ConnectorServices, connectorHandlers } from './agent/connector-handlers.ts'
import { type AgentConversationServices, agentConversationHandlers } from './agent/conversation-handlers.ts'
import {
  type DezarudDirectoryServices,
  dezarudDirectoryHandlers,
} from './agent/dezarud-directory-handlers.ts'
import { type MeetingGroupServices, meetingGroupHandlers } from './agent/dezarud-handlers.ts'
import { agentHomeHandlers } from './agent/home-handlers.ts'
import { type AgentLanguageServices, agentLanguageHandlers } from './agent/language-handlers.ts'
import { agentMailHandlers } from './agent/mail-handlers.ts'
import { type NativeAgentServices, nativeAgentHandlers } from './agent/native-agent-handlers.ts'
import { type AgentOpeningServices, agentOpeningHandlers } from './agent/opening-handlers.ts'
import { type AgentSkillServices, agentSkillHandlers } from './agent/skill-handlers.ts'
import { agentTodoHandlers } from './agent/todo-handlers.ts'
import { type CardHomeServices, cardHomeHandlers } from './ai/card-home-handlers.ts'
import { type AiDraftWriteServices, aiDraftWriteHandlers } from './ai/draft-write-handlers.ts'
import { type SendCheckServices, sendCheckHandlers } from './ai/send-check-handlers.ts'
import { type AiShortcutServices, aiShortcutHandlers } from './ai/shortcut-handlers.ts'
import { type VoiceServices, voiceHandlers } from './ai/voice-handlers.ts'
import { categorySkillHandlers } from './brain/category-skill-handlers.ts'
import { type EmailBrainServices, emailBrainHandlers } from './brain/email-brain-handlers.ts'
import { type PersonaServices, personaHandlers } from './brain/persona-handlers.ts'
import { bookingHandlers } from './calendar/booking-handlers.ts'
import { type CalendarServices, calendarHandlers } from './calendar/calendar-handlers.ts'
import { type MeetingNoteServices, meetingNoteHandlers } from './calendar/meeting-note-handlers.ts'
import { peopleHandlers } from './calendar/people-handlers.ts'
import { type PlaceServices, placeHandlers } from './calendar/place-handlers.ts'
import { type SourceServices, sourceHandlers } from './calendar/source-handlers.ts'
import { type AppServices, appHandlers } from './desktop/app-handlers.ts'
import { type InboxServices, inboxHandlers } from './desktop/inbox-handlers.ts'
import { type ShellServices, shellHandlers } from './desktop/shell-handlers.ts'
import { type UpdateServices, updateHandlers } from './desktop/update-handlers.ts'
import { type MenuServices, windowHandlers } from './desktop/window-handlers.ts'
import { crashHandlers } from './diagnostics/crash-handlers.ts'
import { developerHandlers } from './diagnostics/developer-handlers.ts'
import { type FeedbackServices, feedbackHandlers } from './diagnostics/feedback-handlers.ts'
import { logHandlers } from './diagnostics/log-handlers.ts'
import { type PerfServices, perfHandlers } from './diagnostics/perf-handlers.ts'
import { type TrackingServices, trackingHandlers } from './diagnostics/tracking-handlers.ts'
import { type CacheServices, cacheHandlers } from './mail/accounts/cache-handlers.ts'
import { type TidyServices, tidyHandlers } from './mail/changes/tidy-handlers.ts'
import { type BadgeServices, badgeHandlers } from './mail/lists/badge-handlers.ts'
import { type SemanticSearchServices, semanticSearchHandlers } from './mail/lists/semantic-search-handlers.ts'
import { mailHandlers } from './mail/mail-handlers.ts'
import { type AttachmentServices, attachmentHandlers } from './mail/reading/attachment-handlers.ts'
import { type PrintServices, printHandlers } from './mail/reading/print-handlers.ts'
import { type TranslationServices, translationHandlers } from './mail/reading/translation-handlers.ts'
import { type SideWindowServices, sideWindowHandlers } from './mail/reading/window-handlers.ts'
import { type CloudFileServices, cloudFileHandlers } from './mail/sending/cloud-file-handlers.ts'
import { dezarudForwardHandlers } from './mail/sending/dezarud-forward-handlers.ts'
import { pageReceivers } from './page-receivers.ts'
import { answerPageCalls, type HandlersOf } from './registrar.ts'
import { type ConfigServices, configHandlers } from './settings/config-handlers.ts'
import { keymapHandlers } from './settings/keymap-handlers.ts'
import { localeHandlers } from './settings/locale-handlers.ts'

/**
 * The shape is that of a receiver: first the window that asked, then the argument of the page.
 * `channel` is unknown because nothing on the way from the page checks it, so the function behind
 * this name has to do so before it uses the value.
 */
type PushServices = Readonly<{ repeatLatestEvent: (window: PlatformWindow, channel: unknown) => void }>

/**
 * An intersection, so one object has to satisfy all parts at once. Where two parts name the same
 * field, its value must fit both types. A handler file that needs another service adds it to its
 * own type, and the compiler then demands it from the callers of registerIpcHandlers, such as the
 * tests. A new handler file with a type of its own needs a new member here.
 */
export type BridgeServices = AgentConversationServices &
  AgentLanguageServices &
  AgentOpeningServices &
  AgentSkillServices &
  AiDraftWriteServices &
  AiShortcutServices &
  AppServices &
  AuthServices &
  CacheServices &
  CalendarServices &
  CampaignServices &
  CardHomeServices &
  CloudFileServices &
  ConfigServices &
  ConnectorServices &
  DezarudDirectoryServices &
  EmailBrainServices &
  FeedbackServices &
  InboxServices &
  MeetingGroupServices &
  MeetingNoteServices &
  MenuServices &
  NativeAgentServices &
  AttachmentServices &
  BadgeServices &
  PerfServices &
  PersonaServices &
  PlaceServices &
  PrintServices &
  PushServices &
  SemanticSearchServices &
  SendCheckServices &
  SideWindowServices &
  ShellServices &
  SourceServices &
  TidyServices &
  TrackingServices &
  TranslationServices &
  UpdateServices &
  UserCenterServices &
  VoiceServices

/** Connects every operation of the bridge with its handler. Called once, before any window opens. */
export const registerIpcHandlers = (services: BridgeServices): PageCallHandler => {
  // The keys are half of each channel: channelOf joins `mail` and `translateStart` into the name
  // under which a call is looked up. A key that differs from the one pages use leaves their calls
  // without a listener, and `call` throws. A new namespace has to be added by hand, since
  // answerPageCalls takes a Partial and the compiler accepts a table without it. Within a
  // namespace, a later spread replaces an earlier handler of the same name without a word, so each
  // operation belongs in one file.
  const handlers = {
    agentLanguage: agentLanguageHandlers(services),
    aiDraftWrite: aiDraftWriteHandlers(services),
    aiShortcuts: aiShortcutHandlers(services),
    app: appHandlers(services),
    auth: authHandlers(services),
    cache: cacheHandlers(services),
    calendar: {
      ...calendarHandlers(services),
      ...bookingHandlers(services),
      ...peopleHandlers(services),
      ...placeHandlers(services),
      ...sourceHandlers(services),
    } satisfies HandlersOf<'calendar'>,
    cloudFiles: cloudFileHandlers(services),
    config: configHandlers(services),
    crash: crashHandlers,
    developer: developerHandlers,
    emailBrain: {
      ...emailBrainHandlers(services),
      ...personaHandlers(services),
      ...categorySkillHandlers(services),
    } satisfies HandlersOf<'emailBrain'>,
    feedback: feedbackHandlers(services),
    inbox: inboxHandlers(services),
    keymap: keymapHandlers(services),
    locale: localeHandlers(services),
    log: logHandlers,
    mail: {
      ...mailHandlers(services),
      ...attachmentHandlers(services),
      ...badgeHandlers(services),
      ...dezarudForwardHandlers(services),
      ...printHandlers(services),
      ...semanticSearchHandlers(services),
      ...sideWindowHandlers(services),
      ...tidyHandlers(services),
      ...translationHandlers(services),
    } satisfies HandlersOf<'mail'>,
    meetingNotes: meetingNoteHandlers(services),
    nativeAgent: {
      ...nativeAgentHandlers(services),
      ...agentCleanupHandler(services),
      ...agentConversationHandlers(services),
      ...agentHomeHandlers(services),
      ...agentMailHandlers(services),
      ...agentOpeningHandlers(services),
      ...agentSkillHandlers(services),
      ...agentTodoHandlers(services),
      ...connectorHandlers(services),
      ...dezarudDirectoryHandlers(services),
      ...meetingGroupHandlers(services),
    } satisfies HandlersOf<'nativeAgent'>,
    perf: perfHandlers(services),
    promotion: promotionHandlers(services),
    referral: referralHandlers(services),
    sendCheck: sendCheckHandlers(services),
    shell: shellHandlers(services),
    tracking: trackingHandlers(services),
    update: updateHandlers(services),
    userCenter: userCenterHandlers(services),
    vivazaviz: cardHomeHandlers(services),
    voice: voiceHandlers(services),
    window: windowHandlers(services),
  }
  // These two need the services, while pageReceivers is a constant that exists before them. Both
  // functions are read once, here, and later called without their object, so a function that uses
  // `this` has to be bound beforehand. They follow the spread and would replace a receiver of the
  // same name. A message that has no receiver is dropped, unlike a call without a handler, which
  // throws.
  const receivers = {
    ...pageReceivers,
    latestEventWanted: services.repeatLatestEvent,
    perfPong: services.handlePong,
  }
  // Flattens the table into one map by channel and wraps each handler with withTiming, so a call
  // gives a promise even if its handler returns a plain value. Receivers are not timed. The
  // arguments of a page are passed on as they come: the types of the handlers are not checked at
  // run time, so a handler has to check whatever it relies on.
  return answerPageCalls(handlers, receivers, getLogger('main'))
}
