// What each file of the feed offers to the others and to the screen.

import type { ComputedRef, ShallowUnwrapRef } from 'vue'
import type { Folder } from '#shared/types/account.ts'
import type { AgentHomeIdentity } from '#shared/types/agent-home.ts'
import type { AgentTodo, ColdStartStep } from '#shared/types/agent-todo.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { CalendarFollowUp, TodoFollowUp, TodoQuickPill } from '../todo-pill.ts'
import type { FeedSection, FeedState, SectionRow, SubheaderRow } from './state.ts'

/** From the moment that the home is mounted. */
type Lifecycle = Readonly<{
  /** Settles once the first answers are there, or failed. */
  init(): Promise<void>
  retry(): void
  /** While the home is hidden. */
  pause(): void
  resume(): void
  dispose(): void
  hasAccess: ComputedRef<boolean>
  me: ComputedRef<AgentHomeIdentity | null>
  accountChips: ComputedRef<readonly Readonly<{ email: string; platform: string }>[]>
}>

type List = Readonly<{
  todos: ComputedRef<readonly AgentTodo[]>
  todosSource: ComputedRef<string>
  todoSections: ComputedRef<readonly FeedSection[]>
  /** Nothing to show yet, and an answer is on its way. */
  todosLoading: ComputedRef<boolean>
  /** What stands in place of the list; "ready" is the list itself. */
  todosFeedState: ComputedRef<'loading' | 'unavailable' | 'empty' | 'ready'>
  /** The text in place of a list, and its heading. Empty while there is a list, or it loads. */
  todosFallbackLabel: ComputedRef<string>
  todosFallbackTitle: ComputedRef<string>
  isSectionExpanded(key: string): boolean
  /** Also of a subgroup. */
  toggleSection(key: string): void
  sectionRows(section: FeedSection): readonly SectionRow[]
  /** The server's words for the rows below, or else a count with the first senders. */
  subgroupDisplaySummary(row: SubheaderRow): string
  /** Asks the server for such words, unless it has given them for the same rows. */
  ensureSubgroupDigest(section: FeedSection, row: SubheaderRow): Promise<void>
  /** What is done or can go takes less room. */
  sectionDensity(section: FeedSection): 'comfortable' | 'compact'
  /** Of the to-do's own category, also in the section of what is done. */
  categoryLabelForTodo(todo: AgentTodo): string
  isTodoInExpandedSubgroup(section: FeedSection, todo: AgentTodo): boolean
}>

/** Where the user began something, for usage events. */
export type TodoSurface = 'row' | 'preview'

type Actions = Readonly<{
  toggleTodoDone(todo: AgentTodo): Promise<void>
  /** `source`: where the user did it, for usage events. */
  dismissTodo(todo: AgentTodo, source: string): Promise<void>
  /** Answers whether the message is archived and the to-do completed. */
  archiveTodo(todo: AgentTodo, surface: TodoSurface): Promise<boolean>
  moveTodoToFolder(
    todo: AgentTodo,
    target: Readonly<{ accountId: string; folderId: string; folders: readonly Folder[] }>,
    surface: TodoSurface,
  ): Promise<boolean>
  runCleanupSection(section: FeedSection, action: 'mark_read' | 'archive'): Promise<void>
  todoQuickPills(todo: AgentTodo): readonly TodoQuickPill[]
  /** The few that stand in its row. */
  todoRowQuickActions(todo: AgentTodo): readonly TodoQuickPill[]
  todoRunPill(todo: AgentTodo): Readonly<{ variant: 'running' | 'failed' | 'view'; label: string }> | null
  /** The row is leaving. */
  isTodoClearing(todo: AgentTodo): boolean
  isQuickActionPending(todo: AgentTodo): boolean
  isCleanupPending(sectionKey: string): boolean
  canToggleTodo(todo: AgentTodo): boolean
}>

type RowTexts = Readonly<{
  todoMetaSender(todo: AgentTodo): string
  /** Who and when, for a place that names the subject itself. */
  todoMetaLine(todo: AgentTodo): string
  /** Who, about what and when, below the headline of a row. */
  todoMdMetaLine(todo: AgentTodo): string
  /** Who, for a row of one line. */
  todoSmAnnotation(todo: AgentTodo): string
  todoCompactTime(todo: AgentTodo): string
  todoTimeLabel(todo: AgentTodo): string
  /** How long ago. */
  todoUpdatedLabel(todo: AgentTodo): string
  todoSummary(todo: AgentTodo): string
  todoSummaryIsMarkdown(todo: AgentTodo): boolean
  isTodoExpanded(todo: AgentTodo): boolean
  toggleTodoExpansion(todo: AgentTodo): void
  canSendToAgent(todo: AgentTodo): boolean
  canOpenEmail(todo: AgentTodo): boolean
  canOpenTodoInMailbox(todo: AgentTodo): boolean
}>

