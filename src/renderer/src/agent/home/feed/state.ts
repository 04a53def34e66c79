// All that one opened home holds of its feed, with the first values. The to-dos and the user's categories are those of
// the shell's store. Each field is a shallow ref: a list, map or set is replaced, never changed in place. Records stay
// the plain objects that the main process has sent, so whoever keeps something for a to-do can find it by its record.

import type { Account } from '#shared/types/account.ts'
import type { AgentHomeIdentity } from '#shared/types/agent-home.ts'
import type { AgentTodo, ColdStartSnapshot } from '#shared/types/agent-todo.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

// --- What the list is made of

/** To-dos of one kind inside a section. */
export type FeedSubgroup = Readonly<{ key: string; label: string; todos: readonly AgentTodo[] }>

export type FeedSubgroups = Readonly<{
  ungrouped: readonly AgentTodo[]
  groups: readonly FeedSubgroup[]
}>

export type FeedSection = Readonly<{
  /** The id of a category, or `COMPLETED_SECTION`. */
  key: string
  label: string
  /** Its rows show only while its key is among the expanded ones. */
  collapsible: boolean
  /** All its rows can be cleared at once. */
  bulkClear: boolean
  /** The user has removed this category. */
  deletedFromTaxonomy: boolean
  todos: readonly AgentTodo[]
  /** Only where the user wants the category folded. */
  subgroups?: FeedSubgroups
}>

/** Stands above the rows of a subgroup. They follow only while its key is among the expanded ones. */
export type SubheaderRow = Readonly<{
  subheader: true
  key: string
  label: string
  count: number
  summary: string
  todos: readonly AgentTodo[]
  /** Made for the rows that belong to no subgroup. */
  isOther?: true
}>

export type SectionRow = AgentTodo | SubheaderRow

// --- State

const createLoading = () => ({
  /** The home is on show and follows the server. */
  active: false,
  initializing: false,
  loadFailed: false,
  loadErrorKind: null as 'network' | 'server' | null,
  /** The load has failed because the server does not let the user in. */
  isAccessRefused: false,
  /** Null until the server has let the user in. */
  identity: null as AgentHomeIdentity | null,
  /** The connected mailboxes. */
  accounts: [] as readonly Pick<Account, 'email' | 'displayEmail' | 'platform' | 'type'>[],
})

const createList = () => ({
  /** Keys of collapsible sections and of subgroups. */
  expandedSections: new Set() as ReadonlySet<string>,
  /** Ids of to-dos whose row shows all its text. */
  expandedTodoIds: new Set() as ReadonlySet<string>,
  /** By the key of the subgroup's row. A text counts only for the rows that its signature names. */
  subgroupDigests: new Map() as ReadonlyMap<string, Readonly<{ signature: string; text: string }>>,
  previewTodoId: null as string | null,
  /** There is room for the preview. Written by the screen. */
  previewRailVisible: false,
})

const createActions = () => ({
  /** Ticked or dismissed, and the server has not answered yet. */
  pendingTodoIds: new Set() as ReadonlySet<string>,
  /** How many actions each leaving row still waits for, by the to-do's id. Never 0. */
  clearingCounts: new Map() as ReadonlyMap<string, number>,
  /** Their mail is being archived or moved. */
  quickActionPendingIds: new Set() as ReadonlySet<string>,
  /** Keys of sections that are being cleared. */
  cleanupPendingSections: new Set() as ReadonlySet<string>,
})

const createCalendar = () => ({
  /** Epoch milliseconds that the list takes for now. Moves on only when something on show changes by it. */
  nowTick: Date.now(),
  /** Of today and the next days. */
  calendarEvents: [] as readonly CalendarEvent[],
  /** The events that invitations are about, by the to-do's id. Null: there is none, and nobody asks again. */
  inviteEvents: new Map() as ReadonlyMap<string, CalendarEvent | null>,
})

/** The server learns from a new user's mail before it suggests anything. */
const createColdStart = () => ({
  coldStart: null as ColdStartSnapshot | null,
  /** Nothing is known yet, but the question is on its way. */
  coldStartStatusPending: false,
  coldStartFailed: false,
  coldStartRetrying: false,
  /** For a moment after its end. */
  showColdStartSuccess: false,
  /** It has ended, and the first list is on its way. */
  coldStartTodosReloadPending: false,
  /** What the bar shows, with fractions. */
  displayedColdStartPercent: 0,
})

/** Where the user began something, for usage events. */
export type TodoSurface = 'row' | 'preview'

export const createFeedState = () => ({
  ...createLoading(),
  ...createList(),
  ...createActions(),
  ...createCalendar(),
  ...createColdStart(),
})

export type FeedState = ReturnType<typeof createFeedState>
