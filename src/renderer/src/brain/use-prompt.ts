import { defineStore } from 'pinia'
import { markRaw, onScopeDispose, type ShallowReactive, shallowReactive } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'

export type PromptState = Readonly<{
  /** "confirm" is only for what asks before it begins. */
  mode: 'idle' | 'prompt' | 'confirm' | 'loading' | 'error'
  text: string
  /** Why it did not work. */
  error: string
}>

type SentPrompt = Readonly<{
  answer: Promise<void>
  /** Says a failure to the user. */
  explain: (error: unknown) => string
}>

const IDLE: PromptState = { mode: 'idle', text: '', error: '' }

/**
 * Where a request stands that the user writes in their own words. `PromptFrame` draws it. With a `subject`, the text
 * outlives the component until it has reached the assistant.
 */
export const usePrompt = (subject?: string) => {
  const state: ShallowReactive<{ -readonly [Name in keyof PromptState]: PromptState[Name] }> =
    shallowReactive({ ...IDLE })
  /** Counts the changes of mode, so that a late answer finds out that nobody waits for it. */
  let step = 0
  const { texts, requests, fence } = useKeptPrompts()
  // The page of the last user closes after their sign-out.
  const isSameUser = fence()
  onScopeDispose(() => {
    step += 1
    if (subject && state.text.trim() && isSameUser()) texts.set(subject, state.text)
  })
  const go = (next: Partial<PromptState>): number => {
    Object.assign(state, next)
    step += 1
    return step
  }
  const startLoading = () => {
    const started = go({ mode: 'loading', error: '' })
    return () => step === started
  }
  const follow = async ({ answer, explain }: SentPrompt, isAwaited: () => boolean): Promise<void> => {
    try {
      await answer
      if (isAwaited()) go(IDLE)
    } catch (error) {
      if (isAwaited()) go({ mode: 'error', error: explain(error) })
    }
  }

  const kept = subject && texts.get(subject)
  if (kept) {
    texts.delete(subject)
    go({ mode: 'prompt', text: kept })
    // Whoever comes back before the answer would send it twice.
    const request = requests.get(subject)
    if (request) void follow(request, startLoading())
  }

  return {
    state,
    /** A prompt that opens again shows what was written before only if it is handed over. */
    open: (text = '') => void go({ mode: 'prompt', text, error: '' }),
    confirm: () => void go({ mode: 'confirm', error: '' }),
    close: () => void go(IDLE),
    /**
     * Runs one request at a time. `isAwaited` turns false when the component has gone or the prompt has been closed. A
     * failure is then nobody's any more; otherwise `explain` says it to the user.
     */
    async run(
      request: (isAwaited: () => boolean) => Promise<void>,
      explain: SentPrompt['explain'],
    ): Promise<void> {
      if (state.mode === 'loading') return
      const { text } = state
      const isAwaited = startLoading()
      const answer = request(isAwaited).then(() => {
        if (subject && texts.get(subject) === text) texts.delete(subject)
      })
      const sent = { answer, explain }
      if (subject) requests.set(subject, sent)
      await follow(sent, isAwaited)
      if (subject && requests.get(subject) === sent) requests.delete(subject)
    },
  }
}

/** What the user has begun to write to the assistant. The page with the field closes when they look something up. */
const useKeptPrompts = defineStore('keptBrainPrompts', () => {
  const { fence, onSignOut } = useUserScope()
  /** By what they are about. */
  const texts = new Map<string, string>()
  /** Those that the assistant has not answered yet. Raw, as they are told apart by their identity. */
  const requests = markRaw(new Map<string, SentPrompt>())
  onSignOut(() => {
    texts.clear()
    requests.clear()
  })
  return { fence, texts, requests }
})
