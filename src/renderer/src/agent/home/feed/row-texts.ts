// The texts in the row of a to-do besides its headline: the sender, the subject and the time.

import { useDateFormat } from '#renderer/core/i18n/date-locale.ts'
import { getDateTimeFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { angleAddressesIn } from '#shared/mail/addresses.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { FeedContext } from './context.ts'
import { isCalendarEventRow, parseIsoMs, todoLabelTime, todoMessageId } from './todo-facts.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS

export const rowTexts = ({ state }: FeedContext) => {
  /**
   * The list's clock can be behind, because it advances only when a row changes. Reading it here makes the caller redraw at
   * that moment.
   */
  const readNow = (): number => Math.max(state.nowTick, Date.now())

  const todoMetaSender = ({ meta, organizer }: AgentTodo): string =>
    formatTodoSender(meta.from) || formatTodoSender(organizer)
  const todoTimeLabel = (todo: AgentTodo): string => formatTodoAbsoluteTime(todoLabelTime(todo), readNow())
  const todoCompactTime = (todo: AgentTodo): string => formatCompactTime(todoLabelTime(todo), readNow())
  const canOpenEmail = (todo: AgentTodo): boolean => Boolean(todo.meta.accountEmail && todoMessageId(todo))

  return {
    todoMetaSender,
    /** The sender and the time, for places that show the subject separately. */
    todoMetaLine: (todo: AgentTodo) => joinTexts([todoMetaSender(todo), todoTimeLabel(todo)]),
    /** The sender, the subject and the time, for the line below the headline. */
    todoMdMetaLine(todo: AgentTodo): string {
      const { subject = '' } = todo.meta
      const isNamed = todo.text.toLowerCase().includes(subject.toLowerCase())
      return joinTexts([todoMetaSender(todo), isNamed ? '' : subject, todoCompactTime(todo)])
    },
    /** The sender, for rows with a single line. */
    todoSmAnnotation: (todo: AgentTodo) => todoMetaSender(todo) || (todo.meta.subject ?? ''),
    todoCompactTime,
    todoTimeLabel,
    /** The time since the last change. */
    todoUpdatedLabel: ({ updatedAt }: AgentTodo) => formatTimeSince(updatedAt, readNow()),

    todoSummary: ({ brief, summary, meta }: AgentTodo) => brief?.intro || summary || meta.snippet || '',
    /** False for the beginning of a message, which is plain text. */
    todoSummaryIsMarkdown: ({ brief, summary }: AgentTodo) => Boolean(brief?.intro || summary),
    isTodoExpanded: ({ id }: AgentTodo) => state.expandedTodoIds.has(id),
    toggleTodoExpansion({ id }: AgentTodo): void {
      const others = new Set([...state.expandedTodoIds].filter(other => other !== id))
      state.expandedTodoIds = state.expandedTodoIds.has(id) ? others : others.add(id)
    },

    canSendToAgent: (todo: AgentTodo) => todo.text.trim() !== '' && !isCalendarEventRow(todo),
    canOpenEmail,
    canOpenTodoInMailbox: canOpenEmail,
  }
}

const joinTexts = (texts: readonly string[]): string => texts.filter(Boolean).join(' · ')

const QUOTES_AROUND = /^["']+|["']+$/g

/** Returns the name of the sender, or else the address. */
export const formatTodoSender = (from: string | null | undefined): string => {
  const text = from?.trim() ?? ''
  const address = angleAddressesIn(text).findLast(({ end }) => end === text.length)
  if (!address) return text
  const name = text.slice(0, address.start).trim().replace(QUOTES_AROUND, '').trim()
  return name || address.address
}

// --- Formatting times

const MAXIMUM_LABELS = 1000
const absoluteTimes = new Map<string, string>()

const { dateLocale } = useDateFormat(i18n.global.locale)

/** Each label is cached for the day, because rows are drawn often. */
export const formatTodoAbsoluteTime = (time: string | null | undefined, nowMs = Date.now()): string => {
  const timeMs = parseIsoMs(time)
  if (!time || !timeMs) return ''
  const now = new Date(nowMs)
  const daysOld = Math.floor((nowMs - timeMs) / DAY_MS)
  const place = [uiLocale(), dateLocale.value, now.getTimezoneOffset()]
  const key = [time, now.toDateString(), daysOld, ...place].join('|')
  const known = absoluteTimes.get(key)
  if (known !== undefined) return known
  const label = writeAbsoluteTime(time, timeMs, now)
  if (absoluteTimes.size >= MAXIMUM_LABELS) absoluteTimes.clear()
  absoluteTimes.set(key, label)
  return label
}

const writeAbsoluteTime = (text: string, timeMs: number, now: Date): string => {
  const { t } = i18n.global
  // A date without a time.
  if (!text.includes(':')) return formatDay(timeMs, now)
  const time = clockFormat().format(timeMs)
  const day = new Date(timeMs).toDateString()
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  if (day === now.toDateString()) return t('agent.home.time.todayAt', { time })
  if (day === yesterday.toDateString()) return t('agent.home.time.yesterdayAt', { time })
  if (timeMs > now.getTime()) return `${formatDay(timeMs, now)}, ${time}`
  if (now.getTime() - timeMs >= 7 * DAY_MS) return formatDay(timeMs, now)
  return `${getDateTimeFormat(uiLocale(), { weekday: 'long' }).format(timeMs)} ${time}`
}

/** Shows the time for today, and the date for other days. */
const formatCompactTime = (time: string | null, nowMs: number): string => {
  const timeMs = parseIsoMs(time)
  if (!time || !timeMs) return ''
  const now = new Date(nowMs)
  const isToday = new Date(timeMs).toDateString() === now.toDateString()
  return isToday && time.includes(':') ? clockFormat().format(timeMs) : formatDay(timeMs, now)
}

const formatTimeSince = (time: string | null, nowMs: number): string => {
  const { t } = i18n.global
  const timeMs = parseIsoMs(time)
  if (!timeMs) return ''
  const age = nowMs - timeMs
  if (age < MINUTE_MS) return t('agent.home.time.justNow')
  if (age < HOUR_MS) return t('agent.home.time.minutesAgo', { n: Math.floor(age / MINUTE_MS) })
  if (age < DAY_MS) return t('agent.home.time.hoursAgo', { n: Math.floor(age / HOUR_MS) })
  const days = Math.floor(age / DAY_MS)
  if (days === 1) return t('agent.home.time.yesterday')
  return days < 7 ? t('agent.home.time.daysAgo', { n: days }, days) : formatDay(timeMs, new Date(nowMs))
}

export const clockFormat = (): Intl.DateTimeFormat =>
  getDateTimeFormat(dateLocale.value, { hour: 'numeric', minute: '2-digit' })

const formatDay = (timeMs: number, now: Date): string => {
  const isThisYear = new Date(timeMs).getFullYear() === now.getFullYear()
  const year = isThisYear ? undefined : 'numeric'
  return getDateTimeFormat(dateLocale.value, { year, month: 'short', day: 'numeric' }).format(timeMs)
}
