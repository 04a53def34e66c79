// Carries out the actions of a to-do's buttons, both in its row and in the preview.

import { readonly, shallowRef } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { agentTelemetry } from '#renderer/core/telemetry/agent-telemetry.ts'
import { displayFolderLabel } from '#renderer/mail/folder-view.ts'
import type { Folder } from '#shared/types/account.ts'
import type { AgentTodo, TodoScheduleData } from '#shared/types/agent-todo.ts'
import type { SkillSelection } from '../chat/prompt/composer-state.ts'
import { useVelmoraSkills } from '../skills-store.ts'
import { type EventQuickAction, useEventActions } from './event-actions.ts'
import type { TodoSurface } from './feed/state.ts'
import type { AgentHomeFeed } from './feed/todo-feed.ts'
import type { useHomePrompt } from './home-prompt.ts'
import { type TodoMoveAccount, useMoveTargets } from './move-targets.ts'
import { useSourceEmail } from './source-email.ts'
import type { TodoFollowUp, TodoQuickPill } from './todo-pill.ts'

/** The inputs of the dialog for quick actions. */
type QuickActionInputs =
  | EventQuickAction
  | Readonly<{ action: 'rsvp' | 'schedule'; todo: AgentTodo; scheduleCalendar?: TodoScheduleData }>

type Home = Readonly<{
  feed: AgentHomeFeed
  prompt: Pick<ReturnType<typeof useHomePrompt>, 'seedFromTodo' | 'runOnEvent'>
  /** Called when a skill could not be loaded. */
  showSkillErrorToast: () => void
}>

type SkillName = Pick<SkillSelection, 'slug' | 'displayName'>

export const MEETING_PREP_SKILL_SLUG = 'meeting-prep'

/** Rows use the same label for these actions everywhere. Other buttons have labels of their own. */
const ROW_LABEL_KEYS: Readonly<Partial<Record<TodoQuickPill['kind'], string>>> = {
  schedule: 'agent.home.quick.addToCalendar',
  archive: 'agent.home.quick.archive',
  rsvp: 'agent.home.quick.rsvp',
}

/** For usage events. All other actions go to the agent. */
const ROUTES: Readonly<Partial<Record<TodoQuickPill['kind'], 'direct' | 'modal'>>> = {
  archive: 'direct',
  rsvp: 'modal',
  schedule: 'modal',
  move: 'modal',
}

export type TodoInteractions = ReturnType<typeof useTodoInteractions>

