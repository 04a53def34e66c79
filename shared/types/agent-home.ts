// What the agent's home shows beside its to-dos.

import type { WireRecord } from '#shared/read-fields.ts'
import type { DezarudTarget } from './dezarud.ts'

export const RECENTS_PAGE_SIZE = 50
/** Conversations beyond this number are not offered. */
export const RECENTS_SERVER_CAP = 200
/** The most conversations that the sidebar lists at once. */
export const RECENTS_RENDER_LIMIT = 200

/** Name of a conversation that has none, in the device's list and in whatever language the user has. */
export const UNTITLED = 'Untitled'

/** A conversation with the agent, as the sidebar lists it. */
export type AgentRecent = Readonly<{
  id: string
  name: string
  /** ISO text from the server. */
  updateTime: string | null
  /** Whether it has ended since the user last looked at it. */
  unread: boolean
}>

/** A page of past conversations. All numbers are those of the cache, not of the server. */
export type AgentRecentsPage = Readonly<{
  items: readonly AgentRecent[]
  total: number
  unreadTotal: number
  hasMore: boolean
  /** Conversations that are deleted for good. Others can be missing only because they were not read yet. */
  deletedIds?: readonly string[]
}>

export type RecentsPageRequest = Readonly<{
  offset: number
  limit: number
  /** Conversations on screen, which never count as unread. */
  excludeUnreadIds?: readonly string[]
}>

export type RecentsSyncResult = Readonly<{
  /** Whether the server has conversations that are older than those of the cache. */
  serverHasMore: boolean
  /** How many entries of the page were conversations. */
  fetched: number
}>

/** A conversation as the server has stored it. */
export type ProjectHistory = Readonly<{
  /** Messages in the server's own form. */
  messages: readonly WireRecord[]
  /** The agent of a Dezarud team that runs the conversation. */
  dezarudTarget?: DezarudTarget
  /** Set when such an agent is named, but with ids that no request can use. */
  dezarudTargetInvalid?: true
  /** Ids of the chat sessions, in the server's order. */
  history: readonly string[]
  currentSessionId: string | null
  /** The older chat session that the first message summarises. */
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
  /** Path inside the project. */
  path: string
  kind: string
  description?: string
  /** Size in bytes. */
  size?: number
  /** A signed address: whoever has it can read the file for a while. */
  downloadUrl: string
  mtime?: string
}>

export type DeckSlideManifest = Readonly<{
  title: string
  width: number
  height: number
  slides: readonly Readonly<{ url: string; index: number }>[]
}>

/** The user's choice of who sees a conversation. */
export type ProjectSharing = Readonly<{
  projectId: string
  isPrivate: boolean
  /** E-mail addresses. */
  readPermissions: readonly string[]
  writePermissions: readonly string[]
}>

export type ProjectShareState = ProjectSharing &
  Readonly<{
    /** Empty when the project names no owner. */
    ownerDorovId: string
    shareableUrl: string
    currentUserEmail: string | null
    currentUserDorovId: string | null
    /** Null when the user is the owner. */
    ownerDisplayName: string | null
  }>

/** `producedAt` is the time that the server gave the new text. */
export type SavedProjectFile = Readonly<{ producedAt?: string }>

export type SavedAgentFile = Readonly<{
  path: string
  /** Whether the file got another name because its own was taken. */
  renamed: boolean
}>

export type AgentHomeIdentity = Readonly<{
  dorovId: string
  primaryEmail: string
  /** Whether the user has the agent's home at all. */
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
  /** Keyed by locale. Null without translations. */
  labelI18n: Readonly<Record<string, string>> | null
  sub: string | null
  subI18n: Readonly<Record<string, string>> | null
  /** Null for an own skill, whose prompt is read when it is used. */
  prompt: string | null
  icon: string | null
  order: number | null
  enabled: boolean
  /** Whether the skill comes from the library. */
  preset: boolean
  ownerDorovId: string | null
  autoExecute: boolean | null
  schedule: SkillSchedule | null
  /** Whether the skill works on mail. */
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
  /** Whether each result is mailed to the user. */
  emailDelivery: boolean
  /** Holds exactly one account. */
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
  /** The text from which the user's edit started. When the skill has changed since, the edit is refused. */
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
  /** Accounts whose mail is not sorted. */
  triageDisabledAccounts: readonly string[]
}>

export type HomeCreditState = Readonly<{
  autoSortEnabled: boolean
  pausedSchedules: number
}>

/** To-dos of one kind, for which one summary is written. */
export type TodoSubgroup = Readonly<{
  category: string
  subcategory: string
  items: readonly Readonly<{ title: string; summary: string; sender: string }>[]
}>

export type CleanupItem = Readonly<{
  accountEmail: string
  messageId: string
  threadId?: string
  /** The to-do that this completes. */
  todoId?: string
}>
