import { defineStore } from 'pinia'
import { markRaw, onScopeDispose, type ShallowReactive, shallowReactive } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'

export type PromptState = Readonly<{
  /** "confirm" is only for actions that ask before they begin. */
  mode: 'idle' | 'prompt' | 'confirm' | 'loading' | 'error'
  text: string
  /** Why the request has failed. */
  error: string
}>

type SentPrompt = Readonly<{
  answer: Promise<void>
  /** Returns the text about a failure for the user. */
  explain: (error: unknown) => string
}>

const IDLE: PromptState = { mode: 'idle', text: '', error: '' }

/**
 * The state of a request that the user writes in their own words. `PromptFrame` draws it. With a `subject`, the text
 * outlives the component until it has reached the assistant.
 */
export const usePrompt = (subject?: string) => {
  const state: ShallowReactive<{ -readonly [Name in keyof PromptState]: PromptState[Name] }> =
    shallowReactive({ ...IDLE })
  /** Counts the changes of mode, so that a late answer notices that nobody waits for it. */
  let step = 0
  const { texts, requests, fence } = useKeptPrompts()
  // The page of a user may close only after their sign-out.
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
    // A user who comes back before the answer would send the request twice.
    const request = requests.get(subject)
    if (request) void follow(request, startLoading())
  }

  return {
    state,
    /** Opens the prompt. It shows what was written before only if that is passed in. */
    open: (text = '') => void go({ mode: 'prompt', text, error: '' }),
    confirm: () => void go({ mode: 'confirm', error: '' }),
    close: () => void go(IDLE),
    /**
     * Runs one request at a time. `isAwaited` turns false when the component is unmounted or the prompt was closed. A
     * failure is then ignored; otherwise `explain` returns the text for the user.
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

/**
 * Keeps what the user has begun to write to the assistant, since the page with the field closes when they look
 * something up.
 */
const useKeptPrompts = defineStore('keptBrainPrompts', () => {
  const { fence, onSignOut } = useUserScope()
  /** The texts by subject. */
  const texts = new Map<string, string>()
  /** The requests that the assistant has not answered yet. Raw, because they are compared by identity. */
  const requests = markRaw(new Map<string, SentPrompt>())
  onSignOut(() => {
    texts.clear()
    requests.clear()
  })
  return { fence, texts, requests }
})