export const useTodoInteractions = ({ feed, prompt, showSkillErrorToast }: Home) => {
  const { t } = i18n.global
  const skills = useVelmoraSkills()
  const { rowMoveTarget, previewMoveAccount, previewMoveFoldersState } = useMoveTargets(feed)

  const quickAction = shallowRef<QuickActionInputs | null>(null)
  const openQuickAction = (request: QuickActionInputs): void => {
    quickAction.value = request
  }
  const events = useEventActions(feed, openQuickAction)

  const runTodoQuickAction = (todo: AgentTodo, pill: TodoQuickPill, surface: TodoSurface): void => {
    const { kind, label, prompt: request, scheduleCalendar, suggestedFolder } = pill
    agentTelemetry.todoQuickActionClicked({
      surface,
      action: kind,
      route: ROUTES[kind] ?? 'agent',
      prefilled: Boolean(scheduleCalendar || suggestedFolder),
      todoKind: todo.kind,
    })
    if (kind === 'rsvp' || kind === 'schedule')
      openQuickAction({ action: kind, todo, ...(scheduleCalendar && { scheduleCalendar }) })
    else if (kind === 'archive') void feed.archiveTodo(todo, surface)
    else if (kind !== 'move')
      void prompt.seedFromTodo(todo, { boxText: request || label, autoSubmit: request !== '' })
    else if (feed.previewTodo?.id !== todo.id) feed.selectPreview(todo)
  }

  // --- Moving mail

  const moveTo = (
    folderId: string,
    todo: AgentTodo,
    { accountId, folders }: TodoMoveAccount,
    surface: TodoSurface,
  ): void => void feed.moveTodoToFolder(todo, { accountId, folderId, folders }, surface)

  const moveToSuggested: typeof moveTo = (folderId, todo, account, surface) => {
    agentTelemetry.todoQuickActionClicked({
      surface,
      action: 'move',
      route: 'direct',
      prefilled: true,
      todoKind: todo.kind,
    })
    moveTo(folderId, todo, account, surface)
  }

  const movePreviewed = (move: typeof moveTo, folderId: string): void => {
    const todo = feed.previewTodo
    if (todo && previewMoveAccount.value) move(folderId, todo, previewMoveAccount.value, 'preview')
  }

  // --- Skills

  /** The id of the to-do, a colon and the slug of the skill, while the skill is loading. */
  const applyingSkillSlug = shallowRef<string | null>(null)

  /** Ignored while another skill is loading. */
  const applySkill = async (
    todo: AgentTodo,
    { slug, displayName }: SkillName,
    use: (skill: SkillSelection) => Promise<void> | undefined,
  ): Promise<void> => {
    if (applyingSkillSlug.value) return
    applyingSkillSlug.value = `${todo.id}:${slug}`
    const bodyMd = (await skills.getSkillPrompt(slug)).trim()
    if (bodyMd) await use({ slug, displayName, bodyMd })
    else showSkillErrorToast()
    applyingSkillSlug.value = null
  }

  return {
    /** Null while the dialog is closed. */
    quickAction: readonly(quickAction),
    closeQuickAction(): void {
      // The server refuses to change an outdated event, and the user is asked to open the latest version. The server's own
      // copy can be outdated too, so this loads the event from the provider.
      if (quickAction.value?.action === 'event') void events.reloadEvent({ refreshProvider: true })
      quickAction.value = null
    },
    /** Called when the dialog has changed the calendar. */
    async onQuickActionSuccess(): Promise<void> {
      const isAboutPreview = quickAction.value?.action === 'event'
      void feed.loadTodayEvents()
      const exists = await events.reloadEvent()
      if (isAboutPreview && !exists) feed.closePreview()
    },
    /** Actions for the event in the preview. */
    events,
    ...useSourceEmail(),
    applyingSkillSlug: readonly(applyingSkillSlug),
    previewMoveFoldersState,
    previewMoveAccount,

    /** A row offers to move its mail only if a single press can do it. */
    rowQuickActions(todo: AgentTodo): readonly TodoQuickPill[] {
      const pills = feed.todoRowQuickActions(todo)
      return pills.some(({ kind }) => kind === 'move') && !rowMoveTarget(todo)
        ? pills.filter(({ kind }) => kind !== 'move')
        : pills
    },
    rowPillLabel(todo: AgentTodo, { kind, label }: TodoQuickPill): string {
      const target = kind === 'move' && rowMoveTarget(todo)
      if (target) return t('agent.home.quick.moveTo', { folder: displayFolderLabel(target.folder, t) })
      const key = ROW_LABEL_KEYS[kind]
      return key ? t(key) : label
    },
    onRowQuickAction(todo: AgentTodo, pill: TodoQuickPill): void {
      const target = pill.kind === 'move' && rowMoveTarget(todo)
      if (target) moveToSuggested(target.folder.id, todo, target.account, 'row')
      else runTodoQuickAction(todo, pill, 'row')
    },

    onPreviewFollowUp(pill: TodoFollowUp): void {
      const todo = feed.previewTodo
      if (!todo) return
      const { kind, slug, label: displayName } = pill
      if (kind === 'done') void feed.toggleTodoDone(todo)
      else if (kind === 'dismiss') void feed.dismissTodo(todo, 'rail')
      else if (kind !== 'skill') runTodoQuickAction(todo, { ...pill, kind }, 'preview')
      else if (slug)
        void applySkill(todo, { slug, displayName }, skill =>
          prompt.seedFromTodo(todo, { boxText: '', skill }),
        )
    },
    /** Moves the mail to a folder that the user has picked. */
    onPreviewMove: (folderId: string): void => movePreviewed(moveTo, folderId),
    onPreviewMoveSuggested: ({ id }: Folder): void => movePreviewed(moveToSuggested, id),

    /** Inserts the request into the prompt, so that the user can complete it. */
    askAbout: (todo: AgentTodo): Promise<void> =>
      prompt.seedFromTodo(todo, { boxText: todo.agentPrompt || todo.text }),

    /** Asks the agent to prepare the meeting, in a new conversation. */
    applyMeetingPrep: (todo: AgentTodo, displayName: string): Promise<void> =>
      applySkill(todo, { slug: MEETING_PREP_SKILL_SLUG, displayName }, skill => {
        const event = events.attachmentOf(feed.calendarEventOrFallback(todo))
        if (!event) return void showSkillErrorToast()
        return prompt.runOnEvent(event, skill)
      }),
  }
}
