// What the user has written to the agent stays when the view of the conversation closes before anybody has got it: a
// column also gives way to the folders, or to a summary. The next view of the same conversation has it again, also after
// the application has ended.

import { defineStore } from 'pinia'
import { computed, nextTick, onBeforeUnmount, onMounted, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { askBeforeQuitCutsUploads } from '#renderer/core/quit-question.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { stripAgentPromptMetadata } from '#shared/agent/prompt-metadata.ts'
import type { UnsentAgentPrompt } from '#shared/types/agent-prompt.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import type { UnsentPrompt } from '../session/types.ts'
import type { ChatContext, ChatViewProps } from './chat-context.ts'
import type { AgentSubmitPayload } from './prompt/composer-state.ts'

/** What a question is about beside its words. Without `attachContext` that is what the user has before them. */
export type PromptSubject = Pick<AgentSubmitPayload, 'skill'> &
  Partial<Pick<AgentSubmitPayload, 'attachContext'>> &
  Readonly<{ event?: ChatViewProps['attachCalendar'] }>

const useUnsentPromptStore = defineStore('agentUnsentPrompts', () => {
  const user = useUserScope()
  const state = user.state(() => ({
    /** In the order in which their views closed. */
    waiting: [] as readonly UnsentAgentPrompt[],
    /** By open view. */
    shown: new Map() as ReadonlyMap<symbol, readonly UnsentAgentPrompt[]>,
    /** What the device keeps is in `waiting`, or cannot be read. */
    isRead: false,
    /** Without it, all this ends with the application. */
    isKept: false,
  }))
  /** Whoever has taken up a prompt takes up the files that were still being uploaded for it as well. */
  const takers = new WeakMap<UnsentAgentPrompt, () => void>()
  /** Only until the application ends. */
  const subjects = new WeakMap<UnsentAgentPrompt, PromptSubject>()
  const unsent = computed(() =>
    state.isKept ? [...state.waiting.filter(hasContent), ...[...state.shown.values()].flat()] : [],
  )
  const keep = async (): Promise<void> => {
    // When one view gives way to the next, the words are in neither for a moment.
    await nextTick()
    if (state.isKept) void callMain(main => main.nativeAgent?.keepUnsent(unsent.value))
  }
  watch(unsent, keep)

  return {
    state,
    fence: user.fence,
    followUpload: askBeforeQuitCutsUploads(user),

    async read(): Promise<void> {
      const isSameUser = user.fence()
      const answer = await callMain(main => main.nativeAgent?.readUnsent())
      if (state.isRead || !isSameUser()) return
      state.isRead = true
      if (!answer.success) return
      state.waiting = [...answer.data, ...state.waiting]
      state.isKept = true
    },

    take(projectId: string | null, takeMore: () => void) {
      const taken = state.waiting.filter(prompt => prompt.projectId === projectId)
      for (const prompt of taken) takers.set(prompt, takeMore)
      state.waiting = state.waiting.filter(prompt => !taken.includes(prompt))
      const [prompt, ...others] = taken.filter(waiting => hasContent(waiting) || subjects.has(waiting))
      return { taken, subject: prompt && others.length === 0 ? subjects.get(prompt) : undefined }
    },

    show(view: symbol, prompts: readonly UnsentAgentPrompt[]): void {
      state.shown = new Map(state.shown).set(view, prompts)
    },

    /** The prompt can be empty until its files are here. */
    close(view: symbol, prompt: UnsentAgentPrompt, subject: PromptSubject | null): void {
      if (subject) subjects.set(prompt, subject)
      state.shown = new Map([...state.shown].filter(([other]) => other !== view))
      state.waiting = [...state.waiting, prompt]
    },

    addLate(closed: UnsentAgentPrompt, late: Pick<UnsentPrompt, 'images' | 'files'>): void {
      const isTaken = !state.waiting.includes(closed)
      // Beside its words, not as another prompt: then nobody could tell what both are about.
      const rest = isTaken ? { ...closed, ...NOTHING } : closed
      const images = [...rest.images, ...late.images]
      const whole = { ...rest, images, files: [...rest.files, ...late.files] }
      const subject = subjects.get(closed)
      if (subject && !isTaken) subjects.set(whole, subject)
      const waiting = state.waiting.map(prompt => (prompt === closed ? whole : prompt))
      state.waiting = (isTaken ? [...waiting, whole] : waiting).filter(
        prompt => prompt !== whole || hasContent(whole),
      )
      takers.get(closed)?.()
    },
  }
})

type View = Pick<ChatContext, 'inputs' | 'composer' | 'projectId'> &
  Readonly<{
    conversation: Pick<ChatContext['conversation'], 'dispose' | 'readUnsent'>
    /** What outlives the application of the words in the composer. */
    readTyped?: () => UnsentPrompt | undefined
    /** Lets the conversation go, and answers what the question was about that has come back with that. */
    recallSubject?: (letGo: () => void) => PromptSubject | null
    restoreSubject?: (subject: PromptSubject) => void
  }>

/** Ends the conversation with the view. */
export const useUnsentPrompt = (conversationView: View): void => {
  const { inputs, composer, conversation, projectId } = conversationView
  const { readTyped = () => composer.value?.readUnsent(), recallSubject = letGoAlone } = conversationView
  const store = useUnsentPromptStore()
  const shell = useNativeAgentShellStore()
  const view = Symbol('view')
  // The view of the last user closes after their sign-out.
  const isSameUser = store.fence()

  const isOfUser = (): boolean => projectId.value !== null || isSeedOfUser(inputs)
  const ofProject = (prompt: UnsentPrompt): UnsentAgentPrompt => ({
    ...prompt,
    // Nobody opens a deleted conversation again. Its words wait for a new one.
    projectId: projectId.value !== null && shell.isDeleted(projectId.value) ? null : projectId.value,
  })

  onMounted(async () => {
    if (!store.state.isRead) await store.read()
    if (inputs.prefill || (!inputs.projectId && hasSeed(inputs))) return
    await nextTick()
    const opened = inputs.projectId ?? null
    const takeUp = (): void => {
      if (!composer.value || !isSameUser()) return
      const { taken, subject } = store.take(opened, takeUp)
      // Each is put before the later ones.
      for (const unsent of taken.toReversed()) composer.value.takeBack(unsent)
      if (subject) conversationView.restoreSubject?.(subject)
    }
    takeUp()
  })

  watch(
    () =>
      [isOfUser() ? conversation.readUnsent() : NOTHING, readTyped() ?? NOTHING]
        .filter(hasContent)
        .map(ofProject),
    prompts => isSameUser() && store.show(view, prompts),
  )

  onBeforeUnmount(() => {
    composer.value?.finishDictation()
    const typed = composer.value?.readUnsent()
    const late = composer.value?.readLate()
    // What was sent and nobody has got goes back to the composer.
    const subject = recallSubject(conversation.dispose)
    const unsent = isOfUser() ? composer.value?.readUnsent() : typed
    if (!isSameUser()) return
    const closed = ofProject(unsent ?? NOTHING)
    store.close(view, closed, isOfUser() ? subject : null)
    if (late) store.followUpload(late)
    void late?.then(files => isSameUser() && store.addLate(closed, files))
  })
}

const letGoAlone = (letGo: () => void): null => {
  letGo()
  return null
}

const NOTHING: UnsentPrompt = { text: '', images: [], files: [] }

const hasContent = ({ text, images, files }: UnsentPrompt): boolean =>
  text.trim() !== '' || images.length + files.length > 0

/** Whether the view sends a first message by itself. */
export const hasSeed = ({ seed, seedImages = [], seedFiles = [] }: ChatViewProps): boolean =>
  Boolean(seed?.trim()) || seedImages.length + seedFiles.length > 0

/** What the application has written shows as something else than its words. For a new rule it quotes those of the user. */
const isSeedOfUser = ({ seed = '', seedDisplay }: ChatViewProps): boolean =>
  !seedDisplay ||
  stripAgentPromptMetadata(seed) === seedDisplay.trim() ||
  seed.includes(`\n“${seedDisplay}”\n`)