export type PreviewDetail = Readonly<{
  headline: string
  subject: string
  sender: string
  initials: string
  intro: string
  /** The HTML is safe to show. */
  sections: readonly Readonly<{ title: string; bodyHtml: string }>[]
  /** Safe too. Only without a brief. */
  bodyHtml: string
  followUps: readonly TodoFollowUp[]
  canOpenEmail: boolean
  canChat: boolean
  hasProject: boolean
}>

type Preview = Readonly<{
  previewTodo: ComputedRef<AgentTodo | null>
  previewDetail: ComputedRef<PreviewDetail | null>
  selectPreview(todo: AgentTodo): void
  closePreview(): void
  /** The rows that the user can see, from top to bottom. */
  navigableTodos: ComputedRef<readonly AgentTodo[]>
  /** 1 goes down, -1 up. Answers whether another to-do shows now. */
  navigateTodos(direction: 1 | -1): boolean
  /** Ids of the rows below and above. Taken before a to-do leaves the list. */
  previewFallbacksFor(todo: AgentTodo): readonly string[]
  /** The first of them that is still to be seen. */
  nextPreviewFrom(todo: AgentTodo, fallbacks: readonly string[]): string | null
}>

type ColdStart = Readonly<{
  coldStartActive: ComputedRef<boolean>
  /** Why it does not go on. With "no_bound_mailbox" the user can connect one. */
  coldStartBlocked: ComputedRef<'insufficient_mail' | 'no_bound_mailbox' | null>
  showColdStartBanner: ComputedRef<boolean>
  /** The banner stands in place of the list. */
  coldStartSuppressesTodos: ComputedRef<boolean>
  displayedColdStartPercentInt: ComputedRef<number>
  coldStartBannerText: ComputedRef<string>
  coldStartSubtitleText: ComputedRef<string>
  coldStartStageDetail: ComputedRef<string>
  coldStartStep: ComputedRef<ColdStartStep>
  coldStartSteps: ComputedRef<
    readonly Readonly<{
      id: Exclude<ColdStartStep, 'done'>
      label: string
      status: 'done' | 'active' | 'pending'
    }>[]
  >
  coldStartMessagesWritten: ComputedRef<number>
  coldStartMessagesTotal: ComputedRef<number>
  /** Beside the step "replay" while it runs. */
  showColdStartMessageCount: ComputedRef<boolean>
  coldStartMessageCountText: ComputedRef<string>
  onColdStartRetry(): Promise<void>
  onColdStartConnectMailbox(): void
}>

/** Between the files of the feed. */
type ColdStartSteering = Readonly<{
  /** As the home opens. */
  fetchFirstColdStart(): Promise<void>
  stopColdStart(): void
  resumeColdStart(): void
  /** The server has told which mailboxes are connected. */
  noticeMailboxes(): void
}>

type Meetings = Readonly<{
  /** Null without one. */
  upcomingBadge(todo: AgentTodo): Readonly<{ kind: 'live' | 'in'; label: string }> | null
  upcomingEnded(todo: AgentTodo): boolean
  /** When it begins, or that it takes the whole day. */
  upcomingTimeLabel(todo: AgentTodo): string
  /** From when to when. */
  upcomingWindowLabel(todo: AgentTodo): string
  /** A colour for CSS. */
  calendarColorForTodo(todo: AgentTodo): string
  calendarEventForTodo(todo: AgentTodo): CalendarEvent | null
  /** Made of the to-do where the calendar has none. */
  calendarEventOrFallback(todo: AgentTodo): CalendarEvent
  previewIsCalendar: ComputedRef<boolean>
  /** Of a meeting. */
  previewCalendarEvent: ComputedRef<CalendarEvent | null>
  /** Of an invitation by mail. */
  previewInviteEvent: ComputedRef<CalendarEvent | null>
  /** Of the event as the preview shows it: the calendar may know more of it than the to-do. */
  previewCalendarFollowUps(event: CalendarEvent): readonly CalendarFollowUp[]
}>

type Clock = Readonly<{
  startClock(): void
  stopClock(): void
  loadTodayEvents(): Promise<void>
}>

export type FeedOperations = Lifecycle &
  List &
  Actions &
  RowTexts &
  Preview &
  ColdStart &
  ColdStartSteering &
  Meetings &
  Clock

/** What `useNativeAgentHome()` gives the home. Refs are unwrapped, as on a store: do not destructure them. */
export type AgentHomeFeed = FeedState & ShallowUnwrapRef<FeedOperations>
