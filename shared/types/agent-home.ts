// What the home of the agent shows beside its to-dos.

import type { WireRecord } from '#shared/read-fields.ts'
import type { DezarudTarget } from './dezarud.ts'

export const RECENTS_PAGE_SIZE = 50
/** Older conversations are not offered. */
export const RECENTS_SERVER_CAP = 200
/** The device lists no more at once. */
export const RECENTS_RENDER_LIMIT = 200

/** Stands in the device's list for the name of a conversation that has none, whatever the user's language. */
export const UNTITLED = 'Untitled'

/** A conversation with the agent, as the sidebar lists it. */
export type AgentRecent = Readonly<{
  id: string
  name: string
  /** ISO text as the server gave it. */
  updateTime: string | null
  /** It has ended since the user last looked at it. */
  unread: boolean
}>

/** All numbers are those of the cache, not of the server. */
export type AgentRecentsPage = Readonly<{
  items: readonly AgentRecent[]
  total: number
  unreadTotal: number
  hasMore: boolean
  /** Nobody can go on with these. Other conversations can be missing only because they were not read yet. */
  deletedIds?: readonly string[]
}>

export type RecentsPageRequest = Readonly<{
  offset: number
  limit: number
  /** Conversations that are on screen never count as unread. */
  excludeUnreadIds?: readonly string[]
}>

export type RecentsSyncResult = Readonly<{
  /** The server has conversations that are older than those of the cache. */
  serverHasMore: boolean
  /** How many of the page were conversations. */
  fetched: number
}>

/** What the server has stored of a conversation. */
export type ProjectHistory = Readonly<{
  /** As the server stores them. */
  messages: readonly WireRecord[]
  /** The agent of a team that runs the conversation. */
  dezarudTarget?: DezarudTarget
  /** Such an agent is named, but so that nobody can ask it. */
  dezarudTargetInvalid?: true
  /** Ids of the chat sessions, in the order of the server. */
  history: readonly string[]
  currentSessionId: string | null
  /** The older chat session that the first message sums up. */
  compactSessionId: string | null
}>

export type ChatSessionPage = Readonly<{
  id: string
  messages: readonly WireRecord[]
  compactSessionId: string | null
}>

/** A file that the agent has delivered. */
export type ProjectFileEntry = Readonly<{
  name: string
  /** Inside the project. */
  path: string
  kind: string
  description?: string
  /** In bytes. */
  size?: number
  /** Whoever has it can read the file for a while. */
  downloadUrl: string
  mtime?: string
}>

export type DeckSlideManifest = Readonly<{
  title: string
  width: number
  height: number
  slides: readonly Readonly<{ url: string; index: number }>[]
}>

/** What the user decides about who sees a conversation. */
export type ProjectSharing = Readonly<{
  projectId: string
  isPrivate: boolean
  /** Addresses. */
  readPermissions: readonly string[]
  writePermissions: readonly string[]
}>

export type ProjectShareState = ProjectSharing &
  Readonly<{
    /** Empty when the project names nobody. */
    ownerDorovId: string
    shareableUrl: string
    currentUserEmail: string | null
    currentUserDorovId: string | null
    /** Only of an owner other than the user. */
    ownerDisplayName: string | null
  }>

/** `producedAt` is the time that the server gave the new text. */
export type SavedProjectFile = Readonly<{ producedAt?: string }>

export type SavedAgentFile = Readonly<{
  path: string
  /** Another file had its name already. */
  renamed: boolean
}>

export type AgentHomeIdentity = Readonly<{
  dorovId: string
  primaryEmail: string
  /** Otherwise the user has no home of the agent. */
  hasAccess: boolean
  hasPersona: boolean
}>

export type CalendarEventResolution =
  | Readonly<{ found: false; reason: string }>
  | Readonly<{
      found: true
      reason: ''
      provider: string
      eventId: string
      account: string
      summary: string
      startTime: string
      endTime: string
    }>

/** A skill of the user's own, or one that the library offers. */
export type NativeAgentSkill = Readonly<{
  slug: string
  label: string
  /** By locale. Null without any. */
  labelI18n: Readonly<Record<string, string>> | null
  sub: string | null
  subI18n: Readonly<Record<string, string>> | null
  /** An own skill's is read when it is used. */
  prompt: string | null
  icon: string | null
  order: number | null
  enabled: boolean
  /** From the library. */
  preset: boolean
  ownerDorovId: string | null
  autoExecute: boolean | null
  schedule: SkillSchedule | null
  /** It works on mail. */
  emailSurface?: boolean
}>

export type SkillSchedule = Readonly<{
  actionId: string
  isActive: boolean
  pausedReason: string | null
  nextRunAt: string | null
  scheduleConfig: WireRecord
  timeZone: string
  timeZoneCity: string
  /** Each result is mailed to the user. */
  emailDelivery: boolean
  /** Exactly one. */
  emailDeliveryAccounts: readonly string[] | null
}>

export type SkillScheduleChange = Readonly<{
  slug: string
  scheduleConfig: WireRecord
  timeZoneCity: string
  emailDelivery?: boolean
  emailDeliveryAccounts?: readonly string[] | null
}>

export type SkillEdit = Readonly<{
  slug: string
  ownerDorovId?: string | null
  body: string
  /** The text that the user began with. When it has changed since, the edit is refused. */
  originalBody: string
}>

export type SkillInstallResult = Readonly<{
  slug: string
  /** "created" or "updated". */
  outcome: string
  enabled: boolean
  warning: string | null
}>

export type SortSettings = Readonly<{
  autoSortEnabled: boolean
  /** Accounts whose mail is left unsorted. */
  triageDisabledAccounts: readonly string[]
}>

export type HomeCreditState = Readonly<{
  autoSortEnabled: boolean
  pausedSchedules: number
}>

/** To-dos of one kind, for one text that sums them up. */
export type TodoSubgroup = Readonly<{
  category: string
  subcategory: string
  items: readonly Readonly<{ title: string; summary: string; sender: string }>[]
}>

export type CleanupItem = Readonly<{
  accountEmail: string
  messageId: string
  threadId?: string
  /** Is done with it. */
  todoId?: string
}>
