// The state of the feed for one opened home, with its initial values. The to-dos and the user's categories are in the store
// of the shell. Each field is a shallow ref, so a list, map or set must be replaced, never changed in place. Records stay the
// objects that the main process has sent, so they can be used as keys of a map.

import type { Account } from '#shared/types/account.ts'
import type { AgentHomeIdentity } from '#shared/types/agent-home.ts'
import type { AgentTodo, ColdStartSnapshot } from '#shared/types/agent-todo.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

// --- The structure of the list

/** A group of similar to-dos inside a section. */
export type FeedSubgroup = Readonly<{ key: string; label: string; todos: readonly AgentTodo[] }>

export type FeedSubgroups = Readonly<{
  ungrouped: readonly AgentTodo[]
  groups: readonly FeedSubgroup[]
}>

export type FeedSection = Readonly<{
  /** The id of a category, or `COMPLETED_SECTION`. */
  key: string
  label: string
  /** The rows show only while the key is in `expandedSections`. */
  collapsible: boolean
  /** All rows can be cleared at once. */
  bulkClear: boolean
  /** The user has removed this category. */
  deletedFromTaxonomy: boolean
  todos: readonly AgentTodo[]
  /** Only for categories that the user wants grouped. */
  subgroups?: FeedSubgroups
}>

/** The heading of a subgroup. Its rows follow only while the key is in `expandedSections`. */
export type SubheaderRow = Readonly<{
  subheader: true
  key: string
  label: string
  count: number
  summary: string
  todos: readonly AgentTodo[]
  /** Set for the heading of rows without a subgroup. */
  isOther?: true
}>

export type SectionRow = AgentTodo | SubheaderRow

// --- The initial state

const createLoading = () => ({
  /** The home is visible and follows the server. */
  active: false,
  initializing: false,
  loadFailed: false,
  loadErrorKind: null as 'network' | 'server' | null,
  /** Loading has failed because the server has denied access. */
  isAccessRefused: false,
  /** Null until the server has granted access. */
  identity: null as AgentHomeIdentity | null,
  accounts: [] as readonly Pick<Account, 'email' | 'displayEmail' | 'platform' | 'type'>[],
})

const createList = () => ({
  /** The keys of collapsible sections and of subgroups. */
  expandedSections: new Set() as ReadonlySet<string>,
  /** The to-dos whose rows show the full text. */
  expandedTodoIds: new Set() as ReadonlySet<string>,
  /** Summaries by the key of the subgroup. Each is valid only for the rows in its signature. */
  subgroupDigests: new Map() as ReadonlyMap<string, Readonly<{ signature: string; text: string }>>,
  previewTodoId: null as string | null,
  /** Whether there is enough space for the preview. Set by the screen. */
  previewRailVisible: false,
})

const createActions = () => ({
  /** To-dos that were completed or dismissed, while the server has not answered. */
  pendingTodoIds: new Set() as ReadonlySet<string>,
  /** The number of unfinished actions for each row that is being removed, by the id of the to-do. Never 0. */
  clearingCounts: new Map() as ReadonlyMap<string, number>,
  /** To-dos whose mail is being archived or moved. */
  quickActionPendingIds: new Set() as ReadonlySet<string>,
  /** The keys of sections that are being cleared. */
  cleanupPendingSections: new Set() as ReadonlySet<string>,
})

const createCalendar = () => ({
  /** The current time for the list, in epoch milliseconds. Advances only when something on screen changes. */
  nowTick: Date.now(),
  /** Events of today and the next days. */
  calendarEvents: [] as readonly CalendarEvent[],
  /** The events of invitations, by the id of the to-do. Null if there is none, so that it is not requested again. */
  inviteEvents: new Map() as ReadonlyMap<string, CalendarEvent | null>,
})

/** The cold start: the server learns from a new user's mail before it suggests anything. */
const createColdStart = () => ({
  coldStart: null as ColdStartSnapshot | null,
  /** The first request is still running. */
  coldStartStatusPending: false,
  coldStartFailed: false,
  coldStartRetrying: false,
  /** True for a moment after the end of the cold start. */
  showColdStartSuccess: false,
  /** The cold start has ended, and the first list is loading. */
  coldStartTodosReloadPending: false,
  /** The percentage that the progress bar shows, with fractions. */
  displayedColdStartPercent: 0,
})

/** Where the user has started an action, for usage events. */
export type TodoSurface = 'row' | 'preview'

export const createFeedState = () => ({
  ...createLoading(),
  ...createList(),
  ...createActions(),
  ...createCalendar(),
  ...createColdStart(),
})

export type FeedState = ReturnType<typeof createFeedState>
