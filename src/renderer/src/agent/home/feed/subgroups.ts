// Groups similar to-dos under a heading that can be expanded, in the categories for which the user wants that.

import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { cutText } from '#shared/text/cut.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { FeedContext } from './context.ts'
import type { rowTexts } from './row-texts.ts'
import { formatTodoSender } from './row-texts.ts'
import type { sections } from './sections.ts'
import type { FeedSection, FeedSubgroups, SectionRow, SubheaderRow } from './state.ts'

/** The key for rows without a subgroup. The server can use the same key for a subgroup of its own. */
const OTHER = '__other'
const NAMED_SENDERS = 3

/** Limits for a request that asks for a summary. */
const DIGEST_ROWS = 20
const TITLE_LENGTH = 300
const SUMMARY_LENGTH = 600
const SENDER_LENGTH = 200
/** The list asks again whenever it is redrawn, even while the user is scrolling. */
const PAUSE_AFTER_FAILURE_MS = 60_000

export const isSubheaderRow = (row: SectionRow): row is SubheaderRow => 'subheader' in row

export const subgroups = ({ state, actions }: FeedContext<typeof sections | typeof rowTexts>) => {
  /** The latest request for each subgroup: its rows, and when it may be repeated. */
  const asked = new Map<string, Readonly<{ signature: string; againAtMs: number }>>()

  return {
    sectionRows(section: FeedSection): readonly SectionRow[] {
      if (!section.subgroups) return section.todos
      const { ungrouped, groups } = section.subgroups
      if (groups.length === 0) return ungrouped
      const fold = (
        row: Pick<SubheaderRow, 'key' | 'label' | 'todos' | 'isOther'>,
      ): readonly SectionRow[] => {
        const { todos } = row
        const head = {
          subheader: true,
          ...row,
          count: todos.length,
          summary: subgroupSummary(todos),
        } as const
        return actions.isSectionExpanded(row.key) ? [head, ...todos] : [head]
      }
      const rows = groups.flatMap(({ key, label, todos }) =>
        fold({ key: expansionKey(section, key), label, todos }),
      )
      if (ungrouped.length === 0) return rows
      if (hasOwnOther(section.subgroups)) return [...rows, ...ungrouped]
      const label = i18n.global.t('agent.home.subgroup.other')
      return [...rows, ...fold({ key: expansionKey(section, OTHER), label, todos: ungrouped, isOther: true })]
    },

    isTodoInExpandedSubgroup(section: FeedSection, { id }: AgentTodo): boolean {
      if (!section.subgroups) return false
      const { ungrouped, groups } = section.subgroups
      const isShown = (key: string, todos: readonly AgentTodo[]): boolean =>
        actions.isSectionExpanded(expansionKey(section, key)) && todos.some(todo => todo.id === id)
      if (groups.some(({ key, todos }) => isShown(key, todos))) return true
      return groups.length > 0 && !hasOwnOther(section.subgroups) && isShown(OTHER, ungrouped)
    },

    /** The server's summary of the rows below, or else their count and the first senders. */
    subgroupDisplaySummary({ key, summary, todos }: SubheaderRow): string {
      const digest = state.subgroupDigests.get(key)
      return digest?.signature === signatureOf(todos) ? digest.text : summary
    },

    /** Requests a summary, unless there is already one for the same rows. */
    async ensureSubgroupDigest(section: FeedSection, { key, label, todos }: SubheaderRow): Promise<void> {
      const signature = signatureOf(todos)
      if (state.subgroupDigests.get(key)?.signature === signature) return
      const last = asked.get(key)
      if (last?.signature === signature && Date.now() < last.againAtMs) return
      asked.set(key, { signature, againAtMs: Number.POSITIVE_INFINITY })
      const answer = await callMain(main =>
        main.nativeAgent?.homeSubgroupDigest({
          category: section.label,
          subcategory: label,
          items: todos.slice(0, DIGEST_ROWS).map(todo => ({
            title: cutText(todo.text, TITLE_LENGTH),
            summary: cutText(actions.todoSummary(todo), SUMMARY_LENGTH),
            sender: cutText(todo.meta.from ?? '', SENDER_LENGTH),
          })),
        }),
      )
      // In the meantime the subgroup has got other rows.
      if (asked.get(key)?.signature !== signature) return
      if (!answer.success) asked.set(key, { signature, againAtMs: Date.now() + PAUSE_AFTER_FAILURE_MS })
      const text = answer.success ? answer.data.digest.trim() : ''
      if (text) state.subgroupDigests = new Map(state.subgroupDigests).set(key, { signature, text })
    },
  }
}

const expansionKey = ({ key }: FeedSection, subgroupKey: string): string => JSON.stringify([key, subgroupKey])

const hasOwnOther = ({ groups }: FeedSubgroups): boolean => groups.some(({ key }) => key === OTHER)

const signatureOf = (todos: readonly AgentTodo[]): string =>
  JSON.stringify(todos.map(({ id, updatedAt }) => [id, updatedAt]))

/** For example "4 threads · Ann, Ben, Cora". */
const subgroupSummary = (todos: readonly AgentTodo[]): string => {
  const { t } = i18n.global
  const { length } = todos
  const count =
    length === 1
      ? t('agent.home.subgroup.oneThread')
      : t('agent.home.subgroup.nThreads', { n: length }, length)
  const labels = new Map<string, string>()
  for (const { meta, text } of todos) {
    const label = formatTodoSender(meta.from) || meta.subject || text
    if (label && !labels.has(label.toLowerCase())) labels.set(label.toLowerCase(), label)
    if (labels.size === NAMED_SENDERS) break
  }
  return labels.size > 0 ? `${count} · ${[...labels.values()].join(', ')}` : count
}
