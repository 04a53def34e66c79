// Prepares the to-do in the preview for drawing.

import { computed } from 'vue'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { renderMarkdown } from '#renderer/core/markdown/render-markdown.ts'
import { cutText } from '#shared/text/cut.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { localizedSkillNameBySlug } from '../../skills-store.ts'
import type { TodoFollowUp } from '../todo-pill.ts'
import type { FeedContext } from './context.ts'
import type { navigation } from './navigation.ts'
import type { rowTexts } from './row-texts.ts'
import { formatTodoSender } from './row-texts.ts'
import type { todoActions } from './todo-actions.ts'
import { isShownDone, isTodoDone } from './todo-facts.ts'
import type { todoPills } from './todo-pills.ts'

/** The limit for all texts of a to-do. Longer ones would freeze the window while they are drawn. */
const MAXIMUM_TEXT_LENGTH = 20_000

type PreviewDetail = Readonly<{
  headline: string
  subject: string
  sender: string
  initials: string
  intro: string
  /** `bodyHtml` is safe to show. */
  sections: readonly Readonly<{ title: string; bodyHtml: string }>[]
  /** Safe to show. Empty if the to-do has a brief. */
  bodyHtml: string
  followUps: readonly TodoFollowUp[]
  canOpenEmail: boolean
  canChat: boolean
  hasProject: boolean
}>

export const preview = ({
  state,
  actions,
}: FeedContext<typeof navigation | typeof rowTexts | typeof todoPills | typeof todoActions>) => {
  const { t } = i18n.global

  /** Computed separately, because the rest changes with every click. */
  const texts = computed(() => {
    const todo = actions.previewTodo.value
    if (!todo) return null
    const { brief } = todo
    const begin = createCutter(MAXIMUM_TEXT_LENGTH)
    return {
      intro: begin(brief?.intro),
      sections: (brief?.sections ?? [])
        .map(({ title, body }) => ({ title: begin(title), bodyHtml: render(begin(body)) }))
        .filter(({ title, bodyHtml }) => title || bodyHtml),
      bodyHtml: brief ? '' : render(begin(actions.todoSummary(todo))),
    }
  })

  const followUpsOf = (todo: AgentTodo): readonly TodoFollowUp[] => {
    const skills = todo.recommendedSkills.map(({ slug, displayName }) => ({
      key: `skill:${slug}`,
      label: localizedSkillNameBySlug(slug, displayName, uiLocale()),
      kind: 'skill' as const,
      icon: 'sparkles' as const,
      prompt: '',
      slug,
    }))
    // Archiving is offered only while the to-do is open.
    const pills = actions.todoQuickPills(todo).filter(({ kind }) => kind !== 'archive' || !isTodoDone(todo))
    const offered = [...pills, ...skills]
    if (isShownDone(todo) || actions.isTodoClearing(todo)) return offered
    const ending = { prompt: '', pending: state.pendingTodoIds.has(todo.id) }
    return [
      ...offered,
      { ...ending, key: '__done', label: t('agent.home.markAsDone'), kind: 'done', icon: 'check' },
      { ...ending, key: '__dismiss', label: t('agent.home.dismissTodo'), kind: 'dismiss', icon: 'close' },
    ]
  }

  return {
    previewDetail: computed((): PreviewDetail | null => {
      const todo = actions.previewTodo.value
      if (!todo || !texts.value) return null
      return {
        headline: todo.text,
        subject: todo.meta.subject ?? '',
        sender: actions.todoMetaLine(todo),
        initials: previewInitials(todo.meta.from),
        ...texts.value,
        followUps: followUpsOf(todo),
        canOpenEmail: actions.canOpenEmail(todo),
        canChat: actions.canSendToAgent(todo),
        hasProject: Boolean(todo.projectId),
      }
    }),
  }
}

/** Blocks remote images: the server writes these texts, but from strangers' mail. */
const render = (markdown: string): string => renderMarkdown(markdown, { blockRemoteImages: true })

/** Shortens several texts so that together they stay within the limit. */
const createCutter = (maximumLength: number) => {
  let left = maximumLength
  return (text = ''): string => {
    const beginning = cutText(text, left)
    left -= beginning.length
    return beginning && beginning !== text ? `${beginning} …` : beginning
  }
}

/** The initials of the sender's name, or else of the address. Keeps upper and lower case. */
const previewInitials = (from: string | undefined): string => {
  const [first = '', ...others] = formatTodoSender(from).split('@', 1).join('').split(/\s+/)
  const last = others.at(-1)
  return last ? firstLetters(first, 1) + firstLetters(last, 1) : firstLetters(first, 2)
}

const firstLetters = (word: string, count: number): string => [...word].slice(0, count).join('')
